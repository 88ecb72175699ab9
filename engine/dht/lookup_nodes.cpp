#include "engine/dht/lookup_nodes.h"

#include <algorithm>
#include <tuple>

namespace qv::dht {

namespace {
constexpr std::chrono::seconds requery_interval{60};
}

bool LookupNodes::should_request(const Contact& contact, unsigned depth, TimePoint now) {
    if (depth >= max_depth) return false;

    const auto listed =
        std::ranges::find(entries_, contact.id, [](const Entry& entry) { return entry.contact.id; });
    if (listed != entries_.end()) {
        if (now - listed->last_request <= requery_interval) return false;
        listed->last_request = now;
        return true;
    }

    entries_.push_back({.contact = contact, .last_request = now});
    if (entries_.size() <= capacity_) return true;
    // Ids differ, so distances never tie.
    const auto worst = std::ranges::max_element(entries_, {}, [&](const Entry& entry) {
        return std::tuple(!entry.returned_peers, !entry.answered, entry.contact.id.distance_to(target_));
    });
    const bool admitted = worst->contact.id != contact.id;
    entries_.erase(worst);
    return admitted;
}

void LookupNodes::mark_answered(const Endpoint& address, bool returned_peers) {
    const auto entry =
        std::ranges::find(entries_, address, [](const Entry& other) { return other.contact.address; });
    if (entry == entries_.end()) return;
    entry->answered = true;
    entry->returned_peers = returned_peers;
}

}  // namespace qv::dht
