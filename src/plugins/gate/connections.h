// The one rule for every connection that is made for a plugin.
//
//     QV_CO_TRY(const Route route, plan_route(reach, url));
//     QV_CO_TRY(auto response, co_await connections.send(id, route, request));
//
// The reach judges scheme, host and port; the route then judges the very IP address that is connected to, so
// a name that changes its address gains nothing (DNS rebinding). No proxy is used and no redirect is
// followed. Any thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "net/connect.h"
#include "net/http_client.h"
#include "platform/locked.h"
#include "src/plugins/disk/reach.h"

namespace qv::plugins {

struct Route {
    std::string host;  // as a Url has it
    std::uint16_t port = 0;
    bool allows_public = false;
    std::vector<IpAddress> addresses;              // allowed besides
    std::optional<std::vector<std::string>> pins;  // nothing: the usual checks of a certificate

    bool allows(const IpAddress& address) const;
    bool operator==(const Route&) const = default;
};

// Fails with ErrorKind::access_denied, like everything here that is a refusal. Errors name host and port,
// never a path or a query.
Result<Route> plan_route(const PluginReach& reach, const Url& url);

class Connections {
public:
    // The gate's own port, to which no route leads.
    void set_own_port(std::uint16_t port) { *own_port_ = port; }

    // The caller keeps this object alive meanwhile.
    net::Task<Result<net::HttpResponse>> send(std::string plugin, Route route, net::HttpRequest request);
    net::Task<Result<net::TcpStream>> connect(Route route) const;

    // Closes the connections that were kept open for it.
    void forget_plugin(const std::string& plugin);

private:
    // A client keeps connections open, so it serves only requests under the very same rule.
    struct KeptClient {
        std::string plugin;
        Route route;
        net::HttpClient client;
    };

    net::AddressFilter filter_of(const Route& route) const;
    Result<net::HttpClient> client_for(const std::string& plugin, const Route& route);

    const std::shared_ptr<std::atomic<std::uint16_t>> own_port_ =
        std::make_shared<std::atomic<std::uint16_t>>(0);
    platform::Locked<std::deque<KeptClient>> clients_;
};

// The headers that are meant for the far end: without Host, Content-Length, Proxy-* and the hop-by-hop ones
// (RFC 9110, 7.6.1).
net::HttpHeaders end_to_end_headers(const net::HttpHeaders& headers);

}  // namespace qv::plugins
