#include "src/catalog/opensubtitles/subtitle_download.h"

#include <fmt/core.h>

#include <algorithm>
#include <atomic>
#include <memory>

#include "base/digest.h"
#include "base/encoding.h"
#include "base/json_members.h"
#include "base/numbers.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "platform/files.h"
#include "src/catalog/film_privacy.h"
#include "src/media/disk_wait.h"
#include "src/media/free_name.h"
#include "src/media/media_source.h"

namespace qv::catalog {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr std::uint64_t max_subtitle_size = std::uint64_t{8} << 20;
constexpr int max_link_redirects = 5;

// As far as the text of the link shows it.
bool may_fetch(const Url& link, const std::function<bool(const IpAddress&)>& is_public) {
    const auto address = link.address();
    return link.scheme() == "https" && (!address || is_public(*address));
}

net::HttpClientSettings link_settings(const home::Services& services) {
    auto settings = default_client_settings(services, 60s);
    settings.user_agent = subtitles_user_agent();
    settings.idle_timeout = 15s;
    settings.connect_timeout = 15s;
    settings.max_redirects = max_link_redirects;
    settings.judge_redirect = [is_public = services.is_public](const Url& next, std::span<const Url>) {
        return may_fetch(next, is_public) ? net::RedirectStep::follow : net::RedirectStep::refuse;
    };
    settings.allow_address = services.is_public;
    return settings;
}

bool is_language_code(std::string_view text) {
    return text.size() >= 2 && text.size() <= 8 &&
           std::ranges::all_of(text, [](char c) { return is_ascii_letter(c) || c == '-'; });
}

// Has cues (SubRip, which is asked for, or ASS), and is no page or packed file (ZIP, gzip) around them.
bool may_be_subtitle(const Bytes& content) {
    constexpr std::string_view others[] = {"<", "PK\x03\x04", "\x1f"};
    const std::string text = decode_text(content, marked_encoding(content).value_or("utf-8"));
    const std::string_view begin = trim_start(text);
    return (begin.contains("-->") || begin.contains("Dialogue:")) &&
           std::ranges::none_of(others, [&](std::string_view other) { return begin.starts_with(other); });
}

struct Destination {
    std::int64_t file;
    std::string language;
    media::CacheJob job;
    std::optional<fs::path> video;     // when it is a local file
    std::vector<std::string> sources;  // for the cache; none of a private film, whose dialogue tells of it
};

// Blocks on the disk.
Result<Destination> choose_destination(const std::string& video, Destination to,
                                       const fs::path& torrents_folder) {
    to.video = media::path_of_source(video);
    if (to.video && !to.video->is_absolute()) to.video.reset();
    if (video.empty()) return to;
    if (!may_be_private(video, torrents_folder)) {
        to.sources = sources_of_film(video, torrents_folder);
        to.job.film = media::opened_film(to.sources.back());
    } else if (!to.video) {
        return fail("private");
    }
    return to;
}

std::string name_beside_film(const Destination& to) { return to.video->stem().native() + "." + to.language; }

Result<> try_beside_film(const Destination& to) {
    return media::try_saving(to.video->parent_path(), name_beside_film(to), "srt",
                             media::usual_subtitle_size);
}

// The service counts each download, so this fails when the subtitle could be saved nowhere.
net::Task<Result<Destination>> check_room(media::SubtitleCache* cache, Destination to) {
    if (to.video) {
        const auto beside = co_await media::in_time(try_beside_film, to);
        if (beside) co_return to;
        if (to.sources.empty()) co_return fail(beside.error());
        to.video.reset();
    }
    QV_CO_TRY(co_await media::in_time(&media::SubtitleCache::check_room, cache));
    co_return to;
}

using Flag = std::shared_ptr<std::atomic<bool>>;

Result<fs::path> write_beside_film(const Destination& to, const Bytes& content, const Flag& is_given_up) {
    auto saved = media::save_under_free_name(to.video->parent_path(), name_beside_film(to), "srt", content);
    if (saved && *is_given_up) QV_TRY(platform::remove_file(*saved));  // it lies elsewhere by now
    return saved;
}

net::Task<Result<fs::path>> write_subtitle(media::SubtitleCache* cache, Destination to, Bytes content) {
    if (to.video) {
        const Flag is_given_up = std::make_shared<std::atomic<bool>>(false);
        auto beside = co_await media::in_time(write_beside_film, to, content, is_given_up);
        if (beside || to.sources.empty()) co_return beside;  // which may still come, late
        *is_given_up = true;
    }
    co_return co_await net::on_pool(&media::SubtitleCache::save, cache,
                                    fmt::format("{}.{}", to.file, to.language), to.sources,
                                    std::move(content), to.job);
}

bool has_digest(const fs::path& file, const std::string& sha256_digits) {
    if (!platform::is_file(file, platform::Links::keep)) return false;
    const auto content = platform::read_file(file, max_subtitle_size);
    return content && equals_ignoring_ascii_case(hex(sha256(*content)), sha256_digits);
}

Result<std::string> digest_of_subtitle(const Bytes& content) {
    if (!may_be_subtitle(content)) return fail("bad_answer");
    return hex(sha256(content));
}

}  // namespace

