#include "src/guests/guest_folder.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <optional>
#include <thread>

#include "platform/files.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::guests {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The folders whose window has ended, and no others.
TEST(GuestFolder, IsSweptWhenItsWindowHasEnded) {
    const auto ended = platform::start_program({.program = "/bin/true"}).value().process;
    ended.wait();
    const std::string gone = std::to_string(ended.id());
    const std::string running = std::to_string(platform::process_id());

    struct Case {
        std::string name;
        std::optional<std::string> process;  // what guest.pid holds
        std::chrono::seconds age;
        bool swept;
    };
    const Case cases[] = {
        {"0123456789abcdef", std::nullopt, 120s, true},
        {"0123456789ABCDE0", gone, 120s, true},
        {"0000000000000001", "5000000000", 120s, true},
        {"0000000000000002", "-5", 120s, true},
        {"0000000000000003", " " + running + "\n", 120s, false},
        {"0000000000000004", gone, 30s, false},
        {"0000000000000005", std::nullopt, 30s, false},
        {"0000000000000006", gone, -1h, false},  // from the future
        {"0123456789abcdeg", gone, 120s, false},
        {"0123456789abcde", gone, 120s, false},
    };
    const test::TemporaryFolder root;
    for (const Case& c : cases) {
        const fs::path folder = root / c.name;
        fs::create_directory(folder);
        const auto then = fs::file_time_type::clock::now() - c.age;
        if (c.process) {
            ASSERT_TRUE(platform::create_file(folder / "guest.pid", *c.process));
            fs::last_write_time(folder / "guest.pid", then);
        } else {
            fs::last_write_time(folder, then);
        }
    }
    fs::create_directory_symlink(root / "0123456789abcdeg", root / "0000000000000007");

    sweep_ended_guest_folders(root.path());
    for (const Case& c : cases) EXPECT_EQ(fs::exists(root / c.name), !c.swept) << c.name;
    EXPECT_TRUE(fs::exists(root / "0000000000000007"));
    sweep_ended_guest_folders(root / "missing");
}

// This process runs on throughout, as one does that was given the id of a crashed window.
TEST(GuestFolder, IsSweptAtOnceWhenItsLockHasEnded) {
    const test::TemporaryFolder root;
    const fs::path folder = root / "0123456789abcdef";
    const auto survives_sweep_naming = [&](std::uint32_t process) {
        EXPECT_TRUE(write_guest_pid_file(folder, process));
        sweep_ended_guest_folders(root.path());
        return fs::exists(folder);
    };
    fs::create_directory(folder);
    {
        const auto lock = lock_guest_folder(folder);
        ASSERT_TRUE(lock);
        EXPECT_TRUE(survives_sweep_naming(platform::process_id()));
    }
    EXPECT_TRUE(survives_sweep_naming(1)) << "a successor that has not locked it yet";
    EXPECT_FALSE(survives_sweep_naming(platform::process_id()));
}

TEST(GuestFolder, OfARunningWindowStaysWhenItsLockCannotBeAskedAbout) {
    const test::TemporaryFolder root;
    const fs::path folder = root / "0123456789abcdef";
    fs::create_directories(folder / ("guest." + std::to_string(platform::process_id()) + ".lock"));
    ASSERT_TRUE(write_guest_pid_file(folder, platform::process_id()));
    sweep_ended_guest_folders(root.path());
    EXPECT_TRUE(fs::exists(folder));
}

// A window deletes its own folder and nothing else: QV_GUEST_DIR may name any.
TEST(GuestFolder, IsDeletedByItsWindowAlone) {
    const test::TemporaryFolder folder;
    const test::TemporaryVariable root("QV_GUEST_ROOT", (folder / "guests").native());
    const std::uint32_t self = platform::process_id();
    struct Case {
        std::string path;
        std::uint32_t user;
        bool deleted;
    };
    const Case cases[] = {{"guests/0123456789abcdef", self, true},
                          {"guests/0000000000000001", 1, false},
                          {"guests/films", self, false},
                          {"other/0123456789abcdef", self, false}};
    for (const Case& c : cases) {
        fs::create_directories(folder / c.path);
        ASSERT_TRUE(write_guest_pid_file(folder / c.path, c.user));
        leave_guest_folder(folder / c.path);
        EXPECT_EQ(fs::exists(folder / c.path), !c.deleted) << c.path;
    }
}

TEST(GuestFolder, StaysUntilTheProcessThatItNamesHasEnded) {
    const test::TemporaryFolder folder;
    const auto window = platform::start_program({.program = "/bin/true"}).value().process;
    const auto successor =
        platform::start_program({.program = "/bin/sleep", .arguments = {"60"}}).value().process;
    ASSERT_TRUE(write_guest_pid_file(folder.path(), successor.id()));
    std::jthread watching([&] { watch_guest_window(window, folder.path()); });
    window.wait();
    std::this_thread::sleep_for(50ms);
    EXPECT_TRUE(fs::exists(folder.path()));
    successor.kill();
    watching.join();
    EXPECT_FALSE(fs::exists(folder.path()));
}

}  // namespace
}  // namespace qv::guests
