#include "engine/torrent/session/session.h"

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/session/add_torrent.h"
#include "engine/torrent/session/session_core.h"
#include "engine/torrent/session/session_log.h"
#include "net/on_pool.h"
#include "net/task_set.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

constexpr int status_not_found = 404;
constexpr int status_precondition_failed = 412;
constexpr auto stop_grace_period = 1s;
constexpr auto disk_patience = 2s;  // it may have gone silent

net::Task<> log_failure(net::Task<Result<>> edit) {
    const Result<> edited = co_await std::move(edit);
    if (!edited) platform::log_error(session_log_target, "{}", edited.error().message());
}

Result<> pause(const std::shared_ptr<TorrentHandle>& torrent) { return torrent->pause_torrent(); }

net::Task<> pause_in_time(std::shared_ptr<TorrentHandle> torrent) {
    const auto paused = co_await net::with_timeout(disk_patience, net::on_pool(pause, std::move(torrent)));
    if (!paused) {
        platform::log_debug(session_log_target, "error pausing torrent: {}", paused.error().message());
    }
}

using Turn = Result<net::Semaphore::Permit>;

net::Task<Turn> take_in_time(net::Semaphore turn) {
    co_return co_await net::with_timeout(disk_patience, turn.acquire());
}

// Waits for the changes that have been asked for, and refuses later ones.
net::Task<> close_table(std::shared_ptr<TorrentTable> table) {
    net::TaskSet<Turn> ending;
    for (const net::Semaphore& turn : table->turns()) ending.add(take_in_time(turn));
    std::vector<Turn> held;
    while (auto turn = co_await ending.next()) held.push_back(*std::move(turn));
    auto close = [table] { table->close(); };
    co_await log_failure(net::on_pool(std::move(close)));
}

net::Task<> stop_session(std::shared_ptr<const SessionCore> core) {
    // The pauses that follow are not the owner's wish, and are not recorded.
    co_await close_table(core->table);
    net::TaskSet<> pausing;
    for (auto& torrent : core->table->all()) pausing.add(pause_in_time(std::move(torrent)));
    while (co_await pausing.next()) continue;
    core->services->token.cancel();
    co_await net::sleep_for(stop_grace_period);
}

}  // namespace

ApiError torrent_not_found(const TorrentIdOrInfoHash& reference) {
    return {Error("torrent not found " + torrent_reference_text(reference), ErrorKind::not_found),
            status_not_found};
}

EngineSession::EngineSession(std::shared_ptr<const SessionCore> core, net::CancelGuard guard)
    : core_(std::move(core)), guard_(std::move(guard)) {}

net::Task<Result<TorrentAddResult>> EngineSession::add_torrent(TorrentAddInput input,
                                                               TorrentAddOptions options) const {
    return add_torrent_to_session(core_, std::move(input), std::move(options));
}

net::Task<Result<>> EngineSession::delete_torrent(TorrentIdOrInfoHash reference, DeleteFiles files) const {
    const auto torrent = core_->table->find(reference);
    const auto* info_hash = std::get_if<Id160>(&reference);
    // Without a torrent of that id the removal fails in any turn.
    const Id160 turn = torrent ? torrent->info_hash() : info_hash ? *info_hash : Id160();
    return core_->table->edit(
        turn, [=](auto& editor) { return editor.remove(reference, files == DeleteFiles::yes); });
}

net::Task<Result<>> EngineSession::pause_torrent(std::shared_ptr<TorrentHandle> torrent) const {
    const Id160 info_hash = torrent->info_hash();
    return core_->table->edit(info_hash, [handle = std::move(torrent)](auto& editor) -> Result<> {
        QV_TRY(handle->pause_torrent());
        editor.persist(*handle);
        return {};
    });
}

net::Task<Result<>> EngineSession::unpause_torrent(std::shared_ptr<TorrentHandle> torrent) const {
    const Id160 info_hash = torrent->info_hash();
    return core_->table->edit(
        info_hash, [core = core_, handle = std::move(torrent)](auto& editor) -> Result<> {
            QV_TRY(handle->start_torrent(core->peer_finder.peer_source_for_torrent(*handle), false));
            editor.persist(*handle);
            return {};
        });
}

net::Task<> EngineSession::persist_torrent_change(std::shared_ptr<TorrentHandle> torrent) const {
    const Id160 info_hash = torrent->info_hash();
    return log_failure(core_->table->edit(info_hash, [handle = std::move(torrent)](auto& editor) -> Result<> {
        editor.persist(*handle);
        return {};
    }));
}

std::optional<std::filesystem::path> EngineSession::stored_folder(const Id160& info_hash) const {
    return core_->table->stored_folder(info_hash);
}

std::vector<std::filesystem::path> EngineSession::link_targets(
    const std::filesystem::path& torrent_folder) const {
    return core_->services->disks.link_targets(torrent_folder);
}

std::shared_ptr<TorrentHandle> EngineSession::get_torrent(const TorrentIdOrInfoHash& reference) const {
    return core_->table->find(reference);
}

std::vector<std::shared_ptr<TorrentHandle>> EngineSession::torrents() const { return core_->table->all(); }

std::vector<TorrentListEntry> EngineSession::list_torrents(bool with_stats) const {
    std::vector<TorrentListEntry> entries;
    for (const auto& torrent : torrents()) {
        entries.push_back({.id = torrent->id(),
                           .info_hash = torrent->info_hash(),
                           .name = torrent->torrent_name(),
                           .output_folder = torrent->shared().options.output_folder,
                           .piece_count = torrent->info().lengths.total_pieces()});
        if (with_stats) entries.back().stats = torrent->torrent_stats_snapshot();
    }
    return entries;
}

std::expected<TorrentHaves, ApiError> EngineSession::torrent_have_bitfield(
    const TorrentIdOrInfoHash& reference) const {
    const auto torrent = get_torrent(reference);
    if (!torrent) return std::unexpected(torrent_not_found(reference));
    auto bits = torrent->torrent_have_bitfield();
    if (!bits) {
        return std::unexpected(
            ApiError(fail(EngineError::torrent_is_not_live).error(), status_precondition_failed));
    }
    return TorrentHaves{*std::move(bits), torrent->info().lengths.total_pieces()};
}

const Id160& EngineSession::peer_id() const { return core_->services->peer_id; }
std::optional<Endpoint> EngineSession::listen_address() const { return core_->listen_address; }
const SessionStatistics& EngineSession::stats() const { return core_->services->stats; }

net::Task<> EngineSession::stop() const { return stop_session(core_); }

net::Task<> EngineSession::take_leave_of_trackers() const {
    const auto trackers = core_->peer_finder.tracker_client;
    if (!trackers) co_return;
    // Whoever has not answered by then learns it from our silence.
    static_cast<void>(co_await net::with_timeout(stop_announce_timeout, trackers->take_leave()));
}

}  // namespace qv::engine
