// HTTP toward devices, under the rules of trust.h: never by a proxy, and with bounded answers. Any thread;
// copies are handles of the same client, and tasks may outlive them.
#pragma once

#include <string>

#include "net/http_client.h"

namespace qv::dlna {

struct DeviceAnswer {
    int status = 0;
    net::HttpHeaders headers;
    std::string body;

    bool succeeded() const { return status >= 200 && status < 300; }
};

struct DeviceDocument {
    Url url;  // after redirects
    std::string text;
};

class DeviceClient {
public:
    explicit DeviceClient(bool allow_loopback);

    // One exchange, whatever its status. It follows no redirect and has no timeout of its own.
    net::Task<Result<DeviceAnswer>> send(net::HttpRequest request) const {
        return exchange(*this, std::move(request));
    }

    // A description, from a host that must lead to `device`. Takes at most 3 s.
    net::Task<Result<DeviceDocument>> fetch_document(std::string location, IpAddress device) const;

private:
    static net::Task<Result<DeviceAnswer>> exchange(DeviceClient client, net::HttpRequest request);
    static net::Task<Result<DeviceDocument>> follow(DeviceClient client, std::string location,
                                                    IpAddress device);

    bool allow_loopback_;
    net::HttpClient http_;
};

}  // namespace qv::dlna
