// A live torrent's side of one peer connection: what it does with each message of the peer.
#pragma once

#include <cstddef>
#include <memory>

#include "engine/torrent/peer_connection/handler.h"
#include "engine/torrent/torrent_state/live/live_torrent.h"

namespace qv::engine {

class PeerHandler final : public PeerConnectionHandler {
public:
    PeerHandler(std::shared_ptr<LiveTorrent> torrent, std::shared_ptr<LivePeerState> peer)
        : torrent_(std::move(torrent)), peer_(std::move(peer)) {}

    void on_connected(net::Clock::duration time_connecting) override;
    Result<> on_handshake(const Handshake& handshake, ConnectionKind kind) override;

    std::optional<std::uint32_t> metadata_size() const override;
    std::size_t max_bitfield_bytes() const override { return lengths().bitfield_bytes(); }
    Result<std::optional<Bytes>> bitfield_to_send() override;
    bool should_send_have(std::uint32_t piece) override;
    void on_uploaded_bytes(std::uint32_t bytes) override;

    Result<> on_extended_handshake(const message::ExtendedHandshake& handshake) override;
    Result<std::optional<ChunkInfo>> on_received_piece(const message::Piece& piece) override;
    bool may_be_silent() const override;
    Result<> on_message(const Message& message) override;

    Result<> on_chunk_received(const ChunkInfo& chunk, ByteView block) override;
    Result<> read_chunk_for_upload(const ChunkInfo& chunk, std::span<std::uint8_t> block) override;

private:
    const Lengths& lengths() const { return torrent_->info().lengths; }
    bool upload_disabled() const { return torrent_->shared().options.upload_disabled; }

    Result<> on_peer_bitfield(ByteView bytes);
    void on_peer_have(std::uint32_t piece);
    Result<> on_peer_chunk_request(const message::Request& request);
    Result<> serve_metadata_piece(std::uint32_t piece);
    void on_peer_pex(const message::Pex& pex);
    void warn_received(std::string_view what);

    const std::shared_ptr<LiveTorrent> torrent_;
    const std::shared_ptr<LivePeerState> peer_;
    // Only the connection's task uses these.
    bool pex_sender_started_ = false;
    bool warned_ = false;
};

}  // namespace qv::engine
