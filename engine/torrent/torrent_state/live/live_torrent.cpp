#include "engine/torrent/torrent_state/live/live_torrent.h"

#include <algorithm>

#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/storage/file_ops.h"
#include "net/named_task.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

constexpr std::size_t have_broadcast_capacity = 128;
// Requests collect here while the scheduler waits for an upload limit.
constexpr std::size_t upload_queue_capacity = 131072;
constexpr std::chrono::milliseconds speed_sample_period{100};

}  // namespace

std::shared_ptr<LiveTorrent> LiveTorrent::create(std::shared_ptr<const TorrentShared> shared,
                                                 ChunkTracker chunks, std::shared_ptr<TorrentStorage> storage,
                                                 Owner owner, net::Sender<Endpoint> peer_queue) {
    net::Queue<UploadRequest> uploads(upload_queue_capacity);
    std::shared_ptr<LiveTorrent> self(new LiveTorrent(std::move(shared), std::move(chunks),
                                                      std::move(storage), std::move(owner),
                                                      std::move(peer_queue), std::move(uploads.sender)));
    self->spawn("speed_estimator_updater", run_speed_estimator_updater(self));
    self->spawn("upload_scheduler", run_upload_scheduler(std::move(uploads.receiver), self->rate_limits_,
                                                         self->shared_->session));
    return self;
}

LiveTorrent::LiveTorrent(std::shared_ptr<const TorrentShared> shared, ChunkTracker chunks,
                         std::shared_ptr<TorrentStorage> storage, Owner owner,
                         net::Sender<Endpoint> peer_queue, net::Sender<UploadRequest> upload_queue)
    : shared_(std::move(shared)),
      storage_(std::move(storage)),
      owner_(std::move(owner)),
      token_(session().token.child()),
      rate_limits_(
          std::make_shared<RateLimits>(shared_->options.download_limit, shared_->options.upload_limit)),
      upload_queue_(std::move(upload_queue)),
      peers_(shared_->session, std::move(peer_queue)),
      live_peer_permits_(shared_->options.live_peer_limit),
      have_broadcast_(have_broadcast_capacity),
      tracker_(std::in_place, std::move(chunks)),
      picker_(info()) {}

ChunkTracker LiveTorrent::pause() {
    token_.cancel();
    const std::scoped_lock lock(mutex_);
    return std::exchange(tracker_, std::nullopt).value().into_chunk_tracker();
}

void LiveTorrent::spawn(std::string_view name, net::Task<Result<>> task) const {
    net::spawn_named(std::string(live_log_target), fmt::format("[{}]{}", shared_->id, name), token_,
                     std::move(task));
}

void LiveTorrent::spawn(const Endpoint& peer, std::string_view name, net::Task<Result<>> task) const {
    spawn(fmt::format("[addr={}]{}", peer.text(), name), std::move(task));
}

// --- Statistics -------------------------------------------------------------------------------------

LiveStatsSnapshot LiveTorrent::stats_snapshot(std::uint64_t needed_bytes) const {
    LiveStatsSnapshot stats{.age = net::now() - began_,
                            .verified_bytes = verified_bytes_,
                            .fetched_bytes = fetched_bytes_,
                            .uploaded_bytes = uploaded_bytes_,
                            .verified_pieces = verified_pieces_,
                            .total_piece_download_ms = total_piece_download_ms_,
                            .peer_counts = peers_.counts(),
                            .download_speed_mib = download_speed_.mib_per_second(),
                            .upload_speed_mib = upload_speed_.mib_per_second(),
                            .time_remaining = download_speed_.time_for(needed_bytes)};
    if (stats.verified_pieces > 0) {
        const std::chrono::duration<double, std::milli> total(stats.total_piece_download_ms);
        stats.average_piece_download_time = total / stats.verified_pieces;
    }
    return stats;
}

net::Task<Result<>> LiveTorrent::run_speed_estimator_updater(std::shared_ptr<LiveTorrent> self) {
    for (;;) {
        self->download_speed_.add_sample(self->fetched_bytes_, net::now());
        self->upload_speed_.add_sample(self->uploaded_bytes_, net::now());
        co_await net::sleep_for(speed_sample_period);
    }
}

