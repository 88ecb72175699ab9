#include "host/storage.h"
#include "base/text_parsing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <future>
#include <optional>
#include <thread>

#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "tests/support/another_user.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/full_disk.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_folder.h"

namespace qv::host {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class StorageTest : public testing::Test {
protected:
    const test::TemporaryFolder home;
    const std::filesystem::path& folder = home.path();
    const std::filesystem::path file = folder / storage_file_name;
};

TEST_F(StorageTest, KeepsTextsInTheirOrderWithWhatOthersPutThere) {
    ASSERT_TRUE(platform::replace_file(file, std::string(byte_order_mark) +
                                                 R"({"format":"quorvane-2/storage","version":1,"entries":)"
                                                 R"([["a","1"],{"odd":true},["a","2"],["gone","x"]]})"));
    const auto storage = Storage::open(folder);
    EXPECT_EQ(storage->get("a"), "1");
    EXPECT_EQ(storage->get("missing"), std::nullopt);
    storage->set("new", "é \"quoted\"");
    storage->set("a", "3");
    storage->remove("gone");
    storage->flush();
    EXPECT_THAT(*platform::read_file(file),
                StartsWith(R"({"format":"quorvane-2/storage","version":1,"entries":)"
                           R"([["a","3"],{"odd":true},["a","2"],["new","é \"quoted\""]],)"));
    EXPECT_EQ(Storage::open(folder)->get("new"), "é \"quoted\"");
    for (int entry = 0; entry < 2; ++entry) {
        storage->remove("a");
        storage->flush();
    }
    EXPECT_EQ(Storage::open(folder)->get("a"), std::nullopt);
}

TEST_F(StorageTest, SavesByItself) {
    const auto storage = Storage::open(folder);
    for (int number = 0; number < 1000; ++number) storage->set("position", std::to_string(number));
    ASSERT_TRUE(test::eventually([&] { return platform::path_exists(file); }));
    EXPECT_THAT(*platform::read_file(file), HasSubstr(R"([["position","999"]])"));
}

TEST_F(StorageTest, TwoRunsKeepEachOthersChanges) {
    ASSERT_TRUE(platform::replace_file(
        file, R"({"format":"quorvane-2/storage","version":1,"entries":)"
              R"([["volume","1"],["theme","1"],["gone","1"],["twice","1"],["twice","2"]]})"));
    const auto one = Storage::open(folder);
    const auto other = Storage::open(folder);
    one->set("volume", "2");
    one->remove("gone");
    one->flush();
    other->set("theme", "2");
    other->flush();
    one->begin_transaction();
    one->set("volume", "3");
    while (one->get("twice")) one->remove("twice");
    one->commit_transaction("record", 7);
    one->flush();
    EXPECT_THAT(*platform::read_file(file),
                AllOf(HasSubstr(R"("entries":[["volume","3"],["theme","2"]])"), HasSubstr(R"("record":7)")));
    for (const char* key : {"volume", "theme"}) one->remove(key);
    one->flush();
    other->set("new", "1");  // an empty storage has not been deleted
    other->flush();
    EXPECT_THAT(*platform::read_file(file), HasSubstr(R"("entries":[["new","1"]])"));
    ASSERT_TRUE(platform::remove_file(file));
    other->set("theme", "3");  // all that it knows is better than this alone
    other->flush();
    EXPECT_THAT(*platform::read_file(file), HasSubstr(R"([["volume","1"],["theme","3"])"));
}

// One that could not write for a while keeps what the other has stored since then.
TEST_F(StorageTest, TheNewestChangeOfTwoRunsStandsAfterAFullDisk) {
    const auto one = Storage::open(folder);
    one->set("volume", "1");
    one->flush();
    const auto other = Storage::open(folder);
    {
        const test::FullDisk full;
        one->set("long", std::string(10000, 'x'));
        for (const char* key : {"volume", "theme", "speed"}) one->set(key, "2");
        one->flush();
    }
    for (const char* key : {"volume", "speed"}) other->set(key, "3");
    other->flush();
    one->set("speed", "4");
    one->flush();
    const auto saved = Storage::open(folder);
    EXPECT_EQ(saved->get("volume"), "3");
    EXPECT_EQ(saved->get("theme"), "2");
    EXPECT_EQ(saved->get("speed"), "4");
}

