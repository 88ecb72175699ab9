#include "engine/torrent/torrent_state/live/peer_handler.h"

#include <algorithm>
#include <limits>

#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/storage/file_ops.h"
#include "engine/torrent/torrent_state/live/pex_sender.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

template <class... Visitors>
struct Overloaded : Visitors... {
    using Visitors::operator()...;
};
template <class... Visitors>
Overloaded(Visitors...) -> Overloaded<Visitors...>;

}  // namespace

void PeerHandler::on_connected(net::Clock::duration time_connecting) {
    ++peer_->counters().outgoing_connections;
    peer_->counters().total_time_connecting_ms += time_connecting / std::chrono::milliseconds(1);
}

Result<> PeerHandler::on_handshake(const Handshake& /*handshake*/, ConnectionKind kind) {
    torrent_->peers().mark_peer_live(*peer_, kind);
    return {};
}

std::optional<std::uint32_t> PeerHandler::metadata_size() const {
    const std::size_t size = torrent_->info().bytes.size();
    if (size > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
    return static_cast<std::uint32_t>(size);
}

Result<std::optional<Bytes>> PeerHandler::bitfield_to_send() {
    if (upload_disabled()) return std::nullopt;
    return torrent_->with_tracker([](const PieceTracker& tracker) -> std::optional<Bytes> {
        if (tracker.chunks().totals().have == 0) return std::nullopt;
        return tracker.chunks().have().bytes();
    });
}

bool PeerHandler::should_send_have(std::uint32_t piece) {
    if (!peer_->has_announced(piece)) return !upload_disabled();
    // A super-seeder (BEP 16) names its next piece only when it hears that the one before has arrived.
    return !peer_->is_seed(lengths());
}

void PeerHandler::on_uploaded_bytes(std::uint32_t bytes) {
    peer_->counters().uploaded_bytes += bytes;
    torrent_->count_uploaded(bytes);
}

Result<> PeerHandler::on_extended_handshake(const message::ExtendedHandshake& handshake) {
    if (handshake.reqq.value_or(0) > 0) peer_->limit_request_window(*handshake.reqq);
    if (handshake.ids.ut_pex && !torrent_->info().is_private && !std::exchange(pex_sender_started_, true)) {
        auto live_peer_addrs = [torrent = torrent_] { return torrent->peers().live_peer_addrs(); };
        torrent_->spawn(peer_->address(), "sending_pex_to_peer",
                        run_pex_sender(peer_->address(), peer_->tx(), std::move(live_peer_addrs)));
    }
    if (peer_->is_incoming() && handshake.port) {
        const IpAddress address = handshake.ipv4.value_or(handshake.ipv6.value_or(peer_->address().address));
        torrent_->peers().set_outgoing_addr(*peer_, {address, *handshake.port});
    }
    return {};
}

Result<std::optional<ChunkInfo>> PeerHandler::on_received_piece(const message::Piece& piece) {
    if (!lengths().is_valid_piece(piece.piece)) {
        return fail(fmt::format("peer sent an invalid piece {}", piece.piece));
    }
    const auto chunk = lengths().find_chunk(piece.piece, piece.offset, piece.length());
    if (!chunk) return fail("peer sent us an invalid piece " + describe(piece));
    peer_->counters().fetched_bytes += chunk->size;
    ++peer_->counters().fetched_chunks;

    switch (peer_->finish_request(*chunk)) {
        case LivePeerState::Receipt::requested: torrent_->count_fetched(chunk->size); return chunk;
        case LivePeerState::Receipt::cancelled: return std::nullopt;
        case LivePeerState::Receipt::unrequested: break;
    }
    return fail(fmt::format("peer sent us a piece we did not ask. Inflight requests: {}. Got: {}",
                            peer_->open_requests(), chunk->text()));
}

bool PeerHandler::may_be_silent() const {
    if (peer_->open_requests() > 0) return false;
    // Neither side can get anything from the other any more.
    if (upload_disabled() && torrent_->is_finished_without_stream_demand()) return false;
    // Half of the places stay for others. Those that are only being dialled leave by themselves.
    return torrent_->peers().counts().live < torrent_->shared().options.live_peer_limit / 2;
}

Result<> PeerHandler::on_message(const Message& message) {
    const Result<> done;
    const Overloaded dispatch{
        [&](const message::Choke&) { return torrent_->release_work(*peer_); },
        [&](const message::Unchoke&) {
            peer_->set_choked(false);
            return done;
        },
        [&](const message::Interested&) {
            peer_->set_interested();
            return done;
        },
        [&](const message::Have& have) {
            on_peer_have(have.piece);
            return done;
        },
        [&](const message::Bitfield& bitfield) {
            return with_context(on_peer_bitfield(bitfield.bytes), "on_bitfield");
        },
        [&](const message::Request& request) {
            return with_context(on_peer_chunk_request(request), "on_download_request");
        },
        [&](const message::MetadataRequest& request) {
            return with_context(serve_metadata_piece(request.piece),
                                fmt::format("error sending metadata piece {}", request.piece));
        },
        [&](const message::Pex& pex) {
            on_peer_pex(pex);
            return done;
        },
        [&](const message::KeepAlive&) { return done; },
        [&](const message::NotInterested&) { return done; },
        [&](const message::Cancel&) { return done; },
        [&](const auto&) {
            warn_received("unsupported message " + describe(message) + ", ignoring");
            return done;
        },
    };
    return std::visit(dispatch, message);
}

Result<> PeerHandler::on_peer_bitfield(ByteView bytes) {
    if (bytes.size() != lengths().bitfield_bytes()) {
        return fail(fmt::format("dropping peer as its bitfield has unexpected size. Got {}, expected {}",
                                bytes.size(), lengths().bitfield_bytes()));
    }
    peer_->set_bitfield(Bitfield::from_bytes(bytes));
    if (peer_->is_seed(lengths())) {
        platform::log_debug(live_log_target, "peer has full torrent addr={}", peer_->address().text());
    }
    return {};
}

void PeerHandler::on_peer_have(std::uint32_t piece) {
    if (!peer_->set_have(piece, lengths())) warn_received(fmt::format("have {} out of range", piece));
}

Result<> PeerHandler::on_peer_chunk_request(const message::Request& request) {
    if (upload_disabled()) return fail("upload disabled, but peer requested a piece");
    const auto chunk = lengths().find_chunk(request.piece, request.offset, request.length);
    if (!chunk) {
        return fail(fmt::format("received {}, but it is not a valid chunk request ({} is invalid). Ignoring.",
                                describe(request),
                                lengths().is_valid_piece(request.piece) ? "chunk data" : "piece index"));
    }
    QV_TRY(const bool present, torrent_->with_tracker([&](const PieceTracker& tracker) {
        return tracker.chunks().have().test(request.piece);
    }));
    if (!present) return fail("got request for a chunk that is not ready to upload. chunk " + chunk->text());
    return torrent_->queue_upload(*peer_, *chunk);
}

Result<> PeerHandler::serve_metadata_piece(std::uint32_t piece) {
    const std::shared_ptr<const InfoDictionary>& info = torrent_->shared().info;
    if (info->is_private) {
        warn_received("noncompliant ut_metadata message from " + peer_->address().text() + ", ignoring");
        return {};
    }
    const std::uint64_t offset = std::uint64_t{piece} * message::metadata_piece_size;
    const auto total_size = metadata_size();
    if (!total_size || offset >= *total_size) return fail("piece out of bounds");
    const std::size_t size = std::min<std::uint64_t>(message::metadata_piece_size, *total_size - offset);
    const message::MetadataData data{piece, *total_size, ByteView(info->bytes).subspan(offset, size), info};
    if (!peer_->tx().push(Message(data))) return fail("error sending UtMetadata: channel closed");
    return {};
}

void PeerHandler::on_peer_pex(const message::Pex& pex) {
    if (torrent_->info().is_private) {
        warn_received("noncompliant PEX message from " + peer_->address().text() + ", ignoring");
        return;
    }
    // Those who have left the sender may well talk to us.
    for (const Endpoint& address : pex.dropped) torrent_->peers().add_exchanged_peer(address);
    for (const Endpoint& address : pex.added) torrent_->peers().add_exchanged_peer(address);
}

// Warnings are always written, so a peer gets only one: it must not be able to fill the disk with them.
void PeerHandler::warn_received(std::string_view what) {
    const auto level = std::exchange(warned_, true) ? platform::LogLevel::debug : platform::LogLevel::warn;
    platform::log_record(level, live_log_target, "received {} {} addr={}", what,
                         torrent_->shared().log_fields(), peer_->address().text());
}

Result<> PeerHandler::on_chunk_received(const ChunkInfo& chunk, ByteView block) {
    return torrent_->on_chunk_received(*peer_, chunk, block);
}

Result<> PeerHandler::read_chunk_for_upload(const ChunkInfo& chunk, std::span<std::uint8_t> block) {
    return FileOps(torrent_->info(), *torrent_->storage()).read_chunk(chunk, block);
}

}  // namespace qv::engine
