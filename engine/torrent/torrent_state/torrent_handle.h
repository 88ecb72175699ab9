// One torrent of a session, and its state machine:
//
//     initializing ──> paused <──> live           initializing, live ──> error ──> initializing
//
//     QV_TRY(auto storage, shared.storage_factory->create_and_init(folder, shared.info->files, overwrite));
//     const auto torrent = TorrentHandle::create(std::move(shared), std::move(storage), only_files, false);
//     QV_TRY(torrent->start_torrent(std::move(peer_source), false));
//
// start_torrent(), pause_torrent() and remove() may block on the disk, so they belong on the blocking pool
// (the session's functions take them there). Any thread may call everything else, which never waits for
// these. Locks are taken in the order handle, peer table, peer, piece tracker, stream set.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "base/result.h"
#include "engine/torrent/chunk_tracker/chunk_tracker.h"
#include "engine/torrent/discovery/peer_source.h"
#include "engine/torrent/streaming/torrent_file_stream.h"
#include "engine/torrent/torrent_state/incoming_peer.h"
#include "engine/torrent/torrent_state/torrent_shared.h"
#include "engine/torrent/torrent_state/torrent_stats.h"

namespace qv::engine {

class LiveTorrent;
struct CheckProgress;

class TorrentHandle final : public StreamSource, public std::enable_shared_from_this<TorrentHandle> {
public:
    // An initializing torrent that does nothing until it is started. `storage` has its files already.
    static std::shared_ptr<TorrentHandle> create(TorrentShared shared,
                                                 std::shared_ptr<TorrentStorage> storage,
                                                 FileSelection only_files, bool paused);
    ~TorrentHandle() override;

    // --- What it is ---------------------------------------------------------------------------------

    const TorrentShared& shared() const { return *shared_; }
    TorrentId id() const { return shared_->id; }
    const InfoDictionary& info() const override { return *shared_->info; }
    const Id160& info_hash() const { return info().info_hash; }
    // The name in the metadata, else that of the magnet link.
    std::optional<std::string> torrent_name() const;

    TorrentStateKind state() const;
    // What the owner last asked for; an initializing torrent follows it when its check ends.
    bool is_paused() const;
    FileSelection only_files() const;
    std::vector<std::string> trackers() const;  // valid URLs, each once
    TorrentStatsSnapshot torrent_stats_snapshot() const;
    // Fails unless the torrent is paused or live.
    Result<Bitfield> torrent_have_bitfield() const;

    // --- Control ------------------------------------------------------------------------------------

    // Checks the data if that is still to do, then goes live with the peers of `peers`, or stays paused. Out
    // of the error state it opens the files again, which blocks on the disk, and checks all of them.
    Result<> start_torrent(std::optional<PeerSource> peers, bool start_paused);
    // Ends all connections, or stops the check. Waits only for reads and writes that have begun.
    Result<> pause_torrent();
    // Drops a live torrent's connections and searches, and begins anew with `peers`. Others see no pause. One
    // that is being checked begins with them.
    enum class KnownPeers { keep, forget };
    void search_anew(std::optional<PeerSource> peers, KnownPeers known);
    // For the next search: further ones of a public torrent, or all of a private one. Returns those that are
    // new.
    std::vector<std::string> update_trackers(const std::vector<std::string>& urls);
    // Makes exactly these files the ones to download. Refused while initializing.
    Result<> update_only_files(const std::set<std::size_t>& files);
    // Stops the torrent for good, in whatever state, and fails its streams. The files close when the returned
    // storage is dropped; delete_torrent_files() takes it. From then on the torrent reports an error.
    std::shared_ptr<TorrentStorage> remove();

    // --- Waiting: the handle must outlive these tasks -----------------------------------------------

