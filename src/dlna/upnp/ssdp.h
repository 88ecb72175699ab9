// Searching for devices by SSDP (UPnP Device Architecture 1.0, section 1.2), over IPv4.
//
//     SsdpSearch search("urn:schemas-upnp-org:device:MediaRenderer:1", {});
//     while (const auto answer = co_await search.next()) …
#pragma once

#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "base/address.h"
#include "net/task_set.h"

namespace qv::dlna {

// What a device claims; DeviceClient judges it.
struct SsdpAnswer {
    IpAddress from;
    std::string location;

    friend auto operator<=>(const SsdpAnswer&, const SsdpAnswer&) = default;
};

// The LOCATION of a successful answer to a search.
std::optional<std::string_view> ssdp_location(std::string_view datagram);

class SsdpSearch {
public:
    // Starts asking: the multicast group on every interface, and each address of `sweep` by itself.
    SsdpSearch(std::string_view target, std::span<const IpAddress> sweep);

    // Each answer once, and 8 of one host at most. Nothing when 3 s have passed since the start, or after 64
    // answers.
    net::Task<std::optional<SsdpAnswer>> next();

private:
    net::Clock::time_point deadline_;
    net::Queue<SsdpAnswer> answers_;
    net::TaskSet<> sockets_;
    std::set<SsdpAnswer> seen_;
};

}  // namespace qv::dlna
