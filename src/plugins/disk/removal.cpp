#include "src/plugins/disk/removal.h"

#include <fmt/core.h>

#include <mutex>

#include "host/event_sink.h"
#include "net/runtime.h"
#include "platform/credentials.h"
#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/home/secrets.h"
#include "src/plugins/disk/plugin_secrets.h"
#include "src/plugins/disk/primitives.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

Result<> as_leftover(Result<> deleted, const std::string& id) {
    return with_context(std::move(deleted),
                        fmt::format("what the removed plugin {} kept is not deleted yet", id));
}

Result<> delete_removed_entries(const fs::path& folder, const std::string& id) {
    for (const RemovedEntry& entry : list_removed_entries(folder)) {
        if (entry.id == id) QV_TRY(platform::remove_tree(entry.path));
    }
    return {};
}

Result<> delete_folders(const PluginFolders& folders, const std::string& id) {
    QV_TRY(delete_removed_entries(folders.plugins, id));
    QV_TRY(move_aside_with_retry(folders.data / id, removed_prefix));
    QV_TRY(delete_removed_entries(folders.data, id));
    sweep_removed_entries(folders.data);
    return {};
}

bool is_same_removal(const State& state, const std::string& id, const Leaving& leaving) {
    const auto found = state.leaving.find(id);
    return found != state.leaving.end() && found->second.generation == leaving.generation;
}

// The keyring may wait for the viewer, so the StateLock is not held meanwhile. False when another player has
// finished this removal in between.
Result<bool> delete_secrets(const PluginFolders& folders, const std::string& id, const Leaving& leaving) {
    for (const std::string& name : leaving.secrets) {
        {
            QV_TRY(const StateLock lock, lock_plugins_state(folders));
            if (!is_same_removal(lock.state, id, leaving)) return false;
        }
        QV_TRY(as_leftover(home::delete_shared_secret(secret_service(id, leaving.vault), name), id));
    }
    return true;
}

// The second stage of a removal. Waits for the viewer while the keyring asks for its password.
Result<> delete_leftovers(const PluginFolders& folders, const std::string& id, LockedKeyring locked) {
    const std::scoped_lock turn(folders.mutexes->keyring(id));
    Leaving leaving;
    Result<> cookies_cleared;
    {
        QV_TRY(const StateLock lock, lock_plugins_state(folders));
        if (!lock.state.leaving.contains(id)) return {};
        leaving = lock.state.leaving.at(id);
        if (is_valid_plugin_id(id)) {
            cookies_cleared = folders.partitions.clear(id);
            QV_TRY(as_leftover(delete_folders(folders, id), id));
        } else {
            leaving.secrets.clear();  // no plugin had this id, and it may name anything: only its entry goes
        }
    }
    if (locked == LockedKeyring::leave && !leaving.secrets.empty() && platform::is_keyring_locked()) {
        return as_leftover(fail("the keyring is locked"), id);
    }
    QV_TRY(const bool is_still_ours, delete_secrets(folders, id, leaving));
    if (!is_still_ours) return {};
    QV_TRY(as_leftover(cookies_cleared, id));
    return change_plugins_state(folders, [&](State& state) -> Result<> {
        if (is_same_removal(state, id, leaving)) state.leaving.erase(id);
        return {};
    });
}

void finish_leaving_or_log(const PluginFolders& folders, const std::string& id, LockedKeyring locked) {
    if (const auto finished = finish_leaving(folders, id, locked); !finished) {
        platform::log_line("[plugins] {}", finished.error().message());
    }
}

// Returns the state.
Result<State> sweep_folders(const PluginFolders& folders, platform::Deadline deadline) {
    QV_TRY(StateLock lock, lock_plugins_state_before(folders, deadline));
    recover_interrupted_changes(folders, lock.state);
    sweep_removed_entries(folders.data);
    platform::remove_unfinished_files(folders.plugins);
    for (const auto& [id, record] : lock.state.plugins) {
        if (is_valid_plugin_id(id)) platform::remove_unfinished_files(folders.data / id);
    }
    return std::move(lock.state);
}

