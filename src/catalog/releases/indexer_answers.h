// What indexers answer, read as releases. Time is in proportion to the body: work for the blocking pool.
// Releases with a title of over 4 KiB are left out.
//
// Failures are codes for the interface: "indexer_key" (the key is refused), "indexer_not_found" (there is no
// indexer at that address), "indexer_error", "indexer_http_500" and its like.
#pragma once

#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "src/catalog/releases/release.h"

namespace qv::catalog {

// Fails for every status outside 200 to 299.
Result<> check_indexer_status(int status);

// An array of rows. Those that are unreadable or have no magnet link are left out.
Result<std::vector<ReleaseCandidate>> parse_json_indexer_answer(const Bytes& body);

// A feed, or an error document, which counts before the status. Items without a link are left out.
Result<std::vector<ReleaseCandidate>> parse_torznab_answer(int status, const Bytes& body);

}  // namespace qv::catalog
