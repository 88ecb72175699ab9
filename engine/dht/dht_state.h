// All that a node knows of the DHT, and its form in dht.json.
#pragma once

#include <string>
#include <string_view>

#include "engine/dht/peer_store.h"
#include "engine/dht/routing_table.h"

namespace qv::dht {

struct DhtState {
    RoutingTable table_v4;  // its id is the node's
    RoutingTable table_v6;
    PeerStore peer_store;

    static DhtState fresh(const Id160& id, TimePoint now) {
        return {RoutingTable(id, now), RoutingTable(id, now), PeerStore({.self_id = id})};
    }

    RoutingTable& table(Family family) { return family == Family::v4 ? table_v4 : table_v6; }
};

struct StoredDht {
    Endpoint listen_address;
    DhtState state;
};

// Times of contacts and buckets are written as ages at `now`, for people to read.
std::string write_dht_json(const StoredDht& stored, TimePoint now);

// Those times are not read back: every contact is unknown, and every bucket refreshed at `now`. A missing
// IPv6 table or peer store is a fresh one. Fails on a table that breaks its invariants.
Result<StoredDht> read_dht_json(std::string_view text, TimePoint now);

}  // namespace qv::dht
