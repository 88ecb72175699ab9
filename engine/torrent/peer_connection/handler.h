// The two ways in which a peer connection meets its owner, a live torrent or a metadata fetch: it calls the
// owner's PeerConnectionHandler, and it sends what the owner puts into its writer queue.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <variant>

#include "base/result.h"
#include "engine/torrent/formats/lengths.h"
#include "engine/torrent/peer_connection/stream_connector.h"
#include "engine/torrent/wire/handshake.h"
#include "engine/torrent/wire/messages.h"
#include "net/timer.h"

namespace qv::engine {

// Sends a Piece message with the data that read_chunk_for_upload() supplies.
struct ReadChunkRequest {
    ChunkInfo chunk;
};

// Ends the connection once the requests before it are sent: with EngineError::disconnect, or with
// EngineError::disconnect_with_source over the reason.
struct Disconnect {
    std::optional<Error> reason;
};

//     writer.push(message::Interested{});
using WriterRequest = std::variant<Message, ReadChunkRequest, Disconnect>;

// A peer with more is dropped. Real clients keep a few hundred open, two thousand at the most.
inline constexpr std::ptrdiff_t max_unanswered_requests = 4096;

// A hook that fails ends the connection with its error.
class PeerConnectionHandler {
public:
    virtual ~PeerConnectionHandler() = default;

    // --- On the connection's task: these must not block ---------------------------------------------

    // Outgoing connections only: the stream is open, and later the peer's handshake has passed the checks.
    virtual void on_connected(net::Clock::duration /*time_connecting*/) {}
    virtual Result<> on_handshake(const Handshake& handshake, ConnectionKind kind) = 0;

    // The size of the info dictionary, for our extended handshake.
    virtual std::optional<std::uint32_t> metadata_size() const = 0;
    // The size of the longest bitfield that the peer may send.
    virtual std::size_t max_bitfield_bytes() const = 0;
    // The bytes of the bitfield that we open with, or nothing to send none.
    virtual Result<std::optional<Bytes>> bitfield_to_send() = 0;
    // Asked for each piece of the have broadcast.
    virtual bool should_send_have(std::uint32_t piece) = 0;
    virtual void on_uploaded_bytes(std::uint32_t bytes) = 0;

    virtual Result<> on_extended_handshake(const message::ExtendedHandshake& handshake) = 0;
    // Checks a block. Returns its chunk to have it stored by on_chunk_received(), or nothing to drop it.
    virtual Result<std::optional<ChunkInfo>> on_received_piece(const message::Piece& piece) = 0;
    // Whether we have no open request with the peer, as while it chokes us, and nobody else needs its place.
    virtual bool may_be_silent() const { return false; }
    // Every other message. A Choke arrives only after all blocks before it have been stored.
    virtual Result<> on_message(const Message& message) = 0;

    // --- On a pool thread, under a permit for disk work, several blocks to a job ---------------------
    // These run beside the hooks above and beside each other. When the connection is dropped, a job that has
    // begun still runs to its end; a connection that ends by itself first stores all blocks it has accepted.

    // In the order of arrival. The connection adds the context of a failure.
    virtual Result<> on_chunk_received(const ChunkInfo& chunk, ByteView block) = 0;
    virtual Result<> read_chunk_for_upload(const ChunkInfo& chunk, std::span<std::uint8_t> block) = 0;
};

}  // namespace qv::engine
