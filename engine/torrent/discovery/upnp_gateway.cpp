#include "engine/torrent/discovery/upnp_gateway.h"

#include <fmt/core.h>
#include <miniupnpc/miniupnpc.h>

#include <optional>
#include <set>

#include "base/text.h"
#include "net/runtime.h"
#include "platform/library.h"
#include "platform/network_interfaces.h"

namespace qv::engine {
namespace {

constexpr int discovery_timeout_ms = 2000;
constexpr unsigned char discovery_ttl = 2;
constexpr std::size_t max_locations = 16;
constexpr std::chrono::seconds request_timeout{5};
constexpr std::uint64_t max_response_size = 256 << 10;

// Fails for a host that is no neighbour of ours: whoever answers a search could name any address. A VPN's
// interface has no neighbours, but a request that keeps to it can do no harm.
Result<IpAddress> our_address_towards(const Url& url, const std::string& device) {
    const auto host = url.address();
    QV_TRY(const auto interfaces, platform::network_interfaces());
    for (const platform::NetworkInterface& interface : interfaces) {
        if (!host || interface.type == platform::InterfaceType::loopback) continue;
        for (const auto& [own, prefix_bits] : interface.addresses) {
            const bool reaches = device.empty() ? host->is_in(own, prefix_bits) : interface.name == device;
            if (reaches && own.is_v4()) return own;
        }
    }
    return fail("the gateway is not on the local network", ErrorKind::access_denied);
}

}  // namespace

struct UpnpClient::Library {
    decltype(&upnpDiscover) discover = nullptr;
    decltype(&freeUPNPDevlist) free_devices = nullptr;
    decltype(&parserootdesc) parse_description = nullptr;

    // The URLs of the descriptions of those who answer. Blocks.
    std::set<std::string> search(const std::string& device) const {
        const std::unique_ptr<UPNPDev, decltype(free_devices)> found(
            discover(discovery_timeout_ms, device.empty() ? nullptr : device.c_str(), /*minissdpdsock=*/"",
                     UPNP_LOCAL_PORT_ANY, /*ipv6=*/0, discovery_ttl, nullptr),
            free_devices);
        std::set<std::string> locations;
        for (const UPNPDev* one = found.get(); one != nullptr && locations.size() < max_locations;
             one = one->pNext)
            locations.insert(one->descURL);
        return locations;
    }
};

std::string UpnpResponse::value_of(std::string_view name) const {
    const std::size_t tag = body.find(fmt::format("<{}", name));
    const std::size_t tag_end = body.find('>', tag);
    if (tag_end == std::string::npos) return {};
    const std::string_view rest = std::string_view(body).substr(tag_end + 1);
    return std::string(trim(rest.substr(0, rest.find('<'))));
}

Result<UpnpClient> UpnpClient::create(std::string device) {
    QV_TRY(const auto file,
           platform::Library::load(fmt::format("libminiupnpc.so.{}", MINIUPNPC_API_VERSION)));
    auto library = std::make_shared<Library>();
    QV_TRY(file.bind(library->discover, "upnpDiscover"));
    QV_TRY(file.bind(library->free_devices, "freeUPNPDevlist"));
    QV_TRY(file.bind(library->parse_description, "parserootdesc"));
    QV_TRY(auto http,
           net::HttpClient::create({.total_timeout = request_timeout, .max_redirects = 0, .device = device}));
    return UpnpClient(std::move(library), std::move(http), std::move(device));
}

net::Task<Result<UpnpGateway>> UpnpClient::find_gateway() const {
    auto searching =
        net::spawn_blocking([library = library_, device = device_] { return library->search(device); });
    QV_CO_TRY(const auto locations, co_await searching);

    std::optional<UpnpGateway> fallback;
    for (const std::string& location : locations) {
        const auto gateways = co_await gateways_described_at(location);
        if (!gateways) continue;
        for (const UpnpGateway& gateway : *gateways) {
            const auto status = co_await call(gateway, "GetStatusInfo", Arguments());
            if (status && is_one_of(status->value_of("NewConnectionStatus"), "Connected", "Up"))
                co_return gateway;
            if (!fallback) fallback = gateway;
        }
    }
    if (!fallback) co_return fail("no UPnP gateway found", ErrorKind::not_found);
    co_return *fallback;
}

net::Task<Result<std::vector<UpnpGateway>>> UpnpClient::gateways_described_at(std::string location) const {
    QV_CO_TRY(const Url url, Url::parse(location));
    QV_CO_TRY(our_address_towards(url, device_));
    QV_CO_TRY(const UpnpResponse description, co_await fetch(net::HttpRequest(url)));
    IGDdatas parsed{};
    library_->parse_description(description.body.data(), static_cast<int>(description.body.size()), &parsed);

    const Url base = Url::parse(parsed.urlbase).value_or(url);
    std::vector<UpnpGateway> gateways;
    for (const IGDdatas_service* service : {&parsed.first, &parsed.second}) {
        if (service->servicetype[0] == '\0') continue;
        QV_CO_TRY(Url control_url, base.join(service->controlurl));
        QV_CO_TRY(const IpAddress our_address, our_address_towards(control_url, device_));
        gateways.push_back({std::move(control_url), service->servicetype, our_address});
    }
    co_return gateways;
}

net::Task<Result<UpnpResponse>> UpnpClient::call(UpnpGateway gateway, std::string action,
                                                 Arguments arguments) const {
    std::string elements;
    for (const auto& [name, value] : arguments) elements += fmt::format("<{0}>{1}</{0}>", name, value);
    net::HttpRequest request(std::move(gateway.control_url));
    request.method = "POST";
    request.headers.add("Content-Type", R"(text/xml; charset="utf-8")");
    request.headers.add("SOAPAction", fmt::format(R"("{}#{}")", gateway.service_type, action));
    request.body =
        fmt::format(R"(<?xml version="1.0"?><s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" )"
                    R"(s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/"><s:Body>)"
                    R"(<u:{0} xmlns:u="{1}">{2}</u:{0}></s:Body></s:Envelope>)",
                    action, gateway.service_type, elements);
    return fetch(std::move(request));
}

net::Task<Result<UpnpResponse>> UpnpClient::fetch(net::HttpRequest request) const {
    request.body_limit = max_response_size;
    request.headers.add("Connection", "close");
    QV_CO_TRY(auto response, Result<net::HttpResponse>(co_await http_.send(std::move(request))));
    QV_CO_TRY(const Bytes body, Result<Bytes>(co_await response.body.read_all()));
    co_return UpnpResponse{response.status / 100 == 2, std::string(ByteView(body).text())};
}

}  // namespace qv::engine
