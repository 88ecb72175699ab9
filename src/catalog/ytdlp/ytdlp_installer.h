// Installs and updates the managed copy of yt-dlp from its latest release.
//
// A download touches the disk only when it has the digest that the release publishes. Both come from the same
// server, so TLS is the proof of origin: no redirect leads to plain http.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

#include "net/sync.h"
#include "src/catalog/service_client.h"

namespace qv::catalog {

// Any thread; outlives its tasks.
class YtdlpInstaller {
public:
    // Called with each new percentage of a download whose length is known.
    using Progress = std::function<void(int percent)>;

    YtdlpInstaller(const home::Services& services, std::filesystem::path managed_copy);

    const std::filesystem::path& managed_copy() const { return managed_copy_; }

    // Both return the version that the copy prints afterwards, and fail with "busy" while either runs in
    // any window.
    net::Task<Result<std::string>> install_ytdlp(Progress progress);
    // Downloads only when the copy no longer runs. Fails with "not our copy" when there is none.
    net::Task<Result<std::string>> update_ytdlp(Progress progress);

private:
    Result<> check_release_base() const;
    net::Task<Result<std::string>> download_ytdlp_release(Progress progress);

    net::HttpClientSettings client_settings_;
    std::string release_base_;
    std::string asset_;
    std::filesystem::path managed_copy_;

    net::Mutex busy_;
    std::uint64_t stage_counter_ = 0;  // guarded by busy_
};

}  // namespace qv::catalog
