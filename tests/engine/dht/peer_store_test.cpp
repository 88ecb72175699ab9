#include "engine/dht/peer_store.h"

#include <gmock/gmock.h>

#include "tests/engine/dht/samples.h"

namespace qv::dht {
namespace {

using testing::ElementsAre;

AnnouncePeer announce_by(PeerStore& store, const Contact& querier) {
    const Token token = store.gen_token_for(querier);
    return {
        .id = querier.id, .info_hash = id_of("00000f"), .port = 51413, .token = {token.begin(), token.end()}};
}

TEST(PeerStore, TakesAnAnnounceOnlyWithItsSendersTokenAndNearItsOwnId) {
    PeerStore store({});
    const Contact querier = contact(1);
    const AnnouncePeer valid = announce_by(store, querier);
    const auto stored_with = [&](auto change) {
        AnnouncePeer announce = valid;
        Endpoint source = querier.address;
        change(announce, source);
        return store.store_peer(announce, source, {});
    };
    EXPECT_FALSE(stored_with([](auto& announce, auto&) { announce.info_hash = id_of("00001"); }));
    EXPECT_FALSE(stored_with([](auto& announce, auto&) { announce.token += 'x'; }));
    EXPECT_FALSE(stored_with([](auto& announce, auto&) { announce.id = id_of("02"); }));
    EXPECT_FALSE(stored_with([](auto&, auto& source) { ++source.port; }));
    EXPECT_TRUE(stored_with([](auto&, auto&) {}));
    EXPECT_TRUE(stored_with([](auto& announce, auto&) { announce.implied_port = 1; }));

    const Contact v6{id_of("03"), at("[2001:db8::1]:1")};
    EXPECT_TRUE(store.store_peer(announce_by(store, v6), v6.address, {}));
    EXPECT_THAT(store.get_for_info_hash(valid.info_hash, {.v4 = true}),
                ElementsAre(at("10.0.0.1:51413"), at("10.0.0.1:6881")));
    EXPECT_THAT(store.get_for_info_hash(valid.info_hash, {.v6 = true}),
                ElementsAre(at("[2001:db8::1]:51413")));
}

TEST(PeerStore, KeepsToItsLimits) {
    PeerStore store({.max_remembered_tokens = 2, .max_remembered_peers = 1});
    const auto first = announce_by(store, contact(1));
    const auto second = announce_by(store, contact(2));
    const auto third = announce_by(store, contact(3));
    EXPECT_FALSE(store.store_peer(first, host(1), {})) << "its token was pushed out";
    EXPECT_TRUE(store.store_peer(second, host(2), {}));
    EXPECT_FALSE(store.store_peer(third, host(3), {})) << "the store is full";
    EXPECT_TRUE(store.store_peer(second, host(2), {}));
    EXPECT_EQ(store.peer_count(), 1U);
}

}  // namespace
}  // namespace qv::dht
