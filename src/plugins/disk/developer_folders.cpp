#include "src/plugins/disk/developer_folders.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "net/task_set.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "src/media/disk_wait.h"
#include "src/plugins/disk/approval.h"
#include "src/plugins/disk/removal.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_link_files = 32;
constexpr std::size_t max_link_bytes = 8192;
constexpr std::size_t max_build_bytes = 64;

struct LinkFile {
    std::string id;
    std::string path;
    std::string build;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&LinkFile::id>("id"),
        json_field<&LinkFile::path>("path"),
        json_field<&LinkFile::build>("build"),
    };
};

std::string_view dev_link_status(const Record* record, const fs::path& folder) {
    if (record == nullptr || record->developer_folder() != folder) return "no";
    return record->enabled ? "on" : "off";
}

Result<> check_linkable(const PluginFolders& folders, const State& state, const std::string& id,
                        const fs::path& folder, const std::optional<LinkExpectation>& expected) {
    QV_TRY(check_not_leaving(state, id));
    const Record* record = find_record(state.plugins, id);
    if (expected && !expected->is_running && record != nullptr) {
        return fail(fmt::format("the plugin {} changed while you were deciding: start again", id));
    }
    if (expected && expected->is_running && dev_link_status(record, folder) != "on") {
        return fail(fmt::format("the plugin {} no longer runs from this folder, switched on", id));
    }
    if (platform::path_exists(folders.plugins / id) || (record != nullptr && !record->developer_folder())) {
        return fail(fmt::format("the plugin {} is installed: remove it to run it from a folder", id));
    }
    if (record != nullptr && record->developer_folder() != folder) {
        return fail(
            fmt::format("the plugin {} runs from another folder: remove it to run it from this one", id));
    }
    return {};
}

// Never a relative folder by default: the current one may hold anybody's downloads.
std::optional<fs::path> link_folder() {
    if (auto chosen = platform::environment_bytes("QVUI_PLUGIN_DEV_DIR")) return *std::move(chosen);
    const auto roaming = platform::roaming_folder();
    if (!roaming || !roaming->is_absolute()) return std::nullopt;
    return *roaming / "app.quorvane2" / "plugins-dev";
}

std::optional<LinkFile> read_link_file(const platform::FolderEntry& entry) {
    if (!entry.is(platform::FileKind::file)) return std::nullopt;
    auto link = read_json<LinkFile>(platform::read_file(entry.path, max_link_bytes).value_or(""));
    if (!link || link->id != entry.path.stem().native() || !is_valid_plugin_id(link->id) ||
        link->build.empty() || link->build.size() > max_build_bytes) {
        return std::nullopt;
    }
    return *std::move(link);
}

using FoundFolder = std::pair<LinkFile, fs::path>;

net::Task<Result<FoundFolder>> find_folder(LinkFile link) {
    QV_CO_TRY(fs::path folder, co_await media::in_time(platform::canonical_path, fs::path(link.path)));
    co_return FoundFolder(std::move(link), std::move(folder));
}

}  // namespace

Result<PluginListEntry> link_developer_folder(const PluginFolders& folders, const fs::path& path,
                                              const std::optional<LinkExpectation>& expected) {
    QV_TRY(media::is_file_in_time(path / "plugin.json", media::wanted_until_closing));
    QV_TRY(const fs::path folder, with_context(platform::canonical_path(path), path_text(path)));
    if (!is_valid_utf8(folder.native())) return fail("path contains invalid UTF-8 characters");
    QV_TRY(const PluginPackage package, read_plugin_folder(folder, HostRules::developer));
    QV_TRY(check_plugin_api(package.manifest.api));
    const std::string& id = package.manifest.id;
    if (expected && expected->id != id) {
        return fail(fmt::format("the folder now holds the plugin {}, not {}", id, expected->id));
    }

    QV_TRY(finish_leaving(folders, id));
    PluginListEntry entry;
    const auto change = [&](State& state) -> Result<> {
        QV_TRY(check_linkable(folders, state, id, folder, expected));
        QV_TRY(clear_earlier_plugin_traces(folders, id, state.plugins));
        Record& record = record_update(state.plugins, package.manifest, files_digest_hex(package.files), {});
        record.enabled = true;
        record.source = DevSource{folder.native()};
        entry = build_plugin_list_entry(package, &record);
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return entry;
}

Result<std::vector<DeveloperLink>> list_developer_links(const PluginFolders& folders) {
    QV_TRY(const State state, read_plugins_state(folders));
    std::vector<DeveloperLink> links;
    const auto folder = link_folder();
    if (!folder) return links;

    net::TaskSet<Result<FoundFolder>> searches;  // side by side: silent disks cost one timeout together
    std::size_t counted = 0;
    for (const platform::FolderEntry& entry : platform::readable_entries(*folder)) {
        const std::string name = entry.name();
        if (!is_valid_utf8(name) || !name.ends_with(".json") || name.starts_with('.')) continue;
        if (auto link = read_link_file(entry)) searches.add(find_folder(*std::move(link)));
        if (++counted == max_link_files) break;
    }
    while (const auto found = net::block_on(searches.next())) {
        if (!*found) continue;
        const auto& [link, path] = **found;
        const std::string_view known = dev_link_status(find_record(state.plugins, link.id), path);
        links.push_back({link.id, path_text(path), link.build, std::string(known)});
    }
    std::ranges::sort(links, {}, &DeveloperLink::id);
    return links;
}

}  // namespace qv::plugins