void LiveTorrent::count_fetched(std::uint32_t bytes) {
    fetched_bytes_ += bytes;
    session().stats.fetched_bytes += bytes;
}

void LiveTorrent::count_uploaded(std::uint32_t bytes) {
    uploaded_bytes_ += bytes;
    session().stats.uploaded_bytes += bytes;
}

void LiveTorrent::count_verified(const LivePeerState& peer, std::uint32_t piece,
                                 net::Clock::duration download_time) {
    const std::uint32_t length = info().lengths.piece_length(piece);
    const auto milliseconds = static_cast<std::uint64_t>(download_time / std::chrono::milliseconds(1));
    verified_bytes_ += length;
    total_piece_download_ms_ += milliseconds;
    ++verified_pieces_;
    peer.counters().verified_bytes += length;
    peer.counters().total_piece_download_ms += milliseconds;
    ++peer.counters().verified_pieces;
}

// --- What is wanted ---------------------------------------------------------------------------------

Result<> LiveTorrent::update_selected_files(const FileSelection& only_files) {
    QV_TRY(const bool gained,
           with_tracker([&](PieceTracker& tracker) { return tracker.update_selected_files(only_files); }));
    if (gained) peers_.reconnect_not_needed_peers();
    notify_new_pieces();
    return {};
}

void LiveTorrent::on_stream_opened(std::size_t file_id) {
    const auto complete =
        with_tracker([&](const PieceTracker& tracker) { return tracker.chunks().is_file_complete(file_id); });
    if (complete.value_or(true)) return;
    peers_.reconnect_not_needed_peers();
    notify_new_pieces();
    notify_if_stranded();
}

bool LiveTorrent::has_stranded_reader() {
    if (owner_.streams->positions().empty() || is_finished_without_stream_demand()) return false;
    return std::ranges::none_of(peers_.live_peers(),
                                [](const auto& peer) { return peer->open_requests() > 0; });
}

void LiveTorrent::notify_if_stranded() {
    if (has_stranded_reader()) owner_.changed.notify_all();
}

bool LiveTorrent::is_finished_without_stream_demand() {
    const auto finished = with_tracker([&](const PieceTracker& tracker) {
        const auto is_served = [&](const StreamPosition& stream) {
            return tracker.chunks().is_file_complete(stream.file_id);
        };
        return tracker.chunks().is_finished() && std::ranges::all_of(owner_.streams->positions(), is_served);
    });
    return finished.value_or(false);
}

// --- Peers ------------------------------------------------------------------------------------------

Result<std::optional<PieceChoice>> LiveTorrent::choose_next_piece(const LivePeerState& peer) {
    const std::vector<StreamPosition> streams = owner_.streams->positions();
    const auto choose = [&](const Bitfield& pieces) {
        const PickingPeer picking{peer.address(), pieces, peer.counters().average_piece_time()};
        return with_tracker([&](PieceTracker& tracker) {
            return picker_.choose_next_piece(tracker, picking, streams, net::now());
        });
    };
    QV_TRY(const auto choice, peer.with_bitfield(choose));
    if (choice && choice->stolen_from) {
        platform::log_debug(live_log_target, "stole piece {} from {}", choice->piece,
                            choice->stolen_from->text());
        ++peer.counters().steals;
        if (const auto victim = peers_.count_steal(*choice->stolen_from))
            victim->cancel_requests(choice->piece);
    }
    return choice;
}

Result<std::optional<PieceChoice>> LiveTorrent::choose_more_urgent_piece(const LivePeerState& peer,
                                                                         std::uint32_t current) {
    const std::vector<StreamPosition> streams = owner_.streams->positions();
    if (streams.empty()) return std::nullopt;
    return peer.with_bitfield([&](const Bitfield& pieces) {
        return with_tracker([&](PieceTracker& tracker) {
            const PickingPeer picking{peer.address(), pieces, peer.counters().average_piece_time()};
            return PiecePicker::choose_more_urgent_piece(tracker, picking, current, streams, net::now());
        });
    });
}

Result<> LiveTorrent::release_work(LivePeerState& peer) {
    peer.set_choked(true);
    notify_if_stranded();
    QV_TRY(const bool released,
           with_tracker([&](PieceTracker& tracker) { return tracker.release_peer(peer.address()); }));
    if (released) notify_new_pieces();
    return {};
}

