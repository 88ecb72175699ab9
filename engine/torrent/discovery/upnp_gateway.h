// The routers of the local network, and the requests that they take (UPnP IGD).
//
// libminiupnpc searches for them and reads their descriptions. HTTP is our own: the library's follows a
// router to any address by any interface, and reads whatever it is sent into memory.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/address.h"
#include "base/result.h"
#include "base/url.h"
#include "net/http_client.h"

namespace qv::engine {

// A router's WANIPConnection or WANPPPConnection service.
struct UpnpGateway {
    Url control_url;
    std::string service_type;
    IpAddress our_address;  // on the router's network

    bool operator==(const UpnpGateway&) const = default;
};

struct UpnpResponse {
    bool succeeded = false;
    std::string body;

    // The text of the first element of that name, such as "errorCode"; empty when there is none.
    std::string value_of(std::string_view name) const;
};

// Its tasks must not outlive it.
class UpnpClient {
public:
    using Arguments = std::vector<std::pair<std::string, std::string>>;

    // `device` is the network interface to keep to, or "". Loads the library, so it blocks.
    static Result<UpnpClient> create(std::string device);

    // Takes two seconds or more. Prefers a gateway that is connected to the internet.
    net::Task<Result<UpnpGateway>> find_gateway() const;

    // A SOAP action. A refusal is a response too. Arguments are not escaped.
    net::Task<Result<UpnpResponse>> call(UpnpGateway gateway, std::string action, Arguments arguments) const;

private:
    struct Library;

    UpnpClient(std::shared_ptr<const Library> library, net::HttpClient http, std::string device)
        : library_(std::move(library)), http_(std::move(http)), device_(std::move(device)) {}

    net::Task<Result<UpnpResponse>> fetch(net::HttpRequest request) const;
    net::Task<Result<std::vector<UpnpGateway>>> gateways_described_at(std::string location) const;

    std::shared_ptr<const Library> library_;
    net::HttpClient http_;
    std::string device_;
};

}  // namespace qv::engine
