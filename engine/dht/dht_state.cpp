#include "engine/dht/dht_state.h"

#include <algorithm>

#include "base/json_record.h"
#include "base/time_text.h"
#include "engine/primitives/id160_json.h"

namespace qv::dht::json {

struct Address {
    Endpoint value;
};

struct Time {
    std::chrono::system_clock::time_point value;
};

}  // namespace qv::dht::json

namespace qv {

namespace {

template <class T>
bool read_text_as(JsonReader& reader, const Json& from, std::optional<T> (*parse)(std::string_view),
                  std::string_view expected, T& to) {
    if (!from.is_text()) return reader.wrong_type(from, expected);
    const auto parsed = parse(from.text());
    if (!parsed) return reader.wrong_value(from, expected);
    to = *parsed;
    return true;
}

}  // namespace

template <>
struct JsonForm<dht::json::Address> {
    static bool read(JsonReader& reader, const Json& from, dht::json::Address& to) {
        return read_text_as(reader, from, Endpoint::parse, "socket address", to.value);
    }
    static Json write(const dht::json::Address& address) { return address.value.text(); }
};

template <>
struct JsonForm<dht::json::Time> {
    static bool read(JsonReader& reader, const Json& from, dht::json::Time& to) {
        return read_text_as(reader, from, parse_rfc3339, "an RFC 3339 date and time", to.value);
    }
    static Json write(const dht::json::Time& time) { return rfc3339(time.value); }
};

}  // namespace qv

namespace qv::dht {

// The records of the file, field by field. A field of type Json is written but never read.
namespace json {

struct RoutingTableNode {
    Id160 id;
    Address addr;
    Json status;
    std::optional<Json> last_request_ago;
    std::optional<Json> last_response_ago;
    std::optional<Json> last_query_ago;
    Json errors_in_a_row;

    static constexpr JsonField json[] = {
        json_field<&RoutingTableNode::id>("id"),
        json_field<&RoutingTableNode::addr>("addr"),
        json_field<&RoutingTableNode::status>("status", json_may_miss),
        json_field<&RoutingTableNode::last_request_ago>("last_request_ago", json_leave_out),
        json_field<&RoutingTableNode::last_response_ago>("last_response_ago", json_leave_out),
        json_field<&RoutingTableNode::last_query_ago>("last_query_ago", json_leave_out),
        json_field<&RoutingTableNode::errors_in_a_row>("errors_in_a_row", json_may_miss),
    };
};

struct LeafBucket {
    std::vector<RoutingTableNode> nodes;
    Json last_refreshed;

    static constexpr JsonField json[] = {
        json_field<&LeafBucket::nodes>("nodes"),
        json_field<&LeafBucket::last_refreshed>("last_refreshed", json_may_miss),
    };
};

// Exactly one of the two.
struct BucketTreeNodeData {
    std::optional<LeafBucket> leaf;
    std::optional<std::pair<std::size_t, std::size_t>> left_right;

    static constexpr JsonField json[] = {
        json_field<&BucketTreeNodeData::leaf>("Leaf", json_leave_out),
        json_field<&BucketTreeNodeData::left_right>("LeftRight", json_leave_out),
    };
};

struct BucketTreeNode {
    std::uint8_t bits = 0;
    Id160 start;
    Id160 end_inclusive;
    BucketTreeNodeData data;

    static constexpr JsonField json[] = {
        json_field<&BucketTreeNode::bits>("bits"),
        json_field<&BucketTreeNode::start>("start"),
        json_field<&BucketTreeNode::end_inclusive>("end_inclusive"),
        json_field<&BucketTreeNode::data>("data"),
    };
};

struct BucketTree {
    std::vector<BucketTreeNode> data;
    std::uint64_t size = 0;
    std::uint64_t max_size = 0;

    static constexpr JsonField json[] = {
        json_field<&BucketTree::data>("data"),
        json_field<&BucketTree::size>("size"),
        json_field<&BucketTree::max_size>("max_size"),
    };
};

struct RoutingTable {
    Id160 id;
    std::uint64_t size = 0;
    BucketTree buckets;

