#include "src/plugins/index/package_sources.h"

#include <fmt/core.h>

#include "base/digest.h"
#include "src/plugins/index/github.h"

namespace qv::plugins {
namespace {

// Each of these three returns the package without its bytes.
FetchResult<FetchedPackage> promise_of(const LinkRequest& link) {
    auto digest = parse_sha256_digest(link.hash);
    if (!digest) {
        return fail_fetch(FailureKind::no_hash,
                          "the link carries no hash of the plugin, or not one this player reads");
    }
    return FetchedPackage{.address = link.url, .digest = std::move(digest)};
}

FetchedPackage promise_of(const ReleaseFile& file) {
    return {.address = file.address, .from_github = true, .digest = file.digest, .size = file.size};
}

FetchResult<FetchedPackage> promise_of(const IndexEntry& entry, const CatalogRequest& shown) {
    if (entry.hash != shown.hash || entry.package != shown.package) {
        return fail_fetch(FailureKind::catalog_changed,
                          fmt::format("the catalog lists another release of {} ({} at {}) than the one shown",
                                      entry.id, entry.version, entry.package),
                          {{"id", entry.id}});
    }
    auto digest = parse_sha256_digest(entry.hash);
    if (!digest) {
        return fail_fetch(FailureKind::catalog_unverified,
                          fmt::format("the catalog's entry for {} has no hash this player reads", entry.id));
    }
    return FetchedPackage{
        .address = entry.package, .digest = std::move(digest), .size = entry.size, .catalog_id = entry.id};
}

net::Task<FetchResult<FetchedPackage>> resolve_source(std::shared_ptr<Fetcher> fetcher,
                                                      std::shared_ptr<PluginCatalog> catalog,
                                                      FetchRequest request) {
    if (const auto* shown = std::get_if<CatalogRequest>(&request)) {
        QV_CO_TRY(const IndexEntry entry, co_await catalog->find_catalog_entry(shown->id));
        co_return promise_of(entry, *shown);
    }
    if (const auto* github = std::get_if<GitHubRequest>(&request)) {
        QV_CO_TRY(const ReleaseFile file, co_await lookup_github_release(fetcher, github->repository));
        co_return promise_of(file);
    }
    co_return promise_of(std::get<LinkRequest>(request));
}

FailureKind mismatch_kind(const FetchedPackage& fetched) {
    return fetched.catalog_id ? FailureKind::catalog_mismatch : FailureKind::mismatch;
}

}  // namespace

net::Task<FetchResult<FetchedPackage>> fetch_package_bytes(std::shared_ptr<Fetcher> fetcher,
                                                           std::shared_ptr<PluginCatalog> catalog,
                                                           FetchRequest request) {
    QV_CO_TRY(FetchedPackage fetched, co_await resolve_source(fetcher, catalog, std::move(request)));
    QV_CO_TRY(const Url url, parse_download_address(fetched.address));
    const std::uint64_t max_bytes =
        std::min<std::uint64_t>(fetched.size.value_or(max_package_bytes), max_package_bytes);
    AddressCheck check;
    if (fetched.from_github) check = std::bind_front(check_github_file_url, std::cref(fetcher->services()));

    auto bytes = co_await fetcher->fetch_with_deadline(url, check, max_bytes);
    if (!bytes && bytes.error().kind == FailureKind::too_large && max_bytes < max_package_bytes) {
        co_return fail_fetch(mismatch_kind(fetched), bytes.error().message);
    }
    QV_CO_TRY(fetched.bytes, std::move(bytes));
    co_return fetched;
}

FetchResult<PluginPackage> check_fetched_package(const FetchedPackage& fetched) {
    if (fetched.size && *fetched.size != fetched.bytes.size()) {
        return fail_fetch(mismatch_kind(fetched), "the file is not the one listed: its size is another");
    }
    if (fetched.from_github && fetched.digest && *fetched.digest != hex(sha256(fetched.bytes))) {
        return fail_fetch(FailureKind::mismatch,
                          "the file is not the one in the release: its digest is another");
    }
    auto package = read_package_archive(fetched.bytes);
    if (!package && fetched.from_github) {
        return fail_fetch(
            FailureKind::bad_package,
            "the release's file is not a plugin package this player reads: " + package.error().message());
    }
    if (!package) {
        return fail_fetch(mismatch_kind(fetched),
                          fmt::format("the file is not the one promised: it is not a plugin package ({})",
                                      package.error().message()));
    }
    if (!fetched.from_github && fetched.digest != files_digest_hex(package->files)) {
        return fail_fetch(FailureKind::mismatch,
                          "the file is not the one the link promised: its hash is another");
    }
    if (fetched.catalog_id && *fetched.catalog_id != package->manifest.id) {
        return fail_fetch(FailureKind::catalog_mismatch,
                          "the file is not the one the catalog lists: it is another plugin");
    }
    return *std::move(package);
}

}  // namespace qv::plugins
