// Downloading a package, and keeping it under a ticket while the viewer decides. A player downloads or
// installs one at a time and keeps only the last: a new download makes the earlier ticket worthless.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "platform/locked.h"
#include "src/plugins/disk/install.h"
#include "src/plugins/index/download_folder.h"
#include "src/plugins/index/package_sources.h"

namespace qv::plugins {

struct DownloadResult {
    std::string ticket;
    PluginListEntry plugin;
    std::optional<PluginListEntry> installed;
    bool catalog = false;  // whether the catalogue lists these very files
    std::string url;

    Json json() const;
};

// Lives in a shared_ptr, which its callers hold while they wait. Any thread. Errors are texts for the
// interface.
class PackageDownloads : public std::enable_shared_from_this<PackageDownloads> {
public:
    PackageDownloads(PluginFolders folders, std::shared_ptr<Fetcher> fetcher,
                     std::shared_ptr<PluginCatalog> catalog, const std::filesystem::path& cache_folder);

    net::Task<Result<DownloadResult>> download_plugin_package(FetchRequest request);

    // These two block, and use the ticket up whatever comes of them. `decisions.incumbent` is not read: it
    // was noted at the download.
    Result<PluginListEntry> install(const std::string& ticket, InstallDecisions decisions);
    void forget(const std::string& ticket);

private:
    struct PendingDownload {
        std::string ticket;
        std::filesystem::path file;
        std::string incumbent;
        Source source;
    };
    // Under one lock, so that no download can begin, and sweep, between taking a package and installing it.
    struct Slot {
        std::optional<PendingDownload> pending;
        bool download_in_progress = false;

        std::optional<PendingDownload> take(const std::string& ticket);
    };
    // Clears the flag when its last owner ends. Work on the pool shares it, since that outlives a dropped
    // task.
    class Turn;
    using SharedTurn = std::shared_ptr<Turn>;

    SharedTurn begin_download();
    Result<DownloadResult> keep(const FetchedPackage& fetched, bool is_listed);

    const PluginFolders folders_;
    const std::shared_ptr<Fetcher> fetcher_;
    const std::shared_ptr<PluginCatalog> catalog_;
    DownloadFolder folder_;  // for whoever has the turn
    platform::Locked<Slot> slot_;
};

}  // namespace qv::plugins
