#include "src/catalog/commands/catalog_commands.h"

#include "net/on_pool.h"
#include "src/catalog/catalog_config.h"
#include "src/catalog/commands/catalog_modules.h"
#include "src/catalog/movie_db/browsing.h"
#include "src/catalog/opensubtitles/subtitle_search.h"
#include "src/catalog/releases/release_search.h"
#include "src/catalog/releases/release_update.h"
#include "src/catalog/ytdlp/ytdlp_program.h"
#include "src/commands/registry/record_argument.h"

namespace qv::catalog {

namespace {

using commands::Commands;
using commands::read_record;
using net::Task;
using Modules = std::shared_ptr<CatalogModules>;
using Text = std::string;

Task<Json> catalog_config(Modules modules, Text url) {
    const auto config = co_await fetch_catalog_config(modules->catalog_client, std::move(url));
    Json value = to_json(config.value_or(CatalogConfig()));
    value.object().append("read", config.has_value());
    co_return value;
}

Task<Result<std::vector<CatalogRelease>>> catalog_releases(Modules modules, Json argument) {
    QV_CO_TRY(auto query, read_record<ReleaseQuery>(std::move(argument), "query"));
    co_return co_await search_releases(modules->catalog_client, std::move(query));
}

Task<Result<std::optional<CatalogRelease>>> catalog_find_update(Modules modules, Json query_argument,
                                                                Json known_argument) {
    QV_CO_TRY(auto query, read_record<ReleaseQuery>(std::move(query_argument), "query"));
    QV_CO_TRY(const auto known, read_record<Known>(std::move(known_argument), "known"));
    QV_CO_TRY(const auto releases, co_await search_releases(modules->catalog_client, std::move(query)));
    co_return co_await net::on_pool(find_release_update, releases, known);
}

Task<Result<std::vector<CatalogItem>>> cover_search(Modules modules, Json argument) {
    QV_CO_TRY(auto search, read_record<CoverSearch>(std::move(argument), "args"));
    co_return co_await modules->covers.cover_search(std::move(search));
}

Task<Result<Json>> cover_details(Modules modules, Json argument) {
    QV_CO_TRY(auto args, read_record<CoverDetailsArgs>(std::move(argument), "args"));
    co_return co_await modules->covers.cover_details(std::move(args));
}

Task<Result<SubtitlePage>> subs_search(Modules modules, Json argument) {
    QV_CO_TRY(auto query, read_record<SubtitleQuery>(std::move(argument), "query"));
    co_return co_await search_subtitles(&modules->subtitle_account, std::move(query),
                                        modules->torrents_folder);
}

Task<Result<AccountStatus>> subs_login(Modules modules, SubtitleAccount::Ticket ticket, Text username,
                                       Text password, bool remember) {
    co_return co_await modules->subtitle_account.sign_in(ticket, std::move(username), std::move(password),
                                                         remember);
}

Task<Result<>> subs_logout(Modules modules, SubtitleAccount::Ticket ticket) {
    co_return co_await modules->subtitle_account.sign_out(ticket);
}

void emit_progress(int percent) { host::emit_module_event("ytdlp", "progress", percent); }

void add_browsing_commands(Commands& commands, const Modules& modules) {
    commands.implement("catalog", "catalogConfig",
                       [modules](Text url) { return catalog_config(modules, std::move(url)); });
    commands.implement("catalog", "catalogReady",
                       [modules](Text proxy) { return modules->movie_db.is_ready(std::move(proxy)); });
    commands.implement("catalog", "catalogTrending", [modules](Text proxy, Text locale) {
        return catalog_trending(&modules->movie_db, std::move(proxy), std::move(locale));
    });
    commands.implement("catalog", "catalogSearch", [modules](Text proxy, Text query, Text locale) {
        return catalog_search(&modules->movie_db, std::move(proxy), std::move(query), std::move(locale));
    });
    commands.implement("catalog", "catalogDetails",
                       [modules](Text proxy, Text kind, double tmdb, Text locale) {
                           return catalog_details(&modules->movie_db, std::move(proxy), std::move(kind), tmdb,
                                                  std::move(locale));
                       });
}

void add_release_commands(Commands& commands, const Modules& modules) {
    commands.implement("catalog", "catalogReleases",
                       [modules](Json query) { return catalog_releases(modules, std::move(query)); });
    commands.implement("catalog", "catalogFindUpdate", [modules](Json query, Json known) {
        return catalog_find_update(modules, std::move(query), std::move(known));
    });
    commands.implement("catalog", "catalogTorrent", [modules](Text url) {
        return modules->torrents.fetch_catalog_torrent(std::move(url));
    });
}

void add_cover_commands(Commands& commands, const Modules& modules) {
    commands.implement("catalog", "coverAllow", [modules](bool on) { modules->covers.allow(on); });
    commands.implement("catalog", "coverSearch",
                       [modules](Json args) { return cover_search(modules, std::move(args)); });
    commands.implement("catalog", "coverDetails",
                       [modules](Json args) { return cover_details(modules, std::move(args)); });
    commands.implement("catalog", "coverNfo",
                       [modules](Text path) { return modules->covers.cover_nfo(std::move(path)); });
}

void add_web_video_commands(Commands& commands, const Modules& modules) {
    commands.implement("catalog", "oembedTitle",
                       [modules](Text url) { return modules->oembed.lookup_oembed_title(std::move(url)); });
    commands.implement("ytdlp", "ytdlpStatus",
                       [modules] { return ytdlp_status(modules->ytdlp.managed_copy()); });
    commands.implement("ytdlp", "ytdlpInstall",
                       [modules] { return modules->ytdlp.install_ytdlp(emit_progress); });
    commands.implement("ytdlp", "ytdlpUpdate",
                       [modules] { return modules->ytdlp.update_ytdlp(emit_progress); });
}

void add_subtitle_commands(Commands& commands, const Modules& modules) {
    commands.implement("subtitles", "subsAccount",
                       [modules](bool refresh) { return modules->subtitle_account.status(refresh); });
    commands.implement_in_call_order(
        "subtitles", "subsLogin", [modules](Text username, Text password, bool remember) {
            return subs_login(modules, modules->subtitle_account.take_ticket(), std::move(username),
                              std::move(password), remember);
        });
    commands.implement_in_call_order("subtitles", "subsLogout", [modules] {
        return subs_logout(modules, modules->subtitle_account.take_ticket());
    });
    commands.implement("subtitles", "subsSearch",
                       [modules](Json query) { return subs_search(modules, std::move(query)); });
    commands.implement("subtitles", "subsDownload", [modules](double file, Text video, Text language) {
        return modules->subtitle_downloader.download(file, std::move(video), std::move(language));
    });
    commands.implement("subtitles", "subsDeleteFile", [](const Text& path, const Text& sha256) {
        return delete_downloaded_subtitle(path, sha256);
    });
}

}  // namespace

void add_catalog_commands(Commands& commands, const Modules& modules) {
    add_browsing_commands(commands, modules);
    add_release_commands(commands, modules);
    add_cover_commands(commands, modules);
    add_web_video_commands(commands, modules);
    add_subtitle_commands(commands, modules);
}

}  // namespace qv::catalog
