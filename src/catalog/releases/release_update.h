// Whether an indexer offers a newer torrent of a release that the viewer has, as when a series has grown by
// an episode.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "base/json_record.h"
#include "src/catalog/releases/release.h"

namespace qv::catalog {

// The release that the viewer has.
struct Known {
    std::optional<std::string> url;  // of its page
    std::string hash;
    std::optional<std::string> name;
    std::optional<std::int64_t> quality;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&Known::url>("url"),
        json_field<&Known::hash>("hash"),
        json_field<&Known::name>("name", json_may_miss),
        json_field<&Known::quality>("quality", json_may_miss),
    };
};

// Another torrent on the known page; else the newest on another page that has the same quality and most of
// the same words in its title. Only releases with a magnet link count.
std::optional<CatalogRelease> find_release_update(std::span<const CatalogRelease> releases,
                                                  const Known& known);

}  // namespace qv::catalog
