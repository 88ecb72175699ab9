// The byte-rate limits of a session, or of one live torrent.
//
//     QV_CO_TRY(co_await limits.download.acquire(chunk.size));
#pragma once

#include <cstdint>
#include <optional>

#include "engine/torrent/formats/lengths.h"
#include "net/rate_limit.h"

namespace qv::engine {

struct RateLimits {
    // In bytes per second; nothing, or 0, is no limit. However low a limit is, it admits a whole chunk at
    // once.
    explicit RateLimits(std::optional<std::uint32_t> download_limit = std::nullopt,
                        std::optional<std::uint32_t> upload_limit = std::nullopt)
        : download(download_limit, chunk_size), upload(upload_limit, chunk_size) {}

    net::ByteRateLimiter download;
    net::ByteRateLimiter upload;
};

}  // namespace qv::engine
