#include "platform/files.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <optional>
#include <thread>

#include "platform/open_file.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

class Files : public testing::Test {
protected:
    // The names in a folder, each with a mark for what it is.
    static std::vector<std::string> names(const std::filesystem::path& path) {
        std::vector<std::string> names;
        const auto entries = list_folder(path).value();
        for (const auto& entry : entries) {
            names.push_back(entry.name() + " /@?"[static_cast<int>(entry.info->kind)]);
        }
        return names;
    }
    static mode_t mode(const std::filesystem::path& path) {
        struct stat status {};
        ::lstat(path.c_str(), &status);
        return status.st_mode & 0777;
    }

    test::TemporaryFolder folder_;
};

TEST_F(Files, ReplacingGivesNewContentAndPermissionsAndLeavesNothingElse) {
    const mode_t earlier = ::umask(022);
    const auto file = folder_ / "settings.json";
    ASSERT_TRUE(replace_file(file, "one"));
    EXPECT_EQ(mode(file), 0644U);
    ASSERT_TRUE(replace_file(file, "two", {.access = Access::owner_only, .durable = false}));
    EXPECT_EQ(mode(file), 0600U);
    ASSERT_TRUE(replace_file(file, "three", {.access = Access::program}));
    EXPECT_EQ(mode(file), 0755U);
    EXPECT_EQ(read_file(file), "three");
    if (::chown(file.c_str(), 1, 1) == 0) {  // as an administrator may
        ASSERT_TRUE(replace_file(file, "four", {.access = Access::owner_only}));
        struct stat status {};
        ::lstat(file.c_str(), &status);
        EXPECT_EQ(status.st_uid, 1U);
    }
    ::umask(earlier);

    ASSERT_TRUE(create_folder(folder_ / "taken"));
    EXPECT_FALSE(replace_file(folder_ / "taken", "four"));
    EXPECT_EQ(replace_file(folder_ / "missing" / "file", "four").error().kind(), ErrorKind::not_found);
    EXPECT_THAT(names(folder_.path()), UnorderedElementsAre("settings.json ", "taken/"));
}

TEST_F(Files, AFileBeingReplacedIsWholeWhenItsWriterIsKilled) {
    constexpr std::size_t length = 1'000'000;
    if (test::played_part() == "writer") {
        const std::filesystem::path file = environment_text("QV_TEST_FILE").value();
        ASSERT_TRUE(replace_file(file, std::string(length, 'a')));
        test::say("writing");
        for (char letter = 'b';; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1)) {
            ASSERT_TRUE(replace_file(file, std::string(length, letter), {.durable = false}));
        }
    }
    const auto file = folder_ / "state";
    for (int round = 0; round < 10; ++round) {
        test::SecondProcess writer("writer", {{"QV_TEST_FILE", file.native()}});
        ASSERT_EQ(writer.heard(), "writing");
        std::this_thread::sleep_for(std::chrono::microseconds(700 * round));
        writer.process().kill();
        writer.process().wait();
        const auto content = read_file(file).value();
        ASSERT_EQ(content, std::string(length, content.at(0)));
    }
    ASSERT_TRUE(create_file(folder_ / ".0123456789abcdef.new", "unfinished"));
    ASSERT_TRUE(create_file(folder_ / "notes.new", "somebody's"));
    remove_unfinished_files(folder_.path());
    EXPECT_THAT(names(folder_.path()), UnorderedElementsAre("state ", "notes.new "));
}

// The writer is held up after its last look at the file, as if it were frozen there.
TEST_F(Files, AWriterThatIsOutrunReplacesNothing) {
    const auto file = folder_ / "shared";
    const auto replace = [&](const char* text, std::function<bool()> still_current) {
        return replace_file(file, text, {.still_current = std::move(still_current)});
    };
    const auto yes = [] { return true; };
    const auto outrun_by = [&](auto other) {
        return replace("outrun", [&] {
            EXPECT_TRUE(other());
            return true;
        });
    };
    ASSERT_TRUE(create_file(folder_ / ".shared.old.0123456789abcdef.new", "of another file"));
    ASSERT_TRUE(create_file(folder_ / ".shared.0123456789abcdef.new", "of a killed writer"));
    EXPECT_EQ(outrun_by([&] { return replace("first", yes); }).error().kind(), ErrorKind::busy);
    EXPECT_EQ(read_file(file), "first");
    EXPECT_EQ(outrun_by([&] { return replace_file(file, "edited"); }).error().kind(), ErrorKind::busy);
    EXPECT_EQ(read_file(file), "edited");
    EXPECT_EQ(replace("stale", [] { return false; }).error().kind(), ErrorKind::busy);
    EXPECT_TRUE(outrun_by([&] { return replace_file(folder_ / "other", "not in the way"); }));
    EXPECT_EQ(read_file(file), "outrun");
    EXPECT_THAT(names(folder_.path()),
                UnorderedElementsAre("shared ", "other ", ".shared.old.0123456789abcdef.new "));
    remove_unfinished_files(folder_.path());
    EXPECT_THAT(names(folder_.path()), UnorderedElementsAre("shared ", "other "));
}

