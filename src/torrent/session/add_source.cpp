#include "src/torrent/session/add_source.h"

#include <algorithm>

#include "base/text.h"
#include "engine/torrent/session/session.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/torrent/dirs/folder_names.h"
#include "src/torrent/dirs/roots.h"
#include "src/torrent/http/stream_server.h"
#include "src/torrent/session/source_resolving.h"
#include "src/torrent/state/file_progress.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using ModulePtr = std::shared_ptr<TorrentModuleState>;
using SourcePtr = std::shared_ptr<const ResolvedSource>;

constexpr auto quick_add = 10s;  // only the disk can take longer, as for thousands of files
constexpr auto link_check_limit = 250ms;
constexpr std::size_t max_reported_trackers = 6;

// Where the torrent goes when it is new.
const fs::path& root_for(const TorrentRoots& roots, const ResolvedSource& source) {
    return source.kind == SourceKind::address ? roots.default_dir : roots.root;
}

struct Renaming {
    fs::path from;
    fs::path to;
};

// A folder that is named by the hash alone gets the title, now that it is known.
std::optional<Renaming> find_untitled_folder(const TorrentRoots& roots, const SourcePtr& source) {
    const Id160& info_hash = source->document.info_hash();
    for (const fs::path& root : roots.roots) {
        Renaming renaming{root / info_hash.hex(),
                          root / derive_torrent_folder_name(info_hash, source->document.title())};
        if (is_folder_in_time(renaming.from) != true) continue;
        if (platform::path_exists(renaming.to, platform::Links::keep)) break;
        return renaming;
    }
    return std::nullopt;
}

net::Task<Result<>> rename_untitled_folder(ModulePtr module, TorrentRoots roots, SourcePtr source) {
    QV_CO_TRY(const auto renaming, co_await net::on_pool(find_untitled_folder, roots, source));
    if (!renaming) co_return Result<>();
    const Id160& info_hash = source->document.info_hash();
    co_await module->remove_torrent_from_session(info_hash);
    const Result<> renamed = co_await net::on_pool(platform::rename_path, renaming->from, renaming->to);
    if (renamed) {
        platform::log_line("[torrent] {} renamed to its title", info_hash.hex());
    } else {
        platform::log_line("[torrent] could not rename {}: {}", info_hash.hex(),
                           renamed.error().root().text());
    }
    co_return Result<>();
}

// The engine creates every file when it takes a torrent.
bool has_lost_files(const TorrentPtr& torrent) {
    const auto& files = torrent->info().files;
    for (std::size_t index = 0; index < files.size(); ++index) {
        if (files[index].attributes.padding) continue;
        if (!platform::path_exists(torrent_file_path(*torrent, index))) return true;
    }
    return false;
}

std::optional<fs::path> folder_in_session(const SessionPtr& session, const Id160& info_hash) {
    if (auto stored = session->stored_folder(info_hash)) return stored;
    const TorrentPtr known = session->get_torrent(info_hash);
    return known ? std::optional(known->shared().options.output_folder) : std::nullopt;
}

// As check_disk_answers, also for the disks to which links in the torrent's folder lead. Hundreds that
// lead to a slow disk would take long: after the limit no further one is asked.
Result<> check_disks_answer(const TorrentRoots& roots, const SessionPtr& session, const fs::path& folder,
                            std::chrono::milliseconds limit) {
    QV_TRY(check_disk_answers(roots, folder));
    const auto start = std::chrono::steady_clock::now();
    for (const fs::path& target : session->link_targets(folder)) {
        QV_TRY(check_disk_answers(roots, target));
        if (std::chrono::steady_clock::now() - start > limit) break;
    }
    return {};
}

// Waits long only for disks on which the torrent may lie already, or will.
Result<TorrentRoots> load_roots_for(const fs::path& default_dir, const SessionPtr& session,
                                    const SourcePtr& source) {
    QV_TRY(TorrentRoots roots, load_torrent_roots(default_dir, short_disk_timeout));
    const Id160& info_hash = source->document.info_hash();
    auto folder = folder_in_session(session, info_hash);
    if (!folder) folder = find_folder_in_roots(roots, info_hash);
    const bool is_new = !platform::path_exists(torrent_sidecar_path(default_dir, info_hash));
    if (!folder && is_new) folder = root_for(roots, *source);
    if (folder && check_disks_answer(roots, session, *folder, link_check_limit)) return roots;
    return load_torrent_roots(default_dir);
}

