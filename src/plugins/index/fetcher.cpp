#include "src/plugins/index/fetcher.h"

#include <fmt/core.h>

#include "base/digest.h"
#include "base/text.h"
#include "net/race.h"
#include "src/plugins/package/addresses.h"

namespace qv::plugins {
namespace {

constexpr int max_redirects = 5;
constexpr std::chrono::seconds connect_timeout{15};
constexpr std::uint64_t mebibyte = 1024 * 1024;

// The message is the host followed by `what`.
std::unexpected<FetchFailure> fail_at(const Url& url, FailureKind kind, std::string_view what) {
    return fail_fetch(kind, fmt::format("{}{}", url.host(), what), {{"host", url.host()}});
}

std::unexpected<FetchFailure> fail_in_transport(const Url& url, const net::HttpError& error,
                                                std::uint64_t max_bytes) {
    if (error.kind() == ErrorKind::too_large) {
        const std::uint64_t mib = (max_bytes + mebibyte - 1) / mebibyte;
        return fail_fetch(FailureKind::too_large,
                          fmt::format("the file at {} is larger than {} MiB", url.host(), mib),
                          {{"host", url.host()}, {"mib", mib}});
    }
    if (error.kind() == ErrorKind::access_denied) {
        return fail_at(url, FailureKind::private_address,
                       " leads to a private network, which a plugin is never downloaded from");
    }
    const bool timed_out = error.kind() == ErrorKind::timed_out;
    return fail_at(url, timed_out ? FailureKind::slow : FailureKind::unreachable, ": " + error.message());
}

std::unexpected<FetchFailure> fail_refused(const Url& url, int status) {
    return fail_fetch(FailureKind::refused, fmt::format("{} answered {}", url.host(), status),
                      {{"host", url.host()}, {"status", status}});
}

FetchResult<Url> redirect_target(const Url& url, const net::HttpHeaders& headers) {
    if (const auto location = headers.text("location")) {
        if (auto next = url.join(*location)) return *std::move(next);
    }
    return fail_at(url, FailureKind::bad_redirect, " leads nowhere");
}

}  // namespace

net::Task<FetchResult<Bytes>> Fetcher::fetch_with_deadline(Url url, AddressCheck check,
                                                           std::uint64_t max_bytes) {
    auto fetched = co_await net::with_timeout(fetch_timeout, fetch_limited(url, std::move(check), max_bytes));
    if (!fetched) co_return fail_at(url, FailureKind::slow, " took too long");
    co_return *std::move(fetched);
}

FetchResult<> Fetcher::check_download_url(const Url& url) const {
    if (url.scheme() != "https") {
        return fail_fetch(
            FailureKind::not_https,
            fmt::format("{} is not HTTPS: a plugin is downloaded over HTTPS only", url.scheme()));
    }
    if (!url.user().empty() || !url.password().empty()) {
        return fail_fetch(FailureKind::credentials,
                          "an address with a name or a password in it is not downloaded from");
    }
    if (const auto address = url.address(); address && !services_.is_public(*address)) {
        return fail_at(url, FailureKind::private_address,
                       " is an address of a private network, which a plugin is never downloaded from");
    }
    return {};
}

const Result<net::HttpClient>& Fetcher::client() {
    std::call_once(client_made_, [this] {
        client_ = net::HttpClient::create({.user_agent = "Quorvane",
                                           .connect_timeout = connect_timeout,
                                           .max_redirects = 0,
                                           .allow_address = services_.is_public,
                                           .check_certificate = services_.check_certificate});
    });
    return *client_;
}

net::Task<FetchResult<Bytes>> Fetcher::fetch_limited(Url url, AddressCheck check, std::uint64_t max_bytes) {
    for (int hop = 0; hop <= max_redirects; ++hop) {
        QV_CO_TRY(check_download_url(url));
        if (check) QV_CO_TRY(check(url));
        if (!client()) co_return fail_at(url, FailureKind::unreachable, ": " + client().error().message());

        net::HttpRequest request(url);
        request.body_limit = max_bytes;
        auto response = co_await client()->send(std::move(request));
        if (!response) co_return fail_in_transport(url, response.error(), max_bytes);
        if (response->status / 100 == 3) {
            QV_CO_TRY(url, redirect_target(url, response->headers));
            continue;
        }
        if (response->status / 100 != 2) co_return fail_refused(url, response->status);

        auto body = co_await response->body.read_all();
        if (!body) co_return fail_in_transport(url, body.error(), max_bytes);
        co_return *std::move(body);
    }
    co_return fail_at(url, FailureKind::bad_redirect, " leads on and on");
}

std::optional<std::string> parse_sha256_digest(std::string_view text) {
    constexpr std::string_view prefix = "sha256:";
    text = trim(text);
    if (!text.starts_with(prefix)) return std::nullopt;
    const auto digest = parse_hex<sizeof(Sha256Sum)>(text.substr(prefix.size()));
    if (!digest) return std::nullopt;
    return hex(*digest);
}

FetchResult<Url> parse_download_address(std::string_view address) {
    auto url = parse_address(address);
    if (!url) return fail_fetch(FailureKind::bad_address, url.error().message());
    return *std::move(url);
}

}  // namespace qv::plugins
