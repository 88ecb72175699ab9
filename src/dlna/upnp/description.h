// Device descriptions (UPnP Device Architecture 1.0, section 2.1).
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "src/dlna/upnp/device_client.h"

namespace qv::dlna {

struct Service {
    std::string type;  // "urn:schemas-upnp-org:service:AVTransport:1"
    std::string control_url;
    std::optional<std::string> description_url;

    // "AVTransport", of whichever version.
    std::string_view name() const;
};

struct Device {
    std::string udn;
    std::string name;
    std::string model;
    std::vector<Service> services;

    // The first of that name, or nullptr.
    const Service* service(std::string_view wanted) const;
};

// The root device and those embedded in it, up to a bound. Addresses are absolute; a service that is
// controlled on another host than `location` is left out.
Result<std::vector<Device>> parse_description(std::string_view document, const Url& location);

net::Task<Result<std::vector<Device>>> fetch_description(DeviceClient client, std::string location,
                                                         IpAddress device);

}  // namespace qv::dlna
