// Everything around the interface: what a start does to the folders, the log and the other players there. The
// interface itself is missing on purpose, so each of these runs ends at once with exit code 2.
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "base/text.h"
#include "platform/file_lock.h"
#include "src/guests/storage_owner.h"
#include "tests/app/player.h"
#include "tests/support/network_namespace.h"

namespace qv::test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::MatchesRegex;

struct StartUp : testing::Test {
    StartUp() { player.environment.push_back({"QVUI_PAYLOAD", "missing.js"}); }

    // A start in a shell that has changed its surroundings.
    platform::Finished run_after(const std::string& change) const {
        auto command = player.command({"-c", change + R"(; exec "$0")", player.program.native()});
        command.program = "/bin/sh";
        return platform::run_program(command).value();
    }

    Player player;
};

TEST_F(StartUp, InstalledCopyWithoutOutputKeepsItsLogAndTheOneBefore) {
    player.install("");
    player.environment.push_back({"QVUI_GLASS_START_LOG", "1"});  // a line that differs in every run
    EXPECT_EQ(player.run_unseen(), 2);
    const std::string first = player.text_of("data/quorvane.log");
    EXPECT_THAT(first, MatchesRegex("\\[start\\] [0-9]+\\.[0-9] main\n.+\n"));

    EXPECT_EQ(player.run_unseen(), 2);
    EXPECT_EQ(player.text_of("data/quorvane.prev.log"), first);
    const std::string second = player.text_of("data/quorvane.log");
    EXPECT_NE(second, first);

    // The log of a player that still writes is neither moved nor cut.
    const auto writer = platform::FileLock::try_exclusive(player.folder / "data/quorvane.log.lock");
    EXPECT_EQ(player.run_unseen(), 2);
    EXPECT_EQ(player.text_of("data/quorvane.prev.log"), first);
    EXPECT_THAT(player.text_of("data/quorvane.log"), testing::StartsWith(second + "[start]"));
}

TEST_F(StartUp, OutputStaysWhereItIsWhenSomebodySeesIt) {
    EXPECT_EQ(player.run_unseen(), 2);  // a development run never takes a log file
    player.install("");
    EXPECT_NE(player.run().errors, "");
    EXPECT_FALSE(player.has("data/quorvane.log"));

    // A guest window has the null device there and keeps a log of its own.
    std::filesystem::create_directory(player.folder / "guest");
    player.environment.push_back({"QV_GUEST_DIR", (player.folder / "guest").native()});
    auto command = player.command();
    command.errors = platform::Stream::none;
    ASSERT_TRUE(platform::start_program(command).value().process.wait() == 2);
    EXPECT_TRUE(player.has("guest/quorvane.log"));
    EXPECT_THAT(player.text_of("guest/guest.pid"), MatchesRegex("[0-9]+"));
    EXPECT_THAT(player.text_of("guest/updater.log"),
                HasSubstr("update not looked for: a window opened by another player\n"));
}

TEST_F(StartUp, NobodyElseMayLookIntoTheFoldersItMakes) {
    using std::filesystem::perms;
    player.environment.push_back({"QVUI_DATA_DIR", {}});
    player.run();
    for (const char* folder : {"roaming/app.quorvane2", "local/app.quorvane2"}) {
        EXPECT_EQ(std::filesystem::status(player.folder / folder).permissions(), perms::owner_all) << folder;
    }
}

TEST_F(StartUp, PortableCopyKeepsEverythingBesideItself) {
    player.environment.push_back({"QVUI_DATA_DIR", {}});
    player.install("", "stick/Current");
    player.write("stick/Update.exe", "");
    player.run();
    EXPECT_TRUE(player.has("roaming/app.quorvane2/storage.owner"));

    player.write("stick/.portable", "");
    player.run();
    EXPECT_TRUE(player.has("stick/Quorvane2-data/storage.owner"));
}