bool LiveTorrent::dismiss(const LivePeerState& peer) {
    peers_.mark_not_needed(peer);
    return peer.tx().push(Disconnect{});
}

void LiveTorrent::reconnect_if_needed_again() {
    if (!is_finished_without_stream_demand()) peers_.reconnect_not_needed_peers();
}

Result<> LiveTorrent::queue_upload(const LivePeerState& peer, const ChunkInfo& chunk) {
    if (upload_queue_.push({peer.tx(), chunk})) return {};
    if (upload_queue_.is_closed()) return fail(EngineError::torrent_is_not_live);
    // Others may have filled it, so this peer keeps its connection.
    platform::log_debug(live_log_target, "upload queue is full, ignoring request addr={}",
                        peer.address().text());
    return {};
}

// --- Receiving --------------------------------------------------------------------------------------

Result<> LiveTorrent::on_chunk_received(const LivePeerState& peer, const ChunkInfo& chunk, ByteView block) {
    QV_TRY(const bool wanted,
           with_tracker([&](PieceTracker& tracker) { return tracker.begin_write(chunk, peer.address()); }));
    if (!wanted) return {};
    if (const auto written = FileOps(info(), *storage_).write_chunk(chunk, block); !written) {
        return fail(report_fatal_error(written.error()));
    }
    QV_TRY(const auto completed, with_tracker([&](PieceTracker& tracker) {
               return tracker.end_write(chunk, peer.address(), net::now());
           }));
    return completed ? verify_piece(peer, chunk.piece_index, *completed) : Result<>();
}

Error LiveTorrent::report_fatal_error(const Error& error) {
    // After a pause writes fail as a matter of course.
    if (!owner_.on_fatal_error(*this, error)) return Error("fatal_errors_tx already taken");
    platform::log_error(live_log_target, "FATAL: error writing chunk to disk: {} {}", error.root().text(),
                        shared_->log_fields());
    return Error("fatal error: " + error.text());
}

Result<> LiveTorrent::verify_piece(const LivePeerState& peer, std::uint32_t piece,
                                   const CompletedPiece& completed) {
    const Result<bool> matches = FileOps(info(), *storage_).compare_hash(piece);
    const bool verified = matches.value_or(false);
    if (verified) count_verified(peer, piece, completed.download_time);
    QV_TRY(const bool download_finished, with_tracker([&](PieceTracker& tracker) {
               tracker.end_check(piece, verified);
               const bool finished = verified && tracker.chunks().is_finished();
               if (finished && tracker.chunks().is_selected(piece)) {
                   platform::log_info(live_log_target, "torrent finished downloading {}",
                                      shared_->log_fields());
               }
               return finished;
           }));
    if (verified) {
        peers_.reset_peer_backoff(peer);
        complete_piece(piece, download_finished);
        return {};
    }
    notify_new_pieces();
    if (!matches) return fail(matches.error().with_context(fmt::format("error checking piece={}", piece)));
    if (completed.shared) {
        platform::log_warn(live_log_target,
                           "checksum for shared piece={} did not validate. refetching it from one peer. {}",
                           piece, shared_->log_fields());
        return {};
    }
    platform::log_warn(live_log_target,
                       "checksum for piece={} did not validate. disconnecting peer. {} addr={}", piece,
                       shared_->log_fields(), peer.address().text());
    return fail("i am probably a bogus peer. dying.");
}

void LiveTorrent::complete_piece(std::uint32_t piece, bool download_finished) {
    if (const auto told = storage_->on_piece_completed(piece); !told) {
        platform::log_debug(live_log_target, "file storage errored in on_piece_completed(): {} id={}",
                            told.error().message(), shared_->id);
    }
    owner_.streams->wake_readers_of(piece, info().lengths);
    have_broadcast_.send(piece);
    if (!download_finished) return;
    owner_.changed.notify_all();
    if (!is_finished_without_stream_demand()) return;
    for (const auto& peer : peers_.live_peers()) {
        if (peer->is_seed(info().lengths)) dismiss(*peer);
    }
    reconnect_if_needed_again();
}

}  // namespace qv::engine
