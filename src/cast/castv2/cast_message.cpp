#include "src/cast/castv2/cast_message.h"

#include <cstdint>

#include "base/big_endian.h"
#include "base/text.h"

namespace qv::cast {

namespace {

enum WireType : std::uint8_t { varint = 0, fixed64 = 1, length_delimited = 2, fixed32 = 5 };
enum Field : std::uint8_t {
    protocol_version = 1,
    source_id,
    destination_id,
    name_space,
    payload_type,
    payload_utf8
};

constexpr std::uint8_t field_key(Field field, WireType type) {
    return static_cast<std::uint8_t>(field << 3 | type);
}

std::optional<std::uint64_t> read_proto_varint(ByteView bytes, std::size_t& position) {
    std::uint64_t value = 0;
    for (unsigned shift = 0; shift < 64 && position < bytes.size(); shift += 7) {
        const std::uint8_t byte = bytes[position++];
        value |= std::uint64_t{byte & 0x7fu} << shift;
        if (byte < 0x80) return value;
    }
    return std::nullopt;
}

void write_proto_zero_field(Bytes& buffer, Field field) {
    buffer.push_back(field_key(field, varint));
    buffer.push_back(0);
}

void write_proto_bytes_field(Bytes& buffer, Field field, ByteView bytes) {
    buffer.push_back(field_key(field, length_delimited));
    std::size_t length = bytes.size();
    for (; length > 0x7f; length >>= 7) buffer.push_back(static_cast<std::uint8_t>(length | 0x80));
    buffer.push_back(static_cast<std::uint8_t>(length));
    buffer.insert(buffer.end(), bytes.begin(), bytes.end());
}

std::string* text_field(CastMessage& message, std::uint64_t field) {
    switch (field) {
        case source_id: return &message.source_id;
        case destination_id: return &message.destination_id;
        case name_space: return &message.name_space;
        case payload_utf8: return &message.payload_utf8;
        default: return nullptr;
    }
}

}  // namespace

Bytes encode_cast_message(std::string_view destination, std::string_view name_space,
                          std::string_view payload) {
    Bytes frame(frame_prefix_size);
    write_proto_zero_field(frame, protocol_version);
    write_proto_bytes_field(frame, source_id, "sender-0");
    write_proto_bytes_field(frame, destination_id, destination);
    write_proto_bytes_field(frame, Field::name_space, name_space);
    write_proto_zero_field(frame, payload_type);
    write_proto_bytes_field(frame, payload_utf8, payload);
    write_big_endian<std::uint32_t>(frame, static_cast<std::uint32_t>(frame.size() - frame_prefix_size));
    return frame;
}

std::optional<CastMessage> decode_cast_message(ByteView body) {
    CastMessage message;
    for (std::size_t position = 0; position < body.size();) {
        const auto key = read_proto_varint(body, position);
        if (!key) return std::nullopt;
        const std::uint64_t type = *key & 7;
        if (type == fixed64 || type == fixed32) {
            position += type == fixed64 ? 8 : 4;
            continue;
        }
        if (type != varint && type != length_delimited) return std::nullopt;
        const auto value = read_proto_varint(body, position);
        if (!value) return std::nullopt;
        if (type == varint) continue;
        if (*value > body.size() - position) return std::nullopt;
        if (std::string* text = text_field(message, *key >> 3))
            *text = lossy_utf8(body.text().substr(position, *value));
        position += *value;
    }
    return message;
}

}  // namespace qv::cast
