#include "src/dlna/upnp/device_client.h"

#include <fmt/core.h>

#include <algorithm>

#include "net/race.h"
#include "src/dlna/upnp/trust.h"

namespace qv::dlna {

using net::Task;

namespace {

constexpr std::uint64_t max_answer_size = std::uint64_t{256} * 1024;
constexpr std::chrono::seconds document_timeout{3};

net::HttpClient make_http_client(bool allow_loopback) {
    net::HttpClientSettings settings{.user_agent = "Linux UPnP/1.0 Quorvane/2", .max_redirects = 0};
    // The name is looked up once more for the connection, and may then lead elsewhere.
    settings.allow_address = [allow_loopback](const IpAddress& address) {
        return is_local_network_address(address, allow_loopback);
    };
    return net::HttpClient::create(std::move(settings)).value();  // only a proxy can be wrong
}

Task<Result<DeviceDocument>> within_timeout(Task<Result<DeviceDocument>> fetch) {
    co_return co_await net::with_timeout(document_timeout, std::move(fetch));
}

}  // namespace

DeviceClient::DeviceClient(bool allow_loopback)
    : allow_loopback_(allow_loopback), http_(make_http_client(allow_loopback)) {}

Task<Result<DeviceDocument>> DeviceClient::fetch_document(std::string location, IpAddress device) const {
    return within_timeout(follow(*this, std::move(location), device));
}

Task<Result<DeviceAnswer>> DeviceClient::exchange(DeviceClient client, net::HttpRequest request) {
    QV_CO_TRY(co_await local_network_resolver(request.url, client.allow_loopback_));
    request.body_limit = max_answer_size;
    QV_CO_TRY(auto response, co_await client.http_.send(std::move(request)));
    QV_CO_TRY(const Bytes body, co_await response.body.read_all());
    co_return DeviceAnswer{response.status, std::move(response.headers), {body.begin(), body.end()}};
}

Task<Result<DeviceDocument>> DeviceClient::follow(DeviceClient client, std::string location,
                                                  IpAddress device) {
    QV_CO_TRY(Url url, parse_device_url(location));
    QV_CO_TRY(const auto addresses, co_await local_network_resolver(url, client.allow_loopback_));
    if (std::ranges::find(addresses, device.unmapped()) == addresses.end()) {
        co_return fail(fmt::format("refused: {} is not the device", url.host()), ErrorKind::access_denied);
    }
    for (int followed = 0;; ++followed) {
        QV_CO_TRY(DeviceAnswer answer, co_await client.send(net::HttpRequest(url)));
        if (answer.succeeded()) co_return DeviceDocument{std::move(url), std::move(answer.body)};
        const auto next = answer.headers.text("location");
        if (answer.status / 100 != 3 || !next) co_return fail(fmt::format("HTTP {}", answer.status));
        QV_CO_TRY(url, dlna_redirect_policy(url, *next, followed));
    }
}

}  // namespace qv::dlna
