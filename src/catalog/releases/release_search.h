// The releases of one film or series that the viewer's indexer offers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "src/catalog/releases/release.h"
#include "src/catalog/service_client.h"

namespace qv::catalog {

struct ReleaseQuery {
    std::string base;  // the indexer's address
    std::optional<std::string> key;
    std::string title;
    std::optional<std::string> original_title;
    std::optional<std::int32_t> year;
    std::optional<std::int32_t> season;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&ReleaseQuery::base>("base"),
        json_field<&ReleaseQuery::key>("key"),
        json_field<&ReleaseQuery::title>("title"),
        json_field<&ReleaseQuery::original_title>("originalTitle", json_may_miss),
        json_field<&ReleaseQuery::year>("year", json_may_miss),
        json_field<&ReleaseQuery::season>("season", json_may_miss),
    };
};

// Asks for both titles at the same time, and keeps each release that fits title, year and season once: at
// most 120, the best first. Fails with "no_query", as indexer_target does, or, when no query succeeded, as
// the first one did.
net::Task<Result<std::vector<CatalogRelease>>> search_releases(ServiceClient client, ReleaseQuery query);

}  // namespace qv::catalog
