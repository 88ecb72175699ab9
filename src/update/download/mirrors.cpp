#include "src/update/download/mirrors.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "platform/log.h"
#include "src/update/feed/feed_location.h"
#include "src/update/feed/web_requests.h"

namespace qv::update {

namespace {

using namespace std::chrono_literals;

constexpr double slowest_bytes_per_second = 128 * 1024;

bool can_be_release_tag(std::string_view version) {
    return !version.empty() && std::ranges::all_of(version, [](char c) {
        return is_ascii_letter(c) || is_ascii_digit(c) || std::string_view("+-._").contains(c);
    });
}

DownloadOptions options_before_last_address(std::uint64_t size, std::chrono::milliseconds retry_pause) {
    const std::chrono::duration<double> transfer(static_cast<double>(size) / slowest_bytes_per_second);
    return {.retry_pause = retry_pause, .deadline = 1min + transfer, .max_attempts = 2, .max_failures = 6};
}

}  // namespace

std::vector<std::string> package_addresses(const home::Services& services, std::string_view location,
                                           const platform::UpdatePackage& package,
                                           std::optional<UpdateHost> hint) {
    std::vector<std::string> addresses{feed_file_url(location, package.file_name)};
    if (!services.release_base.empty() && is_builtin_update_feed(services, location) &&
        can_be_release_tag(package.version)) {
        addresses.insert(hint == UpdateHost::bucket ? addresses.end() : addresses.begin(),
                         fmt::format("{}/v{}/{}", services.release_base, package.version, package.file_name));
    }
    return addresses;
}

Result<net::HttpClient> make_download_client(const home::Services& services) {
    auto settings = update_client_settings(services);
    settings.user_agent = update_user_agent();
    settings.connect_timeout = 15s;
    settings.idle_timeout = 30s;
    return net::HttpClient::create(std::move(settings));
}

Result<> download_from_any(const FileDownload& download, std::span<const std::string> addresses,
                           std::chrono::milliseconds retry_pause) {
    const DownloadOptions limited = options_before_last_address(download.package.size, retry_pause);
    bool first_may_resume = false;
    for (std::size_t next = 1; next < addresses.size(); ++next) {
        const auto done = download_update_asset(download, addresses[next - 1], limited);
        if (done) return {};
        platform::log_line("[update] {}; trying {}", done.error().message, without_login(addresses[next]));
        first_may_resume = done.error().resumable;
    }
    const DownloadOptions unlimited{.retry_pause = retry_pause};
    auto done = download_update_asset(download, addresses.back(), unlimited);
    if (!done && first_may_resume) {
        platform::log_line("[update] {}; resuming {}", done.error().message,
                           without_login(addresses.front()));
        done = download_update_asset(download, addresses.front(), unlimited);
    }
    if (!done) return fail(done.error().message);
    return {};
}

}  // namespace qv::update
