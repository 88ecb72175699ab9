#include "engine/torrent/torrent_state/live/chunk_requester.h"

#include "engine/torrent/formats/log_targets.h"
#include "net/race.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

// How often an idle requester looks for pieces that have become old enough to steal.
constexpr std::chrono::seconds idle_period{5};
// For the connection to send what is queued before it is dropped.
constexpr std::chrono::milliseconds disconnect_grace{100};

class ChunkRequester {
public:
    ChunkRequester(LiveTorrent& torrent, LivePeerState& peer) : torrent_(torrent), peer_(peer) {}

    net::Task<Result<>> run() {
        for (;;) {
            auto new_pieces = torrent_.new_pieces();
            auto bitfield_changed = peer_.bitfield_changed();
            if (!peer_.has_announced_pieces()) {
                co_await bitfield_changed;
                continue;
            }
            const bool finished = torrent_.is_finished_without_stream_demand();
            QV_CO_TRY(set_interested(!finished));
            if (!finished) {
                QV_CO_TRY(const bool found_work, co_await request_next_piece());
                if (found_work) continue;
            } else if (!peer_.is_interested() && peer_.is_seed(torrent_.info().lengths)) {
                co_return co_await disconnect();
            }
            const auto woken_by = co_await net::race(std::move(new_pieces), std::move(bitfield_changed),
                                                     net::sleep_for(idle_period));
            if (!finished) log_wake_up(woken_by.index() == 2);
        }
    }

private:
    void log_wake_up(bool by_timer) const {
        platform::log_debug(live_log_target, "{} addr={}",
                            by_timer ? "woken up by sleep timer" : "woken up, new pieces might be available",
                            peer_.address().text());
    }

    Result<> set_interested(bool interested) {
        if (std::exchange(interested_sent_, interested) == interested) return {};
        const Message news = interested ? Message(message::Interested{}) : Message(message::NotInterested{});
        if (!peer_.tx().push(news)) return fail(EngineError::peer_task_dead);
        return {};
    }

    net::Task<Result<>> disconnect() {
        platform::log_debug(live_log_target,
                            "nothing left to do, neither of us is interested, disconnecting peer addr={}",
                            peer_.address().text());
        const bool asked = torrent_.dismiss(peer_);
        torrent_.reconnect_if_needed_again();
        if (!asked) co_return fail(EngineError::peer_task_dead);
        co_await net::sleep_for(disconnect_grace);
        co_return Result<>();
    }

    // False when there is no piece for this peer.
    net::Task<Result<bool>> request_next_piece() {
        co_await wait_for_request_slot();
        QV_CO_TRY(auto choice, torrent_.choose_next_piece(peer_));
        if (!choice) {
            platform::log_debug(live_log_target, "no pieces to request addr={}", peer_.address().text());
            torrent_.notify_if_stranded();
            co_return false;
        }
        while (choice) {
            QV_CO_TRY(choice, co_await request_piece(*choice));
        }
        co_return true;
    }

    // Returns the piece for which this one was left, if any.
    net::Task<Result<std::optional<PieceChoice>>> request_piece(PieceChoice choice) {
        const Lengths& lengths = torrent_.info().lengths;
        const std::uint32_t count = lengths.chunk_count(choice.piece);
        for (std::uint32_t i = 0; i < count; ++i) {
            co_await wait_for_request_slot();  // a peer that cannot be asked must not claim an urgent piece
            QV_CO_TRY(const auto urgent, torrent_.choose_more_urgent_piece(peer_, choice.piece));
            if (urgent) co_return urgent;
            // A joiner works from the end of the piece towards its owner.
            const ChunkInfo chunk = lengths.chunk(choice.piece, choice.joined ? count - 1 - i : i);
            QV_CO_TRY(const ChunkVerdict verdict, co_await request_chunk(chunk));
            if (verdict == ChunkVerdict::stop) break;
        }
        co_return std::nullopt;
    }

    net::Task<Result<ChunkVerdict>> request_chunk(ChunkInfo chunk) {
        auto verdict = torrent_.with_tracker([&](const PieceTracker& tracker) {
            return tracker.may_request(chunk, peer_.address(), net::now());
        });
        if (verdict != ChunkVerdict::go) co_return verdict;

        QV_CO_TRY(co_await torrent_.rate_limits().download.acquire(chunk.size));
        QV_CO_TRY(co_await torrent_.session().rate_limits.download.acquire(chunk.size));
        co_await wait_for_request_slot();

        verdict = torrent_.with_tracker(
            [&](PieceTracker& tracker) { return tracker.reserve_chunk(chunk, peer_.address(), net::now()); });
        if (verdict == ChunkVerdict::go) QV_CO_TRY(send_request(chunk));
        co_return verdict;
    }

    // A closed queue needs no answer here: the connection is ending, and takes the requester with it once it
    // has stored the blocks that it holds.
    Result<> send_request(const ChunkInfo& chunk) {
        if (!peer_.add_request(chunk)) {
            platform::log_debug(live_log_target, "we already requested {} previously", chunk.text());
            return {};
        }
        const message::Request request{chunk.piece_index, chunk.offset, chunk.size};
        if (peer_.tx().push(Message(request)) || peer_.tx().is_closed()) return {};
        return fail("the peer does not read our requests", ErrorKind::too_large);
    }

    net::Task<> wait_for_request_slot() {
        for (;;) {
            auto changed = peer_.request_slots_changed();
            if (peer_.has_request_slot()) co_return;
            co_await changed;
        }
    }

    LiveTorrent& torrent_;
    LivePeerState& peer_;
    bool interested_sent_ = false;
};

}  // namespace

net::Task<Result<>> run_peer_chunk_requester(std::shared_ptr<LiveTorrent> torrent,
                                             std::shared_ptr<LivePeerState> peer) {
    ChunkRequester requester(*torrent, *peer);
    co_return co_await requester.run();
}

}  // namespace qv::engine
