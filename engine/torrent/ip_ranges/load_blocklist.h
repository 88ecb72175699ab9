// Fetches a block list or an allow list (ip_list_reader.h describes the format).
#pragma once

#include <string>

#include "base/result.h"
#include "engine/torrent/ip_ranges/ip_range_set.h"
#include "net/task.h"

namespace qv::engine {

// `url` is an http, https or file URL. The request uses no proxy and has no time limit.
net::Task<Result<IpRangeSet>> load_blocklist(std::string url);

}  // namespace qv::engine
