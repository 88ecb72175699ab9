// Where a package can come from, what each source promises about it, and holding the bytes to that promise.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "src/plugins/index/catalog.h"
#include "src/plugins/package/package.h"

namespace qv::plugins {

struct LinkRequest {
    std::string url;
    std::string hash;
};

struct GitHubRequest {
    std::string repository;
};

// The entry as the viewer was shown it.
struct CatalogRequest {
    std::string id;
    std::string hash;
    std::string package;
};

using FetchRequest = std::variant<LinkRequest, GitHubRequest, CatalogRequest>;

struct FetchedPackage {
    std::string address;  // before any redirect
    bool from_github = false;
    std::optional<std::string> digest;  // from GitHub: of the bytes; else: of the package's files
    std::optional<std::uint64_t> size;
    std::optional<std::string> catalog_id;
    Bytes bytes;
};

net::Task<FetchResult<FetchedPackage>> fetch_package_bytes(std::shared_ptr<Fetcher> fetcher,
                                                           std::shared_ptr<PluginCatalog> catalog,
                                                           FetchRequest request);

// Reads the bytes, provided that they are what was promised. Pure, but too slow for a task.
FetchResult<PluginPackage> check_fetched_package(const FetchedPackage& fetched);

}  // namespace qv::plugins
