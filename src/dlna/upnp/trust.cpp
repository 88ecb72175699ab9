#include "src/dlna/upnp/trust.h"

#include <fmt/core.h>

#include "net/resolve.h"

namespace qv::dlna {

namespace {

constexpr int max_redirects = 3;
constexpr std::size_t max_url_size = 2048;
constexpr IpAddress unique_local_prefix(std::array<std::uint8_t, 16>{0xfc});

Result<Url> checked(Result<Url> url) {
    if (!url) return with_context(std::move(url), "bad device address");
    if (url->scheme() != "http" || !url->user().empty() || !url->password().empty() ||
        url->text().size() > max_url_size) {
        return fail("refused: not a plain http address", ErrorKind::access_denied);
    }
    return url;
}

}  // namespace

bool is_local_network_address(const IpAddress& address, bool allow_loopback) {
    const IpAddress plain = address.unmapped();
    if (plain.is_loopback()) return allow_loopback;
    return plain.is_in({10, 0, 0, 0}, 8) || plain.is_in({172, 16, 0, 0}, 12) ||
           plain.is_in({192, 168, 0, 0}, 16) || plain.is_in(unique_local_prefix, 7);
}

net::Task<Result<std::vector<IpAddress>>> local_network_resolver(Url url, bool allow_loopback) {
    const auto literal = url.address();
    const std::string host = literal ? literal->text() : std::string(url.host());
    QV_CO_TRY(const auto endpoints, co_await net::resolve(host, 0));
    if (endpoints.empty()) co_return fail(host + ": no address");
    std::vector<IpAddress> addresses;
    for (const Endpoint& endpoint : endpoints) {
        if (!is_local_network_address(endpoint.address, allow_loopback)) {
            co_return fail(fmt::format("refused: {} resolves outside the local network", host),
                           ErrorKind::access_denied);
        }
        addresses.push_back(endpoint.address.unmapped());
    }
    co_return addresses;
}

Result<Url> parse_device_url(std::string_view text) { return checked(Url::parse(text)); }

Result<Url> join_device_url(const Url& base, std::string_view reference) {
    QV_TRY(Url url, checked(base.join(reference)));
    if (url.host() != base.host()) return fail("refused: on another host", ErrorKind::access_denied);
    return url;
}

Result<Url> dlna_redirect_policy(const Url& from, std::string_view location, int followed) {
    if (followed >= max_redirects) return fail("too many redirects");
    return with_context(join_device_url(from, location), "redirect");
}

}  // namespace qv::dlna
