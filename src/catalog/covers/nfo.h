// The movie database's id of a film, from the NFO files that media libraries keep beside it. They are only
// read, and searched as plain text: many are no XML, or a bare link.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json_record.h"

namespace qv::catalog {

struct NfoMatch {
    std::string kind;  // "movie" or "tv"
    std::int64_t id = 0;

    bool operator==(const NfoMatch&) const = default;
    static constexpr JsonField json[] = {
        json_field<&NfoMatch::kind>("kind"),
        json_field<&NfoMatch::id>("id"),
    };
};

// A link to the database's site at `domain` counts first, then <uniqueid type="tmdb">, then <tmdbid>. The
// tags of an episode's file do not name the series. Takes time in proportion to the text.
std::optional<NfoMatch> parse_nfo(std::string_view content, std::string_view domain);

// Looks into FILM.nfo, movie.nfo, tvshow.nfo and ../tvshow.nfo, except for those that are private or above
// 256 KiB. `video` is the source of a local file. Blocks on the disk.
std::optional<NfoMatch> find_nfo_id(std::string_view video, std::string_view domain);

}  // namespace qv::catalog
