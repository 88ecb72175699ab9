#include "src/plugins/gate/connections.h"

#include <fmt/core.h>

#include <algorithm>
#include <ranges>
#include <set>
#include <utility>

#include "base/text.h"
#include "net/race.h"
#include "src/home/installed_version.h"
#include "src/plugins/disk/pinned_tls.h"

namespace qv::plugins {
namespace {

constexpr std::chrono::seconds connect_timeout{10};
constexpr std::size_t max_kept_clients = 32;
constexpr std::size_t max_request_headers = 100;

std::vector<IpAddress> addresses_granted_with(const PluginReach& reach, const std::string& origin) {
    std::vector<IpAddress> addresses;
    const auto granted = reach.addresses.find(origin);
    if (granted == reach.addresses.end()) return addresses;
    for (const std::string& text : granted->second) {
        const auto url = Url::parse(text);
        if (const auto address = url ? url->address() : std::nullopt)
            addresses.push_back(address->unmapped());
    }
    return addresses;
}

Error connection_error(const Route& route, const Error& error) {
    const std::string place = fmt::format("{}:{}", route.host, route.port);
    if (error.kind() != ErrorKind::access_denied) return error.with_context(place + " cannot be reached");
    return Error(place + " leads to an address this plugin may not reach", ErrorKind::access_denied);
}

// In lower case. Read once, because a server may send tens of thousands of headers.
std::set<std::string> connection_options(const net::HttpHeaders& headers) {
    std::set<std::string> options;
    for (const auto& [name, value] : headers) {
        if (!equals_ignoring_ascii_case(name, "connection")) continue;
        for (const auto option : std::views::split(value, ',')) {
            options.insert(ascii_lower(trim(std::string_view(option.begin(), option.end()))));
        }
    }
    return options;
}

}  // namespace

bool Route::allows(const IpAddress& address) const {
    return (allows_public && is_public_address(address)) ||
           std::ranges::count(addresses, address.unmapped()) > 0;
}

Result<Route> plan_route(const PluginReach& reach, const Url& url) {
    const auto admission = check_plugin_url(reach, url);
    if (!admission) return fail(admission.error().message(), ErrorKind::access_denied);
    Route route{.host = std::string(url.host()), .port = url.port_or_default().value_or(0)};
    const bool is_named_in_full = !admission->pattern || !admission->pattern->wildcard;
    if (const auto address = url.address(); address && is_named_in_full) {
        route.addresses = {address->unmapped()};
    } else if (admission->pattern && admission->pattern->host == "localhost") {
        route.addresses = {IpAddress::loopback_v4(), IpAddress::parse("::1").value()};
    } else {
        route.allows_public = true;
        route.addresses = addresses_granted_with(reach, admission->origin);
    }
    if (const auto pins = reach.pins.find(admission->origin); pins != reach.pins.end())
        route.pins = pins->second;
    return route;
}

net::AddressFilter Connections::filter_of(const Route& route) const {
    return [route, own_port = own_port_](const IpAddress& address) {
        const bool is_here =
            address.unmapped() == IpAddress::loopback_v4() || address.unmapped().is_unspecified();
        return route.allows(address) && !(is_here && route.port == *own_port);
    };
}

Result<net::HttpClient> Connections::client_for(const std::string& plugin, const Route& route) {
    net::HttpClientSettings settings{.user_agent = std::string(home::user_agent()),
                                     .connect_timeout = connect_timeout,
                                     .max_redirects = 0,
                                     .allow_address = filter_of(route)};
    if (route.pins) settings.check_certificate = build_pinned_tls_config(*route.pins).check;
    return clients_.with([&](auto& clients) -> Result<net::HttpClient> {
        for (const KeptClient& kept : clients) {
            if (kept.plugin == plugin && kept.route == route) return kept.client;
        }
        QV_TRY(auto client, net::HttpClient::create(std::move(settings)));
        if (clients.size() == max_kept_clients) clients.pop_front();
        clients.push_back({plugin, route, client});
        return client;
    });
}

net::Task<Result<net::HttpResponse>> Connections::send(std::string plugin, Route route,
                                                       net::HttpRequest request) {
    // libcurl's work grows with the square of their number, on a thread that all transfers share.
    if (request.headers.size() > max_request_headers) {
        co_return fail(fmt::format("a request has at most {} headers", max_request_headers));
    }
    QV_CO_TRY(const auto client, client_for(plugin, route));
    auto response = co_await client.send(std::move(request));
    if (!response) co_return fail(connection_error(route, response.error()));
    co_return *std::move(response);
}

net::Task<Result<net::TcpStream>> Connections::connect(Route route) const {
    std::string host = route.host;
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
    auto stream =
        co_await net::with_timeout(connect_timeout, net::connect_to_host(host, route.port, filter_of(route)));
    if (!stream) co_return fail(connection_error(route, stream.error()));
    co_return stream;
}

void Connections::forget_plugin(const std::string& plugin) {
    clients_.with([&](auto& clients) {
        std::erase_if(clients, [&](const KeptClient& kept) { return kept.plugin == plugin; });
    });
}

net::HttpHeaders end_to_end_headers(const net::HttpHeaders& headers) {
    const std::set<std::string> options = connection_options(headers);
    net::HttpHeaders kept;
    for (const auto& [name, value] : headers) {
        const std::string lower = ascii_lower(name);
        const bool for_this_hop = lower.starts_with("proxy-") || options.contains(lower) ||
                                  is_one_of(lower, "host", "content-length", "connection", "keep-alive", "te",
                                            "trailer", "transfer-encoding", "upgrade");
        if (!for_this_hop) kept.add(name, value);
    }
    return kept;
}

}  // namespace qv::plugins
