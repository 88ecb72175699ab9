// Removing a plugin, in two stages. First its record becomes a `leaving` entry, and it is gone for everybody.
// Then its cookies, files, stores and secrets are deleted, and the entry last of all: a second stage that
// fails or is interrupted is repeated until it succeeds. All of this blocks.
#pragma once

#include <functional>
#include <string>

#include "src/plugins/disk/folders.h"

namespace qv::plugins {

// Drops what other subsystems hold of a removed plugin. Called with no lock held, and perhaps more than once.
using Forget = std::function<void(const std::string& id)>;

// Calls `forget` between the stages, with no lock held. A failure of the second stage is only logged, and it
// is left to the next start when the player closes meanwhile.
Result<> remove_plugin(const PluginFolders& folders, const std::string& id, const Forget& forget);

// Only for what the viewer has just asked for may a locked keyring ask for its password.
enum class LockedKeyring { ask, leave };

// The second stage. Succeeds at once when the id is not leaving. Fails soon after the player has begun to
// close, which must not wait for a locked keyring; the next start goes on.
Result<> finish_leaving(const PluginFolders& folders, const std::string& id,
                        LockedKeyring locked = LockedKeyring::ask);

// Fails with "the plugin … is being removed".
Result<> check_not_leaving(const State& state, const std::string& id);

// Within a transaction, before an id gets a record: a new plugin never inherits stores or cookies.
Result<> clear_earlier_plugin_traces(const PluginFolders& folders, const std::string& id,
                                     const Records& plugins);

// Puts right what earlier runs left half done; once for each process, before the first list. Unfinished
// removals go on in the background, but for secrets in a locked keyring. Failures are logged. While another
// player has the lock until the deadline, all is left to the next start.
void startup_plugin_sweep(const PluginFolders& folders, const Forget& forget,
                          platform::Deadline deadline = std::chrono::seconds(1));

}  // namespace qv::plugins
