// What a node answers to the queries of others.
#pragma once

#include "engine/dht/dht_state.h"

namespace qv::dht {

// Every query gets a response, also an announce that was refused. A querier that is in the routing table is
// marked as alive; one that is not is never added, since nothing proves its address.
Response respond_to(const Query& query, const Endpoint& from, DhtState& state, TimePoint now);

}  // namespace qv::dht
