// Peer-wire messages to bytes and back: a 4-byte big-endian length, an id, the payload. No I/O.
#pragma once

#include <cstddef>
#include <cstdint>
#include <variant>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/formats/lengths.h"
#include "engine/torrent/wire/messages.h"

namespace qv::engine {

struct Decoded {
    Message message;
    std::size_t size = 0;  // with the length prefix
};
struct NeedMore {
    std::size_t bytes = 0;     // at least so many
    bool is_bitfield = false;  // the one message whose size grows with the torrent
};
// The message is all there, but can only be read from one slice.
struct NeedContiguous {};
using DecodeStep = std::variant<Decoded, NeedMore, NeedContiguous>;

// Reads the first message of `first` followed by `second`. Extension messages are recognised by our ids.
Result<DecodeStep> decode_message(ByteView first, ByteView second = ByteView());

// Appends a message. An extension message needs the receiver's id for it; without, nothing is appended.
Result<> encode_message(const Message& message, const message::PeerExtensionIds& receiver, Bytes& out);

// Appends a Piece message and returns the offset of its block in `out`, for the caller to fill.
std::size_t append_piece_message(const ChunkInfo& chunk, Bytes& out);

}  // namespace qv::engine
