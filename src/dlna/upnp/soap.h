// Actions on a device's service: SOAP 1.1 as UPnP Device Architecture 1.0, section 3.2, uses it.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "src/dlna/upnp/device_client.h"
#include "src/dlna/upnp/xml.h"

namespace qv::dlna {

struct SoapAction {
    using Arguments = std::vector<std::pair<std::string, std::string>>;

    std::string control_url;
    std::string service_type;
    std::string name;
    Arguments arguments;  // the values are escaped when they are sent
    std::chrono::seconds timeout{5};
};

struct SoapAnswer {
    int status = 0;
    bool succeeded = false;
    XmlElement envelope;  // empty when it cannot be read

    // An output argument, or "errorCode" and "errorDescription" of a fault.
    std::optional<std::string> value(std::string_view name) const;
};

std::string soap_envelope(const SoapAction& action);

// A refusal is an answer too. Errors begin with the action's name.
net::Task<Result<SoapAnswer>> send_action(DeviceClient client, SoapAction action);

// The same, but a refusal fails: "Play: HTTP 500, UPnP error 701 Transition not available".
net::Task<Result<SoapAnswer>> call_action(DeviceClient client, SoapAction action);

// Whether call_action failed because the device answered with a UPnP error.
bool is_upnp_error(const Error& error);

}  // namespace qv::dlna
