#include "engine/torrent/session/add_torrent.h"

#include "base/text.h"
#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/magnet.h"
#include "engine/torrent/session/add_input.h"
#include "engine/torrent/session/file_selection.h"
#include "engine/torrent/session/session_log.h"
#include "net/named_task.h"
#include "net/on_pool.h"
#include "platform/files.h"

namespace qv::engine {
namespace {

using Kind = TorrentAddResult::Kind;

enum class Origin { caller, store };

// How long a session's start waits for disks that may have gone silent.
constexpr std::chrono::seconds restore_patience{1};

// A film is often opened several times in a row, by several windows for instance.
constexpr std::chrono::seconds shortest_search{15};

// Puts the final selection and folder into the options.
Result<> settle_files(const SessionCore& core, const DecodedAddInput& decoded, TorrentAddOptions& options) {
    if (!options.only_files) options.only_files = decoded.select_only;
    QV_TRY(options.only_files, select_torrent_files(*decoded.info, options));
    QV_TRY(options.output_folder, choose_output_folder(core.torrent_defaults.output_folder, *decoded.info,
                                                       decoded.display_name, options));
    return {};
}

TorrentOptions torrent_options(const TorrentOptions& defaults, const TorrentAddOptions& options) {
    return {.output_folder = *options.output_folder,
            .live_peer_limit = options.live_peer_limit.value_or(defaults.live_peer_limit),
            .peer_connection = options.peer_connection_options.applied_to(defaults.peer_connection),
            .download_limit = options.download_limit,
            .upload_limit = options.upload_limit,
            .upload_disabled = defaults.upload_disabled,
            .initial_peers = options.initial_peers,
            .announce_interval = options.announce_interval};
}

std::shared_ptr<TorrentHandle> create_torrent(const SessionCore& core, TorrentId id,
                                              const DecodedAddInput& decoded,
                                              const TorrentAddOptions& options,
                                              std::shared_ptr<const StorageFactory> storage_factory,
                                              std::shared_ptr<TorrentStorage> storage) {
    TorrentShared shared{.id = id,
                         .info = decoded.info,
                         .torrent_bytes = decoded.torrent_bytes,
                         .display_name = decoded.display_name,
                         .trackers = decoded.trackers,
                         .options = torrent_options(core.torrent_defaults, options),
                         .storage_factory = std::move(storage_factory),
                         .session = core.services};
    return TorrentHandle::create(std::move(shared), std::move(storage), options.only_files,
                                 options.start_paused);
}

Result<> start_new_torrent(const SessionCore& core, TorrentHandle& torrent, DecodedAddInput decoded,
                           bool paused) {
    std::optional<PeerSource> peers;
    if (!paused)
        peers = decoded.peers ? std::move(decoded.peers) : core.peer_finder.peer_source_for_torrent(torrent);
    QV_TRY(with_context(torrent.start_torrent(std::move(peers), paused), "error starting torrent"));
    if (const auto& name = torrent.info().name) {
        platform::log_info(session_log_target, "added torrent name={}", qv::quoted(*name));
    }
    return {};
}

// Another link to the torrent may know a tracker that still has peers, or a private one's new address. And
// where no peer is left, whoever opens the torrent again need not wait for the next announce.
void find_further_peers(const PeerFinder& finder, TorrentHandle& torrent,
                        const std::vector<std::string>& trackers) {
    const std::vector<std::string> added = torrent.update_trackers(trackers);
    const TorrentStatsSnapshot stats = torrent.torrent_stats_snapshot();
    const bool is_checking = stats.state == TorrentStateKind::initializing && !stats.initializing_paused;
    if (!stats.live && !is_checking) return;
    const bool is_private = torrent.info().is_private;
    const bool has_moved = is_private && !added.empty();
    const bool lacks_peers = stats.live && !stats.finished && stats.live->peer_counts.live == 0;
    const bool is_worthwhile = has_moved || (stats.live && stats.live->age > shortest_search);
    if (is_worthwhile && (lacks_peers || is_checking)) {
        // BEP 27: peers of a private torrent's former tracker are not taken along to the next one.
        torrent.search_anew(finder.peer_source_for_torrent(torrent),
                            has_moved ? TorrentHandle::KnownPeers::forget : TorrentHandle::KnownPeers::keep);
    } else if (!is_private) {
        if (auto peers = finder.further_peer_source(torrent, added)) torrent.add_peers(*std::move(peers));
    }
}

Result<TorrentAddResult> add_decoded_torrent(const SessionCore& core, TorrentTable::Editor& editor,
                                             DecodedAddInput decoded, const TorrentAddOptions& options,
                                             Origin origin) {
    const Id160 info_hash = decoded.info->info_hash;
    if (auto same_hash = core.table->find(info_hash)) {
        find_further_peers(core.peer_finder, *same_hash, decoded.trackers);
        return TorrentAddResult{Kind::already_in_session, same_hash};
    }
    if (auto same_id = options.requested_id ? core.table->find(*options.requested_id) : nullptr)
        return TorrentAddResult{Kind::already_in_session, same_id};
    if (origin == Origin::store && !editor.is_stored(*options.requested_id, info_hash)) {
        return fail("no torrent found", ErrorKind::not_found);
    }
    if (origin == Origin::store && !platform::is_folder(*options.output_folder)) {
        return fail("its folder has gone", ErrorKind::not_found);
    }

    const auto factory = options.storage ? options.storage : core.default_storage_factory;
    QV_TRY(const auto storage,
           factory->create_and_init(*options.output_folder, decoded.info->files, options.allow_overwrite));
    const auto make = [&](TorrentId id) {
        return create_torrent(core, id, decoded, options, factory, storage);
    };
    QV_TRY(const auto torrent, editor.insert(options.requested_id, make));
    if (torrent->info_hash() != info_hash) return TorrentAddResult{Kind::already_in_session, torrent};
    QV_TRY(start_new_torrent(core, *torrent, std::move(decoded), options.start_paused));
    return TorrentAddResult{Kind::added, torrent};
}

net::Task<Result<net::Semaphore>> find_disk_permits(std::shared_ptr<const SessionCore> core, Id160 info_hash,
                                                    std::filesystem::path folder) {
    Disks& disks = core->services->disks;
    auto follow_links = [core, folder] { core->services->disks.follow_links(folder); };
    auto following =
        net::spawn(net::run_blocking(disks.permits_for_links(folder).jobs, std::move(follow_links)));
    // An add of what the session has needs no disk. Its links may have changed: they are followed meanwhile.
    if (core->table->find(info_hash)) co_return net::Semaphore(1);
    QV_CO_TRY(const Result<> followed, co_await following);
    QV_CO_TRY(followed);
    co_return disks.permits_for(folder).jobs;
}

net::Task<Result<TorrentAddResult>> add(std::shared_ptr<const SessionCore> core, TorrentAddInput input,
                                        TorrentAddOptions options, Origin origin) {
    auto decoding =
        co_await net::run_under(core->services->token, decode_add_input(*core, std::move(input), options));
    if (core->services->token.is_cancelled()) co_return fail(EngineError::session_destroyed);
    QV_CO_TRY(DecodedAddInput decoded, std::move(decoding));
    QV_CO_TRY(settle_files(*core, decoded, options));
    if (options.list_only) {
        co_return TorrentAddResult{
            .kind = Kind::file_listing,
            .listing = TorrentListing{decoded.info, std::move(decoded.torrent_bytes), options.only_files,
                                      *options.output_folder, std::move(decoded.seen_peers)}};
    }
    const Id160 info_hash = decoded.info->info_hash;
    auto change = [core, torrent = std::move(decoded), options, origin](auto& editor) mutable {
        return add_decoded_torrent(*core, editor, std::move(torrent), options, origin);
    };
    co_return co_await core->table->edit(info_hash, std::move(change),
                                         find_disk_permits(core, info_hash, *options.output_folder));
}

net::Task<> restore(std::shared_ptr<const SessionCore> core, StoredTorrent stored) {
    const SerializedTorrent& record = stored.record;
    const TorrentAddOptions options{.start_paused = record.is_paused,
                                    .requested_id = stored.id,
                                    .only_files = record.only_files,
                                    .output_folder = record.output_folder,
                                    .allow_overwrite = true};
    TorrentAddInput input = Magnet{.info_hash = record.info_hash, .trackers = record.trackers}.text();
    if (!stored.torrent_bytes.empty()) input = std::move(stored.torrent_bytes);

    const auto added = co_await add(core, std::move(input), options, Origin::store);
    if (!added && !core->services->token.is_cancelled()) {
        platform::log_error(session_log_target, "error adding torrent to session: {} info_hash={}",
                            added.error().message(), record.info_hash.hex());
    }
}

net::Task<> wait_for_all(std::vector<net::JoinHandle<>> tasks) {
    for (const auto& task : tasks) co_await task.ended();
}

}  // namespace

net::Task<Result<TorrentAddResult>> add_torrent_to_session(std::shared_ptr<const SessionCore> core,
                                                           TorrentAddInput input, TorrentAddOptions options) {
    return add(std::move(core), std::move(input), std::move(options), Origin::caller);
}

net::Task<Result<>> restore_stored_torrents(std::shared_ptr<const SessionCore> core, bool all_paused) {
    auto read = [core] { return core->table->read_stored_torrents(); };
    QV_CO_TRY(auto stored_torrents, co_await net::on_pool(std::move(read)));
    std::vector<net::JoinHandle<>> joining;
    for (StoredTorrent& stored : stored_torrents) {
        stored.record.is_paused |= all_paused;
        const bool is_at_hand = !stored.torrent_bytes.empty();
        auto restored = net::spawn_named(std::string(session_log_target), "restore_torrent",
                                         core->services->token, restore(core, std::move(stored)));
        if (is_at_hand) joining.push_back(std::move(restored));
    }
    // Those that are not ready by then join later.
    static_cast<void>(co_await net::with_timeout(restore_patience, wait_for_all(std::move(joining))));
    co_return Result<>();
}

}  // namespace qv::engine
