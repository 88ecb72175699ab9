#include "engine/torrent/torrent_state/torrent_handle.h"

#include <algorithm>

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/torrent_state/initialization.h"
#include "engine/torrent/torrent_state/live/live_torrent.h"
#include "engine/torrent/torrent_state/live/peer_tasks.h"
#include "net/named_task.h"
#include "net/race.h"
#include "platform/log.h"

namespace qv::engine {

constexpr std::size_t max_trackers_of_later_links = 64;

// Only a paused or live torrent has one.
template <class Read>
auto TorrentHandle::read_chunk_tracker_locked(Read read) const {
    using Outcome = Result<std::invoke_result_t<Read, const ChunkTracker&>>;
    if (const auto* paused = std::get_if<PausedTorrent>(&state_)) return Outcome(read(paused->chunk_tracker));
    if (const auto* running = std::get_if<RunningTorrent>(&state_)) {
        return running->live->with_tracker([&](const PieceTracker& pieces) { return read(pieces.chunks()); });
    }
    return Outcome(fail("no chunk tracker, torrent neither paused nor live"));
}

std::shared_ptr<TorrentHandle> TorrentHandle::create(TorrentShared shared,
                                                     std::shared_ptr<TorrentStorage> storage,
                                                     FileSelection only_files, bool paused) {
    return std::shared_ptr<TorrentHandle>(
        new TorrentHandle(std::move(shared), std::move(storage), std::move(only_files), paused));
}

TorrentHandle::TorrentHandle(TorrentShared shared, std::shared_ptr<TorrentStorage> storage,
                             FileSelection only_files, bool paused)
    : shared_(std::make_shared<const TorrentShared>(std::move(shared))),
      state_(
          InitializingTorrent{.storage = std::move(storage), .progress = std::make_shared<CheckProgress>()}),
      only_files_(std::move(only_files)),
      trackers_(shared_->trackers),
      paused_(paused) {}

TorrentHandle::~TorrentHandle() {
    if (const auto* running = std::get_if<RunningTorrent>(&state_)) running->live->pause();
}

// --- What it is -------------------------------------------------------------------------------------

std::optional<std::string> TorrentHandle::torrent_name() const {
    return info().name ? info().name : shared_->display_name;
}

TorrentStateKind TorrentHandle::state() const {
    const std::scoped_lock lock(mutex_);
    return state_locked();
}

bool TorrentHandle::is_paused() const {
    const std::scoped_lock lock(mutex_);
    return paused_;
}

FileSelection TorrentHandle::only_files() const {
    const std::scoped_lock lock(mutex_);
    return only_files_;
}

std::vector<std::string> TorrentHandle::trackers() const {
    const std::scoped_lock lock(mutex_);
    return trackers_;
}

TorrentStatsSnapshot TorrentHandle::torrent_stats_snapshot() const {
    const std::scoped_lock lock(mutex_);
    auto of_chunks = read_chunk_tracker_locked([](const ChunkTracker& chunks) {
        return TorrentStatsSnapshot{.file_progress = chunks.file_progress(),
                                    .progress_bytes = chunks.totals().selected - chunks.totals().needed,
                                    .total_bytes = chunks.totals().selected,
                                    .finished = chunks.is_finished()};
    });
    auto stats =
        std::move(of_chunks).value_or(TorrentStatsSnapshot{.total_bytes = info().lengths.total_length()});
    stats.state = state_locked();
    if (const auto* initializing = std::get_if<InitializingTorrent>(&state_)) {
        stats.initializing_paused = paused_;
        stats.progress_bytes = initializing->progress->checked_bytes;
    } else if (const auto* running = std::get_if<RunningTorrent>(&state_)) {
        stats.live = running->live->stats_snapshot(stats.total_bytes - stats.progress_bytes);
        stats.downloaded_bytes = stats.live->verified_bytes;
        stats.uploaded_bytes = stats.live->uploaded_bytes;
    } else if (const auto* paused = std::get_if<PausedTorrent>(&state_)) {
        stats.downloaded_bytes = paused->downloaded_bytes;
        stats.uploaded_bytes = paused->uploaded_bytes;
    } else if (const auto* failed = std::get_if<FailedTorrent>(&state_)) {
        stats.error = failed->error.message();
    }
    return stats;
}

Result<Bitfield> TorrentHandle::torrent_have_bitfield() const {
    const std::scoped_lock lock(mutex_);
    return read_chunk_tracker_locked([](const ChunkTracker& chunks) { return chunks.have(); });
}

std::shared_ptr<LiveTorrent> TorrentHandle::live() const {
    const std::scoped_lock lock(mutex_);
    const auto* running = std::get_if<RunningTorrent>(&state_);
    return running ? running->live : nullptr;
}

// --- Control ----------------------------------------------------------------------------------------

Result<> TorrentHandle::start_torrent(std::optional<PeerSource> peers, bool start_paused) {
    if (shared_->session->token.is_cancelled()) return fail("session is dead, cannot start torrent");
    const std::scoped_lock handover(handover_mutex_);
    const Result<> reopened = reopen_if_failed();
    const std::scoped_lock lock(mutex_);
    paused_ = start_paused;
    QV_TRY(reopened);
    switch (state_locked()) {
        case TorrentStateKind::live: return fail("torrent is already live");
        case TorrentStateKind::error: return fail(std::get<FailedTorrent>(state_).error);
        case TorrentStateKind::initializing: start_check_locked(std::move(peers)); break;
        case TorrentStateKind::paused:
            if (!start_paused) go_live_locked(std::move(peers));
            break;
    }
    return {};
}

Result<> TorrentHandle::pause_torrent() {
    const std::scoped_lock handover(handover_mutex_);
    std::unique_lock lock(mutex_);
    if (state_locked() == TorrentStateKind::paused) return fail("torrent is already paused");
    if (state_locked() == TorrentStateKind::error) return fail("can't pause torrent in error state");
    paused_ = true;
    if (auto* initializing = std::get_if<InitializingTorrent>(&state_)) {
        initializing->progress->pause_requested = true;
        initializing->peers.clear();
        return {};
    }
    pause_live_locked();
    lock.unlock();
    take_paused_storage();
    return {};
}

void TorrentHandle::search_anew(std::optional<PeerSource> peers, KnownPeers known) {
    const std::scoped_lock handover(handover_mutex_);
    std::unique_lock lock(mutex_);
    if (auto* initializing = std::get_if<InitializingTorrent>(&state_)) {
        initializing->peers.clear();
        if (peers && !paused_) initializing->peers.push_back(*std::move(peers));
        return;
    }
    const auto* running = std::get_if<RunningTorrent>(&state_);
    if (running == nullptr) return;
    const auto former = running->live;
    pause_live_locked();
    lock.unlock();
    take_paused_storage();
    lock.lock();
    go_live_locked(std::move(peers));
    // The trackers may not answer any more.
    if (known == KnownPeers::keep) std::get<RunningTorrent>(state_).live->peers().take_over(former->peers());
}

// The torrent's own trackers stay, however many a later link names. And such a link never pushes out those of
// the one before.
std::vector<std::string> TorrentHandle::update_trackers(const std::vector<std::string>& urls) {
    const std::scoped_lock lock(mutex_);
    std::vector<std::string> added = urls;
    std::erase_if(added, [&](const std::string& url) { return std::ranges::count(trackers_, url) > 0; });
    if (info().is_private) {
        if (!urls.empty()) trackers_ = urls;
        return added;
    }
    added.resize(std::min(added.size(), max_trackers_of_later_links / 2));
    trackers_.insert(trackers_.end(), added.begin(), added.end());
    const std::size_t limit = shared_->trackers.size() + max_trackers_of_later_links;
    if (trackers_.size() > limit) {
        const auto oldest = trackers_.begin() + static_cast<std::ptrdiff_t>(shared_->trackers.size());
        trackers_.erase(oldest, oldest + static_cast<std::ptrdiff_t>(trackers_.size() - limit));
    }
    return added;
}

Result<> TorrentHandle::update_only_files(const std::set<std::size_t>& files) {
    if (const auto invalid = files.lower_bound(info().files.size()); invalid != files.end()) {
        return fail(fmt::format("only_files contains invalid value {}", *invalid), ErrorKind::invalid_input);
    }
    FileSelection selection(std::in_place, files.begin(), files.end());
    const std::scoped_lock lock(mutex_);
    if (state_locked() == TorrentStateKind::initializing) return fail("can't update initializing torrent");
    if (auto* paused = std::get_if<PausedTorrent>(&state_)) {
        paused->chunk_tracker.update_selected_files(selection);
    } else if (const auto* running = std::get_if<RunningTorrent>(&state_)) {
        QV_TRY(running->live->update_selected_files(selection));
    }
    only_files_ = std::move(selection);
    state_changed_.notify_all();
    return {};
}

std::shared_ptr<TorrentStorage> TorrentHandle::remove() {
    const std::scoped_lock handover(handover_mutex_);
    std::unique_lock lock(mutex_);
    if (state_locked() == TorrentStateKind::live) pause_live_locked();
    std::shared_ptr<TorrentStorage> storage;
    if (const auto* initializing = std::get_if<InitializingTorrent>(&state_)) {
        initializing->progress->abandoned = true;
        storage = initializing->storage;
    } else if (const auto* paused = std::get_if<PausedTorrent>(&state_)) {
        storage = paused->storage;
    }
    set_state_locked(
        FailedTorrent{.error = Error("torrent was removed", ErrorKind::not_found), .removed = true});
    lock.unlock();
    return storage ? storage->take() : shared_->storage_factory->create(shared_->options.output_folder);
}

// --- Transitions ------------------------------------------------------------------------------------

void TorrentHandle::set_state_locked(TorrentState state) {
    state_ = std::move(state);
    state_changed_.notify_all();
    if (state_locked() == TorrentStateKind::error) streams_->wake_all();
}

Result<> TorrentHandle::reopen_if_failed() {
    std::unique_lock lock(mutex_);
    const auto* failed = std::get_if<FailedTorrent>(&state_);
    if (failed == nullptr || failed->removed) return {};
    lock.unlock();
    constexpr bool allow_overwrite = true;  // the files are the torrent's own by now
    QV_TRY(auto storage, shared_->storage_factory->create_and_init(shared_->options.output_folder,
                                                                   info().files, allow_overwrite));
    lock.lock();
    set_state_locked(InitializingTorrent{.storage = std::move(storage),
                                         .discard_stored_bitfield = true,
                                         .progress = std::make_shared<CheckProgress>()});
    return {};
}

// So that no write of the live period that has ended lands in the next one.
void TorrentHandle::take_paused_storage() {
    auto successor = current_storage().value()->take();
    const std::scoped_lock lock(mutex_);
    std::get<PausedTorrent>(state_).storage = std::move(successor);
}

void TorrentHandle::start_check_locked(std::optional<PeerSource> peers) {
    auto& initializing = std::get<InitializingTorrent>(state_);
    initializing.progress->pause_requested = false;
    if (peers) {
        initializing.peers.clear();
        initializing.peers.push_back(*std::move(peers));
    }
    if (!initializing.check_running) spawn_check_locked();
}

void TorrentHandle::spawn_check_locked() {
    auto& initializing = std::get<InitializingTorrent>(state_);
    initializing.check_running = true;
    TorrentCheck check{shared_, initializing.storage, initializing.progress, only_files_,
                       initializing.discard_stored_bitfield};
    net::spawn_named(std::string(state_log_target), fmt::format("[{}]initialize_and_start", id()),
                     shared_->session->token,
                     initialize_and_start(shared_from_this(), initialize_torrent(std::move(check))));
}

net::Task<Result<>> TorrentHandle::initialize_and_start(std::shared_ptr<TorrentHandle> self,
                                                        net::Task<Result<ChunkTracker>> check) {
    auto checked = co_await std::move(check);
    co_return self->finish_check(std::move(checked));
}

// All under one hold of the lock, so that no start or pause falls between the check's end and its effect.
Result<> TorrentHandle::finish_check(Result<ChunkTracker> checked) {
    const std::scoped_lock lock(mutex_);
    auto* initializing = std::get_if<InitializingTorrent>(&state_);
    if (initializing == nullptr) {
        platform::log_debug(state_log_target,
                            "no need to start torrent anymore, as it switched state from initializing");
        return {};
    }
    initializing->check_running = false;
    if (checked) {
        auto peers = std::move(initializing->peers);
        set_state_locked(PausedTorrent{*std::move(checked), initializing->storage});
        if (paused_) return {};
        go_live_locked(std::nullopt);
        for (PeerSource& source : peers)
            start_external_peer_adder(std::get<RunningTorrent>(state_).live, std::move(source));
    } else if (initializing->progress->pause_requested) {
        platform::log_debug(state_log_target, "initial check paused");
    } else if (checked.error().kind() == ErrorKind::cancelled) {
        spawn_check_locked();  // it stopped for a pause that a start has withdrawn since
    } else {
        set_state_locked(FailedTorrent{.error = checked.error()});
        return fail(checked.error());
    }
    return {};
}

void TorrentHandle::go_live_locked(std::optional<PeerSource> peers) {
    auto& paused = std::get<PausedTorrent>(state_);
    LiveTorrent::Owner owner{
        .streams = streams_,
        .changed = state_changed_,
        .on_fatal_error = [weak = weak_from_this()](const LiveTorrent& reporter, const Error& error) {
            const auto self = weak.lock();
            return self && self->on_fatal_error(reporter, error);
        }};
    net::Queue<Endpoint> peer_queue;
    const auto live = LiveTorrent::create(shared_, std::move(paused.chunk_tracker), paused.storage,
                                          std::move(owner), std::move(peer_queue.sender));
    set_state_locked(RunningTorrent{live});
    start_peer_adders(live, std::move(peer_queue.receiver), std::move(peers));
}

void TorrentHandle::pause_live_locked() {
    LiveTorrent& live = *std::get<RunningTorrent>(state_).live;
    ChunkTracker chunks = live.pause();
    // The process may end soon, and it destroys nothing when it does.
    chunks.flush_have_bitfield();
    const LiveStatsSnapshot stats = live.stats_snapshot(0);
    set_state_locked(PausedTorrent{.chunk_tracker = std::move(chunks),
                                   .storage = live.storage(),
                                   .downloaded_bytes = stats.verified_bytes,
                                   .uploaded_bytes = stats.uploaded_bytes});
}

bool TorrentHandle::on_fatal_error(const LiveTorrent& reporter, const Error& error) {
    const std::scoped_lock handover(handover_mutex_);
    std::unique_lock lock(mutex_);
    const auto* running = std::get_if<RunningTorrent>(&state_);
    if (running == nullptr || running->live.get() != &reporter) return false;
    pause_live_locked();
    set_state_locked(FailedTorrent{.error = error});
    lock.unlock();
    reporter.storage()->take();  // ends the other peers' writes, and closes the files
    return true;
}

// --- Waiting ----------------------------------------------------------------------------------------

net::Task<Result<>> TorrentHandle::wait_until(std::function<bool()> reached) {
    const net::CancelToken session = session_token();
    for (;;) {
        auto changed = state_changed_.wait();
        {
            const std::scoped_lock lock(mutex_);
            if (const auto* failed = std::get_if<FailedTorrent>(&state_)) co_return fail(failed->error);
            if (reached()) co_return Result<>();
        }
        if (session.is_cancelled()) co_return fail(EngineError::session_destroyed);
        co_await net::race(std::move(changed), session.cancelled());
    }
}

net::Task<Result<>> TorrentHandle::wait_for_pieces(bool (*reached)(const ChunkTracker&)) {
    return wait_until([this, reached] { return read_chunk_tracker_locked(reached).value_or(false); });
}

net::Task<Result<>> TorrentHandle::wait_until_initialized() {
    return wait_for_pieces([](const ChunkTracker&) { return true; });
}

net::Task<Result<>> TorrentHandle::wait_until_completed() {
    return wait_for_pieces([](const ChunkTracker& chunks) { return chunks.is_finished(); });
}

net::Task<Result<>> TorrentHandle::wait_until_whole() {
    return wait_for_pieces([](const ChunkTracker& chunks) {
        return chunks.is_finished() && chunks.totals().selected == chunks.info().lengths.total_length();
    });
}

net::Task<Result<>> TorrentHandle::wait_until_stranded() {
    return wait_until([this] {
        const auto* running = std::get_if<RunningTorrent>(&state_);
        return running && running->live->has_stranded_reader();
    });
}

// --- Streams and peers ------------------------------------------------------------------------------

net::Task<Result<TorrentFileStream>> TorrentHandle::open_torrent_file_stream(std::size_t file_id) {
    QV_CO_TRY(current_storage());
    if (file_id >= info().files.size()) co_return fail("invalid file", ErrorKind::invalid_input);
    auto permit = co_await shared_->session->stream_permits.acquire();
    TorrentFileStream stream(shared_from_this(), file_id, std::move(permit));
    if (const auto torrent = live()) torrent->on_stream_opened(file_id);
    co_return stream;
}

Result<std::shared_ptr<TorrentStorage>> TorrentHandle::current_storage() const {
    const std::scoped_lock lock(mutex_);
    if (const auto* paused = std::get_if<PausedTorrent>(&state_)) return paused->storage;
    if (const auto* running = std::get_if<RunningTorrent>(&state_)) return running->live->storage();
    return fail(fmt::format("with_storage_and_file: invalid state: {}", state_text(state_locked())));
}

Result<bool> TorrentHandle::has_piece(std::uint32_t piece) const {
    const std::scoped_lock lock(mutex_);
    return read_chunk_tracker_locked([&](const ChunkTracker& chunks) { return chunks.have().test(piece); });
}

// Without the lock, which nobody should wait for while the disk works. A pause may take the storage away in
// the middle; then its successor is asked.
Result<> TorrentHandle::read_file(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) {
    QV_TRY(auto storage, current_storage());
    if (info().files[file].attributes.padding) {
        std::ranges::fill(buffer, 0);
        return {};
    }
    for (;;) {
        auto read = storage->pread_exact(file, offset, buffer);
        if (read) return read;
        const std::scoped_lock handover(handover_mutex_);
        QV_TRY(auto successor, current_storage());
        if (successor == storage) return read;
        storage = std::move(successor);
    }
}

void TorrentHandle::on_stream_moved() {
    if (const auto torrent = live()) torrent->notify_new_pieces();
}

Result<AdmissionOutcome> TorrentHandle::admit_incoming_peer(IncomingPeerHandover handover) {
    const auto torrent = live();
    if (!torrent) return fail(EngineError::torrent_is_not_live);
    return engine::admit_incoming_peer(torrent, std::move(handover));
}

void TorrentHandle::add_peers(PeerSource peers) {
    const std::scoped_lock lock(mutex_);
    if (const auto* running = std::get_if<RunningTorrent>(&state_)) {
        start_external_peer_adder(running->live, std::move(peers));
    } else if (auto* initializing = std::get_if<InitializingTorrent>(&state_); initializing && !paused_) {
        initializing->peers.push_back(std::move(peers));
    }
}

}  // namespace qv::engine
