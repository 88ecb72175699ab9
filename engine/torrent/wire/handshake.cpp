#include "engine/torrent/wire/handshake.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text.h"

namespace qv::engine {
namespace {

constexpr std::size_t extension_byte = 5;
constexpr std::uint8_t extension_bit = 0x10;

}  // namespace

Handshake Handshake::ours(const Id160& info_hash, const Id160& peer_id) {
    Handshake handshake{.info_hash = info_hash, .peer_id = peer_id};
    handshake.reserved[extension_byte] = extension_bit;
    return handshake;
}

Result<Handshake> Handshake::decode(ByteView bytes) {
    if (bytes.size() < size) {
        return fail(fmt::format("expected {} bytes, but got {}", size, bytes.size()),
                    ErrorKind::unexpected_end);
    }
    if (!bytes.text().starts_with(prefix))
        return fail("not a BitTorrent handshake", ErrorKind::invalid_input);
    Handshake handshake;
    auto next = bytes.begin() + prefix.size();
    next = std::ranges::copy_n(next, handshake.reserved.size(), handshake.reserved.begin()).in;
    next = std::ranges::copy_n(next, Id160::byte_count, handshake.info_hash.bytes.begin()).in;
    std::ranges::copy_n(next, Id160::byte_count, handshake.peer_id.bytes.begin());
    return handshake;
}

std::array<std::uint8_t, Handshake::size> Handshake::encode() const {
    std::array<std::uint8_t, size> bytes{};
    auto next = std::ranges::copy(prefix, bytes.begin()).out;
    next = std::ranges::copy(reserved, next).out;
    next = std::ranges::copy(info_hash.bytes, next).out;
    std::ranges::copy(peer_id.bytes, next);
    return bytes;
}

bool Handshake::supports_extended() const { return (reserved[extension_byte] & extension_bit) != 0; }

std::string describe_peer_id(const Id160& peer_id) {
    const std::string_view tag = ByteView(peer_id.bytes).text().substr(0, 8);
    if (!tag.starts_with('-') || !tag.ends_with('-')) return peer_id.hex();
    return fmt::format("{} (client {}, version {})", peer_id.hex(), quoted(tag.substr(1, 2)),
                       quoted(tag.substr(3, 4)));
}

}  // namespace qv::engine
