#include "src/catalog/covers/covers.h"

#include <fmt/core.h>

#include "base/json_members.h"
#include "base/numbers.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "src/media/disk_wait.h"

namespace qv::catalog {

namespace {

constexpr std::size_t max_query_characters = 200;
constexpr std::size_t max_search_results = 8;

std::optional<std::int32_t> requested_season(const CoverDetailsArgs& args) {
    if (args.kind != "tv" || !args.season || !std::isfinite(*args.season) || *args.season < 0) {
        return std::nullopt;
    }
    return to_integer<std::int32_t>(*args.season);
}

// What a season is called in the request and in its answer.
std::string season_key(std::int32_t season) { return fmt::format("season/{}", season); }

// The service writes 0 for a running time that it does not know.
Json minutes(const Json& runtime) {
    const auto count = runtime.as_i64().value_or(0);
    return count >= 1 ? Json(static_cast<std::int32_t>(count)) : Json();
}

// Null when the answer does not list the season.
Json episodes_of(const Json& season) {
    if (!member(season, "episodes").is_array()) return {};
    JsonArray episodes;
    for (const Json& episode : array_member(season, "episodes")) {
        const auto number = integer_member(episode, "episode_number");
        if (!number) continue;
        const std::string air_date = text_member(episode, "air_date").value_or("");
        episodes.emplace_back(JsonObject{{"number", static_cast<std::int32_t>(*number)},
                                         {"name", text_member(episode, "name").value_or("")},
                                         {"air_date", air_date.empty() ? Json() : Json(air_date)},
                                         {"runtime", minutes(member(episode, "runtime"))}});
    }
    return episodes;
}

Result<Json> parse_cover_details(const Json& answer, std::string_view kind,
                                 std::optional<std::int32_t> season) {
    const auto item = parse_movie_db_row(answer, kind);
    if (!item) return fail("no_item");
    const auto episode_runtimes = array_member(answer, "episode_run_time");
    Json episodes = season ? episodes_of(member(answer, season_key(*season))) : Json();

    Json details = to_json(*item);
    details.object().append("runtime", minutes(member(answer, "runtime")));
    details.object().append("episode_runtime",
                            episode_runtimes.empty() ? Json() : minutes(episode_runtimes[0]));
    details.object().append("season", episodes.is_null() ? Json() : to_json(season));
    details.object().append("episodes", std::move(episodes));
    return details;
}

}  // namespace

Covers::Covers(const home::Services& services, MovieDb movie_db, std::filesystem::path torrents_folder)
    : movie_db_(std::move(movie_db)),
      movie_db_domain_(services.movie_db_domain),
      gate_(std::make_shared<CoverGate>(std::move(torrents_folder))) {}

net::Task<Result<>> Covers::pass_gate(std::string source) const {
    return net::on_pool(&CoverGate::check_cover_source, gate_, std::move(source));
}

net::Task<Result<std::vector<CatalogItem>>> Covers::cover_search(CoverSearch search) const {
    QV_CO_TRY(co_await pass_gate(search.source));
    QV_CO_TRY(check_kind(search.kind));
    const std::string text(first_characters(trim(search.query), max_query_characters));
    if (text.empty()) co_return std::vector<CatalogItem>();
    QV_CO_TRY(const Json answer, co_await movie_db_.search(search.proxy, search.kind, text, search.locale));
    co_return parse_movie_db_response(answer, search.kind, max_search_results);
}

net::Task<Result<Json>> Covers::cover_details(CoverDetailsArgs args) const {
    QV_CO_TRY(const std::int64_t id, movie_db_id(args.id));
    QV_CO_TRY(co_await pass_gate(args.source));
    QV_CO_TRY(check_kind(args.kind));
    const auto season = requested_season(args);
    const std::string path = fmt::format("/{}/{}", args.kind, id);
    QueryPairs query{{"language", movie_db_language(args.locale)}};
    if (season) query.emplace_back("append_to_response", season_key(*season));
    QV_CO_TRY(const Json answer, co_await movie_db_.get(args.proxy, path, std::move(query)));
    co_return parse_cover_details(answer, args.kind, season);
}

net::Task<std::optional<NfoMatch>> Covers::cover_nfo(std::string video) const {
    const auto allowed = co_await pass_gate(video);
    if (!allowed) co_return std::nullopt;
    const auto match = co_await media::in_time(find_nfo_id, std::move(video), movie_db_domain_);
    co_return match.value_or(std::nullopt);
}

}  // namespace qv::catalog
