// Downloads a feed, or a .torrent file that one names.
#pragma once

#include <cstdint>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "net/task.h"

namespace qv::torrent {

inline constexpr std::uint64_t max_feed_size = std::uint64_t{8} << 20;

// Takes 20 seconds at most. Fails with "bad_url", "http_404" and its like, "too_large" for more than `limit`
// bytes, or the HTTP client's words. With a proxy that is not "", nothing goes out directly.
net::Task<Result<Bytes>> fetch_feed_document(std::string url, std::string proxy, std::uint64_t limit);

}  // namespace qv::torrent
