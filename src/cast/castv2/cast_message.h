// CASTV2 on the wire: a 32-bit big-endian length, then one CastMessage in protobuf encoding.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace qv::cast {

inline constexpr std::size_t frame_prefix_size = 4;
inline constexpr std::size_t max_frame_body = 262'144;

struct CastMessage {
    std::string name_space;
    std::string source_id;
    std::string destination_id;
    std::string payload_utf8;

    bool operator==(const CastMessage&) const = default;
};

// The whole frame of a text message from "sender-0".
Bytes encode_cast_message(std::string_view destination, std::string_view name_space,
                          std::string_view payload);

// Reads the body of a frame. Missing fields are empty, unknown ones are skipped, and bad UTF-8 becomes
// U+FFFD.
std::optional<CastMessage> decode_cast_message(ByteView body);

}  // namespace qv::cast
