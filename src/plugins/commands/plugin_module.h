// The state behind the modules "plugins" and "pluginapi". The program has one, which src/app/ owns. Making it
// costs nothing: no disk, no thread, no connection.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "src/plugins/index/package_downloads.h"

namespace qv::plugins {

struct PluginSettings {
    std::filesystem::path data_folder;
    std::filesystem::path cache_folder;
    home::Services services;
    CookiePartitions partitions;
};

struct PluginModule {
    explicit PluginModule(PluginSettings settings)
        : folders(plugin_folders(settings.data_folder, std::move(settings.partitions))),
          fetcher(std::make_shared<Fetcher>(std::move(settings.services))),
          catalog(std::make_shared<PluginCatalog>(fetcher, settings.data_folder)),
          downloads(std::make_shared<PackageDownloads>(folders, fetcher, catalog, settings.cache_folder)) {}

    const PluginFolders folders;
    const std::shared_ptr<Fetcher> fetcher;
    const std::shared_ptr<PluginCatalog> catalog;
    const std::shared_ptr<PackageDownloads> downloads;
    std::once_flag swept;  // by the first "list"
};

}  // namespace qv::plugins