SubtitleDownloader::SubtitleDownloader(const home::Services& services, SubtitleAccount& account,
                                       media::SubtitleCache& cache, fs::path torrents_folder)
    : account_(account),
      is_public_(services.is_public),
      client_(link_settings(services)),
      cache_(cache),
      torrents_folder_(std::move(torrents_folder)) {}

net::Task<Result<SavedSubtitle>> SubtitleDownloader::download(double file, std::string video,
                                                              std::string language) const {
    if (!std::isfinite(file) || file < 1 || file != std::trunc(file)) co_return fail("bad_file");
    if (!is_language_code(language)) co_return fail("bad_language");
    Destination wanted{.file = to_integer<std::int64_t>(file),
                       .language = std::move(language),
                       .job = {.began = cache_.generation(), .film = {}}};
    QV_CO_TRY(Destination to, co_await net::on_pool(choose_destination, std::move(video), std::move(wanted),
                                                    torrents_folder_));
    QV_CO_TRY(to, co_await check_room(&cache_, std::move(to)));

    ApiCall request{.method = "POST", .path = "/download", .body = JsonObject()};
    request.body.object().append("file_id", to.file);
    request.body.object().append("sub_format", "srt");
    QV_CO_TRY(const Json answer, co_await account_.call(std::move(request)));
    QV_CO_TRY(Bytes content, co_await fetch_link(text_member(answer, "link").value_or("")));
    QV_CO_TRY(std::string digest, co_await net::on_pool(digest_of_subtitle, content));
    QV_CO_TRY(const fs::path path, co_await write_subtitle(&cache_, std::move(to), std::move(content)));
    co_return SavedSubtitle{.path = media::source_of_file(path),
                            .sha256 = std::move(digest),
                            .remaining = integer_member(answer, "remaining"),
                            .reset_at = text_member(answer, "reset_time_utc")};
}

net::Task<Result<Bytes>> SubtitleDownloader::fetch_link(std::string link) const {
    auto url = Url::parse(link);
    if (!url || !may_fetch(*url, is_public_)) co_return fail("bad_answer");
    net::HttpRequest request(*std::move(url));
    request.body_limit = max_subtitle_size;
    QV_CO_TRY(auto response, co_await client_.send(std::move(request)));
    if (!is_success(response.status)) co_return fail_status(response.status);
    auto content = co_await read_body(std::move(response));
    if (!content && content.error().kind() == ErrorKind::too_large) co_return fail("too_large");
    co_return content;
}

Result<bool> delete_downloaded_subtitle(const std::string& source, const std::string& sha256_digits) {
    const auto path = media::path_of_source(source);
    if (!path || path->extension() != ".srt") return false;
    QV_TRY(const bool is_unchanged, net::block_on(media::in_time(has_digest, *path, sha256_digits)));
    return is_unchanged && platform::remove_file(*path);
}

}  // namespace qv::catalog
