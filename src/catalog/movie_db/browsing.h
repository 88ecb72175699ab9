// Browsing the movie database: what is trending, a search, one title. Each makes one request at most and
// fails as MovieDb::get does. `movie_db` outlives the task.
#pragma once

#include <string>
#include <vector>

#include "src/catalog/movie_db/catalog_item.h"
#include "src/catalog/movie_db/movie_db.h"

namespace qv::catalog {

net::Task<Result<std::vector<CatalogItem>>> catalog_trending(const MovieDb* movie_db, std::string proxy,
                                                             std::string locale);

// A blank query finds nothing, whatever the proxy.
net::Task<Result<std::vector<CatalogItem>>> catalog_search(const MovieDb* movie_db, std::string proxy,
                                                           std::string query, std::string locale);

// The item's members, then "seasons", "runtime", "genres" and "certification". Also fails with "bad id …",
// "bad_kind" and "no_item".
net::Task<Result<Json>> catalog_details(const MovieDb* movie_db, std::string proxy, std::string kind,
                                        double tmdb, std::string locale);

}  // namespace qv::catalog