TEST_F(StorageTest, TheNewestChangeStandsAfterAFullDiskAlsoWhenTheFileIsAsBeforeOrDeleted) {
    const auto one = Storage::open(folder);
    one->set("theme", "dark");
    one->flush();
    const auto other = Storage::open(folder);
    other->set("theme", "light");
    other->flush();
    {
        const test::FullDisk full;
        one->set("long", std::string(10000, 'x'));
        one->set("theme", "blue");
        one->flush();
    }
    other->set("theme", "dark");
    other->flush();
    one->flush();
    EXPECT_EQ(Storage::open(folder)->get("theme"), "dark");

    ASSERT_TRUE(platform::remove_file(file));
    {
        const test::FullDisk full;
        one->set("theme", "green");
        one->flush();
    }
    other->set("volume", "1");  // writes the file anew, with the older theme
    other->flush();
    one->flush();
    EXPECT_EQ(Storage::open(folder)->get("theme"), "green");

    for (const std::string theme : {"red", "black"}) {
        {
            const test::FullDisk full;
            one->set("long", std::string(10000, theme[0]));
            one->set("theme", theme);
            one->flush();
            ASSERT_TRUE(platform::remove_file(file));                            // only now
            const auto writer = theme == "red" ? other : Storage::open(folder);  // the second knows no file
            writer->set("volume", theme);                                        // for which there is room
            writer->flush();
        }
        one->flush();
        EXPECT_EQ(Storage::open(folder)->get("theme"), theme);
    }
}

// However it came that the file was written anew by a run that did not know the newest change.
TEST_F(StorageTest, TheNewestChangeOfTwoRunsStandsAfterTheFileWasDeleted) {
    const auto one = Storage::open(folder);
    one->set("theme", "dark");
    one->set("private film", "1");
    one->flush();
    const auto other = Storage::open(folder);
    {
        const test::FullDisk full;
        one->set("long", std::string(10000, 'x'));
        one->set("theme", "blue");
        one->flush();
    }
    ASSERT_TRUE(platform::remove_file(file));
    other->set("theme", "light");
    other->flush();
    one->flush();  // "blue" has waited, and is older
    EXPECT_EQ(Storage::open(folder)->get("theme"), "light");

    other->remove("private film");
    other->flush();
    ASSERT_TRUE(platform::remove_file(file));
    one->set("volume", "1");  // writes the file anew, with what it knows of the rest
    one->flush();
    EXPECT_EQ(Storage::open(folder)->get("theme"), "blue");
    other->close();
    const auto saved = Storage::open(folder);
    EXPECT_EQ(saved->get("theme"), "light");
    EXPECT_EQ(saved->get("volume"), "1");
    EXPECT_THAT(*platform::read_file(file), Not(HasSubstr("private film")));  // not even for when it went
}

// As in a virtual machine that was set back.
TEST_F(StorageTest, SavesAChangeThoughTheFileKnowsOneFromTheFuture) {
    HostStorageFile known{.entries = {JsonArray{"theme", "dark"}}, .others = {}};
    ChangeTimes times(known.others);
    times.set("theme", platform::Clock::now() + 1h);
    times.put_into(known.others);
    ASSERT_TRUE(known.write(folder));
    const auto storage = Storage::open(folder);
    storage->set("theme", "light");
    storage->flush();
    EXPECT_EQ(Storage::open(folder)->get("theme"), "light");
}

TEST_F(StorageTest, RunsKeepEachOthersChangesWhileAFrozenOneHoldsTheLock) {
    const auto quick = Storage::open(folder);
    quick->set("quick", "0");
    quick->flush();
    const auto time = std::filesystem::last_write_time(file);
    const auto frozen = platform::FileLock::try_exclusive(folder / "storage.lock");
    const auto slow = Storage::open(folder);
    slow->set("slow", std::string(30'000'000, 'x'));
    quick->set("quick", "1");
    const auto writing = std::async(std::launch::async, [&] { slow->flush(); });
    std::this_thread::sleep_for(200ms);  // it gives up on the lock while the other writes
    quick->flush();
    std::filesystem::last_write_time(file, time);  // a disk may count in steps of seconds
    writing.wait();
    const auto saved = Storage::open(folder);
    EXPECT_EQ(saved->get("quick"), "1");
    EXPECT_TRUE(saved->get("slow"));
}

