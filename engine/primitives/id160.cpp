#include "engine/primitives/id160.h"

#include <algorithm>

#include "base/digest.h"
#include "platform/random.h"

namespace qv {

std::optional<Id160> Id160::from_bytes(ByteView bytes) {
    if (bytes.size() != byte_count) return std::nullopt;
    Id160 id;
    std::ranges::copy(bytes, id.bytes.begin());
    return id;
}

std::optional<Id160> Id160::from_hex(std::string_view digits) {
    const auto parsed = parse_hex<byte_count>(digits);
    if (!parsed) return std::nullopt;
    return Id160{*parsed};
}

std::string Id160::hex() const { return qv::hex(bytes); }

Id160 generate_client_id() {
    constexpr std::string_view client_tag = "-tV9010-";
    Id160 id;
    std::ranges::copy(client_tag, id.bytes.begin());
    platform::fill_random(std::span(id.bytes).subspan(client_tag.size()));
    return id;
}

}  // namespace qv
