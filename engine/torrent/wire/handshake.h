// The 68 bytes that open a peer connection (BEP 3).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

struct Handshake {
    static constexpr std::size_t size = 68;
    static constexpr std::string_view prefix = "\023BitTorrent protocol";

    // Ours announces the extension protocol (BEP 10) and nothing else.
    static Handshake ours(const Id160& info_hash, const Id160& peer_id);

    // Reads the first 68 bytes.
    static Result<Handshake> decode(ByteView bytes);
    std::array<std::uint8_t, size> encode() const;

    bool supports_extended() const;

    std::array<std::uint8_t, 8> reserved{};
    Id160 info_hash;
    Id160 peer_id;
};

// For logs: the id in hex, with the client and version of an id in the style of BEP 20 ("-XX1234-").
std::string describe_peer_id(const Id160& peer_id);

}  // namespace qv::engine
