#include "src/guests/guest_changes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <future>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include <fmt/format.h>

#include "host/storage_file.h"
#include "platform/files.h"
#include "src/guests/storage_owner.h"
#include "src/guests/waiting_changes.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/full_disk.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// A window that was opened from the player of the folder `data`, which does not run.
class GuestChanges : public testing::Test {
protected:
    // What the window hears, or why its changes still wait.
    static std::string save(const std::string& changes) {
        testing::internal::CaptureStderr();
        const auto saved = save_guest_changes_now(changes);
        const std::string logged = testing::internal::GetCapturedStderr();
        if (!saved) {
            EXPECT_THAT(logged, HasSubstr(saved.error().message() + "\n"));
            return saved.error().message();
        }
        return logged.empty() ? "saved" : logged.substr(logged.find("wait for"));
    }
    // Numbers only rise in a process, so every batch takes the next one.
    static std::string batch(const std::string& key, const std::string& value) {
        static int number = 0;
        return fmt::format(R"({{"n":{},"changes":[{{"k":"{}","v":"{}"}}]}})", ++number, key, value);
    }
    std::string stored() const { return platform::read_file(data / "localStorage.json").value_or("none"); }
    // The rest may name batches.
    static auto holds(const std::string& entries) { return HasSubstr(R"("version":1,"entries":)" + entries); }

    test::TemporaryFolder folder;
    const std::filesystem::path data = folder.path();
    test::TemporaryVariable guest{"QV_GUEST_DIR", (folder / "guest").native()};
    test::TemporaryVariable origin{"QV_GUEST_ORIGIN", data.native()};
};

TEST_F(GuestChanges, GoIntoTheFileWhenNoPlayerRuns) {
    const std::string first = batch("a", "1");
    EXPECT_EQ(save(first), "saved");
    EXPECT_THAT(stored(), holds(R"([["a","1"]])"));
    ASSERT_TRUE(platform::remove_file(data / "localStorage.json"));
    EXPECT_EQ(save(first), "saved");  // it has been
    EXPECT_EQ(stored(), "none");
    EXPECT_EQ(save(R"({"changes":[{"k":"a","v":"2"}]})"), "saved");
    EXPECT_THAT(stored(), holds(R"([["a","2"]])"));
    EXPECT_TRUE(claim_storage_owner(data, StorageClaim::exclusive));
}

TEST_F(GuestChanges, WaitWhileTheStorageCannotBeWritten) {
    {
        const auto player = claim_storage_owner(data, StorageClaim::shared);
        EXPECT_EQ(save(batch("a", "1")), "saved");  // that player takes them over
        EXPECT_EQ(stored(), "none");
    }
    for (const auto& [text, reason] : std::initializer_list<std::pair<std::string, std::string>>{
             {R"({"format":"quorvane-2/storage","version":1.0,"entries":[]})",
              "not a file this version writes"},
             {R"({"format":"other/storage","version":1,"entries":[]})", "not a file this version writes"},
             {R"({"format":"quorvane-2/storage","version":1,"entries":{}})", "no entries"}}) {
        ASSERT_TRUE(platform::replace_file(data / "localStorage.json", text));
        EXPECT_EQ(save(batch("a", "2")), "wait for the next player: " + reason + "\n");
        EXPECT_EQ(stored(), text);
    }
    ASSERT_TRUE(platform::remove_file(data / "localStorage.json"));
    EXPECT_EQ(save(batch("c", "3")), "saved");
    EXPECT_THAT(stored(), holds(R"([["a","2"],["c","3"]])"));
}

