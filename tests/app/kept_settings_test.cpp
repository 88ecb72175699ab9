// What was saved stays saved: older changes of other windows never come back over newer ones.
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>

#include <chrono>

#include <fmt/core.h>

#include "base/json.h"
#include "host/storage_file.h"
#include "platform/files.h"
#include "src/guests/first_player.h"
#include "src/guests/waiting_changes.h"
#include "tests/app/scripted_player.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/results.h"
#include "tests/support/silent_disk.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

const std::string take = R"(
    const take = () => {
        for (const text of mpv.takeGuestChanges()) {
            for (const { k, v } of JSON.parse(text).changes) localStorage.setItem(k, v);
        }
    };
)";

struct KeptSettings : ScriptedPlayer {
    // All that a window does which is killed right afterwards.
    void leave(const std::string& volume) const {
        EXPECT_OK(guests::leave_guest_changes(
            data, fmt::format(R"({{"changes":[{{"k":"volume","v":"{}"}}]}})", volume)));
    }
    // Returns once it stands still: a signal alone lets it go on for a moment.
    static void freeze(const platform::Process& process) {
        const auto id = static_cast<pid_t>(process.id());
        ASSERT_EQ(::kill(id, SIGSTOP), 0);
        siginfo_t stopped{};
        ASSERT_EQ(::waitid(P_PID, static_cast<id_t>(id), &stopped, WSTOPPED), 0);
    }
    std::string stored_volume() const {
        const auto storage = host::HostStorageFile::read(data).value();
        const std::string* volume = host::find_storage_entry(storage.entries, "volume");
        return volume ? *volume : "none";
    }

    const fs::path data = player.folder / "data";
};

