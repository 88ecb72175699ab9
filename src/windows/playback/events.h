// mpv's events on their way to the interface.
//
// Each becomes the event "event" of the module "mpv":
//
//     {"event":"end-file","reason":"eof","error":0,"playlist_entry_id":1, …}
//     {"event":"property-change","name":"pause","data":true,"id":3}
//
// The keys keep this order; interfaces rely on it. "cause", "segment" and "source" follow at the end where a
// link does not open, or an HLS film's server refuses its segments, and the reason is known
// (opening_errors.h).
#pragma once

#include <mpv/client.h>

#include <cstdint>
#include <optional>

#include "base/json.h"
#include "src/windows/playback/core_threads.h"

namespace qv::windows {

// Added to the number under which "vf" is observed, makes its changes those of the crop that stands in it
// (src/windows/mpv/video_crop.h).
inline constexpr std::uint64_t crop_observer = std::uint64_t{1} << 32;

// Nothing for an event that is not the interface's business.
std::optional<JsonObject> event_payload(const mpv_event& event);

// The thread "mpv-events": hands events on until the core shuts down, or until `task.stop` is set and mpv has
// been woken (mpv_wakeup). Events that wait by then are still delivered.
void run_mpv_event_loop(const CoreTask& task);

}  // namespace qv::windows