    static constexpr JsonField json[] = {
        json_field<&RoutingTable::id>("id"),
        json_field<&RoutingTable::size>("size"),
        json_field<&RoutingTable::buckets>("buckets"),
    };
};

struct StoredToken {
    Bytes token;
    Id160 node_id;
    Address addr;

    static constexpr JsonField json[] = {
        json_field<&StoredToken::token>("token"),
        json_field<&StoredToken::node_id>("node_id"),
        json_field<&StoredToken::addr>("addr"),
    };
};

struct StoredPeer {
    Address addr;
    Time time;

    static constexpr JsonField json[] = {
        json_field<&StoredPeer::addr>("addr"),
        json_field<&StoredPeer::time>("time"),
    };
};

struct PeerStore {
    Id160 self_id;
    std::uint32_t max_remembered_tokens = 0;
    std::uint32_t max_remembered_peers = 0;
    Id160 max_distance;
    std::vector<StoredToken> tokens;
    std::map<std::string, std::vector<StoredPeer>> peers;
    Json peers_len;

    static constexpr JsonField json[] = {
        json_field<&PeerStore::self_id>("self_id"),
        json_field<&PeerStore::max_remembered_tokens>("max_remembered_tokens"),
        json_field<&PeerStore::max_remembered_peers>("max_remembered_peers"),
        json_field<&PeerStore::max_distance>("max_distance"),
        json_field<&PeerStore::tokens>("tokens"),
        json_field<&PeerStore::peers>("peers"),
        json_field<&PeerStore::peers_len>("peers_len", json_may_miss),
    };
};

struct DhtSerialize {
    Address addr;
    RoutingTable table;
    std::optional<RoutingTable> table_v6;
    std::optional<PeerStore> peer_store;

