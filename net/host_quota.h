// Keeps one host on the network from taking all of a server's connections, and the memory that goes with
// them. For the HTTP server; one task at a time uses a quota.
#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <vector>

#include "base/address.h"
#include "net/cancel.h"

namespace qv::net {

class HostQuota {
public:
    // Held by a connection for as long as it lasts.
    struct Ticket {
        const IpAddress host;
        const CancelToken token;         // ends the connection
        std::atomic<bool> idle = false;  // it waits for the first byte of a request
    };

    explicit HostQuota(std::size_t max_per_host) : max_per_host_(max_per_host) {}

    // A host at its limit loses its oldest idle connection to the new one, or else its oldest: a receiver may
    // leave one behind, half read, with every seek. Loopback has no limit: all programs of this machine share
    // that address.
    std::shared_ptr<Ticket> admit(const IpAddress& host, CancelToken token);

private:
    const std::size_t max_per_host_;
    std::vector<std::weak_ptr<Ticket>> tickets_;  // oldest first
};

}  // namespace qv::net
