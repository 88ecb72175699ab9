#include "src/torrent/commands/torrent_commands.h"

#include "base/text.h"
#include "engine/torrent/torrent_state/torrent_handle.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "src/commands/registry/record_argument.h"
#include "src/torrent/commands/arguments.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/dirs/offline_file.h"
#include "src/torrent/feed/feed.h"
#include "src/torrent/feed/feed_fetch.h"
#include "src/torrent/session/add_source.h"
#include "src/torrent/state/file_progress.h"

namespace qv::torrent {
namespace {

using net::Task;
using ModulePtr = std::shared_ptr<TorrentModuleState>;

Task<Result<AddedTorrent>> add(ModulePtr module, std::string source, Json prefs) {
    QV_CO_TRY(const auto wanted, commands::read_record<SessionPrefs>(prefs, "prefs"));
    co_return co_await add_torrent_from_source(module, source, wanted);
}

void keep(TorrentModuleState& module, const std::vector<std::string>& info_hashes, const std::string& playing,
          double file) {
    KeepRequest request;
    for (const std::string& info_hash : info_hashes) request.kept.insert(ascii_lower(info_hash));
    if (const auto index = read_file_index(file); index && !playing.empty()) {
        request.playing = ascii_lower(playing);
        request.file = *index;
    }
    module.keep(std::move(request));
}

Task<> release(ModulePtr module) {
    co_await module->torrents()->update_kept_torrents();
    module->arm_session_idle_stop();
}

Task<Result<>> prefetch(ModulePtr module, std::string info_hash, std::uint64_t index) {
    QV_CO_TRY(co_await module->torrents()->select_file_and_resume(info_hash, index));
    co_return Result<>();
}

Task<Result<TorrentStatus>> status(ModulePtr module, std::string info_hash, std::uint64_t index) {
    const TorrentPtr torrent = module->torrents()->find(info_hash);
    if (!torrent) co_return TorrentStatus();
    co_return torrent_status(*torrent, index);
}

Task<Result<Json>> buffered(ModulePtr module, std::string info_hash, std::uint64_t index) {
    const TorrentPtr torrent = module->torrents()->find(ascii_lower(info_hash));
    if (!torrent) co_return JsonArray();
    co_return to_json(buffered_fractions(*torrent, index));
}

Json file_location(const std::string& path, bool complete) {
    return JsonObject{{"path", path}, {"complete", complete}};
}

Task<Result<Json>> local_path(ModulePtr module, std::string info_hash, std::uint64_t index) {
    const TorrentPtr torrent = module->torrents()->find(ascii_lower(info_hash));
    if (!torrent || index >= torrent->info().files.size()) co_return Json();
    const std::filesystem::path path = torrent_file_path(*torrent, index);
    QV_CO_TRY(const bool exists, co_await net::on_pool(platform::path_exists, path, platform::Links::follow));
    if (!exists) co_return Json();
    co_return file_location(path_text(path), is_torrent_file_complete(*torrent, index));
}

Task<Result<Json>> offline_file(ModulePtr module, std::string info_hash, std::uint64_t index) {
    QV_CO_TRY(const auto path, co_await net::on_pool(find_offline_torrent_file,
                                                     module->settings().default_dir, info_hash, index));
    if (!path) co_return Json();
    co_return file_location(*path, true);
}

Result<FeedPage> parse_feed_body(const Bytes& body) { return parse_torrent_feed(decode_feed_body(body)); }

Task<Result<FeedPage>> read_feed(std::string url, std::string proxy) {
    QV_CO_TRY(Bytes body, co_await fetch_feed_document(url, proxy, max_feed_size));
    co_return co_await net::on_pool(parse_feed_body, std::move(body));
}

Task<Result<DownloadedTorrent>> download_torrent(ModulePtr module, std::string url, std::string proxy) {
    QV_CO_TRY(Bytes body, co_await fetch_feed_document(url, proxy, max_torrent_file_size));
    co_return co_await net::on_pool(parse_downloaded_torrent, module->settings().default_dir,
                                    std::move(body));
}

template <class T>
using FileCommand = Task<Result<T>> (*)(ModulePtr, std::string info_hash, std::uint64_t index);

template <class T>
Task<Result<T>> run_on_file(FileCommand<T> work, ModulePtr module, std::string info_hash, double file) {
    QV_CO_TRY(const std::uint64_t index, read_file_index(file));
    co_return co_await work(module, info_hash, index);
}

}  // namespace

void add_torrent_commands(commands::Commands& commands, const ModulePtr& module) {
    commands.implement("torrents", "torrentAdd", [module](std::string source, Json prefs) {
        return add(module, std::move(source), std::move(prefs));
    });
    commands.implement("torrents", "torrentKeep",
                       [module](const std::vector<std::string>& info_hashes, const std::string& playing,
                                double file) { keep(*module, info_hashes, playing, file); });
    commands.implement("torrents", "torrentRelease",
                       [module](const std::string&) { return release(module); });

    const auto implement_on_file = [&](std::string_view name, auto work) {
        commands.implement("torrents", name, [module, work](std::string info_hash, double file) {
            return run_on_file(work, module, std::move(info_hash), file);
        });
    };
    implement_on_file("torrentPrefetch", prefetch);
    implement_on_file("torrentStatus", status);
    implement_on_file("torrentBuffered", buffered);
    implement_on_file("torrentLocalPath", local_path);
    implement_on_file("torrentOfflineFile", offline_file);

    commands.implement("torrents", "feedRead", read_feed);
    commands.implement("torrents", "feedTorrent", [module](std::string url, std::string proxy) {
        return download_torrent(module, std::move(url), std::move(proxy));
    });
}

}  // namespace qv::torrent
