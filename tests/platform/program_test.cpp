#include "platform/program.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <iostream>

#include "platform/folders.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::platform {
namespace {

TEST(Program, KnowsItsPathAfterItsFileWasReplaced) {
    const test::TemporaryFolder folder;
    if (test::played_part() == "program") {
        begin_program();
        const auto path = program_path().value();
        std::filesystem::remove(path);
        EXPECT_EQ(program_path(), path);
        test::say(path);
        return;
    }
    const auto copy = folder / "player";
    ASSERT_TRUE(copy_plain_file(program_path().value(), copy));
    const auto finished =
        run_program({.program = copy,
                     .arguments = {"--gtest_filter=Program.KnowsItsPathAfterItsFileWasReplaced"},
                     .environment = {{"QV_TEST_PART", "program"}}});
    ASSERT_TRUE(finished);
    EXPECT_EQ(finished->exit_code, 0);
    EXPECT_THAT(finished->output, testing::HasSubstr("said:" + copy.native() + "\n"));
}

// A shell starts this test again with the streams of each case, and hears on descriptor 9 what was found.
TEST(Program, KnowsItsStandardStreamsAndSendsThemToAFile) {
    const test::TemporaryFolder folder;
    if (test::played_part() == "program") {
        begin_program();
        const std::string kinds = std::to_string(static_cast<int>(standard_error_kind()));
        ASSERT_TRUE(append_to_file(environment_text("QV_TEST_KINDS").value(), kinds));
        const std::filesystem::path log = environment_text("QV_TEST_LOG").value();
        ASSERT_TRUE(send_output_to(File::open(log, OpenFor::creating).value()));
        log_line("to standard error");
        std::cout << "to standard output" << std::endl;
        ASSERT_TRUE(rename_path(log, log.native() + ".old"));
        log_line("after renaming");
        ::_exit(0);  // the test's own report is of no interest
    }
    struct Case {
        const char* streams;
        const char* kinds;
    };
    for (const Case& c :
         {Case{">&- 2>&-", "0"}, Case{"2>/dev/null | cat", "2"}, Case{"2>&1 >/dev/null | cat", "3"}}) {
        std::filesystem::remove(folder / "kinds");
        ASSERT_TRUE(replace_file(folder / "log", "earlier\n"));
        const auto finished = run_program(
            {.program = "/bin/sh",
             .arguments = {"-c", std::string("\"$0\" --gtest_filter=Program.KnowsItsStandard* ") + c.streams,
                           program_path().value()},
             .environment = {{"QV_TEST_PART", "program"},
                             {"TMPDIR", folder.path().native()},
                             {"QV_TEST_KINDS", (folder / "kinds").native()},
                             {"QV_TEST_LOG", (folder / "log").native()}}});
        ASSERT_TRUE(finished);
        EXPECT_EQ(read_file(folder / "kinds"), c.kinds) << c.streams;
        EXPECT_THAT(
            read_file(folder / "log.old").value(),
            testing::MatchesRegex("earlier\n(.*\n)*to standard error\nto standard output\nafter renaming\n"));
    }
}

TEST(Program, NamesTheUsersFoldersOnlyWhenNeitherIsNamed) {
    struct Case {
        std::optional<std::string> roaming, local, data, cache;
        std::optional<std::string> roaming_after, local_after;
    };
    for (const Case& c :
         {Case{{}, {}, {}, {}, "/home/v/.local/share", "/home/v/.cache"},
          Case{{}, {}, "/data", "relative", "/data", "/home/v/.cache"},
          Case{"/mine", {}, "/data", "/cache", "/mine", {}}, Case{{}, "", "/data", "/cache", {}, ""}}) {
        const test::TemporaryVariable variables[]{{"HOME", "/home/v"},
                                                  {"APPDATA", c.roaming},
                                                  {"LOCALAPPDATA", c.local},
                                                  {"XDG_DATA_HOME", c.data},
                                                  {"XDG_CACHE_HOME", c.cache}};
        name_user_folders();
        EXPECT_EQ(roaming_folder(), c.roaming_after);
        EXPECT_EQ(local_folder(), c.local_after);
    }
}

TEST(Program, ItsPrivateFoldersAreItsUsersAlone) {
    const test::TemporaryFolder folder;
    const test::TemporaryVariable temporary("TMPDIR", folder.path().native());
    const test::TemporaryVariable session("XDG_RUNTIME_DIR", (folder / "missing").native());
    const test::TemporaryVariable local("LOCALAPPDATA", (folder / "local").native());
    const auto made = temporary_folder().value();
    EXPECT_EQ(runtime_folder(), made);
    EXPECT_EQ(std::filesystem::status(made).permissions(), std::filesystem::perms::owner_all);
    std::filesystem::permissions(made, std::filesystem::perms::all);
    EXPECT_EQ(temporary_folder(), made);
    EXPECT_EQ(std::filesystem::status(made).permissions(), std::filesystem::perms::owner_all);

    std::filesystem::remove(made);
    std::filesystem::create_directory(folder / "elsewhere");
    std::filesystem::create_symlink(folder / "elsewhere", made);
    EXPECT_EQ(runtime_folder(), folder / "local/app.quorvane2/run");
    const test::TemporaryVariable gone("TMPDIR", (folder / "missing").native());
    EXPECT_EQ(temporary_folder(), folder / "local/app.quorvane2/run");
}

TEST(Program, OpensMoreFilesThanItsChildrenMay) {
    if (test::played_part() == "program") {
        begin_program();
        rlimit limit{};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        test::say(limit.rlim_cur > 100 ? "more" : "no more");
        test::say(run_program({.program = "/bin/sh", .arguments = {"-c", "ulimit -n"}})->output);
        return;
    }
    const std::string again = "ulimit -Sn 100; exec \"$0\" --gtest_filter=Program.OpensMore*";
    const auto finished = run_program({.program = "/bin/sh",
                                       .arguments = {"-c", again, program_path().value()},
                                       .environment = {{"QV_TEST_PART", "program"}}});
    EXPECT_THAT(finished->output, testing::HasSubstr("said:more\n\nsaid:100\n"));
}

}  // namespace
}  // namespace qv::platform
