// Where plugins lie, and the locks and the transaction that keep their folders and their state in step.
//
//     plugins/state.json      what is installed; writing it is the moment at which a change takes effect
//     plugins/state.json.copy the same, for when that file is damaged
//     plugins/ID/             a plugin's files
//     plugin-data/ID/         its stores
//
// Folders move before the state is written, and what they replace is kept aside. Recovery then compares them
// and the copy with the state, and completes or undoes the change: after a failure at once, after a crash at
// the next lock.
//
// Everything here blocks, look-ups on the disk and writers also up to 5 s on another player: call it on the
// blocking pool. Locks are taken in this order: `keyring`, `state`, the files ".state.turn", ".state.lock",
// `changing`.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/fair_mutex.h"
#include "platform/file_lock.h"
#include "platform/locked.h"
#include "src/plugins/disk/state.h"

namespace qv::plugins {

// The cookies that the host keeps for each plugin. Both are called on any thread, with the locks held.
struct CookiePartitions {
    // Succeeds when there are none.
    std::function<Result<>(const std::string& id)> clear = [](const std::string&) { return Result<>(); };
    std::function<Result<std::vector<std::string>>()> list = [] { return std::vector<std::string>(); };
};

// A player makes one and copies it freely; the copies share the mutexes. Making it touches no disk.
struct PluginFolders {
    // Their job is to make the threads of this process take turns. Fairly, so that a plugin which floods
    // its stores or secrets cannot keep the viewer from switching it off.
    struct Mutexes {
        platform::FairMutex state;     // at the files ".state.turn" and ".state.lock"
        platform::FairMutex changing;  // at the state and the folders; never held while waiting for players
        // Each plugin's calls and its removal, at the keyring. One for each id: the keyring may wait for the
        // viewer to unlock it, and no other plugin is to wait along.
        platform::FairMutex& keyring(const std::string& id);

    private:
        platform::Locked<std::map<std::string, platform::FairMutex>> keyring_;  // never shrinks
    };

    std::filesystem::path plugins;
    std::filesystem::path data;
    CookiePartitions partitions;
    std::shared_ptr<Mutexes> mutexes = std::make_shared<Mutexes>();

    std::filesystem::path state_file() const { return plugins / "state.json"; }
};

PluginFolders plugin_folders(const std::filesystem::path& data_folder, CookiePartitions partitions = {});

// The state as it was last written, by whichever player. Changes nothing, and waits for no writer.
Result<State> read_plugins_state(const PluginFolders& folders);

// The state, and the locks that keep all threads and players from changing it meanwhile.
struct StateLock {
    std::unique_lock<platform::FairMutex> threads;
    platform::FileLock players;
    std::unique_lock<platform::FairMutex> changing;
    State state;
};
// Waits for this player's own threads, and about 5 s for another player, which may be frozen; once this one
// closes, not for long.
Result<StateLock> lock_plugins_state(const PluginFolders& folders);
// The same with one limit for both, kept to the second.
Result<StateLock> lock_plugins_state_before(const PluginFolders& folders, platform::Deadline deadline);

// For how long a thread that waits for another player or the keyring may go on once this one closes.
std::chrono::milliseconds closing_patience();

// The transaction: locks, recovers, lets `change` work on a copy of the state and move folders, writes the
// copy unless `change` failed, and recovers again against whichever state is on the disk by then.
Result<> change_plugins_state(const PluginFolders& folders, const std::function<Result<>(State&)>& change);

// Under the StateLock. What cannot be moved or deleted now is left for the next time.
void recover_interrupted_changes(const PluginFolders& folders, const State& state);

}  // namespace qv::plugins