// The session would go on vouching for a file that the viewer has moved or deleted.
net::Task<Result<>> remove_if_files_are_lost(ModulePtr module, const TorrentRoots& roots, SessionPtr session,
                                             Id160 info_hash) {
    QV_CO_TRY(const auto folder, co_await net::on_pool(folder_in_session, session, info_hash));
    Result<> answers;
    if (folder)
        answers = co_await net::on_pool(check_disks_answer, roots, session, *folder, link_check_limit);
    const TorrentPtr known = session->get_torrent(info_hash);
    if (!known) co_return answers;
    Result<bool> lost = false;
    if (answers) lost = co_await net::with_timeout(disk_timeout, net::on_pool(has_lost_files, known));
    // There may be thousands of files. And where one is a link to a silent disk, the others can play.
    if (!answers || !lost)
        co_return co_await net::on_pool(check_disk_answers, roots, known->shared().options.output_folder);
    if (*lost) co_await module->remove_torrent_from_session(info_hash);
    co_return Result<>();
}

// A root that is missing or cannot be listed may hold the torrent's real folder.
bool is_certainly_new(const TorrentRoots& roots, const fs::path& folder) {
    const auto info = platform::file_info(folder, platform::Links::keep);
    const auto can_list = [](const fs::path& root) { return platform::list_folder(root, 1).has_value(); };
    return !info && info.error().kind() == ErrorKind::not_found && !roots.missing &&
           std::ranges::all_of(roots.roots, can_list);
}

struct Placement {
    fs::path folder;
    bool is_new = false;
};

Result<Placement> place_torrent(TorrentRoots roots, const SourcePtr& source) {
    const TorrentDocument& document = source->document;
    if (const auto kept = source->is_kept ? Result<>() : keep_metainfo(roots.default_dir, document); !kept) {
        platform::log_warn("torrent", "the metainfo is not kept: {}", kept.error().message());
    }
    const bool from_address = source->kind == SourceKind::address;
    roots.root = root_for(roots, *source);
    const fs::path folder = torrent_folder_for_name(roots, document.info_hash(), document.title());
    QV_TRY(check_disk_answers(roots, folder));
    return Placement{folder, !from_address && is_certainly_new(roots, folder)};
}

// The engine's own failure tells only why the torrent's folder was not made.
Result<> check_root_of_missing(const fs::path& folder) {
    return platform::path_exists(folder) ? Result<>() : prepare_download_folder(folder.parent_path());
}

Result<> restart_if_failed(const TorrentPtr& torrent) {
    if (torrent->state() != engine::TorrentStateKind::error) return {};
    return torrent->start_torrent(std::nullopt, true);
}

net::Task<Result<TorrentPtr>> add_paused(SessionPtr session, SourcePtr source, fs::path folder) {
    const engine::TorrentAddOptions options{.start_paused = true,
                                            .only_files = std::vector<std::size_t>(),
                                            .output_folder = std::move(folder),
                                            .allow_overwrite = true,
                                            .initial_peers = source->peers,
                                            .extra_trackers = source->trackers};
    QV_CO_TRY(const auto added, co_await session->add_torrent(source->document.bytes, options));
    QV_CO_TRY(co_await net::on_pool(restart_if_failed, added.torrent));
    co_return added.torrent;
}

std::vector<std::string> reported_trackers(const engine::Metainfo& metainfo) {
    std::vector<std::string> trackers;
    for (const std::string& given : metainfo.trackers) {
        const std::string url(trim(lossy_utf8(given)));
        const bool is_usable =
            url.starts_with("http://") || url.starts_with("https://") || url.starts_with("udp://");
        if (is_usable && std::ranges::count(trackers, url) == 0) trackers.push_back(url);
        if (trackers.size() == max_reported_trackers) break;
    }
    return trackers;
}

