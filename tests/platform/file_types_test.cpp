#include "platform/file_types.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/eventually.h"
#include "tests/support/results.h"
#include "tests/support/scratch_desktop.h"
#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

using testing::HasSubstr;
using testing::Not;

struct FileTypes : testing::Test {
    FileTypes() { desktop.install("other", "true %U", {"video/x-matroska", "video/mp4", "audio/mpeg"}); }

    test::TemporaryFolder home;
    test::ScratchDesktop desktop{home.path()};
    OfferedProgram offered{.id = "ours",
                           .name = "Test Player",
                           .program = "/bin/true",
                           .opens = {"mkv", "mp4", "avi", "ts", "qvtest", "mp3", "magnet:", "no-such-thing"},
                           .opens_first = {"mkv", "mp4", "avi", "ts", "qvtest"},
                           .new_types = {{"qvtest", "application/x-qvtest", "Tests & trials"}}};
};

TEST_F(FileTypes, OnlyWhatIsOpenedFirstChangesHandsAndWithdrawingGivesItBack) {
    desktop.write_machine("applications/mimeapps.list", "[Default Applications]\nvideo/mp4=other.desktop\n");
    ASSERT_OK(create_file(home / "a.qvtest", "text"));
    const auto type_of_new_file = [&] {
        return desktop.run("gio", {"info", "-a", "standard::content-type", (home / "a.qvtest").native()});
    };
    ASSERT_OK(offer_program(offered));
    ASSERT_OK(offer_program(offered));
    EXPECT_TRUE(is_offered("ours", "/bin/true"));
    EXPECT_FALSE(is_offered("ours", "/bin/false"));
    for (const char* type : {"video/x-matroska", "video/mp4", "video/mp2t", "x-scheme-handler/magnet"}) {
        EXPECT_EQ(desktop.opener_of(type), "ours.desktop") << type;
    }
    EXPECT_EQ(desktop.opener_of("text/vnd.trolltech.linguist"), "");  // which also ends in ".ts"
    EXPECT_EQ(desktop.opener_of("audio/mpeg"), "other.desktop");
    EXPECT_THAT(desktop.run("gio", {"mime", "audio/mpeg"}), HasSubstr("ours.desktop"));
    EXPECT_THAT(type_of_new_file(), HasSubstr("application/x-qvtest"));
    EXPECT_EQ(desktop.opener_of("application/x-qvtest"), "ours.desktop");

    ASSERT_OK(withdraw_program("ours"));
    ASSERT_OK(withdraw_program("ours"));
    EXPECT_FALSE(is_offered("ours", "/bin/true"));
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), "other.desktop");
    EXPECT_EQ(desktop.run("xdg-mime", {"query", "default", "video/mp4"}), "other.desktop\n");
    EXPECT_THAT(read_file(desktop.user_list()).value(), Not(HasSubstr(".desktop")));
    EXPECT_THAT(type_of_new_file(), HasSubstr("text/plain"));
}

TEST_F(FileTypes, TheViewersChoicesOutlastEveryOffer) {
    // The list is a link into the viewer's repository, and names AVI by an alias.
    const std::string chosen =
        "# mine\n\n[Default Applications]\nvideo/x-matroska=other.desktop\nvideo/avi=other.desktop\n";
    ASSERT_OK(
        create_file(home / "dotfiles", chosen + "\n[Removed Associations]\nvideo/mp2t=ours.desktop;\n"));
    std::filesystem::create_symlink(home / "dotfiles", desktop.user_list());
    ASSERT_OK(offer_program(offered));
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), "other.desktop");
    EXPECT_EQ(desktop.opener_of("video/x-msvideo"), "other.desktop");
    EXPECT_EQ(desktop.opener_of("video/mp2t"), "");
    EXPECT_EQ(desktop.opener_of("video/mp4"), "ours.desktop");
    EXPECT_TRUE(std::filesystem::is_symlink(desktop.user_list()));
    EXPECT_THAT(read_file(desktop.user_list()).value(), testing::StartsWith(chosen));

    desktop.run("gio", {"mime", "video/mp4", "other.desktop"});
    desktop.run("gio", {"mime", "audio/mpeg", "ours.desktop"});
    ASSERT_OK(offer_program(offered));  // an update
    EXPECT_EQ(desktop.opener_of("video/mp4"), "other.desktop");
    EXPECT_EQ(desktop.opener_of("audio/mpeg"), "ours.desktop");

    ASSERT_OK(withdraw_program("ours"));
    EXPECT_THAT(read_file(desktop.user_list()).value(), HasSubstr("video/mp4=other.desktop\n"));
    EXPECT_EQ(desktop.opener_of("audio/mpeg"), "other.desktop");
}

