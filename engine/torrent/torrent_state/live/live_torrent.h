// A torrent from a start to the next pause: what its peers' tasks work on together. It takes in the blocks
// that they receive, verifies pieces, and tells everybody who waits for one.
//
// All its tasks run under one token. They may hold on to it for a moment after the pause; whatever needs the
// pieces then fails with EngineError::chunk_tracker_empty. Any thread may call anything.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "engine/torrent/chunk_tracker/piece_picker.h"
#include "engine/torrent/chunk_tracker/piece_tracker.h"
#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/torrent_state/live/peer_table.h"
#include "engine/torrent/torrent_state/live/upload_scheduler.h"
#include "engine/torrent/torrent_state/torrent_shared.h"

namespace qv::engine {

class LiveTorrent {
public:
    // Its ties to the torrent's handle.
    struct Owner {
        std::shared_ptr<StreamSet> streams;
        net::Notify changed;  // the download is complete, or a reader is stranded
        // Stops the torrent with the error; false when it had stopped already. Called without any lock.
        std::function<bool(const LiveTorrent&, const Error&)> on_fatal_error;
    };

    // Starts the uploads and the speed sampling. Addresses that are to be dialled go to `peer_queue`.
    static std::shared_ptr<LiveTorrent> create(std::shared_ptr<const TorrentShared> shared,
                                               ChunkTracker chunks, std::shared_ptr<TorrentStorage> storage,
                                               Owner owner, net::Sender<Endpoint> peer_queue);
    // Once. Cancels all tasks; the pieces in flight return to the queue.
    ChunkTracker pause();

    const TorrentShared& shared() const { return *shared_; }
    const InfoDictionary& info() const { return *shared_->info; }
    SessionServices& session() const { return *shared_->session; }
    const std::shared_ptr<TorrentStorage>& storage() const { return storage_; }
    PeerTable& peers() { return peers_; }
    // One for each connection or attempt.
    net::Semaphore& live_peer_permits() { return live_peer_permits_; }
    const RateLimits& rate_limits() const { return *rate_limits_; }
    LiveStatsSnapshot stats_snapshot(std::uint64_t needed_bytes) const;

    // Runs a task until the pause, under the name "[id]name" or "[id][addr=…]name".
    void spawn(std::string_view name, net::Task<Result<>> task) const;
    void spawn(const Endpoint& peer, std::string_view name, net::Task<Result<>> task) const;

    // --- What is wanted -----------------------------------------------------------------------------

    // `work` runs under the lock, and must not call out.
    template <class Work>
    auto with_tracker(Work work) -> Result<std::invoke_result_t<Work, PieceTracker&>> {
        const std::scoped_lock lock(mutex_);
        if (!tracker_) return fail(EngineError::chunk_tracker_empty);
        return work(*tracker_);
    }

    Result<> update_selected_files(const FileSelection& only_files);
    void on_stream_opened(std::size_t file_id);
    // Every selected piece is there, and so is every piece of the files that streams read.
    bool is_finished_without_stream_demand();
    // Somebody reads what is not there yet, and no peer is sending.
    bool has_stranded_reader();
    void notify_if_stranded();

    // Wakes the requesters that have nothing to do.
    void notify_new_pieces() { new_pieces_notify_.notify_all(); }
    net::Notify::Wait new_pieces() { return new_pieces_notify_.wait(); }

    // --- For the peers' tasks -----------------------------------------------------------------------

    // When the piece is stolen, its former owner's requests for it are cancelled.
    Result<std::optional<PieceChoice>> choose_next_piece(const LivePeerState& peer);
    Result<std::optional<PieceChoice>> choose_more_urgent_piece(const LivePeerState& peer,
                                                                std::uint32_t current);
    // For a peer that has died or choked us.
    Result<> release_work(LivePeerState& peer);
    // Marks the peer as not needed and asks its connection to end. False when it has ended already.
    bool dismiss(const LivePeerState& peer);
    // To be called after peers were marked as not needed: a stream may have opened just before.
    void reconnect_if_needed_again();

    // Writes the block and, if it completes its piece, verifies that. Blocks on the disk. A failure is to end
    // the connection; a failed write also stops the torrent.
    Result<> on_chunk_received(const LivePeerState& peer, const ChunkInfo& chunk, ByteView block);
    net::Broadcast<std::uint32_t>::Listener listen_for_haves() { return have_broadcast_.listen(); }

    Result<> queue_upload(const LivePeerState& peer, const ChunkInfo& chunk);
    void count_fetched(std::uint32_t bytes);
    void count_uploaded(std::uint32_t bytes);

private:
    LiveTorrent(std::shared_ptr<const TorrentShared> shared, ChunkTracker chunks,
                std::shared_ptr<TorrentStorage> storage, Owner owner, net::Sender<Endpoint> peer_queue,
                net::Sender<UploadRequest> upload_queue);

    static net::Task<Result<>> run_speed_estimator_updater(std::shared_ptr<LiveTorrent> self);
    Error report_fatal_error(const Error& error);
    Result<> verify_piece(const LivePeerState& peer, std::uint32_t piece, const CompletedPiece& completed);
    void count_verified(const LivePeerState& peer, std::uint32_t piece, net::Clock::duration download_time);
    void complete_piece(std::uint32_t piece, bool download_finished);

    const std::shared_ptr<const TorrentShared> shared_;
    const std::shared_ptr<TorrentStorage> storage_;
    Owner owner_;
    const net::CancelToken token_;
    const net::Clock::time_point began_ = net::now();
    const std::shared_ptr<const RateLimits> rate_limits_;
    const net::Sender<UploadRequest> upload_queue_;
    PeerTable peers_;
    net::Semaphore live_peer_permits_;
    net::Broadcast<std::uint32_t> have_broadcast_;
    net::Notify new_pieces_notify_;

    std::atomic<std::uint64_t> fetched_bytes_ = 0;
    std::atomic<std::uint64_t> uploaded_bytes_ = 0;
    std::atomic<std::uint64_t> verified_bytes_ = 0;
    std::atomic<std::uint64_t> verified_pieces_ = 0;
    std::atomic<std::uint64_t> total_piece_download_ms_ = 0;
    SpeedEstimator download_speed_;
    SpeedEstimator upload_speed_;

    std::mutex mutex_;
    std::optional<PieceTracker> tracker_;  // nothing after the pause
    PiecePicker picker_;
};

}  // namespace qv::engine
