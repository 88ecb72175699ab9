#include "src/plugins/disk/approval.h"

#include <fmt/core.h>

#include <algorithm>

#include "platform/files.h"
#include "src/plugins/disk/lookup.h"
#include "src/plugins/disk/removal.h"
#include "src/plugins/package/failure.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

bool is_granted(const Ask& ask, const Record& before, const PermissionChoices& choices) {
    if (!ask.optional) return true;
    if (std::ranges::count(choices.refuse, ask.name) > 0) return false;
    return before.holds(ask.name) || std::ranges::count(choices.give, ask.name) > 0;
}

Result<PluginPackage> read_unchanged_package(const PluginFolders& folders, const std::string& id,
                                             const Record& record) {
    QV_TRY(PluginPackage package, read_installed_package(folders, id, &record));
    if (is_approved(record, package, files_digest_hex(package.files))) return package;
    return fail("the plugin's files changed since they were approved, or name media hosts nobody was shown");
}

}  // namespace

Record& record_update(Records& plugins, const Manifest& manifest, std::string digest,
                      const PermissionChoices& choices) {
    Record& record = plugins.try_emplace(manifest.id, Record{.vault = random_nonzero()}).first->second;
    std::vector<Permission> permissions;
    for (const Ask& ask : manifest.permissions) {
        if (is_granted(ask, record, choices)) permissions.push_back(ask.name);
    }
    record.permissions = std::move(permissions);
    record.approved = std::move(digest);
    record.hosts = manifest.hosts;
    record.user_hosts = manifest.user_hosts;
    record.media_hosts = manifest.media_hosts;
    if (!manifest.user_hosts) {
        record.origins.clear();
        record.addresses.clear();
        record.pins.clear();
    }
    return record;
}

Result<PluginListEntry> enable_plugin(const PluginFolders& folders, const std::string& id,
                                      const std::string& shown_digest, const PermissionChoices& choices) {
    QV_TRY(finish_leaving(folders, id));
    PluginListEntry entry;
    const auto change = [&](State& state) -> Result<> {
        QV_TRY(check_not_leaving(state, id));
        const Record* before = find_record(state.plugins, id);
        QV_TRY(const PluginPackage package, read_installed_package(folders, id, before));
        QV_TRY(check_plugin_api(package.manifest.api));
        const std::string digest = files_digest_hex(package.files);
        if (digest != shown_digest && !(before != nullptr && before->developer_folder())) {
            return fail("the plugin's files changed since they were looked at");
        }
        QV_TRY(clear_earlier_plugin_traces(folders, id, state.plugins));
        Record& record = record_update(state.plugins, package.manifest, digest, choices);
        record.enabled = true;
        entry = build_plugin_list_entry(package, &record);
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return entry;
}

Result<PluginListEntry> disable_plugin(const PluginFolders& folders, const std::string& id) {
    QV_TRY(check_plugin_id(id));
    PluginListEntry entry;
    const auto change = [&](State& state) -> Result<> {
        if (state.plugins.contains(id)) {
            state.plugins.at(id).enabled = false;
        } else if (!platform::path_exists(folders.plugins / id)) {
            return fail("no such plugin");
        }
        entry = describe_installed_plugin(folders, id, find_record(state.plugins, id));
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return entry;
}

Result<> set_plugin_level(const PluginFolders& folders, const std::string& id, PluginLevel level) {
    return change_plugins_state(folders, [&](State& state) -> Result<> {
        if (!state.plugins.contains(id)) return fail("no such plugin");
        state.plugins.at(id).level = level;
        return {};
    });
}

Result<> set_optional_permission(const PluginFolders& folders, const std::string& id, Permission permission,
                                 bool granted) {
    return change_plugins_state(folders, [&](State& state) -> Result<> {
        const Record* record = find_record(state.plugins, id);
        QV_TRY(const PluginPackage package, read_installed_package(folders, id, record));
        QV_TRY(check_not_leaving(state, id));
        if (record == nullptr || record->approved.empty()) {
            return fail(fmt::format("the plugin {} is not approved", id));
        }
        if (!record->developer_folder() && files_digest_hex(package.files) != record->approved) {
            return fail("the plugin's files changed since they were approved");
        }
        const auto ask = std::ranges::find(package.manifest.permissions, permission, &Ask::name);
        if (ask == package.manifest.permissions.end() || !ask->optional) {
            return fail("the plugin does not ask for this as an optional permission");
        }
        std::vector<Permission>& permissions = state.plugins.at(id).permissions;
        std::erase(permissions, permission);
        if (granted) permissions.push_back(permission);
        return {};
    });
}

Result<PluginPackage> read_approved_package(const PluginFolders& folders, const std::string& id) {
    QV_TRY(const Record record, find_plugin_record(folders, id));
    if (auto package = read_unchanged_package(folders, id, record)) return package;
    if (!record.developer_folder()) {
        // Another window may be updating the plugin just now, or was ended in the middle of that.
        QV_TRY(const StateLock lock, lock_plugins_state(folders));
        recover_interrupted_changes(folders, lock.state);
        QV_TRY(const Record now, find_plugin_on(lock.state.plugins, id));
        return read_unchanged_package(folders, id, now);
    }

    QV_TRY(PluginPackage package, read_installed_package(folders, id, &record));
    const std::string digest = files_digest_hex(package.files);
    QV_TRY(check_plugin_api(package.manifest.api));
    const auto change = [&](State& state) -> Result<> {
        QV_TRY(const Record now, find_plugin_on(state.plugins, id));
        if (now.developer_folder() != record.developer_folder() || now.approved != record.approved) {
            return report_failure(FailureKind::changed,
                                  fmt::format("the plugin {} changed while its files were read", id),
                                  {{"id", id}});
        }
        record_update(state.plugins, package.manifest, digest, {});
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return package;
}

}  // namespace qv::plugins
