#include "engine/dht/responder.h"

#include "engine/dht/dht_log.h"

namespace qv::dht {

namespace {

struct Responder {
    const Endpoint& from;
    DhtState& state;
    TimePoint now;

    Response operator()(const PingRequest& /*ping*/) const { return plain(); }

    Response operator()(const FindNodeRequest& find) const {
        return closest_nodes_for(find.target, wanted(find.want));
    }

    Response operator()(const GetPeersRequest& get) const {
        Response response = closest_nodes_for(get.info_hash, wanted(get.want));
        response.values = state.peer_store.get_for_info_hash(get.info_hash, wanted(get.want));
        const Token token = state.peer_store.gen_token_for({get.id, from});
        response.token.emplace(token.begin(), token.end());
        return response;
    }

    Response operator()(const AnnouncePeer& announce) const {
        const bool added = state.peer_store.store_peer(announce, from, std::chrono::system_clock::now());
        if (tracing()) {
            platform::log_trace(log_target, "{}: added_peer={}, announce={}", from.text(), added,
                                announce.info_hash.hex());
        }
        return plain();
    }

    Response plain() const { return {.id = state.table_v4.id()}; }

    WantedFamilies wanted(const std::optional<WantedFamilies>& want) const {
        return want.value_or(WantedFamilies::only(family_of(from)));
    }

    Response closest_nodes_for(const Id160& target, WantedFamilies want) const {
        Response response = plain();
        if (want.v4) response.nodes = state.table_v4.closest_to(target, now);
        if (want.v6) response.nodes6 = state.table_v6.closest_to(target, now);
        return response;
    }
};

}  // namespace

Response respond_to(const Query& query, const Endpoint& from, DhtState& state, TimePoint now) {
    Response response = std::visit(Responder{from, state, now}, query);
    const Id160 querier = std::visit([](const auto& any) { return any.id; }, query);
    state.table(family_of(from)).mark_last_query(querier, now);
    return response;
}

}  // namespace qv::dht
