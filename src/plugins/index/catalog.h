// The plugin catalogue: its index, fetched and verified when somebody asks and then kept for ten minutes, and
// the pictures beside it. No request leaves the index's origin.
//
// QVUI_PLUGIN_INDEX_URL and QVUI_PLUGIN_INDEX_KEY replace the address and the keys of the Services.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "platform/clock.h"
#include "platform/locked.h"
#include "src/plugins/index/fetcher.h"
#include "src/plugins/index/signed_index.h"

namespace qv::plugins {

// Lives in a shared_ptr, which its callers hold while they wait. Any number of tasks may use it.
class PluginCatalog : public std::enable_shared_from_this<PluginCatalog> {
public:
    using Now = std::function<platform::AgeClock::time_point()>;

    PluginCatalog(std::shared_ptr<Fetcher> fetcher, const std::filesystem::path& data_folder,
                  Now now = platform::AgeClock::now)
        : fetcher_(std::move(fetcher)),
          sequence_file_(data_folder / "plugin-index.seq"),
          now_(std::move(now)) {}

    // Fails with FailureKind::not_listed for an id that it does not have.
    net::Task<FetchResult<IndexEntry>> find_catalog_entry(std::string id);

    // The picture's bytes, when they can be had and are those that the index names.
    net::Task<std::optional<Bytes>> fetch_index_picture(Picture picture, std::uint64_t max_bytes);

private:
    using SharedIndex = std::shared_ptr<const Index>;
    struct VerifiedIndex {
        SharedIndex index;
        platform::AgeClock::time_point at;
    };

    FetchResult<Url> plugin_index_url() const;
    FetchResult<std::vector<Ed25519Key>> load_index_keys() const;
    net::Task<FetchResult<SharedIndex>> fetch_index();

    // These two block.
    SharedIndex cached_index_if_current() const;
    FetchResult<SharedIndex> verify_and_cache(const Bytes& document, const Bytes& signature);

    const std::shared_ptr<Fetcher> fetcher_;
    const std::filesystem::path sequence_file_;
    const Now now_;
    std::mutex verifying_;  // verifications take turns, so that the cache holds the last one
    platform::Locked<VerifiedIndex> cache_;
};

}  // namespace qv::plugins