TEST_F(KeptSettings, AKilledWindowsChangeDoesNotComeBackOverANewerOne) {
    auto first = start(command(take + R"(
        mpv.on("window", take);
        console.log("ready");
        for (let i = 0; i < 500 && localStorage.getItem("volume") !== "older"; ++i) await sleep(10);
        localStorage.setItem("volume", "newer");
        ui.close();
    )"));
    ASSERT_EQ(first.output.next_line(), "ready");
    leave("older");
    EXPECT_EQ(first.process.wait(), 0);
    EXPECT_EQ(stored_volume(), "newer");
}

TEST_F(KeptSettings, ABatchThatIsTakenAtTheCloseIsNotAppliedAgain) {
    auto first = start(command(take + R"(
        mpv.on("window", ui.close);
        ui.on("close", () => { take(); localStorage.setItem("volume", "newer"); });
        console.log("ready");
    )"));
    ASSERT_EQ(first.output.next_line(), "ready");
    leave("older");
    EXPECT_EQ(first.process.wait(), 0);
    EXPECT_EQ(stored_volume(), "newer");
}

// As after a kill between the storage's write and the deletion, or in a folder that cannot be written.
TEST_F(KeptSettings, ABatchWhoseFileStaysIsNotAppliedAgain) {
    auto first = start(command(take + R"(
        const told = new Promise((done) => mpv.on("window", done));
        console.log("ready");
        await told;
        while (!(await mpv.pathsExist([`${here}/copied`]))[0]) await sleep(5);
        take();
        localStorage.setItem("volume", "newer");
    )"));
    ASSERT_EQ(first.output.next_line(), "ready");
    leave("older");
    ASSERT_OK(platform::copy_tree(data / "guest-changes", player.folder / "batches"));
    player.write("copied", "");
    EXPECT_TRUE(eventually([&] { return stored_volume() == "newer"; }));
    first.process.kill();
    first.process.wait();

    for (const char* before : {"newer\n", "newest\n"}) {
        ASSERT_OK(platform::copy_tree(player.folder / "batches", data / "guest-changes"));
        const auto done = run(take + R"(
            take();
            console.log(localStorage.getItem("volume"));
            localStorage.setItem("volume", "newest");
            ui.close();
        )");
        EXPECT_EQ(done.output, before);
    }
}

TEST_F(KeptSettings, BatchesLeftForAFrozenPlayerAreTakenOnceAndInOrder) {
    auto first = start(command(take + R"(
        mpv.on("window", () => { take(); console.log(localStorage.getItem("volume")); });
        console.log("ready");
    )"));
    ASSERT_EQ(first.output.next_line(), "ready");
    leave("before");
    EXPECT_EQ(first.output.next_line(), "before");
    freeze(first.process);
    leave("older");
    leave("newer");
    ASSERT_EQ(::kill(static_cast<pid_t>(first.process.id()), SIGCONT), 0);
    EXPECT_EQ(first.output.next_line(), "newer");
    ::kill(static_cast<pid_t>(first.process.id()), SIGTERM);
    EXPECT_EQ(first.output.next_line(), std::nullopt);
    EXPECT_EQ(first.process.wait(), 0);
    EXPECT_EQ(stored_volume(), "newer");
}

TEST_F(KeptSettings, TheEndWaitsForASilentDiskButNotForEver) {
    run_in_fresh_process([&] {
        SilentDisk disk(data);
        const auto close = [&](auto answer_after, const std::string& last_words) {
            auto command = this->command(R"(
                localStorage.setItem("volume", "older");
                while (!(await mpv.pathsExist([`${here}/data/localStorage.json`]))[0]) await sleep(5);
                console.log("ready");
                ui.on("close", () => { localStorage.setItem("volume", "newer"); console.error()" +
                                         last_words + "); });");
            command.errors = platform::Stream::pipe;  // nobody reads it
            auto closing = start(std::move(command));
            EXPECT_EQ(closing.output.next_line(), "ready");
            disk.fall_silent();
            ::kill(static_cast<pid_t>(closing.process.id()), SIGTERM);
            const auto ended = closing.process.wait_before(answer_after);
            disk.answer();
            return ended ? ended : closing.process.wait_before(30s);
        };
        EXPECT_EQ(close(2s, ""), 0);
        EXPECT_EQ(stored_volume(), "newer");
        // The log lies there as well, and takes no more than a pipe holds.
        EXPECT_EQ(close(90s, "'x'.repeat(1e6)"), 1);
    });
}

TEST_F(KeptSettings, WhatAnEditorSavesInTheMomentInWhichThePlayerReplacesItStands) {
    run_in_fresh_process([&] {
        SilentDisk disk(data);
        auto started = start(command(R"(
            localStorage.setItem("volume", "the player's");
            while (!(await mpv.pathsExist([`${here}/data/localStorage.json`]))[0]) await sleep(5);
            console.log("ready");
            for (let n = 1; ; ++n) { localStorage.setItem("n", `${n}`); await sleep(5); }
        )"));
        ASSERT_EQ(started.output.next_line(), "ready");
        disk.fall_silent_at_rename();
        const host::HostStorageFile edited{.entries = {JsonArray{"volume", "the viewer's"}}, .others = {}};
        EXPECT_OK(edited.write(player.folder));
        fs::rename(player.folder / host::storage_file_name, data / host::storage_file_name);
        disk.answer();
        ::kill(static_cast<pid_t>(started.process.id()), SIGTERM);
        EXPECT_EQ(started.process.wait(), 0);
        EXPECT_EQ(stored_volume(), "the viewer's");
        EXPECT_TRUE(host::find_storage_entry(host::HostStorageFile::read(data)->entries, "n"));
    });
}

TEST_F(KeptSettings, AWindowLosesNothingWhenItClosesBesideAFrozenPlayerThatIsThenKilled) {
    auto first = start(command(take + R"(
        if (mpv.isGuest()) {
            const batch = (n) => JSON.stringify({ n, changes: [{ k: `change ${n}`, v: "kept" }] });
            ui.on("close", () => mpv.saveGuestChangesNow(batch(4)));
            console.log("ready");
            while (!(await mpv.pathsExist([`${here}/frozen`]))[0]) await sleep(5);
            for (const n of [1, 2, 3]) mpv.saveGuestChanges(batch(n));
            ui.close();
        } else {
            mpv.on("window", take);
            await mpv.openWindow([]);
        }
    )"));
    ASSERT_EQ(first.output.next_line(), "ready");
    freeze(first.process);
    player.write("frozen", "");
    EXPECT_TRUE(eventually([&] { return fs::is_empty(data / "cache/guests"); }));
    first.process.kill();
    first.process.wait();
    const auto next = run(R"(
        console.log([1, 2, 3, 4].map((n) => localStorage.getItem(`change ${n}`)).join());
        ui.close();
    )");
    EXPECT_EQ(next.output, "kept,kept,kept,kept\n");
}

TEST_F(KeptSettings, AGuestWindowThatRestartsComesBackWithItsFolder) {
    auto first = start(command(take + R"(
        if (!mpv.isGuest()) {
            mpv.on("window", take);
            await mpv.openWindow([]);
        } else if (localStorage.getItem("restarted")) {
            await mpv.saveGuestChanges(JSON.stringify({ changes: [{ k: "volume", v: "back again" }] }));
            ui.close();
        } else {
            localStorage.setItem("restarted", "1");
            mpv.restart();
        }
    )"));
    EXPECT_TRUE(eventually([&] { return stored_volume() == "back again"; }));
    EXPECT_TRUE(eventually([&] { return fs::is_empty(data / "cache/guests"); }));
    first.process.kill();
}

TEST_F(KeptSettings, FoldersThatDifferInCaseHaveTheirOwnPlayers) {
    auto first = start(command(R"(console.log("ready");)"));
    ASSERT_EQ(first.output.next_line(), "ready");
    EXPECT_EQ(guests::ask_first_player(guests::guest_pipe_name(player.folder / "DATA"), "[]"),
              guests::AskOutcome::not_asked);
    first.process.kill();
}

TEST_F(KeptSettings, AStorageThatCannotBeSavedIsAnUncleanEnd) {
    auto started = start(command(R"(
        console.log("ready");
        while (!(await mpv.pathsExist([`${here}/data/localStorage.json`]))[0]) await sleep(5);
        localStorage.setItem("volume", "80");
        ui.close();
    )"));
    ASSERT_EQ(started.output.next_line(), "ready");
    fs::create_directory(data / "localStorage.json");
    EXPECT_EQ(started.process.wait(), 1);
}

}  // namespace
}  // namespace qv::test
