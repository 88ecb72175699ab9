// A release: one torrent of a film or series, as an indexer lists it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"

namespace qv::catalog {

// What the indexer leaves out is empty or 0.
struct CatalogRelease {
    std::string title;
    std::string tracker;
    std::uint64_t size = 0;  // in bytes
    std::int64_t seeders = 0;
    std::int64_t peers = 0;
    std::int64_t quality = 0;         // the picture's height in lines
    std::string video_type;           // its dynamic range: "hdr", "dv", or the indexer's own word
    std::vector<std::string> voices;  // dubbed sound tracks
    std::vector<std::int32_t> seasons;
    std::string magnet;
    std::string torrent;  // the address of the .torrent file
    std::string created;
    std::string url;  // of the release's page

    static constexpr JsonField json[] = {
        json_field<&CatalogRelease::title>("title"),
        json_field<&CatalogRelease::tracker>("tracker"),
        json_field<&CatalogRelease::size>("size"),
        json_field<&CatalogRelease::seeders>("seeders"),
        json_field<&CatalogRelease::peers>("peers"),
        json_field<&CatalogRelease::quality>("quality"),
        json_field<&CatalogRelease::video_type>("video_type"),
        json_field<&CatalogRelease::voices>("voices"),
        json_field<&CatalogRelease::seasons>("seasons"),
        json_field<&CatalogRelease::magnet>("magnet"),
        json_field<&CatalogRelease::torrent>("torrent"),
        json_field<&CatalogRelease::created>("created"),
        json_field<&CatalogRelease::url>("url"),
    };
};

// Titles that are beginnings of one text: "film name", "film name 2020", "film name 2020 1080p". Written out
// one by one they would take space in the square of its length.
struct TitlePrefixes {
    std::string text;
    std::vector<std::size_t> ends;  // ascending, above 0, and each between two characters
};

// A release with what a search recognises it by.
struct ReleaseCandidate {
    CatalogRelease release;
    std::vector<TitlePrefixes> titles;
    std::vector<std::int32_t> years;
};

// The same for one torrent under different links: a magnet link's info hash, else the link; in lower case.
std::string release_link_key(std::string_view link);

}  // namespace qv::catalog
