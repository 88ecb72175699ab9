// Points in time and spans of time as text.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace qv {

// "2026-03-01T07:05:09Z", always in UTC, with 3, 6 or 9 digits of a second when it has a fraction: the
// fewest that lose nothing.
std::string rfc3339(std::chrono::system_clock::time_point time);
// The same for whole seconds, which also reach beyond the clock's own years.
std::string rfc3339(std::chrono::sys_seconds time);

// Reads a date and time of RFC 3339 with any offset and any number of fraction digits (those beyond
// nanoseconds are dropped). The clock reaches from 1677 to 2262; times outside become its nearest end, so
// "9999-12-31T23:59:59Z" still means "never". Nothing when the text is no such date or the day does not
// exist.
std::optional<std::chrono::system_clock::time_point> parse_rfc3339(std::string_view text);

// The time of day in UTC with milliseconds, for log lines: "07:05:09.042". A clock that was never set and
// stands before 1970 returns "00:00:00.000".
std::string utc_time_of_day(std::chrono::system_clock::time_point time);

// A span in its largest fitting unit, with the digits it needs: "10s", "1.5s", "250ms", "1.2µs", "7ns".
std::string duration_text(std::chrono::nanoseconds duration);

}  // namespace qv
