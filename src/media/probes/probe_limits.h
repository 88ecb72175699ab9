// How long a question about a source may take. A file has all the time that it needs, as long as its disk
// answers. A link may be slow, as a torrent is, but one that falls silent or only drips would keep the
// caller's thread for good.
#pragma once

#include <chrono>
#include <memory>
#include <string_view>

#include "base/result.h"
#include "src/media/decode/read_guard.h"
#include "src/media/disk_wait.h"
#include "src/media/media_source.h"

namespace qv::media {

inline constexpr std::chrono::seconds link_idle_timeout{60};
inline constexpr std::chrono::minutes link_probe_timeout{10};

struct ProbeLimits {
    // Of whoever waits for the answer. A silent disk holds the question up nevertheless.
    std::shared_ptr<DiskWatch> disk = std::make_shared<DiskWatch>();
    std::chrono::milliseconds idle_timeout = link_idle_timeout;  // for links
};

// Calls `probe` with the guard to open the source with, and returns its Result. What it found after its time
// had run out is dropped: to FFmpeg an interrupted read can look like the end of the film.
template <class Probe>
auto with_probe_limits(std::string_view source, const ProbeLimits& limits, const Probe& probe) {
    const bool is_file = path_of_source(source).has_value();
    if (!is_file) limits.disk->go_on(std::chrono::seconds::max());  // no disk has a part in it
    const auto guard = std::make_shared<ReadGuard>(
        is_file ? ReadLimits{.cancelled = [disk = limits.disk] { return !disk->go_on(); }}
                : ReadLimits{.deadline = link_probe_timeout, .idle_timeout = limits.idle_timeout});
    auto result = probe(guard);
    if (guard->verdict() == ReadVerdict::late) result = fail("the link took too long", ErrorKind::timed_out);
    return result;
}

}  // namespace qv::media
