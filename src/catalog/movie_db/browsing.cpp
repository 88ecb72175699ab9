#include "src/catalog/movie_db/browsing.h"

#include <fmt/core.h>

#include "base/json_members.h"
#include "base/text.h"

namespace qv::catalog {

namespace {

constexpr int theatrical_release = 3;

// The part of a title's answer that lists its age ratings by country.
std::string ratings_key(std::string_view kind) { return kind == "tv" ? "content_ratings" : "release_dates"; }

std::optional<std::string> non_blank_member(const Json& object, std::string_view key) {
    std::string text(trim(text_member(object, key).value_or("")));
    if (text.empty()) return std::nullopt;
    return text;
}

// That of the release in cinemas, else the first.
std::optional<std::string> film_certification(const Json& country) {
    std::optional<std::string> first;
    for (const Json& release : array_member(country, "release_dates")) {
        auto certification = non_blank_member(release, "certification");
        if (certification && integer_member(release, "type") == theatrical_release) return certification;
        if (!first) first = std::move(certification);
    }
    return first;
}

std::optional<std::string> certification_in(const Json& answer, std::string_view kind,
                                            std::string_view country) {
    for (const Json& entry : array_member(member(answer, ratings_key(kind)), "results")) {
        if (text_member(entry, "iso_3166_1") != country) continue;
        return kind == "tv" ? non_blank_member(entry, "rating") : film_certification(entry);
    }
    return std::nullopt;
}

Result<Json> parse_details(const Json& answer, std::string_view kind, std::string_view locale) {
    const auto item = parse_movie_db_row(answer, kind);
    if (!item) return fail("no_item");

    JsonArray seasons;
    for (const Json& season : array_member(answer, "seasons")) {
        const auto number = integer_member(season, "season_number").value_or(0);
        if (number > 0) seasons.emplace_back(static_cast<std::int32_t>(number));
    }
    JsonArray genres;
    for (const Json& genre : array_member(answer, "genres")) {
        if (auto name = text_member(genre, "name")) genres.emplace_back(*std::move(name));
    }
    const auto runtime = integer_member(answer, "runtime");
    auto certification = certification_in(answer, kind, movie_db_country(locale));
    if (!certification) certification = certification_in(answer, kind, "US");

    Json details = to_json(*item);
    details.object().append("seasons", std::move(seasons));
    details.object().append("runtime", runtime ? Json(static_cast<std::int32_t>(*runtime)) : Json());
    details.object().append("genres", std::move(genres));
    details.object().append("certification", to_json(certification));
    return details;
}

}  // namespace

net::Task<Result<std::vector<CatalogItem>>> catalog_trending(const MovieDb* movie_db, std::string proxy,
                                                             std::string locale) {
    const QueryPairs query{{"language", movie_db_language(locale)}};
    QV_CO_TRY(const Json answer, co_await movie_db->get(std::move(proxy), "/trending/all/week", query));
    co_return parse_movie_db_response(answer);
}

net::Task<Result<std::vector<CatalogItem>>> catalog_search(const MovieDb* movie_db, std::string proxy,
                                                           std::string query, std::string locale) {
    const std::string text(trim(query));
    if (text.empty()) co_return std::vector<CatalogItem>();
    QV_CO_TRY(const Json answer,
              co_await movie_db->search(std::move(proxy), "multi", text, std::move(locale)));
    co_return parse_movie_db_response(answer);
}

net::Task<Result<Json>> catalog_details(const MovieDb* movie_db, std::string proxy, std::string kind,
                                        double tmdb, std::string locale) {
    QV_CO_TRY(const std::int64_t id, movie_db_id(tmdb));
    QV_CO_TRY(check_kind(kind));
    const std::string path = fmt::format("/{}/{}", kind, id);
    const QueryPairs query{{"language", movie_db_language(locale)},
                           {"append_to_response", ratings_key(kind)}};
    QV_CO_TRY(const Json answer, co_await movie_db->get(std::move(proxy), path, query));
    co_return parse_details(answer, kind, locale);
}

}  // namespace qv::catalog
