// What the node remembers for others: the peers that announced themselves for info hashes near its own id,
// and the tokens that entitle them to (BEP 5).
//
// Nothing expires by age: a new token pushes the oldest out, and a full store refuses new peers. It has no
// lock of its own.
#pragma once

#include <array>
#include <chrono>
#include <deque>
#include <map>
#include <vector>

#include "engine/dht/krpc.h"

namespace qv::dht {

using Token = std::array<std::uint8_t, 4>;

struct StoredToken {
    Token token{};
    Contact given_to;
};

struct StoredPeer {
    Endpoint address;
    std::chrono::system_clock::time_point time;  // of its last announce
};

// The largest distance between two ids that agree on so many leading bits.
constexpr Id160 max_distance_sharing(unsigned bits) {
    Id160 distance;
    for (unsigned bit = bits; bit < Id160::bit_count; ++bit) distance.set_bit(bit, true);
    return distance;
}

class PeerStore {
public:
    // All that the state file keeps.
    struct Contents {
        Id160 self_id;
        std::uint32_t max_remembered_tokens = 1000;
        std::uint32_t max_remembered_peers = 1000;
        Id160 max_distance = max_distance_sharing(20);  // of an info hash from self_id
        std::deque<StoredToken> tokens;                 // the oldest first
        std::map<Id160, std::vector<StoredPeer>> peers;
    };

    explicit PeerStore(Contents contents);

    const Contents& contents() const { return contents_; }
    std::size_t peer_count() const { return peer_count_; }

    // A new, unpredictable token, valid for that id at that address only.
    Token gen_token_for(const Contact& querier);

    std::vector<Endpoint> get_for_info_hash(const Id160& info_hash, WantedFamilies want) const;

    // Whether the peer is remembered now.
    bool store_peer(const AnnouncePeer& announce, const Endpoint& source,
                    std::chrono::system_clock::time_point now);

private:
    bool was_given(std::string_view token, const Contact& querier) const;
    StoredPeer* find_peer(const Id160& info_hash, const Endpoint& address);

    Contents contents_;
    std::size_t peer_count_ = 0;
};

}  // namespace qv::dht
