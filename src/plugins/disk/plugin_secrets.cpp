#include "src/plugins/disk/plugin_secrets.h"

#include <fmt/core.h>

#include <algorithm>

#include "src/home/folders.h"
#include "src/home/secrets.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

constexpr std::size_t max_name_bytes = 64;
constexpr std::size_t max_value_bytes = 2048;
constexpr std::size_t max_secrets = 16;

Result<> check_name(const std::string& name) {
    if (!name.empty() && name.size() <= max_name_bytes && is_lower_case_name(name, "-._")) return {};
    return fail(fmt::format("not a secret's name: {}", name));
}

Result<Record> find_caller(const PluginFolders& folders, const PluginCopy& caller) {
    QV_TRY(const State state, read_plugins_state(folders));
    return refuse_replaced_plugin_call(caller, state.plugins, Permission::secrets);
}

bool has_secret(const Record& record, const std::string& name) {
    return std::ranges::count(record.secrets, name) > 0;
}

// Returns the record as it was before.
Result<Record> record_secret_name(const PluginFolders& folders, const PluginCopy& caller,
                                  const std::string& name) {
    Record before;
    const auto change = [&](State& state) -> Result<> {
        QV_TRY(before, refuse_replaced_plugin_call(caller, state.plugins, Permission::secrets));
        if (has_secret(before, name)) return {};
        if (before.secrets.size() >= max_secrets) {
            return fail(fmt::format("no more than {} secrets for a plugin", max_secrets));
        }
        state.plugins.at(caller.id).secrets.push_back(name);
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return before;
}

Result<> forget_secret_name(const PluginFolders& folders, const std::string& id, std::uint64_t vault,
                            const std::string& name) {
    return change_plugins_state(folders, [&](State& state) -> Result<> {
        const auto found = state.plugins.find(id);
        if (found != state.plugins.end() && found->second.vault == vault)
            std::erase(found->second.secrets, name);
        return {};
    });
}

}  // namespace

std::string secret_service(const std::string& id, std::uint64_t vault) {
    return vault == 0 ? "plugin." + id : fmt::format("plugin.{}.{:016x}", id, vault);
}

Result<std::optional<std::string>> get_plugin_secret(const PluginFolders& folders, const PluginCopy& caller,
                                                     const std::string& name) {
    QV_TRY(check_name(name));
    QV_TRY(const Record record, find_caller(folders, caller));
    if (!has_secret(record, name)) return std::nullopt;
    return home::read_stored_secret(secret_service(caller.id, record.vault), name);
}

Result<> set_plugin_secret(const PluginFolders& folders, const PluginCopy& caller, const std::string& name,
                           const std::string& value) {
    QV_TRY(check_name(name));
    if (value.size() > max_value_bytes)
        return fail(fmt::format("a secret holds {} KiB", max_value_bytes / 1024));
    const std::scoped_lock turn(folders.mutexes->keyring(caller.id));
    if (home::guest_dir_env_is_set()) {
        // Fails. Nothing is recorded: the first player may be keeping a secret of this name just now.
        QV_TRY(const Record record, find_caller(folders, caller));
        return home::write_stored_secret(secret_service(caller.id, record.vault), name, value);
    }
    QV_TRY(const Record before, record_secret_name(folders, caller, name));

    const std::string service = secret_service(caller.id, before.vault);
    if (auto written = home::write_stored_secret(service, name, value); !written) {
        if (has_secret(before, name)) return written;
        // Where there is no keyring, nothing has to be deleted.
        if (written.error().kind() == ErrorKind::unsupported || home::delete_stored_secret(service, name)) {
            QV_TRY(forget_secret_name(folders, caller.id, before.vault, name));
        }
        return written;
    }

    // Another player may have removed the plugin meanwhile, and found no secret to delete yet.
    QV_TRY(const State state, read_plugins_state(folders));
    const Record* now = find_record(state.plugins, caller.id);
    if (now != nullptr && now->vault == before.vault) return {};
    QV_TRY(home::delete_stored_secret(service, name));
    return fail(fmt::format("the plugin {} was removed while its secret was written", caller.id));
}

Result<> remove_plugin_secret(const PluginFolders& folders, const PluginCopy& caller,
                              const std::string& name) {
    QV_TRY(check_name(name));
    const std::scoped_lock turn(folders.mutexes->keyring(caller.id));
    QV_TRY(const Record record, find_caller(folders, caller));
    if (home::guest_dir_env_is_set()) return {};  // the secret stays, and so must its name
    QV_TRY(home::delete_stored_secret(secret_service(caller.id, record.vault), name));
    return forget_secret_name(folders, caller.id, record.vault, name);
}

}  // namespace qv::plugins