// It opens the file, perhaps with other programs' help, and writes a moment later.
TEST_F(Files, AnEditorThatHasOpenedTheFileIsNotOutrun) {
    const auto file = folder_ / "shared";
    const auto open_in_editor = [&] { return File::open(file, OpenFor::writing).value(); };
    const auto replace = [&](std::function<void()> before_exchange, bool yield_to_editors = true) {
        return replace_file(file, "player's",
                            {.still_current =
                                 [&] {
                                     before_exchange();
                                     return true;
                                 },
                             .yield_to_editors = yield_to_editors});
    };
    ASSERT_TRUE(create_file(file, "old"));
    std::optional<File> opened = open_in_editor();
    EXPECT_EQ(replace([] {}).error().kind(), ErrorKind::busy);
    ASSERT_TRUE(opened->write_at(0, "edited"));
    EXPECT_EQ(read_file(file), "edited");
    opened.reset();
    EXPECT_EQ(replace([&] { opened = open_in_editor(); }).error().kind(), ErrorKind::busy);
    ASSERT_TRUE(opened->write_at(0, "EDITED"));
    EXPECT_EQ(read_file(file), "EDITED");
    EXPECT_TRUE(replace([] {}, false));  // some programs never close it
    EXPECT_EQ(read_file(file), "player's");
    ASSERT_TRUE(remove_file(file));
    ASSERT_TRUE(link_path(folder_.path(), file));
    EXPECT_TRUE(replace([] {}));  // the link, without waiting for anybody
    EXPECT_EQ(read_file(file), "player's");
}

// Editors take no turns. What one has saved by the time that its save returns may be read and carried on, but
// must not be lost.
TEST_F(Files, AnEditorsSaveStandsInWhateverMomentItComes) {
    const auto file = folder_ / "shared";
    const auto draft = folder_ / "draft";
    const auto saved = [&] {
        const std::string text = read_file(file).value_or("");
        return text.substr(0, text.find(' '));
    };
    const std::jthread player([&](const std::stop_token& stop) {
        for (int n = 1; !stop.stop_requested(); ++n) {
            const std::string old = saved();
            const auto is_current = [&] { return saved() == old; };
            static_cast<void>(replace_file(file, old + " " + std::to_string(n),
                                           {.durable = false, .still_current = is_current}));
        }
    });
    std::vector<std::string> lost;
    for (int save = 1; save <= 3000; ++save) {
        const std::string text = std::to_string(save);
        ASSERT_TRUE(create_file(draft, text));
        if (save % 3 == 1) static_cast<void>(rename_path(file, folder_ / "backup"));
        if (save % 3 == 2) static_cast<void>(remove_file(file));
        ASSERT_TRUE(rename_path(draft, file));
        if (save % 2 == 0) continue;  // the next comes right behind
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        // The player may have it out just now, to put it back.
        if (!test::eventually([&] { return saved() == text; }, std::chrono::seconds(2)))
            lost.push_back(text + " became " + saved());
    }
    EXPECT_THAT(lost, testing::IsEmpty());
}

TEST_F(Files, CreatingNeverTouchesWhatExists) {
    ASSERT_TRUE(create_file(folder_ / "id", "first", Access::owner_only));
    EXPECT_EQ(create_file(folder_ / "id", "second").error().kind(), ErrorKind::already_exists);
    EXPECT_EQ(read_file(folder_ / "id"), "first");
    EXPECT_EQ(mode(folder_ / "id"), 0600U);
}

