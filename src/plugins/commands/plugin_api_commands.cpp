#include "src/plugins/commands/plugin_commands.h"
#include "src/plugins/disk/key_value_store.h"
#include "src/plugins/disk/plugin_secrets.h"

namespace qv::plugins {
namespace {

using host::Caller;
using std::string;
using Value = Result<std::optional<string>>;

Result<PluginStore> open_store(const PluginFolders& folders, const Caller& caller, bool synced) {
    QV_TRY(const PluginCopy copy, PluginCopy::of(caller));
    return PluginStore::open(folders, copy, synced ? StoreKind::synced : StoreKind::local);
}

void add_store_commands(commands::Commands& commands, const PluginFolders& folders) {
    commands.implement("pluginapi", "storeGet",
                       [folders](const Caller& caller, bool synced, const string& key) -> Value {
                           QV_TRY(const PluginStore store, open_store(folders, caller, synced));
                           return store.get(key);
                       });
    commands.implement(
        "pluginapi", "storeSet",
        [folders](const Caller& caller, bool synced, const string& key, string value) -> Result<> {
            QV_TRY(PluginStore store, open_store(folders, caller, synced));
            return store.set(key, std::move(value));
        });
    commands.implement("pluginapi", "storeRemove",
                       [folders](const Caller& caller, bool synced, const string& key) -> Result<> {
                           QV_TRY(PluginStore store, open_store(folders, caller, synced));
                           return store.remove(key);
                       });
    commands.implement("pluginapi", "storeAll", [folders](const Caller& caller, bool synced) -> Result<Json> {
        QV_TRY(const PluginStore store, open_store(folders, caller, synced));
        return to_json(store.live_entries());
    });
}

void add_secret_commands(commands::Commands& commands, const PluginFolders& folders) {
    commands.implement("pluginapi", "secretGet", [folders](const Caller& caller, const string& key) -> Value {
        QV_TRY(const PluginCopy copy, PluginCopy::of(caller));
        return get_plugin_secret(folders, copy, key);
    });
    commands.implement("pluginapi", "secretSet",
                       [folders](const Caller& caller, const string& key, const string& value) -> Result<> {
                           QV_TRY(const PluginCopy copy, PluginCopy::of(caller));
                           return set_plugin_secret(folders, copy, key, value);
                       });
    commands.implement("pluginapi", "secretRemove",
                       [folders](const Caller& caller, const string& key) -> Result<> {
                           QV_TRY(const PluginCopy copy, PluginCopy::of(caller));
                           return remove_plugin_secret(folders, copy, key);
                       });
}

}  // namespace

void add_plugin_api_commands(commands::Commands& commands, const PluginFolders& folders) {
    add_store_commands(commands, folders);
    add_secret_commands(commands, folders);
}

}  // namespace qv::plugins
