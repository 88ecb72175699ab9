#include "engine/bencode/writer.h"
#include "engine/dht/krpc.h"
#include "engine/primitives/compact_address.h"

namespace qv::dht {

namespace {

using bencode::DictionaryWriter;
using bencode::ListWriter;

Bytes compact(const Endpoint& address) {
    Bytes bytes;
    append_compact_address(bytes, address);
    return bytes;
}

Bytes compact(const std::vector<Contact>& contacts) {
    Bytes bytes;
    for (const Contact& contact : contacts) {
        bytes.insert(bytes.end(), contact.id.bytes.begin(), contact.id.bytes.end());
        append_compact_address(bytes, contact.address);
    }
    return bytes;
}

DictionaryWriter record_from(const Id160& sender, const std::optional<WantedFamilies>& want = std::nullopt) {
    DictionaryWriter record;
    record.set("id", sender.bytes);
    if (want) {
        ListWriter names;
        if (want->v4) names.add("n4");
        if (want->v6) names.add("n6");
        record.set("want", names);
    }
    return record;
}

// Sets the keys of a message that belong to its kind.
struct KindWriter {
    DictionaryWriter& root;

    void operator()(const Query& query) const { std::visit(*this, query); }
    void operator()(const Answer& answer) const { std::visit(*this, answer); }

    void operator()(const PingRequest& ping) const { set_query("ping", record_from(ping.id)); }
    void operator()(const FindNodeRequest& find) const {
        set_query("find_node", record_from(find.id, find.want).set("target", find.target.bytes));
    }
    void operator()(const GetPeersRequest& get) const {
        set_query("get_peers", record_from(get.id, get.want).set("info_hash", get.info_hash.bytes));
    }
    void operator()(const AnnouncePeer& announce) const {
        set_query("announce_peer", record_from(announce.id)
                                       .set("implied_port", announce.implied_port)
                                       .set("info_hash", announce.info_hash.bytes)
                                       .set("port", announce.port)
                                       .set("token", announce.token));
    }
    void operator()(const Response& response) const {
        DictionaryWriter record = record_from(response.id);
        if (response.nodes) record.set("nodes", compact(*response.nodes));
        if (response.nodes6) record.set("nodes6", compact(*response.nodes6));
        if (response.token) record.set("token", *response.token);
        if (response.values) {
            ListWriter peers;
            for (const Endpoint& peer : *response.values) peers.add(compact(peer));
            record.set("values", peers);
        }
        root.set("y", "r").set("r", record);
    }
    void operator()(const ErrorDescription& error) const {
        root.set("y", "e").set("e", ListWriter().add(error.code).add(error.description));
    }

    void set_query(std::string_view method, const DictionaryWriter& arguments) const {
        root.set("y", "q").set("q", method).set("a", arguments);
    }
};

}  // namespace

Bytes encode_message(const Message& message) {
    DictionaryWriter root;
    std::visit(KindWriter{root}, message.kind);
    root.set("t", message.transaction_id);
    if (message.version) root.set("v", *message.version);
    if (message.ip) root.set("ip", compact(*message.ip));
    return root.encode();
}

}  // namespace qv::dht
