#include "src/plugins/disk/folders.h"

#include <algorithm>

#include "host/event_sink.h"
#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/plugins/disk/primitives.h"
#include "src/plugins/package/failure.h"
#include "src/plugins/package/package.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

// Another player may have been frozen with the lock in its hand.
Result<platform::FileLock> lock_out_players(const PluginFolders& folders, std::chrono::seconds timeout) {
    const auto lock = [files = folders.plugins](std::chrono::seconds patience) {
        return lock_file_in_turn(files / ".state.lock", files / ".state.turn", patience);
    };
    auto free = lock(std::chrono::seconds(0));
    if (free || free.error().kind() != ErrorKind::busy) return free;
    auto locked = platform::run_until_stopped("qv-plugin-lock", host::closing_token(), closing_patience(),
                                              [lock, timeout] { return lock(timeout); });
    return locked ? *std::move(locked) : fail("the player closes", ErrorKind::busy);
}

Result<StateLock> lock_after_threads(const PluginFolders& folders,
                                     std::unique_lock<platform::FairMutex> threads,
                                     std::chrono::seconds timeout) {
    auto players = lock_out_players(folders, timeout);
    if (!players) {
        const bool is_held = players.error().kind() == ErrorKind::busy;
        return report_failure(is_held ? FailureKind::locked : FailureKind::unwritable,
                              "the plugins' state cannot be locked: " + players.error().message());
    }
    std::unique_lock changing(folders.mutexes->changing);
    QV_TRY(State state, load_plugins_state(folders.state_file(), BrokenFile::put_aside));
    return StateLock{std::move(threads), *std::move(players), std::move(changing), std::move(state)};
}

bool has_digest(const fs::path& folder, const std::string& digest) {
    const auto package = read_plugin_folder(folder, HostRules::published);
    return package && files_digest_hex(package->files) == digest;
}

Result<> restore(const fs::path& aside, const fs::path& target) {
    QV_TRY(move_aside_with_retry(target, incoming_prefix));
    // A marker is never renamed: a crash after that would leave an empty folder that looks like a plugin.
    if (platform::remove_empty_folder(aside)) return {};
    return rename_with_retry(aside, target);
}

enum class Recovery { discard, restore, leave };

Recovery choose_recovery(const RemovedEntry& aside, const fs::path& target, const State& state) {
    const Record* record = find_record(state.plugins, aside.id);
    if (record == nullptr || record->developer_folder()) {
        return state.leaving.contains(aside.id) ? Recovery::discard : Recovery::restore;
    }
    if (has_digest(target, record->approved)) return Recovery::discard;
    if (!platform::path_exists(target) || has_digest(aside.path, record->approved)) return Recovery::restore;
    return Recovery::leave;
}

}  // namespace

platform::FairMutex& PluginFolders::Mutexes::keyring(const std::string& id) {
    return keyring_.with([&](auto& by_id) -> platform::FairMutex& { return by_id[id]; });
}

PluginFolders plugin_folders(const fs::path& data_folder, CookiePartitions partitions) {
    return {data_folder / "plugins", data_folder / "plugin-data", std::move(partitions)};
}

Result<State> read_plugins_state(const PluginFolders& folders) {
    // No lock: the file is replaced in one step. Waiting would let a plugin that floods its store, which
    // holds the StateLock for each write, stall the films and requests of all others.
    return load_plugins_state(folders.state_file(), BrokenFile::leave);
}

// Changes of one plugin follow one another, so those that begin after the close have to share it. One that
// began before has its own.
std::chrono::milliseconds closing_patience() {
    constexpr std::chrono::milliseconds patience{500};
    if (!host::closing_token().stop_requested()) return patience;
    static const platform::Deadline shared = patience;
    return std::chrono::ceil<std::chrono::milliseconds>(shared.remaining());
}

Result<StateLock> lock_plugins_state(const PluginFolders& folders) {
    const platform::Deadline deadline = std::chrono::seconds(5);
    std::unique_lock threads(folders.mutexes->state);
    // Whoever has queued behind a thread that waited for a frozen player has waited along. A second is left
    // in any case: enough for one that only works.
    const auto left = std::chrono::round<std::chrono::seconds>(deadline.remaining());
    return lock_after_threads(folders, std::move(threads), std::max(left, std::chrono::seconds(1)));
}

Result<StateLock> lock_plugins_state_before(const PluginFolders& folders, platform::Deadline deadline) {
    std::unique_lock threads(folders.mutexes->state, deadline.at());
    if (!threads) return fail("another thread holds the plugins' state", ErrorKind::busy);
    const auto left = std::chrono::round<std::chrono::seconds>(deadline.remaining());
    return lock_after_threads(folders, std::move(threads), left);
}

Result<> change_plugins_state(const PluginFolders& folders, const std::function<Result<>(State&)>& change) {
    QV_TRY(const StateLock lock, lock_plugins_state(folders));
    recover_interrupted_changes(folders, lock.state);

    State changed = lock.state;
    Result<> result = change(changed);
    if (result) result = serialize_plugins_state(changed, folders.state_file());
    // A write can fail after its rename, so only the file knows which state holds then.
    if (!result) changed = load_plugins_state(folders.state_file(), BrokenFile::leave).value_or(lock.state);
    recover_interrupted_changes(folders, changed);
    return result;
}

void recover_interrupted_changes(const PluginFolders& folders, const State& state) {
    if (const auto renewed = renew_state_copy(state, folders.state_file()); !renewed) {
        platform::log_debug("plugins", "the copy of the state is not renewed yet: {}",
                            renewed.error().message());
    }
    for (const RemovedEntry& aside : list_removed_entries(folders.plugins)) {
        if (!is_valid_plugin_id(aside.id)) continue;
        const fs::path target = folders.plugins / aside.id;
        const Recovery recovery = choose_recovery(aside, target, state);
        if (recovery == Recovery::discard) discard(aside.path);
        if (recovery != Recovery::restore) continue;
        if (const auto restored = restore(aside.path, target); !restored) {
            platform::log_debug("plugins", "{} is not restored yet: {}", aside.id,
                                restored.error().message());
        }
    }
    for (const platform::FolderEntry& entry : platform::readable_entries(folders.plugins)) {
        if (entry.name().starts_with(incoming_prefix)) discard(entry.path);
    }
}

}  // namespace qv::plugins
