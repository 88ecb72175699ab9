#include "src/catalog/movie_db/catalog_item.h"

#include "base/json_members.h"
#include "base/numbers.h"
#include "base/text.h"

namespace qv::catalog {

namespace {

// Films and series name the same thing differently.
std::string film_or_series_text(const Json& row, std::string_view film_key, std::string_view series_key) {
    std::string text = text_member(row, film_key).value_or("");
    return text.empty() ? text_member(row, series_key).value_or("") : text;
}

std::optional<std::int32_t> year_of(std::string_view date) {
    if (date.size() < 4) return std::nullopt;
    return parse_number<std::int32_t>(date.substr(0, 4));
}

}  // namespace

Result<> check_kind(std::string_view kind) {
    if (!is_one_of(kind, "movie", "tv")) return fail("bad_kind");
    return {};
}

Result<std::int64_t> movie_db_id(double number) {
    if (!std::isfinite(number) || number != std::trunc(number)) {
        return fail("bad id " + shortest_decimal(number));
    }
    return to_integer<std::int64_t>(number);
}

std::optional<CatalogItem> parse_movie_db_row(const Json& row, std::optional<std::string_view> kind) {
    const auto id = integer_member(row, "id");
    if (!id) return std::nullopt;
    CatalogItem item{.kind = kind ? std::string(*kind) : text_member(row, "media_type").value_or(""),
                     .id = *id,
                     .title = film_or_series_text(row, "title", "name"),
                     .original_title = film_or_series_text(row, "original_title", "original_name"),
                     .year = year_of(film_or_series_text(row, "release_date", "first_air_date")),
                     .poster = text_member(row, "poster_path"),
                     .backdrop = text_member(row, "backdrop_path"),
                     .overview = text_member(row, "overview").value_or(""),
                     .rating = member(row, "vote_average").as_f64().value_or(0)};
    if (item.title.empty()) item.title = item.original_title;
    if (item.title.empty() || !check_kind(item.kind)) return std::nullopt;
    return item;
}

std::vector<CatalogItem> parse_movie_db_response(const Json& answer, std::optional<std::string_view> kind,
                                                 std::size_t max_items) {
    std::vector<CatalogItem> items;
    for (const Json& row : array_member(answer, "results")) {
        if (items.size() == max_items) break;
        if (auto item = parse_movie_db_row(row, kind)) items.push_back(*std::move(item));
    }
    return items;
}

}  // namespace qv::catalog
