// The search for subtitles: by a file's hash, a title, or an id of a movie database.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "src/catalog/opensubtitles/subtitle_account.h"

namespace qv::catalog {

struct SubtitleQuery {
    std::optional<std::string> path;  // the film's source; only its hash is sent
    std::optional<std::string> text;
    Json imdb_id;  // a number, or a text such as "tt0133093"
    Json tmdb_id;
    std::optional<std::uint32_t> season;
    std::optional<std::uint32_t> episode;
    std::optional<std::uint32_t> year;
    Json languages;  // ["en", "pt-BR"] or "en,pt-BR"
    std::optional<std::uint32_t> page;

    static constexpr JsonField json[] = {
        json_field<&SubtitleQuery::path>("path"),
        json_field<&SubtitleQuery::text>("text"),
        json_field<&SubtitleQuery::imdb_id>("imdbId", json_may_miss),
        json_field<&SubtitleQuery::tmdb_id>("tmdbId", json_may_miss),
        json_field<&SubtitleQuery::season>("season"),
        json_field<&SubtitleQuery::episode>("episode"),
        json_field<&SubtitleQuery::year>("year"),
        json_field<&SubtitleQuery::languages>("languages", json_may_miss),
        json_field<&SubtitleQuery::page>("page"),
    };
};

struct SubtitleResult {
    std::int64_t file = 0;  // what a download asks for
    std::optional<std::string> name;
    std::optional<std::string> release;
    std::optional<std::string> language;
    std::int64_t downloads = 0;
    bool hearing_impaired = false;
    bool hash_match = false;  // made for this very file
    bool machine_translated = false;
    std::optional<double> fps;

    static constexpr JsonField json[] = {
        json_field<&SubtitleResult::file>("file"),
        json_field<&SubtitleResult::name>("name"),
        json_field<&SubtitleResult::release>("release"),
        json_field<&SubtitleResult::language>("language"),
        json_field<&SubtitleResult::downloads>("downloads"),
        json_field<&SubtitleResult::hearing_impaired>("hearingImpaired"),
        json_field<&SubtitleResult::hash_match>("hashMatch"),
        json_field<&SubtitleResult::machine_translated>("machineTranslated"),
        json_field<&SubtitleResult::fps>("fps"),
    };
};

struct SubtitlePage {
    std::int64_t page = 1;
    std::int64_t pages = 0;
    std::vector<SubtitleResult> results;  // hash matches first, else in the service's order

    static constexpr JsonField json[] = {
        json_field<&SubtitlePage::page>("page"),
        json_field<&SubtitlePage::pages>("pages"),
        json_field<&SubtitlePage::results>("results"),
    };
};

// Fails before any request with "private" for a film that may be (src/catalog/film_privacy.h), and with
// "empty_query" without a hash, a text or an id. `account` outlives the task.
net::Task<Result<SubtitlePage>> search_subtitles(SubtitleAccount* account, SubtitleQuery query,
                                                 std::filesystem::path torrents_folder);

}  // namespace qv::catalog
