#include "engine/dht/peer_store.h"

#include <algorithm>

#include "engine/dht/dht_log.h"
#include "platform/random.h"

namespace qv::dht {

namespace {

bool refuse(std::string_view reason) {
    platform::log_trace(log_target, "peer store: {}", reason);
    return false;
}

}  // namespace

PeerStore::PeerStore(Contents contents) : contents_(std::move(contents)) {
    for (const auto& [info_hash, peers] : contents_.peers) peer_count_ += peers.size();
}

Token PeerStore::gen_token_for(const Contact& querier) {
    Token token;
    platform::fill_random(token);
    contents_.tokens.push_back({token, querier});
    while (contents_.tokens.size() > contents_.max_remembered_tokens) contents_.tokens.pop_front();
    return token;
}

std::vector<Endpoint> PeerStore::get_for_info_hash(const Id160& info_hash, WantedFamilies want) const {
    std::vector<Endpoint> addresses;
    if (const auto found = contents_.peers.find(info_hash); found != contents_.peers.end()) {
        for (const StoredPeer& peer : found->second) {
            if (want.includes(family_of(peer.address))) addresses.push_back(peer.address);
        }
    }
    return addresses;
}

bool PeerStore::store_peer(const AnnouncePeer& announce, const Endpoint& source,
                           std::chrono::system_clock::time_point now) {
    if (announce.info_hash.distance_to(contents_.self_id) > contents_.max_distance)
        return refuse("info_hash too far to store");
    if (!was_given(announce.token, {announce.id, source}))
        return refuse("can't find this token / addr combination");

    Endpoint address = source;
    if (announce.implied_port == 0) address.port = announce.port;
    if (StoredPeer* known = find_peer(announce.info_hash, address)) {
        known->time = now;
        return true;
    }
    if (peer_count_ >= contents_.max_remembered_peers) return refuse("out of capacity");
    contents_.peers[announce.info_hash].push_back({address, now});
    ++peer_count_;
    return true;
}

bool PeerStore::was_given(std::string_view token, const Contact& querier) const {
    return std::ranges::any_of(contents_.tokens, [&](const StoredToken& stored) {
        return ByteView(stored.token).text() == token && stored.given_to == querier;
    });
}

StoredPeer* PeerStore::find_peer(const Id160& info_hash, const Endpoint& address) {
    const auto list = contents_.peers.find(info_hash);
    if (list == contents_.peers.end()) return nullptr;
    const auto peer = std::ranges::find(list->second, address, &StoredPeer::address);
    return peer == list->second.end() ? nullptr : &*peer;
}

}  // namespace qv::dht
