#include "platform/file_types.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "platform/files.h"
#include "tests/support/eventually.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(FileTypes, AnOfferedProgramOpensFilesUntilItIsWithdrawn) {
    const OfferedProgram offered{.id = "app.quorvane2.test",
                                 .name = "Test Player",
                                 .program = environment_text("QV_TEST_PROGRAM").value_or(""),
                                 .opens = {"mkv", "mp3", "magnet:", "no-such-thing"},
                                 .opens_first = {"mkv"}};
    if (test::played_part() == "offer") {
        ASSERT_TRUE(offer_program(offered));
        ASSERT_TRUE(offer_program(offered));
        test::say("done");
        return;
    }
    if (test::played_part() == "withdraw") {
        ASSERT_TRUE(withdraw_program(offered.id));
        ASSERT_TRUE(withdraw_program(offered.id));
        test::say("done");
        return;
    }

    const test::TemporaryFolder home;
    const auto program = home / "the \"$HOME\" \\ player";
    ASSERT_TRUE(create_file(program,
                            "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"${0%/*}/opened.new\"; "
                            "mv \"${0%/*}/opened.new\" \"${0%/*}/opened\"\n",
                            Access::program));
    const std::vector<EnvironmentChange> environment{{"HOME", home.path().native()},
                                                     {"XDG_DATA_HOME", (home / "data").native()},
                                                     {"XDG_CONFIG_HOME", (home / "config").native()},
                                                     {"QV_TEST_PROGRAM", program.native()}};
    ASSERT_TRUE(create_folders(home / "config"));
    const auto desktop = [&](std::vector<std::string> words) {
        return run_program({.program = "/usr/bin/gio",
                            .arguments = std::move(words),
                            .environment = environment,
                            .life = Life::on_its_own})  // what it opens a film with goes on without it
            ->output;
    };

    EXPECT_EQ(test::SecondProcess("offer", environment).heard(), "done");
    EXPECT_THAT(desktop({"mime", "video/x-matroska"}), HasSubstr(": app.quorvane2.test.desktop\n"));
    EXPECT_THAT(desktop({"mime", "audio/mpeg"}), HasSubstr("app.quorvane2.test.desktop"));
    EXPECT_THAT(desktop({"mime", "x-scheme-handler/magnet"}), HasSubstr("app.quorvane2.test.desktop"));
    EXPECT_THAT(desktop({"mime", "application/octet-stream"}), Not(HasSubstr("quorvane2")));

    const auto film = home / "a film.mkv";
    ASSERT_TRUE(create_file(film, "\x1a\x45\xdf\xa3"));
    desktop({"open", film.native()});
    ASSERT_TRUE(test::eventually([&] { return !read_file(home / "opened").value_or("").empty(); }));
    EXPECT_THAT(read_file(home / "opened").value(), HasSubstr("film.mkv"));

    EXPECT_EQ(test::SecondProcess("withdraw", environment).heard(), "done");
    EXPECT_THAT(desktop({"mime", "video/x-matroska"}), Not(HasSubstr("quorvane2")));
}

}  // namespace
}  // namespace qv::platform