TEST_F(Files, ReadingKnowsItsLimitsAndRefusesWhatIsNoFile) {
    ASSERT_TRUE(create_file(folder_ / "ten", "0123456789"));
    EXPECT_EQ(read_file(folder_ / "ten", 10), "0123456789");
    EXPECT_EQ(read_file(folder_ / "ten", 9).error().kind(), ErrorKind::too_large);
    EXPECT_THAT(read_file("/proc/self/maps").value(), testing::HasSubstr("stack"));  // its size reads 0
    EXPECT_EQ(read_file("/proc/self/maps", 100).error().kind(), ErrorKind::too_large);

    EXPECT_EQ(read_file(folder_ / "none").error().message(), "No such file or directory (os error 2)");
    EXPECT_EQ(read_file(folder_.path()).error().message(), "Is a directory (os error 21)");
    ASSERT_EQ(::mkfifo((folder_ / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(read_file(folder_ / "pipe").error().message(), "not a plain file");
    EXPECT_EQ(read_file("/dev/zero").error().message(), "not a plain file");
}

TEST_F(Files, AppendedPiecesOfManyWritersStayWhole) {
    {
        std::vector<std::jthread> writers;
        for (char letter : {'a', 'b', 'c', 'd'}) {
            writers.emplace_back([&, letter] {
                for (int n = 0; n < 100; ++n) {
                    ASSERT_TRUE(append_to_file(folder_ / "log", std::string(99, letter) + "\n"));
                }
            });
        }
    }
    const auto log = read_file(folder_ / "log").value();
    ASSERT_EQ(log.size(), 40'000U);
    for (std::size_t at = 0; at < log.size(); at += 100) {
        ASSERT_EQ(log.substr(at, 100), std::string(99, log[at]) + "\n");
    }
}

TEST_F(Files, FoldersAreMadeWithTheirParentsAndMayExist) {
    const auto deep = folder_ / "a" / "b" / "c";
    ASSERT_TRUE(create_folders(deep, Access::owner_only));
    EXPECT_EQ(mode(folder_ / "a"), 0700U);
    EXPECT_TRUE(create_folders(deep));
    EXPECT_TRUE(create_folders(""));
    EXPECT_EQ(create_folder(deep).error().kind(), ErrorKind::already_exists);
    EXPECT_EQ(create_folder(folder_ / "x" / "y").error().kind(), ErrorKind::not_found);
    ASSERT_TRUE(create_file(folder_ / "file", ""));
    EXPECT_FALSE(create_folders(folder_ / "file"));
    EXPECT_FALSE(create_folders(folder_ / "file" / "below"));
}

TEST_F(Files, LinksCountAsWhatTheyAreOnlyWhenAskedTo) {
    ASSERT_TRUE(create_folder(folder_ / "real"));
    ASSERT_TRUE(link_path(folder_ / "real", folder_ / "link"));
    EXPECT_FALSE(link_path("relative", folder_ / "other"));
    std::filesystem::create_symlink("nowhere", folder_ / "broken");

    EXPECT_TRUE(is_folder(folder_ / "link"));
    EXPECT_FALSE(is_folder(folder_ / "link", Links::keep));
    EXPECT_FALSE(is_folder((folder_ / "link").native() + "/", Links::keep));
    EXPECT_FALSE(path_exists(folder_ / "broken"));
    EXPECT_TRUE(path_exists(folder_ / "broken", Links::keep));
    EXPECT_EQ(canonical_path(folder_ / "link"), std::filesystem::canonical(folder_ / "real"));
    EXPECT_EQ(canonical_path(folder_ / "broken").error().kind(), ErrorKind::not_found);
    EXPECT_THAT(names(folder_.path()), UnorderedElementsAre("real/", "link@", "broken@"));
}

TEST_F(Files, DeletingATreeLeavesAloneWhatItsLinksLeadTo) {
    ASSERT_TRUE(create_folders(folder_ / "kept"));
    ASSERT_TRUE(create_file(folder_ / "kept" / "film", "x"));
    for (const char* link : {"a", "b"}) ASSERT_TRUE(link_path(folder_ / "kept", folder_ / link));
    ASSERT_TRUE(create_folders(folder_ / "tree" / "below"));
    ASSERT_TRUE(link_path(folder_ / "kept", folder_ / "tree" / "below" / "link"));

    EXPECT_TRUE(remove_tree(folder_ / "tree"));
    EXPECT_TRUE(remove_tree(folder_ / "a"));
    EXPECT_TRUE(remove_tree((folder_ / "b").native() + "/"));
    EXPECT_EQ(remove_tree(folder_ / "a").error().kind(), ErrorKind::not_found);
    EXPECT_FALSE(remove_empty_folder(folder_ / "kept"));
    EXPECT_THAT(names(folder_.path()), ElementsAre("kept/"));
    EXPECT_THAT(names(folder_ / "kept"), ElementsAre("film "));
}

TEST_F(Files, RenamingReplacesFilesButNoFoldersInUse) {
    ASSERT_TRUE(create_file(folder_ / "old", "old"));
    ASSERT_TRUE(create_file(folder_ / "new", "new"));
    ASSERT_TRUE(create_folders(folder_ / "empty"));
    ASSERT_TRUE(create_folders(folder_ / "full" / "below"));
    EXPECT_TRUE(rename_path(folder_ / "new", folder_ / "old"));
    EXPECT_EQ(read_file(folder_ / "old"), "new");
    EXPECT_FALSE(rename_path(folder_ / "empty", folder_ / "full"));
    EXPECT_TRUE(rename_path(folder_ / "full", folder_ / "empty"));
    EXPECT_EQ(rename_path(folder_ / "new", folder_ / "x").error().kind(), ErrorKind::not_found);
    EXPECT_NE(rename_path(folder_ / "old", folder_ / "x" / "y").error().kind(), ErrorKind::not_found);
}

TEST_F(Files, CopiesOfTreesAreCompleteAndFinite) {
    ASSERT_TRUE(create_folders(folder_ / "from" / "below"));
    ASSERT_TRUE(create_file(folder_ / "from" / "file", "new"));
    ASSERT_TRUE(create_file(folder_ / "outside", "linked"));
    std::filesystem::create_symlink(folder_ / "outside", folder_ / "from" / "below" / "link");
    std::filesystem::create_symlink("nowhere", folder_ / "from" / "broken");
    ASSERT_TRUE(link_path(folder_ / "from", folder_ / "from" / "below" / "loop"));
    ASSERT_TRUE(create_folders(folder_ / "to"));
    ASSERT_TRUE(create_file(folder_ / "to" / "file", "old"));
    ASSERT_TRUE(create_file(folder_ / "to" / "other", "stays"));

    ASSERT_TRUE(copy_tree(folder_ / "from", folder_ / "to"));
    EXPECT_THAT(names(folder_ / "to"), UnorderedElementsAre("file ", "other ", "below/"));
    EXPECT_THAT(names(folder_ / "to" / "below"), ElementsAre("link "));
    EXPECT_EQ(read_file(folder_ / "to" / "file"), "new");
    EXPECT_EQ(read_file(folder_ / "to" / "below" / "link"), "linked");

    ASSERT_TRUE(copy_tree(folder_ / "from", folder_ / "from" / "below" / "copy"));
    EXPECT_THAT(names(folder_ / "from" / "below" / "copy"), UnorderedElementsAre("file ", "below/"));
    EXPECT_EQ(copy_tree(folder_ / "missing", folder_ / "to").error().kind(), ErrorKind::not_found);
}

TEST_F(Files, ACopyThatFillsTheDiskFails) {
    RUN_IN_OWN_NETWORK();
    test::configure_network(
        fmt::format("mkdir {0}; mount -t tmpfs -o size=64k tmpfs {0}", (folder_ / "disk").native()));
    ASSERT_TRUE(create_file(folder_ / "film", std::string(1 << 20, 'x')));
    EXPECT_EQ(copy_plain_file(folder_ / "film", folder_ / "disk" / "film").error().kind(),
              ErrorKind::no_space);
}

TEST_F(Files, KnowsTheDiskOfAPath) {
    EXPECT_GT(free_space(folder_.path()).value(), 0U);
    EXPECT_EQ(free_space(folder_ / "missing").error().kind(), ErrorKind::not_found);
}

TEST_F(Files, TimesTellTheLastChange) {
    const auto file = folder_ / "file";
    ASSERT_TRUE(create_file(file, ""));
    const timespec long_ago[2]{{-5, 250'000'000}, {-5, 250'000'000}};
    ASSERT_EQ(::utimensat(AT_FDCWD, file.c_str(), long_ago, 0), 0);
    EXPECT_EQ(file_info(file)->modified.time_since_epoch(), std::chrono::milliseconds(-4750));
    ASSERT_TRUE(set_modified_now(file));
    EXPECT_LT(std::chrono::system_clock::now() - file_info(file)->modified, std::chrono::minutes(1));
}

}  // namespace
}  // namespace qv::platform
