// The document by which an interface's maker steers its catalogue from afar. The player only fetches it.
#pragma once

#include <optional>
#include <string>

#include "base/json_record.h"
#include "src/catalog/service_client.h"

namespace qv::catalog {

struct CatalogConfig {
    std::string indexer;
    bool disabled = false;
    std::string notice;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&CatalogConfig::indexer>("indexer", json_may_miss),
        json_field<&CatalogConfig::disabled>("disabled", json_may_miss),
        json_field<&CatalogConfig::notice>("notice", json_may_miss),
    };
};

// Over https only. One field of the wrong type fails the whole document.
net::Task<Result<CatalogConfig>> fetch_catalog_config(ServiceClient client, std::string address);

}  // namespace qv::catalog