AddedTorrent describe(const engine::TorrentHandle& torrent, const ResolvedSource& source,
                      const Placement& place, std::uint16_t stream_port) {
    AddedTorrent added{.info_hash = torrent.info_hash().hex(),
                       .name = torrent.torrent_name(),
                       .trackers = reported_trackers(source.document.metainfo)};
    // The session may have had the torrent already, in another folder.
    if (place.is_new && torrent.shared().options.output_folder == place.folder)
        added.created = path_text(place.folder);
    for (const engine::TorrentFile& file : torrent.info().files) {
        const std::uint64_t index = added.files.size();
        const std::string path = path_text(file.relative_path);
        added.files.push_back(
            {index, path, file.length, stream_address(stream_port, added.info_hash, index, path)});
    }
    return added;
}

}  // namespace

net::Task<Result<AddedTorrent>> add_torrent_from_source(ModulePtr module, std::string source,
                                                        SessionPrefs prefs) {
    const fs::path& default_dir = module->settings().default_dir;
    // There is no session without its folder. The disks have time to answer while it starts.
    QV_CO_TRY(co_await net::on_pool(load_torrent_roots, default_dir, 0s));
    const TorrentModuleState::AddInFlight in_flight(module);
    QV_CO_TRY(const RunningSession running, co_await module->ensure_torrent_session(prefs));
    auto found = co_await resolve_source(source, running, prefs.proxy, default_dir);
    const auto is_running = [&] { return module->torrents()->session() == running.session; };
    if (!is_running()) co_return fail("the torrent session was stopped");
    if (!found) co_return fail(found.error());
    const SourcePtr resolved = std::make_shared<const ResolvedSource>(std::move(found).value());
    // Other torrents need not wait for this one's disk. Asking again costs no second wait.
    QV_CO_TRY(co_await net::on_pool(load_roots_for, default_dir, running.session, resolved));

    // All this may have taken minutes, in which the session and the roots were free to change.
    std::optional turn = co_await module->lock_session();
    if (!is_running()) co_return fail("the torrent session was stopped");
    QV_CO_TRY(const TorrentRoots roots,
              co_await net::on_pool(load_roots_for, default_dir, running.session, resolved));
    QV_CO_TRY(
        co_await remove_if_files_are_lost(module, roots, running.session, resolved->document.info_hash()));
    QV_CO_TRY(co_await rename_untitled_folder(module, roots, resolved));
    QV_CO_TRY(const Placement place, co_await net::on_pool(place_torrent, roots, resolved));
    auto adding = net::spawn(add_paused(running.session, resolved, place.folder));
    std::chrono::milliseconds limit = link_check_limit;
    while (!co_await net::with_timeout(quick_add, adding.ended())) {
        turn.reset();  // other torrents need not wait
        limit += 2s;   // before a silent disk, many slow links may have to answer
        QV_CO_TRY(const TorrentRoots now,
                  co_await net::on_pool(load_torrent_roots, default_dir, disk_timeout));
        const auto answers =
            co_await net::on_pool(check_disks_answer, now, running.session, place.folder, limit);
        // The disk makes the folder first, and then the files. Before that, any of the disks may hold it up:
        // an earlier add of the torrent may still wait for another one.
        const auto has_folder = co_await net::on_pool(is_folder_in_time, place.folder, disk_timeout);
        if (!answers || (has_folder != true && !now.silent.empty())) {
            adding.abort();
            co_return fail("the torrent's disk does not answer", ErrorKind::timed_out);
        }
    }
    if (!turn) turn = co_await module->lock_session();
    if (!is_running()) co_return fail("the torrent session was stopped");
    QV_CO_TRY(const Result<TorrentPtr> added, co_await adding);
    if (!added) QV_CO_TRY(co_await net::on_pool(check_root_of_missing, place.folder));
    QV_CO_TRY(const TorrentPtr torrent, added);
    module->torrents()->open(torrent);
    co_return describe(*torrent, *resolved, place, running.stream_port);
}

}  // namespace qv::torrent
