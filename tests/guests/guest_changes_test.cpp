#include "src/guests/guest_changes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <future>
#include <thread>

#include <fmt/format.h>

#include "host/storage_file.h"
#include "platform/files.h"
#include "platform/request_channel.h"
#include "src/guests/first_player.h"
#include "src/guests/guest_server.h"
#include "src/guests/storage_owner.h"
#include "src/guests/waiting_changes.h"
#include "tests/support/full_disk.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// A window that was opened from the player of the folder `data`, which does not run.
class GuestChanges : public testing::Test {
protected:
    // What the window hears, or why its changes still wait.
    static std::string save(const std::string& changes) {
        testing::internal::CaptureStderr();
        const auto saved = send_guest_changes(changes, Hurry::closing)();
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
        EXPECT_EQ(save(batch("a", "1")),
                  "wait for the first player: a player runs there and does not listen\n");
    }
    for (const auto& [text, reason] : std::initializer_list<std::pair<std::string, std::string>>{
             {R"({"format":"quorvane-2/storage","version":1.0,"entries":[]})",
              "not a file this version writes"},
             {R"({"format":"other/storage","version":1,"entries":[]})", "not a file this version writes"},
             {R"({"format":"quorvane-2/storage","version":1,"entries":{}})", "no entries"}}) {
        ASSERT_TRUE(platform::replace_file(data / "localStorage.json", text));
        EXPECT_EQ(save(batch("a", "2")), "wait for the first player: storage: " + reason + "\n");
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
    EXPECT_EQ(send_guest_changes(changes, Hurry::usual)().error().message(),
              "not a window opened by another");
}

TEST_F(GuestChanges, CountInTheOrderInWhichTheyWereSent) {
    auto first = send_guest_changes(batch("a", "1"), Hurry::usual);
    auto second = send_guest_changes(batch("a", "2"), Hurry::usual);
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

TEST_F(GuestChanges, GoIntoTheFileWhenThePlayerEndsWhileItIsAsked) {
    auto player = platform::RequestServer::serve(guest_pipe_name(data)).value();
    const auto asked =
        std::async(std::launch::async, [&] { EXPECT_TRUE(player.accept().value().receive(10s)); });
    EXPECT_EQ(save(batch("a", "1")), "saved");
    EXPECT_THAT(stored(), holds(R"([["a","1"]])"));
}

TEST_F(GuestChanges, FindTheirWayAfterAPlayerThatEndedTooSoon) {
    ASSERT_TRUE(leave_guest_changes(data, R"({"changes":[{"k":"a","v":"1"},{"k":"b","v":"1"}]})"));
    ASSERT_TRUE(leave_guest_changes(data, "no JSON"));
    ASSERT_TRUE(leave_guest_changes(data, R"({"changes":[{"k":"b","v":"2"}]})"));
    EXPECT_TRUE(send_guest_changes(batch("a", "3"), Hurry::closing)());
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

// The next player may have started before the last one could bring its storage up to date.
TEST_F(GuestChanges, GoToTheNextPlayerWhenTheLastOneEndedTooSoon) {
    const test::TemporaryVariable player("QV_GUEST_DIR", "");
    const test::TemporaryVariable its_folder("QVUI_DATA_DIR", data.native());
    ASSERT_TRUE(leave_guest_changes(data, "first"));
    ASSERT_TRUE(leave_guest_changes(data, "second"));
    EXPECT_EQ(queue_guest_changes(), true);
    EXPECT_THAT(take_guest_changes(), ElementsAre("first", "second"));  // and then it crashed
    std::promise<void> told;
    const auto server = GuestServer::start(guest_pipe_name(data), [&] { told.set_value(); });
    told.get_future().get();
    ASSERT_TRUE(leave_guest_changes(data, "third"));
    EXPECT_EQ(queue_guest_changes(), true);
    EXPECT_THAT(take_guest_changes(), ElementsAre("first", "second", "third"));
    server->stop();
}

TEST_F(GuestChanges, KeepTheirOrderWhileMoreAreLeft) {
    const test::TemporaryVariable player("QV_GUEST_DIR", "");
    const test::TemporaryVariable its_folder("QVUI_DATA_DIR", data.native());
    constexpr int count = 2000;
    const auto window = std::async(std::launch::async, [&] {
        for (int i = 0; i < count; ++i) EXPECT_TRUE(leave_guest_changes(data, std::to_string(i)));
    });
    for (int next = 0; next < count;) {
        ASSERT_TRUE(queue_guest_changes());
        for (const std::string& changes : take_guest_changes()) ASSERT_EQ(changes, std::to_string(next++));
    }
}

}  // namespace
}  // namespace qv::guests
