// The dates of feed items, read as leniently as feeds write them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace qv::torrent {

// Seconds since 1970 from ISO 8601 ("2024-01-02T03:04:05+01:00") or RFC 822 ("Tue, 02 Jan 2024 03:04:05
// GMT"). In the latter a two-digit year lies after 2000 and an unknown zone counts as UTC. No field's range
// is checked: 31 February is a day in March.
std::optional<std::int64_t> parse_feed_date(std::string_view text);

}  // namespace qv::torrent