TEST_F(StartUp, OldCachesMoveUnlessTheirPlaceIsTaken) {
    player.write("roaming/app.quorvane2/cache/thumbs/a", "old");
    player.write("roaming/app.quorvane2/cache/posters/b", "old");
    player.write("local/app.quorvane2/cache/posters/b", "new");
    player.run();  // the data folder was chosen: nothing moves
    EXPECT_FALSE(player.has("local/app.quorvane2/cache/thumbs"));

    player.environment.push_back({"QVUI_DATA_DIR", {}});
    player.run();
    EXPECT_EQ(player.text_of("local/app.quorvane2/cache/thumbs/a"), "old");
    EXPECT_FALSE(player.has("roaming/app.quorvane2/cache/thumbs"));
    EXPECT_EQ(player.text_of("local/app.quorvane2/cache/posters/b"), "new");
    EXPECT_EQ(player.text_of("roaming/app.quorvane2/cache/posters/b"), "old");
}

#ifndef __SANITIZE_ADDRESS__  // which itself reserves far more
TEST_F(StartUp, SaysThatALimitLeavesTheScriptEngineNoAddressSpace) {
    player.write("missing.js", "");
    const auto done = run_after("ulimit -v 4194304");
    EXPECT_EQ(done.exit_code, 2);
    EXPECT_THAT(done.errors, HasSubstr("the script engine needs 5.5 GB of address space"));
}
#endif

TEST_F(StartUp, SaysThatTheScriptEngineHasNoSourceOfRandomNumbers) {
    RUN_IN_OWN_NETWORK();  // which has mounts of its own, too
    player.write("missing.js", "");
    const auto done = run_after("mount -t tmpfs tmpfs /dev");
    EXPECT_EQ(done.exit_code, 2);
    EXPECT_THAT(done.errors, HasSubstr("the script engine needs /dev/urandom"));
}

TEST_F(StartUp, WaitsForThePlayerItReplaces) {
    for (const bool valid : {true, false}) {
        const auto other = platform::start_program({.program = "/bin/sleep", .arguments = {"60"}}).value();
        const std::string id = std::to_string(other.process.id());
        player.environment.push_back({"QV_AFTER_EXIT", valid ? "+" + id : id + "a"});
        const auto started = platform::start_program(player.command()).value();
        EXPECT_EQ(started.process.wait_before(valid ? 200ms : 10s).has_value(), !valid);
        other.process.kill();
        EXPECT_EQ(started.process.wait(), 2);
    }
}

TEST_F(StartUp, WaitsAMomentWhileAGuestWindowWritesTheStorage) {
    std::filesystem::create_directory(player.folder / "data");
    auto claim = guests::claim_storage_owner(player.folder / "data", guests::StorageClaim::exclusive);
    const auto started = platform::start_program(player.command()).value();
    EXPECT_FALSE(started.process.wait_before(200ms));
    claim = fail("given back");
    EXPECT_EQ(started.process.wait(), 2);

    claim = guests::claim_storage_owner(player.folder / "data", guests::StorageClaim::exclusive);
    const auto done = player.run();
    EXPECT_EQ(done.exit_code, 0);
    EXPECT_THAT(done.errors, HasSubstr("[guest] a window started"));
}

TEST_F(StartUp, GuestWindowWithoutAFolderDoesNotStart) {
    player.write("file", "");
    player.environment.push_back({"QV_GUEST_DIR", (player.folder / "file/guest").native()});
    const auto done = player.run();
    EXPECT_EQ(done.exit_code, 1);
    EXPECT_EQ(done.errors,
              "[guest] this window's folder could not be named as its own, and it does not start: Not a "
              "directory (os error 20)\n");
}

TEST_F(StartUp, InstallerHookForgetsTheLinkSchemeOfThisCopyAlone) {
    player.install("");
    const std::string key = R"({"user":{"Software\\Classes\\quorvane2\\shell\\open\\command":{"":"\")";
    for (const bool own : {false, true}) {
        player.write("roaming/app.quorvane2/registry.json",
                     key + (own ? ascii_upper(player.program.native()) : "/opt/quorvane2") +
                         R"(\" \"%1\""}},"machine":{}})");
        EXPECT_EQ(player.run({"--installer-before-uninstall", "2.0.1"}).exit_code, 0);
        EXPECT_EQ(
            player.text_of("roaming/app.quorvane2/registry.json").find("quorvane2") == std::string::npos,
            own);
    }
    EXPECT_THAT(player.text_of("data/updater.log"),
                MatchesRegex("([0-9]+\\.[0-9]{3} pid [0-9]+ hook before-uninstall 2\\.0\\.1\n){2}"));
    EXPECT_FALSE(player.has("data/storage.owner"));
}

}  // namespace
}  // namespace qv::test