TEST_F(StorageTest, MovesAsideWhatItCannotRead) {
    const char* const broken[] = {"{\"format\":\"quorv",
                                  R"({"format":"quorvane-2/storage","version":2,"entries":[]})",
                                  R"({"format":"quorvane-2/storage","version":1})", ""};
    int number = 0;
    for (const char* text : broken) {
        ASSERT_TRUE(platform::replace_file(file, text));
        testing::internal::CaptureStderr();
        const auto storage = Storage::open(folder);
        EXPECT_THAT(testing::internal::GetCapturedStderr(),
                    ContainsRegex("cannot be used and is now localStorage"));
        storage->set("a", "1");
        storage->flush();
        const auto aside = "localStorage.broken-" + std::to_string(++number) + ".json";
        EXPECT_EQ(*platform::read_file(folder / aside), text);
        EXPECT_EQ(Storage::open(folder)->get("a"), "1");

        // Damaged in an editor while the run goes on, which knows everything.
        ASSERT_TRUE(platform::replace_file(file, text));
        storage->set("b", "2");
        storage->flush();
        const auto edited = "localStorage.broken-" + std::to_string(++number) + ".json";
        EXPECT_EQ(platform::read_file(folder / edited).value_or("none"), text);
        EXPECT_EQ(Storage::open(folder)->get("a"), "1");
        EXPECT_EQ(Storage::open(folder)->get("b"), "2");
    }

    std::filesystem::resize_file(file, std::uintmax_t{1} << 40);  // more than there is memory for
    EXPECT_EQ(Storage::open(folder)->get("a"), std::nullopt);
    EXPECT_FALSE(platform::path_exists(file));
}

// As when the viewer edits it as the administrator while the player runs.
TEST_F(StorageTest, MovesAsideWhatAnotherUserHasSaved) {
    if (::geteuid() != 0) GTEST_SKIP() << "only the administrator can play another user";
    std::filesystem::permissions(folder, std::filesystem::perms::all);
    const auto storage = Storage::open(folder);
    ASSERT_TRUE(platform::create_file(file, "the viewer's", platform::Access::owner_only));
    test::as_another_user([&] {
        storage->set("a", "1");
        storage->flush();
    });
    EXPECT_EQ(platform::read_file(folder / "localStorage.broken-1.json").value_or("none"), "the viewer's");
    EXPECT_EQ(Storage::open(folder)->get("a"), "1");
}

// As on a network share that comes back, or when all files that may be open are.
TEST_F(StorageTest, KeepsWhatCannotBeReadForAMoment) {
    test::run_in_fresh_process([&] {
        Storage::open(folder)->set("a", "1");
        ASSERT_TRUE(test::eventually([&] { return platform::path_exists(file); }));
        rlimit limit{};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        const rlimit none{0, limit.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &none);
        const std::jthread later([&] {
            std::this_thread::sleep_for(500ms);
            ::setrlimit(RLIMIT_NOFILE, &limit);
        });
        EXPECT_EQ(Storage::open(folder)->get("a"), "1");
    });
}

// Most editors empty it first, and a copy may come slowly.
TEST_F(StorageTest, KeepsWhatAnEditorSavesAsThePlayerStarts) {
    ASSERT_TRUE(platform::create_file(file, ""));
    const std::jthread editor([&] {
        std::this_thread::sleep_for(50ms);
        std::ofstream copy(file);
        copy << R"({"format":"quorvane-2/storage",)" << std::flush;
        std::this_thread::sleep_for(500ms);
        copy << R"("version":1,"entries":[["a","1"]]})";
    });
    EXPECT_EQ(Storage::open(folder)->get("a"), "1");
}

TEST_F(StorageTest, GivesAnEditorTimeToWriteWhatItHasOpened) {
    const auto storage = Storage::open(folder);
    storage->set("a", "1");
    storage->flush();
    std::optional editor(platform::File::open(file, platform::OpenFor::writing).value());
    storage->set("b", "2");
    const auto saved = std::async(std::launch::async, [&] { storage->flush(); });
    EXPECT_EQ(saved.wait_for(100ms), std::future_status::timeout);
    ASSERT_TRUE(editor->resize(0));
    ASSERT_TRUE(
        editor->write_at(0, R"({"format":"quorvane-2/storage","version":1,"entries":[["a","edited"]]})"));
    editor.reset();
    saved.wait();
    const auto next = Storage::open(folder);
    EXPECT_EQ(next->get("a"), "edited");
    EXPECT_EQ(next->get("b"), "2");
}

