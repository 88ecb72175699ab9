// A film or series of the movie database, read from the service's rows. What cannot be read is left out and
// fails nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"

namespace qv::catalog {

struct CatalogItem {
    std::string kind;  // "movie" or "tv"
    std::int64_t id = 0;
    std::string title;  // in the language asked for
    std::string original_title;
    std::optional<std::int32_t> year;
    std::optional<std::string> poster;  // the service's image path, "/abc.jpg"
    std::optional<std::string> backdrop;
    std::string overview;
    double rating = 0;

    static constexpr JsonField json[] = {
        json_field<&CatalogItem::kind>("kind"),
        json_field<&CatalogItem::id>("id"),
        json_field<&CatalogItem::title>("title"),
        json_field<&CatalogItem::original_title>("original_title"),
        json_field<&CatalogItem::year>("year"),
        json_field<&CatalogItem::poster>("poster"),
        json_field<&CatalogItem::backdrop>("backdrop"),
        json_field<&CatalogItem::overview>("overview"),
        json_field<&CatalogItem::rating>("rating"),
    };
};

// Fails with "bad_kind" for anything but "movie" and "tv".
Result<> check_kind(std::string_view kind);

// An id as a script passes it. Fails with "bad id 1.5" unless it is whole.
Result<std::int64_t> movie_db_id(double number);

// A row, or the whole answer about one title. `kind` replaces the row's "media_type". Nothing for people, and
// for rows without a title or an id.
std::optional<CatalogItem> parse_movie_db_row(const Json& row, std::optional<std::string_view> kind);

// The first usable rows of a list.
std::vector<CatalogItem> parse_movie_db_response(const Json& answer,
                                                 std::optional<std::string_view> kind = std::nullopt,
                                                 std::size_t max_items = SIZE_MAX);

}  // namespace qv::catalog
