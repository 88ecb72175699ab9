// The requests for the catalogue, for GitHub's releases and for packages: HTTPS to public addresses, without
// a proxy, with every redirect judged before it is followed.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "net/http_client.h"
#include "src/home/services.h"
#include "src/plugins/package/failure.h"

namespace qv::plugins {

// For one request with its redirects, and also for a whole download or catalogue card.
inline constexpr std::chrono::seconds fetch_timeout{90};

// A caller's own rule for each address of a request, on top of the common ones.
using AddressCheck = std::function<FetchResult<>(const Url& url)>;

// Any thread, and any number of tasks, which it must outlive. Costs nothing before the first request.
class Fetcher {
public:
    explicit Fetcher(home::Services services) : services_(std::move(services)) {}

    const home::Services& services() const { return services_; }

    // The body of a GET. `check` may be empty.
    net::Task<FetchResult<Bytes>> fetch_with_deadline(Url url, AddressCheck check, std::uint64_t max_bytes);

private:
    FetchResult<> check_download_url(const Url& url) const;
    const Result<net::HttpClient>& client();
    net::Task<FetchResult<Bytes>> fetch_limited(Url url, AddressCheck check, std::uint64_t max_bytes);

    const home::Services services_;
    std::once_flag client_made_;
    std::optional<Result<net::HttpClient>> client_;
};

// The 64 digits of "sha256:…", in lower case.
std::optional<std::string> parse_sha256_digest(std::string_view text);

// Fails with FailureKind::bad_address.
FetchResult<Url> parse_download_address(std::string_view address);

}  // namespace qv::plugins
