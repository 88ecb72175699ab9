#include "net/host_quota.h"

#include <utility>

namespace qv::net {

std::shared_ptr<HostQuota::Ticket> HostQuota::admit(const IpAddress& host, CancelToken token) {
    auto admitted = std::make_shared<Ticket>(host, std::move(token));
    if (host.unmapped().is_loopback()) return admitted;

    std::erase_if(tickets_, [](const auto& ticket) { return ticket.expired(); });
    std::size_t count = 0;
    std::shared_ptr<Ticket> first_to_go;
    for (const auto& entry : tickets_) {
        const auto ticket = entry.lock();
        if (!ticket || ticket->host != host || ticket->token.is_cancelled()) continue;
        ++count;
        if (!first_to_go || (ticket->idle && !first_to_go->idle)) first_to_go = ticket;
    }
    if (count >= max_per_host_) first_to_go->token.cancel();
    tickets_.push_back(admitted);
    return admitted;
}

}  // namespace qv::net
