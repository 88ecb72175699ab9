// The best nodes that one lookup has met, which decides whom it asks: a bounded list, ranked by who returned
// peers, who answered, and who is nearest to the target.
#pragma once

#include <vector>

#include "engine/dht/routing_table.h"

namespace qv::dht {

class LookupNodes {
public:
    // Nodes named by an answer at this depth are not asked any more. Those a lookup starts from have depth 0.
    static constexpr unsigned max_depth = 4;

    LookupNodes(const Id160& target, std::size_t capacity) : target_(target), capacity_(capacity) {}

    // Whether to ask a node that an answer at `depth` names: a new one that makes it into the list, or a
    // listed one that was not asked for a minute.
    bool should_request(const Contact& contact, unsigned depth, TimePoint now);

    // Does nothing when no node has that address.
    void mark_answered(const Endpoint& address, bool returned_peers);

private:
    struct Entry {
        Contact contact;
        TimePoint last_request;
        bool answered = false;
        bool returned_peers = false;
    };

    Id160 target_;
    std::size_t capacity_;
    std::vector<Entry> entries_;
};

}  // namespace qv::dht
