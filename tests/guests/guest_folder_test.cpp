#include "src/guests/guest_folder.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <optional>

#include "platform/files.h"
#include "platform/program.h"
#include "tests/support/temporary_folder.h"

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

}  // namespace
}  // namespace qv::guests