// The end waits for none of them: a frozen run with the lock, and a program that never closes the file.
TEST_F(StorageTest, KeepsWhatIsWrittenAfterTheEndToAFileThatStaysOpen) {
    const auto storage = Storage::open(folder);
    storage->set("a", "1");
    storage->flush();
    const auto frozen = platform::FileLock::try_exclusive(folder / "storage.lock");
    const auto opened = platform::File::open(file, platform::OpenFor::writing);
    storage->set("b", "2");
    const auto start = platform::Clock::now();
    EXPECT_TRUE(storage->close());
    EXPECT_LT(platform::Clock::now() - start, 4s);
    ASSERT_TRUE(opened->write_at(0, "edited"));
    EXPECT_THAT(platform::read_file(folder / "localStorage.broken-1.json").value_or("none"),
                StartsWith("edited"));
    const auto next = Storage::open(folder);
    EXPECT_EQ(next->get("a"), "1");
    EXPECT_EQ(next->get("b"), "2");
    next->set("c", "3");
    next->flush();  // the new file is nobody else's
    EXPECT_FALSE(platform::path_exists(folder / "localStorage.broken-2.json"));
}

TEST_F(StorageTest, NeverLosesToAProgramThatWritesAllTheTime) {
    const auto storage = Storage::open(folder);
    storage->set("a", "1");
    storage->flush();
    const std::jthread program([&](const std::stop_token& stop) {
        for (char space = ' '; !stop.stop_requested(); space = space == ' ' ? '\n' : ' ') {
            const auto opened = platform::File::open(file, platform::OpenFor::writing);
            if (opened) static_cast<void>(opened->write_at(opened->info()->size, std::string(1, space)));
        }
    });
    storage->set("b", "2");
    EXPECT_TRUE(storage->close());
    EXPECT_EQ(Storage::open(folder)->get("b"), "2");
}

TEST_F(StorageTest, ReportsWhenTheDiskHasEverything) {
    const auto storage = Storage::open(folder);
    std::promise<std::string> content;
    storage->set("a", "1");
    storage->when_saved([&] { content.set_value(platform::read_file(file).value()); });
    EXPECT_THAT(content.get_future().get(), HasSubstr(R"(["a","1"])"));
    std::promise<void> at_once;  // nothing is left to write
    storage->when_saved([&] { at_once.set_value(); });
    at_once.get_future().get();
}

// As on a memory stick that was pulled out: nothing is lost, and the end waits for nothing.
TEST_F(StorageTest, EndsWellWhenEverythingWasSavedAndTheFileCannotBeReadAnyMore) {
    const auto storage = Storage::open(folder);
    storage->set("a", "1");
    storage->flush();
    ASSERT_TRUE(platform::remove_file(file));
    ASSERT_TRUE(platform::create_folder(file));
    EXPECT_TRUE(storage->close());
}

TEST_F(StorageTest, SavesEverythingThoughAScriptTakesATurnWhileTheDiskKeepsTheEndWaiting) {
    test::run_in_fresh_process([&] {
        test::SilentDisk disk(folder);
        const auto storage = Storage::open(folder);
        storage->set("a", "1");
        disk.fall_silent();
        auto saved = std::async(std::launch::async, [&] { return storage->close(); });
        std::this_thread::sleep_for(50ms);
        storage->begin_transaction();
        disk.answer();
        EXPECT_TRUE(saved.get());
        EXPECT_EQ(Storage::open(folder)->get("a"), "1");
    });
}

TEST_F(StorageTest, LeavesTheFileToOthersOnceItIsClosed) {
    const auto storage = Storage::open(folder);
    storage->set("a", "1");
    storage->close();
    const std::string saved = *platform::read_file(file);
    EXPECT_THAT(saved, HasSubstr(R"(["a","1"])"));
    storage->set("a", "2");
    storage->flush();
    EXPECT_EQ(*platform::read_file(file), saved);
}

// A disk that takes no more leaves the last file whole, and the viewer is told once.
TEST_F(StorageTest, AFullDiskLosesNothing) {
    const auto storage = Storage::open(folder);
    storage->set("a", "1");
    storage->flush();
    const std::string before = *platform::read_file(file);

    std::optional<test::FullDisk> full(std::in_place);
    testing::internal::CaptureStderr();
    for (const char* letter : {"b", "c"}) {
        storage->set(letter, std::string(10000, 'x'));
        storage->flush();
    }
    std::this_thread::sleep_for(500ms);  // until the storage has tried by itself, too
    const std::string meanwhile = *platform::read_file(file);
    full.reset();

    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_THAT(told, HasSubstr("cannot be saved"));
    EXPECT_EQ(std::ranges::count(told, '\n'), 1) << told;
    EXPECT_EQ(meanwhile, before);
    EXPECT_TRUE(test::eventually(
        [&] { return Storage::open(folder)->get("c") == std::string(10000, 'x'); }));  // by itself
}

}  // namespace
}  // namespace qv::host
