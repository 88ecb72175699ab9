#include <fmt/core.h>

#include "engine/bencode/reader.h"
#include "engine/dht/krpc.h"
#include "engine/primitives/compact_address.h"

namespace qv::dht {

namespace {

using bencode::Dictionary;
using bencode::List;
using bencode::Value;

std::unexpected<Error> refuse(std::string text) { return fail(std::move(text), ErrorKind::invalid_input); }

std::unexpected<Error> invalid_length(std::size_t length, std::string_view expected) {
    return refuse(fmt::format("invalid length {}, expected {}", length, expected));
}

// What `read` makes of the value under a key, if the key is there.
template <class T>
Result<std::optional<T>> optional_field(const Dictionary& record, std::string_view key,
                                        Result<T> (*read)(Value)) {
    QV_TRY(const auto value, record.optional(key));
    if (!value) return std::nullopt;
    QV_TRY(T content, read(*value));
    return content;
}

Result<Id160> id_field(const Dictionary& record, std::string_view key) {
    QV_TRY(const auto bytes, record.required<ByteView>(key));
    const auto id = Id160::from_bytes(bytes);
    if (!id) return invalid_length(bytes.size(), "20 bytes");
    return *id;
}

Result<std::string> read_string(Value value) {
    QV_TRY(const auto bytes, value.as<std::string_view>());
    return std::string(bytes);
}

Result<Endpoint> read_address(Value value) {
    QV_TRY(const auto bytes, value.as<ByteView>());
    const auto address = parse_compact_address(bytes);
    if (!address) return refuse("18 bytes for SocketAddrV6 or 6 bytes for SocketAddrV4");
    return *address;
}

Result<std::vector<Endpoint>> read_peers(Value value) {
    QV_TRY(const auto list, value.as<List>());
    std::vector<Endpoint> peers;
    for (const Value item : list) {
        QV_TRY(const Endpoint peer, read_address(item));
        peers.push_back(peer);
    }
    return peers;
}

template <std::size_t AddressSize>
Result<std::vector<Contact>> read_contacts(Value value) {
    constexpr std::size_t entry_size = Id160::byte_count + AddressSize;
    QV_TRY(auto bytes, value.as<ByteView>());
    if (bytes.size() % entry_size != 0)
        return invalid_length(bytes.size(), fmt::format("{} bytes", entry_size));
    std::vector<Contact> contacts;
    for (; !bytes.empty(); bytes = bytes.subspan(entry_size)) {
        contacts.push_back({Id160::from_bytes(bytes.first(Id160::byte_count)).value(),
                            parse_compact_address(bytes.subspan(Id160::byte_count, AddressSize)).value()});
    }
    return contacts;
}

Result<WantedFamilies> read_want(Value value) {
    QV_TRY(const auto list, value.as<List>());
    WantedFamilies want;
    for (const Value item : list) {
        QV_TRY(const auto name, item.as<std::string_view>());
        want.v4 |= name == "n4";
        want.v6 |= name == "n6";
    }
    return want;
}

Result<ErrorDescription> read_error(Value value) {
    QV_TRY(const auto list, value.as<List>());
    if (list.size() != 2) return invalid_length(list.size(), "a list [i32, string]");
    ErrorDescription error;
    auto item = list.begin();
    QV_TRY(error.code, (*item).as<std::int32_t>());
    ++item;
    QV_TRY(error.description, read_string(*item));
    return error;
}

Result<Answer> read_response(Value value) {
    QV_TRY(const auto record, value.as<Dictionary>());
    Response response;
    QV_TRY(response.id, id_field(record, "id"));
    QV_TRY(response.values, optional_field(record, "values", read_peers));
    QV_TRY(response.nodes, optional_field(record, "nodes", read_contacts<compact_v4_size>));
    QV_TRY(response.nodes6, optional_field(record, "nodes6", read_contacts<compact_v6_size>));
    QV_TRY(response.token, optional_field(record, "token", read_string));
    return response;
}

Result<Query> read_ping(const Dictionary& arguments) {
    QV_TRY(const Id160 id, id_field(arguments, "id"));
    return PingRequest{id};
}

// find_node and get_peers differ only in what they call their target.
template <class Request>
Result<Query> read_search(const Dictionary& arguments, std::string_view target_key) {
    QV_TRY(const Id160 id, id_field(arguments, "id"));
    QV_TRY(const Id160 target, id_field(arguments, target_key));
    QV_TRY(const auto want, optional_field(arguments, "want", read_want));
    return Request{id, target, want};
}

Result<Query> read_announce(const Dictionary& arguments) {
    AnnouncePeer announce;
    QV_TRY(announce.id, id_field(arguments, "id"));
    QV_TRY(announce.implied_port, arguments.required<std::uint8_t>("implied_port"));
    QV_TRY(announce.info_hash, id_field(arguments, "info_hash"));
    QV_TRY(announce.port, arguments.required<std::uint16_t>("port"));
    QV_TRY(announce.token, arguments.required<std::string_view>("token"));
    return announce;
}

Result<Query> read_query(std::string_view method, Value value) {
    QV_TRY(const auto arguments, value.as<Dictionary>());
    if (method == "ping") return read_ping(arguments);
    if (method == "find_node") return read_search<FindNodeRequest>(arguments, "target");
    if (method == "get_peers") return read_search<GetPeersRequest>(arguments, "info_hash");
    if (method == "announce_peer") return read_announce(arguments);
    return refuse("unsupported method " + bencode::describe_string(method));
}

// The keys that make up a message's kind, with "a" and "r" still unread.
struct RawMessage {
    std::string_view message_type;
    std::optional<ErrorDescription> error;
    std::optional<Value> response;
    std::optional<std::string_view> method_name;
    std::optional<Value> arguments;
};

std::unexpected<Error> wrong_keys(const RawMessage& raw, std::string_view kind, std::string_view keys) {
    const auto presence = [](const auto& field) { return field ? "Some(..)" : "None"; };
    return refuse(
        fmt::format("cannot deserialize message as {}, expected exactly {} to be set. Message: RawMessage {{ "
                    "message_type: \"{}\", error: {}, response: {}, method_name: {}, arguments: {} }}",
                    kind, keys, raw.message_type, presence(raw.error), presence(raw.response),
                    presence(raw.method_name), presence(raw.arguments)));
}

Result<KrpcKind> read_kind(const RawMessage& raw) {
    if (raw.message_type == "q") {
        if (!raw.arguments || !raw.method_name || raw.response || raw.error)
            return wrong_keys(raw, "request", R"("a" and "q")");
        return read_query(*raw.method_name, *raw.arguments);
    }
    if (raw.message_type == "r") {
        if (!raw.response || raw.arguments || raw.error) return wrong_keys(raw, "response", R"("r")");
        return read_response(*raw.response);
    }
    if (raw.message_type == "e") {
        if (!raw.error || raw.arguments || raw.response) return wrong_keys(raw, "error", R"("e")");
        return Answer(*raw.error);
    }
    return refuse(fmt::format(R"(invalid value: {}, expected "q", "e" or "r" bencode string)",
                              bencode::describe_string(raw.message_type)));
}

}  // namespace

Result<Message> decode_message(ByteView datagram) {
    QV_TRY(const auto root, bencode::parse_dictionary(datagram));
    RawMessage raw;
    Message message;
    QV_TRY(raw.message_type, root.required<std::string_view>("y"));
    QV_TRY(message.transaction_id, root.required<std::string_view>("t"));
    QV_TRY(raw.error, optional_field(root, "e", read_error));
    QV_TRY(raw.response, root.optional("r"));
    QV_TRY(raw.method_name, root.optional<std::string_view>("q"));
    QV_TRY(raw.arguments, root.optional("a"));
    QV_TRY(message.version, optional_field(root, "v", read_string));
    QV_TRY(message.ip, optional_field(root, "ip", read_address));
    QV_TRY(message.kind, read_kind(raw));
    return message;
}

std::string describe(const Message& message) {
    const Bytes encoded = encode_message(message);
    return bencode::describe(bencode::parse(encoded).value());
}

}  // namespace qv::dht
