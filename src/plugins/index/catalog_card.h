// What the interface shows of a plugin that the catalogue offers: its entry, with its two pictures.
#pragma once

#include <memory>
#include <string>

#include "src/plugins/index/catalog.h"

namespace qv::plugins {

// A picture that is late, or not what it should be, is null on the card.
net::Task<FetchResult<Json>> build_catalog_card(std::shared_ptr<PluginCatalog> catalog, std::string id);

}  // namespace qv::plugins
