// How long a question about a source may take. A file has all the time that it needs. A link may be slow, as
// a torrent is, but one that falls silent or only drips would keep the caller's thread for good.
#pragma once

#include <chrono>
#include <memory>
#include <string_view>

#include "base/result.h"
#include "src/media/decode/read_guard.h"
#include "src/media/media_source.h"

namespace qv::media {

inline constexpr std::chrono::seconds link_idle_timeout{60};
inline constexpr std::chrono::minutes link_probe_timeout{10};

// Calls `probe` with the guard to open the source with, and returns its Result. What it found after its time
// had run out is dropped: to FFmpeg an interrupted read can look like the end of the film.
template <class Probe>
auto with_probe_limits(std::string_view source, std::chrono::milliseconds idle_timeout, const Probe& probe) {
    const auto guard = std::make_shared<ReadGuard>(
        path_of_source(source) ? ReadLimits()
                               : ReadLimits{.deadline = link_probe_timeout, .idle_timeout = idle_timeout});
    auto result = probe(guard);
    if (guard->verdict() == ReadVerdict::late) result = fail("the link took too long", ErrorKind::timed_out);
    return result;
}

}  // namespace qv::media
