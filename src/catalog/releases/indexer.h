// Asking the viewer's indexer. Its address may hold the API key, so no error or log line repeats it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "src/catalog/releases/release.h"
#include "src/catalog/service_client.h"

namespace qv::catalog {

struct IndexerTarget {
    enum class Kind { torznab, json };
    Kind kind;
    std::string address;  // Torznab: the endpoint with its key; JSON: the base without a final "/"
};

// From what the viewer entered. It is Torznab when there is a key, also in the address, or the path says so.
// Fails with "no_indexer" or "bad_indexer".
Result<IndexerTarget> indexer_target(std::string_view base, std::string_view key);

// In the indexer's order. Fails with "bad_indexer", "indexer_unreachable", or as indexer_answers.h says.
net::Task<Result<std::vector<ReleaseCandidate>>> query_indexer(ServiceClient client, IndexerTarget target,
                                                               std::string text);

}  // namespace qv::catalog
