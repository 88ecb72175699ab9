#include "src/plugins/disk/lookup.h"

#include <fmt/core.h>

namespace qv::plugins {

Result<Record> find_plugin_on(const Records& plugins, const std::string& id,
                              std::optional<Permission> permission) {
    const Record* record = find_record(plugins, id);
    if (record == nullptr || !record->enabled || record->approved.empty()) {
        return fail(fmt::format("the plugin {} is not on", id));
    }
    if (permission && !record->holds(*permission)) {
        return fail(fmt::format("the plugin {} has no permission {}", id, quoted_name(*permission)));
    }
    return *record;
}

Result<PluginCopy> PluginCopy::of(const host::Caller& caller) {
    const std::string_view isolate = caller.plugin;
    const std::size_t mark = isolate.rfind('#');
    if (mark == std::string_view::npos || mark == 0 || mark + 1 == isolate.size()) {
        return fail(fmt::format("the isolate {} does not say which files it runs", isolate));
    }
    return PluginCopy{std::string(isolate.substr(0, mark)), std::string(isolate.substr(mark + 1)),
                      caller.installation};
}

Result<Record> refuse_replaced_plugin_call(const PluginCopy& copy, const Records& plugins,
                                           Permission permission) {
    QV_TRY(Record record, find_plugin_on(plugins, copy.id, permission));
    if (record.approved != copy.files || record.vault != copy.installation) {
        return fail(fmt::format("the plugin {} was replaced while this copy of it ran: its calls are refused",
                                copy.id));
    }
    return record;
}

std::uint64_t find_installation(const PluginFolders& folders, const std::string& isolate) {
    const auto copy = PluginCopy::of({isolate});
    const auto state = read_plugins_state(folders);
    const Record* record = copy && state ? find_record(state->plugins, copy->id) : nullptr;
    return record == nullptr ? 0 : record->vault;
}

Result<Record> find_plugin_record(const PluginFolders& folders, const std::string& id) {
    QV_TRY(const State state, read_plugins_state(folders));
    return find_plugin_on(state.plugins, id);
}

Result<PluginReach> find_installed_plugin(const PluginFolders& folders, const std::string& id) {
    QV_TRY(const State state, read_plugins_state(folders));
    const Record* record = find_record(state.plugins, id);
    if (record == nullptr) return fail(fmt::format("the plugin {} is not here", id));
    return plugin_reach(*record);
}

Result<PluginReach> require_net_or_media_hosts(const PluginFolders& folders, const std::string& id) {
    QV_TRY(const Record record, find_plugin_record(folders, id));
    if (!record.holds(Permission::net) && record.media_hosts.empty()) {
        return fail(fmt::format("the plugin {} has no permission \"net\" and no media hosts", id));
    }
    return plugin_reach(record);
}

Result<> check_plugin_may_reach(const PluginFolders& folders, const std::string& id,
                                const std::string& address) {
    QV_TRY(const Url url, parse_address(address));
    QV_TRY(const PluginReach reach, require_net_or_media_hosts(folders, id));
    QV_TRY(check_plugin_url(reach, url));
    return {};
}

}  // namespace qv::plugins