    static constexpr JsonField json[] = {
        json_field<&DhtSerialize::addr>("addr"),
        json_field<&DhtSerialize::table>("table"),
        json_field<&DhtSerialize::table_v6>("table_v6"),
        json_field<&DhtSerialize::peer_store>("peer_store"),
    };
};

}  // namespace json

namespace {

// --- Writing --------------------------------------------------------------------------------------

std::string_view name_of(NodeStatus status) {
    switch (status) {
        case NodeStatus::good: return "Good";
        case NodeStatus::questionable: return "Questionable";
        case NodeStatus::unknown: return "Unknown";
        case NodeStatus::bad: return "Bad";
    }
    return "";
}

std::chrono::nanoseconds age_of(TimePoint time, TimePoint now) { return now - std::min(time, now); }

std::optional<Json> age_record(std::optional<TimePoint> time, TimePoint now) {
    if (!time) return std::nullopt;
    const auto age = age_of(*time, now);
    const auto seconds = std::chrono::floor<std::chrono::seconds>(age);
    return JsonObject{{"secs", seconds.count()}, {"nanos", (age - seconds).count()}};
}

json::LeafBucket to_record(const LeafBucket& leaf, TimePoint now) {
    json::LeafBucket record{.last_refreshed = duration_text(age_of(leaf.last_refreshed, now))};
    for (const RoutingTableNode& node : leaf.nodes) {
        record.nodes.push_back({.id = node.contact.id,
                                .addr = {node.contact.address},
                                .status = name_of(node.status(now)),
                                .last_request_ago = age_record(node.last_request, now),
                                .last_response_ago = age_record(node.last_response, now),
                                .last_query_ago = age_record(node.last_query, now),
                                .errors_in_a_row = node.errors_in_a_row});
    }
    return record;
}

json::RoutingTable to_record(const RoutingTable& table, TimePoint now) {
    json::BucketTree tree{.size = table.tree().size, .max_size = table.tree().max_size};
    for (const auto& [range, data] : table.tree().data) {
        json::BucketTreeNode node{range.bits, range.start, range.end_inclusive};
        if (const auto* halves = std::get_if<LeftRight>(&data)) {
            node.data.left_right.emplace(halves->left, halves->right);
        } else {
            node.data.leaf = to_record(std::get<LeafBucket>(data), now);
        }
        tree.data.push_back(std::move(node));
    }
    return {table.id(), table.insertions(), std::move(tree)};
}

json::PeerStore to_record(const PeerStore& store) {
    const PeerStore::Contents& contents = store.contents();
    json::PeerStore record{.self_id = contents.self_id,
                           .max_remembered_tokens = contents.max_remembered_tokens,
                           .max_remembered_peers = contents.max_remembered_peers,
                           .max_distance = contents.max_distance,
                           .peers_len = store.peer_count()};
    for (const auto& [token, given_to] : contents.tokens)
        record.tokens.push_back({Bytes(token.begin(), token.end()), given_to.id, {given_to.address}});
    for (const auto& [info_hash, peers] : contents.peers) {
        auto& list = record.peers[info_hash.hex()];
        for (const StoredPeer& peer : peers) list.push_back({{peer.address}, {peer.time}});
    }
    return record;
}

// --- Reading --------------------------------------------------------------------------------------

Result<> append_node(BucketTree& tree, const json::BucketTreeNode& record, TimePoint now) {
    const auto& [leaf, left_right] = record.data;
    if (leaf.has_value() == left_right.has_value())
        return fail("expected either `Leaf` or `LeftRight`", ErrorKind::invalid_input);
    BucketTreeNode& node = tree.data.emplace_back();
    node.range = {record.bits, record.start, record.end_inclusive};
    if (left_right) {
        node.data = LeftRight{left_right->first, left_right->second};
        return {};
    }
    auto& bucket = std::get<LeafBucket>(node.data);
    bucket.last_refreshed = now;
    for (const auto& stored : leaf->nodes)
        bucket.nodes.push_back({.contact = {stored.id, stored.addr.value}});
    return {};
}

Result<RoutingTable> from_record(const json::RoutingTable& record, Family family, TimePoint now) {
    BucketTree tree{.size = record.buckets.size, .max_size = record.buckets.max_size};
    for (const auto& stored : record.buckets.data) QV_TRY(append_node(tree, stored, now));
    return RoutingTable::restore(record.id, family, std::move(tree), record.size);
}

Result<PeerStore> from_record(const json::PeerStore& record) {
    PeerStore::Contents contents{record.self_id, record.max_remembered_tokens, record.max_remembered_peers,
                                 record.max_distance};
    for (const auto& [bytes, node_id, address] : record.tokens) {
        StoredToken stored{.given_to = {node_id, address.value}};
        if (bytes.size() != stored.token.size())
            return fail("a token is not 4 bytes", ErrorKind::invalid_input);
        std::ranges::copy(bytes, stored.token.begin());
        contents.tokens.push_back(stored);
    }
    for (const auto& [key, peers] : record.peers) {
        QV_TRY(const auto info_hash, from_json<Id160>(Json(key)));
        auto& list = contents.peers[info_hash];
        for (const auto& peer : peers) list.push_back({peer.addr.value, peer.time.value});
    }
    return PeerStore(std::move(contents));
}

}  // namespace

std::string write_dht_json(const StoredDht& stored, TimePoint now) {
    const json::DhtSerialize record{.addr = {stored.listen_address},
                                    .table = to_record(stored.state.table_v4, now),
                                    .table_v6 = to_record(stored.state.table_v6, now),
                                    .peer_store = to_record(stored.state.peer_store)};
    return write_json(to_json(record));
}

Result<StoredDht> read_dht_json(std::string_view text, TimePoint now) {
    QV_TRY(const auto record, read_json<json::DhtSerialize>(text));
    DhtState state = DhtState::fresh(record.table.id, now);
    QV_TRY(state.table_v4, from_record(record.table, Family::v4, now));
    if (record.table_v6) {
        QV_TRY(state.table_v6, from_record(*record.table_v6, Family::v6, now));
    }
    if (record.peer_store) {
        QV_TRY(state.peer_store, from_record(*record.peer_store));
    }
    return StoredDht{record.addr.value, std::move(state)};
}

}  // namespace qv::dht
