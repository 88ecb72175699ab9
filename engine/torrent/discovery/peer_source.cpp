#include "engine/torrent/discovery/peer_source.h"

namespace qv::engine {

PeerSource::PeerSource(net::Receiver<Endpoint> found, std::vector<net::AbortOnDrop> searches)
    : found_(std::move(found)), searches_(std::move(searches)) {}

net::Task<std::optional<Endpoint>> PeerSource::next() {
    if (!known_.empty()) {
        const Endpoint address = known_.front();
        known_.pop_front();
        co_return address;
    }
    while (const auto address = co_await found_.receive()) {
        if (passed_on_.size() < max_addresses) passed_on_.insert(*address);
        if (passed_on_.contains(*address)) co_return address;
    }
    co_return std::nullopt;
}

void PeerSource::add_known(std::span<const Endpoint> addresses) {
    known_.insert(known_.end(), addresses.begin(), addresses.end());
}

}  // namespace qv::engine
