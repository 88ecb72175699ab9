#include "src/dlna/router/port_mapping.h"

#include <fmt/core.h>

#include "base/text.h"
#include "platform/log.h"
#include "src/dlna/upnp/description.h"
#include "src/dlna/upnp/soap.h"
#include "src/dlna/upnp/ssdp.h"

namespace qv::dlna {

using net::Task;

namespace {

constexpr std::string_view gateway_type = "urn:schemas-upnp-org:device:InternetGatewayDevice:1";
constexpr std::string_view no_such_entry = "714";

const Service* wan_connection(const std::vector<Device>& devices) {
    for (const std::string_view name : {"WANIPConnection", "WANPPPConnection"}) {
        for (const Device& device : devices) {
            const Service* service = device.service(name);
            // The type goes into a header.
            if (service != nullptr && percent_encode(service->type, ":-.") == service->type) return service;
        }
    }
    return nullptr;
}

Task<std::vector<Service>> find_gateways(DeviceClient client) {
    net::TaskSet<Result<std::vector<Device>>> descriptions;
    SsdpSearch search(gateway_type, {});
    while (const auto answer = co_await search.next()) {
        descriptions.add(fetch_description(client, answer->location, answer->from));
    }
    std::vector<Service> gateways;
    while (const auto devices = co_await descriptions.next()) {
        if (!*devices) {
            platform::log_debug("upnp", "no gateway: {}", devices->error().message());
        } else if (const Service* connection = wan_connection(**devices)) {
            gateways.push_back(*connection);
        }
    }
    co_return gateways;
}

SoapAction mapping_query(const Service& gateway, std::uint16_t port) {
    return {gateway.control_url,
            gateway.type,
            "GetSpecificPortMappingEntry",
            {{"NewRemoteHost", ""}, {"NewExternalPort", std::to_string(port)}, {"NewProtocol", "TCP"}}};
}

PortMapping mapping_in(const SoapAnswer& answer) {
    if (answer.succeeded) {
        return {"mapped", answer.value("NewInternalClient").value_or("?") + ":" +
                              answer.value("NewInternalPort").value_or("?")};
    }
    const std::string code = answer.value("errorCode").value_or("");
    if (code == no_such_entry) return {"unmapped"};
    const std::string refusal = fmt::format("HTTP {}, UPnP {} {}", answer.status, code,
                                            answer.value("errorDescription").value_or(""));
    return {"no_router", std::string(trim(refusal))};
}

}  // namespace

Task<PortMapping> query_port_mapping(DeviceClient client, std::uint16_t port) {
    const std::vector<Service> gateways = co_await find_gateways(client);
    platform::log_line("[upnp] {} gateway(s) answered for port {}", gateways.size(), port);
    net::TaskSet<Result<SoapAnswer>> answers;  // side by side: silent gateways cost one timeout together
    for (const Service& gateway : gateways) answers.add(send_action(client, mapping_query(gateway, port)));
    PortMapping mapping{"no_router"};
    while (const auto answer = co_await answers.next()) {
        if (*answer) mapping = mapping_in(**answer);
        if (mapping.state != "no_router") break;
    }
    co_return mapping;
}

}  // namespace qv::dlna
