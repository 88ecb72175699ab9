// The torrent engine's front door. A session holds the torrents and all that they share: listeners, the DHT,
// trackers, limits and the store that brings them back in the next run.
//
//     QV_CO_TRY(const auto session, co_await session_create(downloads, options));
//     QV_CO_TRY(const auto added, co_await session->add_torrent(magnet_link, add_options));
//     QV_CO_TRY(co_await added.torrent->wait_until_initialized());
//     QV_CO_TRY(auto stream, co_await added.torrent->open_torrent_file_stream(0));
//
// engine/example/torrent_cat.cpp is a whole program. Any thread may call anything. The tasks that a session
// returns may outlive it, and may be dropped at any point: a change is then made whole or not at all.
// Destroying the session ends all its background tasks.
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/torrent/session/add_options.h"
#include "engine/torrent/session/session_options.h"
#include "engine/torrent/session/torrent_reference.h"
#include "engine/torrent/torrent_state/torrent_handle.h"

namespace qv::engine {

struct SessionCore;

struct TorrentListEntry {
    TorrentId id = 0;
    Id160 info_hash;
    std::optional<std::string> name;
    std::filesystem::path output_folder;
    std::uint32_t piece_count = 0;
    std::optional<TorrentStatsSnapshot> stats;
};

// The failure of a query, with the HTTP status that fits it.
struct ApiError : Error {
    ApiError(Error error, int http_status) : Error(std::move(error)), status(http_status) {}
    int status;
};
// "torrent not found <reference>", 404.
ApiError torrent_not_found(const TorrentIdOrInfoHash& reference);

struct TorrentHaves {
    Bitfield bits;
    std::uint32_t piece_count = 0;
};

enum class DeleteFiles { no, yes };

class EngineSession {
public:
    // Use session_create().
    EngineSession(std::shared_ptr<const SessionCore> core, net::CancelGuard guard);

    // --- Torrents -----------------------------------------------------------------------------------

    // A magnet link is first resolved from peers, which has no time limit: callers bring their own. A torrent
    // with the same info hash, or the same id, is answered as `already_in_session`. One with the same hash
    // also takes over the trackers, and looks for peers anew when it has none.
    net::Task<Result<TorrentAddResult>> add_torrent(TorrentAddInput input,
                                                    TorrentAddOptions options = TorrentAddOptions()) const;

    // Takes the torrent out of the session and its store, fails its streams and closes its files.
    net::Task<Result<>> delete_torrent(TorrentIdOrInfoHash reference,
                                       DeleteFiles files = DeleteFiles::no) const;

    // These two record the new state in the store, so that the next session restores it. A store that cannot
    // be written is only logged.
    net::Task<Result<>> pause_torrent(std::shared_ptr<TorrentHandle> torrent) const;
    net::Task<Result<>> unpause_torrent(std::shared_ptr<TorrentHandle> torrent) const;
    // Records what was changed on the handle itself, such as the selection of files.
    net::Task<> persist_torrent_change(std::shared_ptr<TorrentHandle> torrent) const;

    // The folder of a stored torrent, also while it still waits for its disk to join the session. Blocks on
    // the store's disk.
    std::optional<std::filesystem::path> stored_folder(const Id160& info_hash) const;
    // Where it leads when it is a link, or else the links in it, as the session found them last. Never
    // blocks.
    std::vector<std::filesystem::path> link_targets(const std::filesystem::path& torrent_folder) const;

    // --- Queries: none of them waits ----------------------------------------------------------------

    // Null when there is none.
    std::shared_ptr<TorrentHandle> get_torrent(const TorrentIdOrInfoHash& reference) const;
    // Both in the order of the ids.
    std::vector<std::shared_ptr<TorrentHandle>> torrents() const;
    std::vector<TorrentListEntry> list_torrents(bool with_stats = false) const;
    // 404, or 412 "torrent is not live" unless the torrent is paused or live.
    std::expected<TorrentHaves, ApiError> torrent_have_bitfield(const TorrentIdOrInfoHash& reference) const;

    const Id160& peer_id() const;
    // With the port that the system chose. Nothing without listeners.
    std::optional<Endpoint> listen_address() const;
    const SessionStatistics& stats() const;

    // --- The end ------------------------------------------------------------------------------------

    // Pauses every torrent without recording that, ends all tasks, and gives them a second to write their
    // last and release their ports.
    net::Task<> stop() const;

    // For a process that ends without stop(): tells the trackers, and waits a second at most.
    net::Task<> take_leave_of_trackers() const;

private:
    std::shared_ptr<const SessionCore> core_;
    net::CancelGuard guard_;
};

// Starts a session whose torrents go under `output_folder` unless they name their own, and restores those of
// its store; they may still be checking their data when it returns. One whose .torrent file has gone is
// resolved from peers in the background, and joins later.
net::Task<Result<std::shared_ptr<EngineSession>>> session_create(std::filesystem::path output_folder,
                                                                 EngineSessionOptions options);

}  // namespace qv::engine
