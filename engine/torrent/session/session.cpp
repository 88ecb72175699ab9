#include "engine/torrent/session/session.h"

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/session/add_torrent.h"
#include "engine/torrent/session/session_core.h"
#include "engine/torrent/session/session_log.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

constexpr int status_not_found = 404;
constexpr int status_precondition_failed = 412;
constexpr auto stop_grace_period = 1s;

net::Task<> log_failure(net::Task<Result<>> edit) {
    const Result<> edited = co_await std::move(edit);
    if (!edited) platform::log_error(session_log_target, "{}", edited.error().message());
}

void pause_all(TorrentTable& table) {
    for (const auto& torrent : table.all()) {
        if (const auto paused = torrent->pause_torrent(); !paused) {
            platform::log_debug(session_log_target, "error pausing torrent: {}", paused.error().message());
        }
    }
}

net::Task<> stop_session(std::shared_ptr<const SessionCore> core) {
    auto pausing = core->table->edit([core](auto&) {
        pause_all(*core->table);
        core->services->token.cancel();
    });
    co_await log_failure(std::move(pausing));
    co_await net::sleep_for(stop_grace_period);
}

// Once the session has ended, its store's folder may belong to the next one, and its torrents' pause is not
// the owner's wish: nothing more is recorded.
net::Task<Result<>> edit_running(const std::shared_ptr<const SessionCore>& core,
                                 std::function<Result<>(TorrentTable::Editor&)> change) {
    return core->table->edit(
        [token = core->services->token, run = std::move(change)](auto& editor) -> Result<> {
            if (token.is_cancelled()) return fail(EngineError::session_destroyed);
            return run(editor);
        });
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
    return edit_running(core_,
                        [=](auto& editor) { return editor.remove(reference, files == DeleteFiles::yes); });
}

net::Task<Result<>> EngineSession::pause_torrent(std::shared_ptr<TorrentHandle> torrent) const {
    return edit_running(core_, [handle = std::move(torrent)](auto& editor) -> Result<> {
        QV_TRY(handle->pause_torrent());
        editor.persist(*handle);
        return {};
    });
}

net::Task<Result<>> EngineSession::unpause_torrent(std::shared_ptr<TorrentHandle> torrent) const {
    return edit_running(core_, [core = core_, handle = std::move(torrent)](auto& editor) -> Result<> {
        QV_TRY(handle->start_torrent(core->peer_finder.peer_source_for_torrent(*handle), false));
        editor.persist(*handle);
        return {};
    });
}

net::Task<> EngineSession::persist_torrent_change(std::shared_ptr<TorrentHandle> torrent) const {
    return log_failure(edit_running(core_, [handle = std::move(torrent)](auto& editor) -> Result<> {
        editor.persist(*handle);
        return {};
    }));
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

}  // namespace qv::engine
