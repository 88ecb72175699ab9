#include "src/plugins/disk/listing.h"

#include <fmt/core.h>

#include <algorithm>
#include <set>

#include "platform/files.h"
#include "src/media/disk_wait.h"
#include "src/plugins/disk/reach.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

Result<std::vector<PluginListEntry>> describe_plugins(const PluginFolders& folders, const State& state) {
    std::set<std::string> ids;
    for (const auto& [id, record] : state.plugins) ids.insert(id);
    if (const auto entries = platform::list_folder(folders.plugins)) {
        for (const platform::FolderEntry& entry : *entries) {
            if (platform::is_folder(entry.path)) ids.insert(entry.name());
        }
    } else if (entries.error().kind() != ErrorKind::not_found) {
        return fail(entries.error().with_context("reading the plugins' folder"));
    }

    std::vector<PluginListEntry> list;
    for (const std::string& id : ids) {
        if (id.starts_with('.')) continue;
        list.push_back(describe_installed_plugin(folders, id, find_record(state.plugins, id)));
    }
    return list;
}

// Whether an installed plugin's files are not the approved ones, as while another window updates it.
bool looks_changed(const PluginListEntry& plugin) {
    // Nobody updates such a folder, which may be broken for long.
    if (plugin.record.developer_folder()) return false;
    return plugin.error || (!plugin.approved && !plugin.record.approved.empty());
}

}  // namespace

bool is_approved(const Record& record, const PluginPackage& package, const std::string& digest) {
    return record.approved == digest && record.media_hosts == package.manifest.media_hosts;
}

PluginListEntry build_plugin_list_entry(const PluginPackage& package, const Record* record) {
    PluginListEntry entry{.manifest = package.manifest,
                          .labels = build_plugin_labels(package.manifest, package_locales(package.files)),
                          .hash = files_digest_hex(package.files)};
    if (record != nullptr) {
        entry.record = *record;
        entry.approved = record->developer_folder() || is_approved(*record, package, entry.hash);
        entry.enabled = entry.approved && record->enabled;
        if (entry.approved) entry.fetch = fetch_pattern_texts(plugin_reach(*record));
    }
    for (const Ask& ask : package.manifest.permissions) {
        entry.permissions.push_back(
            {ask.name, ask.reason, ask.optional, entry.approved && entry.record.holds(ask.name)});
    }
    return entry;
}

Result<PluginPackage> read_installed_package(const PluginFolders& folders, const std::string& id,
                                             const Record* record) {
    QV_TRY(check_plugin_id(id));
    if (record == nullptr && !platform::path_exists(folders.plugins / id)) return fail("no such plugin");
    const auto developer_folder = record != nullptr ? record->developer_folder() : std::nullopt;
    // Its disk may have gone silent, and all other plugins would wait for the locks.
    if (developer_folder)
        QV_TRY(media::is_file_in_time(*developer_folder / "plugin.json", media::wanted_until_closing));
    QV_TRY(PluginPackage package, developer_folder
                                      ? read_plugin_folder(*developer_folder, HostRules::developer)
                                      : read_plugin_folder(folders.plugins / id, HostRules::published));
    if (package.manifest.id != id) {
        return fail(fmt::format("the folder is for {} and its plugin is {}: a plugin's folder carries its id",
                                id, package.manifest.id));
    }
    return package;
}

PluginListEntry describe_installed_plugin(const PluginFolders& folders, const std::string& id,
                                          const Record* record) {
    const auto package = read_installed_package(folders, id, record);
    if (package) return build_plugin_list_entry(*package, record);
    PluginListEntry entry{.manifest = {.id = id, .name = id}, .error = package.error().message()};
    if (record != nullptr) entry.record.source = record->source;
    return entry;
}

Result<std::vector<PluginListEntry>> list_plugins(const PluginFolders& folders, platform::Deadline deadline) {
    std::vector<PluginListEntry> list;
    {
        const std::scoped_lock turn(folders.mutexes->changing);
        QV_TRY(const State state, load_plugins_state(folders.state_file(), BrokenFile::leave));
        QV_TRY(list, describe_plugins(folders, state));
    }
    if (std::ranges::none_of(list, looks_changed)) return list;
    // Another window may be updating a plugin just now, or was ended in the middle of that.
    const auto lock = lock_plugins_state_before(folders, deadline);
    if (!lock) return list;
    recover_interrupted_changes(folders, lock->state);
    return describe_plugins(folders, lock->state);
}

}  // namespace qv::plugins

qv::Json qv::JsonForm<qv::plugins::PluginListEntry>::write(const plugins::PluginListEntry& entry) {
    const auto null_if_empty = [](const std::string& text) { return text.empty() ? Json() : Json(text); };
    const plugins::Manifest& manifest = entry.manifest;
    return JsonObject{
        {"id", manifest.id},
        {"name", manifest.name},
        {"version", manifest.version},
        {"api", manifest.api},
        {"author", manifest.author},
        {"description", manifest.description},
        {"hosts", to_json(manifest.hosts)},
        {"userHosts", manifest.user_hosts},
        {"mediaHosts", to_json(manifest.media_hosts)},
        {"permissions", to_json(entry.permissions)},
        {"sections", to_json(manifest.sections)},
        {"settings", manifest.settings},
        {"glyph", null_if_empty(manifest.glyph)},
        {"icon", null_if_empty(manifest.icon)},
        {"accent", null_if_empty(manifest.accent)},
        {"labels", to_json(entry.labels)},
        {"hash", entry.hash},
        {"enabled", entry.enabled},
        {"approved", entry.approved},
        {"origins", to_json(entry.record.origins)},
        {"addresses", to_json(entry.record.addresses)},
        {"pins", to_json(entry.record.pins)},
        {"level", to_json(entry.record.level)},
        {"source", to_json(entry.record.source)},
        {"fetch", to_json(entry.fetch)},
        {"error", to_json(entry.error)},
    };
}
