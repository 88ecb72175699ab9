#include "src/plugins/disk/install.h"

#include <fmt/core.h>

#include "base/semantic_version.h"
#include "platform/files.h"
#include "platform/program.h"
#include "src/media/disk_wait.h"
#include "src/plugins/disk/primitives.h"
#include "src/plugins/disk/removal.h"
#include "src/plugins/package/failure.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

Result<> compare_plugin_versions(const std::optional<PluginListEntry>& incumbent, const Manifest& offered) {
    if (!incumbent) return {};
    const Manifest& installed = incumbent->manifest;
    const auto installed_version = SemanticVersion::parse(installed.version);
    const auto offered_version = SemanticVersion::parse(offered.version);
    if (!installed_version || !offered_version || *offered_version >= *installed_version) return {};
    return report_failure(
        FailureKind::older,
        fmt::format("{} {} is older than the {} installed: remove the plugin first to go back to it",
                    offered.id, offered.version, installed.version),
        {{"id", offered.id}, {"version", offered.version}, {"installed", installed.version}});
}

// Returns the installed plugin, if any. Its files must be the approved ones, or recovery could not tell the
// old folder from the new.
Result<std::optional<PluginListEntry>> check_installed_unchanged(const PluginFolders& folders,
                                                                 const std::string& id,
                                                                 const Records& plugins) {
    const Record* record = find_record(plugins, id);
    if (record == nullptr) return std::nullopt;
    PluginListEntry installed = describe_installed_plugin(folders, id, record);
    if (!installed.approved && (installed.error || installed.hash != record->approved)) {
        return fail(fmt::format("the files of the installed {} are gone or changed: remove it first", id));
    }
    return installed;
}

// Leaves the earlier folder aside, for recovery to delete or to put back.
Result<> write_plugin_folder(const PluginPackage& package, const fs::path& target) {
    const fs::path staging = target.parent_path() / fmt::format("{}{}-{}", incoming_prefix,
                                                                package.manifest.id, platform::process_id());
    if (platform::path_exists(staging, platform::Links::keep)) QV_TRY(platform::remove_tree(staging));
    for (const auto& [name, content] : package.files) QV_TRY(write_file_atomically(staging / name, content));
    QV_TRY(const bool had_folder, move_aside_with_retry(target, removed_prefix));
    if (!had_folder) QV_TRY(create_removed_marker(target));
    return rename_with_retry(staging, target);
}

Result<> commit_plugin_install(const PluginFolders& folders, State& state, const PluginPackage& package,
                               const Source& source, const InstallDecisions& decisions) {
    const std::string& id = package.manifest.id;
    QV_TRY(check_not_leaving(state, id));
    const Record* before = find_record(state.plugins, id);
    const bool was_linked = before != nullptr && before->developer_folder();
    if (was_linked && !std::holds_alternative<FileSource>(source)) return fail(runs_from_folder_text(id));
    if (record_fingerprint(before) != decisions.incumbent) {
        return report_failure(
            FailureKind::changed,
            fmt::format("the installed {} changed while its sheet was up: the viewer is asked again", id),
            {{"id", id}});
    }
    QV_TRY(const auto installed, check_installed_unchanged(folders, id, state.plugins));
    QV_TRY(compare_plugin_versions(installed, package.manifest));
    QV_TRY(clear_earlier_plugin_traces(folders, id, state.plugins));
    QV_TRY(with_context(write_plugin_folder(package, folders.plugins / id), "writing the plugin"));

    const bool enabled = before == nullptr ? decisions.enable : before->enabled && !was_linked;
    Record& record = record_update(state.plugins, package.manifest, decisions.digest, decisions.permissions);
    record.enabled = enabled;
    record.source = source;
    return {};
}

}  // namespace

Result<PackageReview> review_package(const PluginFolders& folders, const fs::path& path) {
    QV_TRY(const PluginPackage package, net::block_on(media::in_time(read_plugin_package, path)));
    const std::string& id = package.manifest.id;
    QV_TRY(State state, read_plugins_state(folders));
    auto installed = check_installed_unchanged(folders, id, state.plugins);
    if (!installed) {
        // Another window may be updating the plugin just now, or was ended in the middle of that.
        QV_TRY(const StateLock lock, lock_plugins_state(folders));
        recover_interrupted_changes(folders, lock.state);
        state = lock.state;
        installed = check_installed_unchanged(folders, id, state.plugins);
    }
    if (!installed) return fail(installed.error());
    QV_TRY(compare_plugin_versions(*installed, package.manifest));
    return PackageReview{build_plugin_list_entry(package, nullptr), *std::move(installed),
                         record_fingerprint(find_record(state.plugins, id))};
}

Result<PluginListEntry> install_package(const PluginFolders& folders, const fs::path& path,
                                        const Source& source, const InstallDecisions& decisions) {
    QV_TRY(const PluginPackage package, net::block_on(media::in_time(read_plugin_package, path)));
    if (files_digest_hex(package.files) != decisions.digest) {
        return fail("the package changed since it was looked at");
    }
    QV_TRY(check_plugin_api(package.manifest.api));
    QV_TRY(finish_leaving(folders, package.manifest.id));
    Record record;
    const auto change = [&](State& state) -> Result<> {
        QV_TRY(commit_plugin_install(folders, state, package, source, decisions));
        record = state.plugins.at(package.manifest.id);
        return {};
    };
    QV_TRY(change_plugins_state(folders, change));
    return build_plugin_list_entry(package, &record);
}

std::string runs_from_folder_text(const std::string& id) {
    return fmt::format("the plugin {} runs from a developer's folder: a link does not replace it", id);
}

}  // namespace qv::plugins