    // Until the torrent is paused or live; fails with its error. A paused check keeps it waiting, so callers
    // bring their own timeout.
    net::Task<Result<>> wait_until_initialized();
    // Until every selected piece is there; fails with the torrent's error.
    net::Task<Result<>> wait_until_completed();
    // The same for the whole content. Waits on while a file is not selected.
    net::Task<Result<>> wait_until_whole();
    // Until somebody reads what is not there yet while no peer is sending.
    net::Task<Result<>> wait_until_stranded();

    // Fails unless the torrent is paused or live. Waits while the session has too many streams open.
    net::Task<Result<TorrentFileStream>> open_torrent_file_stream(std::size_t file_id);

    // --- Peers --------------------------------------------------------------------------------------

    // Takes over an accepted connection, or closes it. Fails only when the torrent is not live.
    Result<AdmissionOutcome> admit_incoming_peer(IncomingPeerHandover handover);
    // Until the next pause, besides those that it was started with.
    void add_peers(PeerSource peers);

private:
    struct InitializingTorrent {
        std::shared_ptr<TorrentStorage> storage;
        bool discard_stored_bitfield = false;
        std::shared_ptr<CheckProgress> progress;
        bool check_running = false;
        std::vector<PeerSource> peers;  // of the latest start, and those added since
    };
    struct PausedTorrent {
        ChunkTracker chunk_tracker;
        std::shared_ptr<TorrentStorage> storage;
        // While it was live.
        std::uint64_t downloaded_bytes = 0;
        std::uint64_t uploaded_bytes = 0;
    };
    struct RunningTorrent {
        std::shared_ptr<LiveTorrent> live;
    };
    struct FailedTorrent {
        Error error;
        bool removed = false;
    };
    // In the order of TorrentStateKind.
    using TorrentState = std::variant<InitializingTorrent, PausedTorrent, RunningTorrent, FailedTorrent>;

    TorrentHandle(TorrentShared shared, std::shared_ptr<TorrentStorage> storage, FileSelection only_files,
                  bool paused);

    StreamSet& streams() override { return *streams_; }
    net::CancelToken session_token() const override { return shared_->session->token; }
    Result<bool> has_piece(std::uint32_t piece) const override;
    Result<> read_file(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) override;
    void on_stream_moved() override;

    static net::Task<Result<>> initialize_and_start(std::shared_ptr<TorrentHandle> self,
                                                    net::Task<Result<ChunkTracker>> check);
    Result<> finish_check(Result<ChunkTracker> checked);
    // `reached` is called with `mutex_` held.
    net::Task<Result<>> wait_until(std::function<bool()> reached);
    net::Task<Result<>> wait_for_pieces(bool (*reached)(const ChunkTracker&));
    bool on_fatal_error(const LiveTorrent& reporter, const Error& error);
    std::shared_ptr<LiveTorrent> live() const;
    Result<std::shared_ptr<TorrentStorage>> current_storage() const;

    // These need `handover_mutex_` held, and `mutex_` not.
    Result<> reopen_if_failed();
    void take_paused_storage();

    // These need `mutex_` held.
    TorrentStateKind state_locked() const { return static_cast<TorrentStateKind>(state_.index()); }
    void set_state_locked(TorrentState state);
    void start_check_locked(std::optional<PeerSource> peers);
    void spawn_check_locked();
    void go_live_locked(std::optional<PeerSource> peers);
    void pause_live_locked();
    template <class Read>
    auto read_chunk_tracker_locked(Read read) const;

    const std::shared_ptr<const TorrentShared> shared_;
    const std::shared_ptr<StreamSet> streams_ = std::make_shared<StreamSet>();
    net::Notify state_changed_;  // also when the download completes, or a reader is stranded

    // Held while the storage is opened or changes hands, which waits for the disk. Taken before `mutex_`.
    std::mutex handover_mutex_;

    mutable std::mutex mutex_;  // never held while the disk works
    TorrentState state_;
    FileSelection only_files_;
    std::vector<std::string> trackers_;
    bool paused_;
};

}  // namespace qv::engine