TEST_F(FileTypes, ADefaultThatTheViewerHasTakenOutDoesNotComeBack) {
    ASSERT_OK(offer_program(offered));
    ASSERT_OK(
        replace_file(desktop.user_list(), "[Added Associations]\nvideo/mp4=other.desktop;ours.desktop;\n"));
    ASSERT_OK(offer_program(offered));
    EXPECT_EQ(desktop.opener_of("video/mp4"), "other.desktop");
}

TEST_F(FileTypes, ATypeThatFollowsItsParentStaysWithTheParentsProgram) {
    desktop.install("jukebox", "true %U", {"audio/mp4", "video/ogg"});
    ASSERT_OK(create_file(desktop.user_list(),
                          "[Default Applications]\naudio/ogg=other.desktop\nvideo/mp4=other.desktop\n"));
    offered.opens = {"ogg", "opus", "m4a", "m4b", "mp4", "3gp", "ogv", "ogm"};
    offered.opens_first = {"mp4", "3gp", "ogv", "ogm"};
    for (int offer = 0; offer < 2; ++offer) {
        ASSERT_OK(offer_program(offered));
        EXPECT_EQ(desktop.opener_of("audio/x-opus+ogg"), "other.desktop");
        EXPECT_EQ(desktop.opener_of("audio/x-m4b"), "jukebox.desktop");
        EXPECT_EQ(desktop.opener_of("video/3gpp"), "other.desktop");
        EXPECT_EQ(desktop.opener_of("video/x-ogm+ogg"), "ours.desktop");
    }
    EXPECT_THAT(desktop.run("gio", {"mime", "audio/x-opus+ogg"}), HasSubstr("ours.desktop"));
}

TEST_F(FileTypes, WhatIsOnlyOfferedStaysAnothersInTheEyesOfXdgOpenToo) {
    // Without a cache of the machine's entries, or with one of the user's, it looks at the user's first.
    std::filesystem::remove(home / "machine/applications/mimeinfo.cache");
    ASSERT_OK(offer_program(offered));
    EXPECT_EQ(desktop.run("xdg-mime", {"query", "default", "audio/mpeg"}), "other.desktop\n");
    EXPECT_EQ(desktop.run("xdg-mime", {"query", "default", "x-scheme-handler/magnet"}), "ours.desktop\n");
}

TEST_F(FileTypes, ABrokenListIsNotWrittenOver) {
    const std::string broken = "[Default Applications]\nvideo/mp4=other.desktop\n<<<<<<< HEAD\n";
    ASSERT_OK(create_file(desktop.user_list(), broken));
    EXPECT_THAT(test::failure_of(offer_program(offered)), HasSubstr("mimeapps.list: "));
    EXPECT_EQ(read_file(desktop.user_list()).value(), broken);
}

TEST_F(FileTypes, AProgramOfAnyNameIsStarted) {
    const auto film = home / "a film.mkv";
    ASSERT_OK(create_file(film, "\x1a\x45\xdf\xa3"));
    for (const char* name : {"the \"$HOME\" \\ player", "100%U"}) {
        offered.program = home / name;
        ASSERT_OK(create_file(offered.program, "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"$0.opened\"\n",
                              Access::program));
        ASSERT_OK(offer_program(offered));
        desktop.run("gio", {"open", film.native()});
        EXPECT_TRUE(test::eventually([&] {
            return read_file(offered.program.native() + ".opened").value_or("").ends_with("film.mkv\n");
        })) << name;
    }
}

}  // namespace
}  // namespace qv::platform