// A batch that could not be left may be sent again under its number.
TEST_F(GuestChanges, StayWithTheWindowWhenTheyCannotBeLeft) {
    const std::string changes = batch("a", std::string(10000, 'x'));
    {
        const test::FullDisk full;
        EXPECT_EQ(save(changes), "storage: File too large (os error 27)");
    }
    EXPECT_EQ(stored(), "none");
    EXPECT_EQ(save(changes), "saved");
    EXPECT_THAT(stored(), holds(R"([["a","xxx)"));
    EXPECT_THAT(save("no JSON"), testing::StartsWith("changes: "));
    const test::TemporaryVariable read_only("QV_GUEST_ORIGIN", "/sys");
    EXPECT_THAT(save(batch("a", "1")), testing::StartsWith("storage: "));
    const test::TemporaryVariable first_player("QV_GUEST_DIR", "");
    EXPECT_EQ(send_guest_changes(changes)().error().message(), "not a window opened by another");
}

TEST_F(GuestChanges, HoldUpNoClosingWindowWhileTheDiskIsSilent) {
    test::run_in_fresh_process([&] {
        test::SilentDisk disk(data);
        const std::string changes = batch("a", "1");
        disk.fall_silent();
        EXPECT_EQ(save(changes), "the disk of " + data.native() + " does not answer");
        disk.answer();
        EXPECT_TRUE(test::eventually([&] { return stored().find(R"([["a","1"]])") != std::string::npos; }));
    });
}

TEST_F(GuestChanges, CountInTheOrderInWhichTheyWereSent) {
    auto first = send_guest_changes(batch("a", "1"));
    auto second = send_guest_changes(batch("a", "2"));
    EXPECT_TRUE(second());
    EXPECT_TRUE(first());
    EXPECT_THAT(stored(), holds(R"([["a","2"]])"));
}

TEST_F(GuestChanges, WaitForTheirTurnWhileOtherWindowsSave) {
    auto other = claim_storage_owner(data, StorageClaim::exclusive);
    const auto done = std::async(std::launch::async, [&] {
        std::this_thread::sleep_for(500ms);
        other = fail("given back");
    });
    EXPECT_EQ(save(batch("a", "1")), "saved");
}

TEST_F(GuestChanges, FindTheirWayAfterAPlayerThatEndedTooSoon) {
    ASSERT_TRUE(leave_guest_changes(data, R"({"changes":[{"k":"a","v":"1"},{"k":"b","v":"1"}]})"));
    ASSERT_TRUE(leave_guest_changes(data, "no JSON"));
    ASSERT_TRUE(leave_guest_changes(data, R"({"changes":[{"k":"b","v":"2"}]})"));
    EXPECT_TRUE(save_guest_changes_now(batch("a", "3")));
    EXPECT_THAT(stored(), holds(R"([["a","3"],["b","2"]])"));
    EXPECT_FALSE(platform::path_exists(data / "guest-changes"));
}

TEST_F(GuestChanges, AreNotHeldUpByWhatIsNoBatch) {
    std::filesystem::create_directories(data / "guest-changes/0 folder");
    std::filesystem::create_symlink("nowhere", data / "guest-changes/0 link");
    ASSERT_TRUE(platform::create_file(data / "guest-changes/0 huge", {}));
    std::filesystem::resize_file(data / "guest-changes/0 huge", 1ULL << 43U);  // takes no room
    EXPECT_EQ(save(batch("a", "1")), "saved");
    EXPECT_THAT(stored(), holds(R"([["a","1"]])"));
    EXPECT_EQ(save(batch("a", std::string(16 * 1024 * 1024, 'x'))), "storage: more than 16 MiB");
}

// A player of the folder `data` that looks for changes until the end.
struct WatchingPlayer {
    explicit WatchingPlayer(const std::filesystem::path& data) : folder("QVUI_DATA_DIR", data.native()) {}
    std::string next() {
        while (taken.empty()) {
            told.acquire();
            taken = take_guest_changes();
        }
        std::string first = taken.front();
        taken.erase(taken.begin());
        return first;
    }

    test::TemporaryVariable no_guest{"QV_GUEST_DIR", ""};
    test::TemporaryVariable folder;
    std::vector<std::string> taken;
    std::counting_semaphore<> told{0};
    std::jthread looking{
        [this](const std::stop_token& stop) { queue_guest_changes([this] { told.release(); }, stop); }};
};

// The next player may have started before the last one could bring its storage up to date.
TEST_F(GuestChanges, GoToTheNextPlayerWhenTheLastOneEndedTooSoon) {
    ASSERT_TRUE(leave_guest_changes(data, "first"));
    {
        WatchingPlayer crashing(data);
        EXPECT_EQ(crashing.next(), "first");
    }
    WatchingPlayer player(data);
    EXPECT_EQ(player.next(), "first");
    ASSERT_TRUE(leave_guest_changes(data, "second"));
    EXPECT_EQ(player.next(), "second");
}

TEST_F(GuestChanges, AreFoundWhenTheirFolderHasBeenDeleted) {
    WatchingPlayer player(data);
    for (const char* changes : {"first", "second"}) {
        ASSERT_TRUE(leave_guest_changes(data, changes));
        EXPECT_EQ(player.next(), changes);
        ASSERT_TRUE(platform::remove_tree(data / "guest-changes"));
    }
}

TEST_F(GuestChanges, KeepTheirOrderWhileMoreAreLeft) {
    WatchingPlayer player(data);
    constexpr int count = 2000;
    const auto window = std::async(std::launch::async, [&] {
        for (int i = 0; i < count; ++i) EXPECT_TRUE(leave_guest_changes(data, std::to_string(i)));
    });
    for (int i = 0; i < count; ++i) ASSERT_EQ(player.next(), std::to_string(i));
}

}  // namespace
}  // namespace qv::guests