// A folder counts too, so that a broken state costs no cookies.
bool is_known(const PluginFolders& folders, const State& state, const std::string& id) {
    if (state.plugins.contains(id)) return true;
    const auto folder = platform::file_info(folders.plugins / id, platform::Links::keep);
    return folder || folder.error().kind() != ErrorKind::not_found;
}

Result<> clear_orphaned_partition(const PluginFolders& folders, const std::string& id) {
    QV_TRY(check_plugin_id(id));
    QV_TRY(const StateLock lock, lock_plugins_state(folders));
    if (is_known(folders, lock.state, id)) return {};
    return folders.partitions.clear(id);
}

void sweep_partitions(const PluginFolders& folders) {
    const auto state = read_plugins_state(folders);
    if (!state) return;
    for (const std::string& id : folders.partitions.list().value_or(std::vector<std::string>())) {
        if (is_valid_plugin_id(id) && is_known(folders, *state, id)) continue;
        if (const auto cleared = clear_orphaned_partition(folders, id); !cleared) {
            platform::log_line("[plugins] {}: its partition is left for later: {}", id,
                               cleared.error().message());
        }
    }
}

}  // namespace

Result<> remove_plugin(const PluginFolders& folders, const std::string& id, const Forget& forget) {
    QV_TRY(check_plugin_id(id));
    QV_TRY(finish_leaving(folders, id));
    const auto change = [&](State& state) -> Result<> {
        QV_TRY(check_not_leaving(state, id));
        QV_TRY(
            with_context(move_aside_with_retry(folders.plugins / id, removed_prefix), "removing the plugin"));
        const Record record = state.plugins[id];
        state.plugins.erase(id);
        state.leaving[id] = {random_nonzero(), record.secrets, record.vault};
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    forget(id);
    finish_leaving_or_log(folders, id, LockedKeyring::ask);
    return {};
}

Result<> finish_leaving(const PluginFolders& folders, const std::string& id, LockedKeyring locked) {
    // Whoever installs or enables a plugin asks this first, and must not wait for its calls at the keyring.
    QV_TRY(const State present, read_plugins_state(folders));
    if (!present.leaving.contains(id)) return {};
    const auto finished =
        platform::run_until_stopped("qv-removal", host::closing_token(), closing_patience(),
                                    [folders, id, locked] { return delete_leftovers(folders, id, locked); });
    return finished ? *finished : as_leftover(fail("the player closes"), id);
}

Result<> check_not_leaving(const State& state, const std::string& id) {
    if (state.leaving.contains(id)) return fail(fmt::format("the plugin {} is being removed", id));
    return {};
}

Result<> clear_earlier_plugin_traces(const PluginFolders& folders, const std::string& id,
                                     const Records& plugins) {
    if (plugins.contains(id)) return {};
    QV_TRY(with_context(move_aside_with_retry(folders.data / id, removed_prefix),
                        fmt::format("what an earlier plugin {} kept is not deleted yet", id)));
    sweep_removed_entries(folders.data);
    return with_context(folders.partitions.clear(id),
                        fmt::format("the cookies of an earlier plugin {} are not deleted yet", id));
}

void startup_plugin_sweep(const PluginFolders& folders, const Forget& forget, platform::Deadline deadline) {
    auto state = sweep_folders(folders, deadline);
    if (!state) return;
    if (!state->leaving.empty()) {
        for (const auto& [id, entry] : state->leaving) {
            if (is_valid_plugin_id(id)) forget(id);
        }
        net::spawn_blocking([folders, leaving = std::move(state->leaving)] {
            for (const auto& [id, entry] : leaving) finish_leaving_or_log(folders, id, LockedKeyring::leave);
        });
    }
    sweep_partitions(folders);
}

}  // namespace qv::plugins
