// The player's core: the one libmpv that plays the film, with the threads that serve it.
//
//     QV_TRY(create_mpv_core(player, {{"hwdec", "auto"}}, {{"pause", "flag"}}));
//     {
//         QV_TRY(const auto calls, lock_mpv_calls(player));  // libmpv's own may never return
//         calls->set("pause", "yes");                        // (src/windows/playback/bounded_calls.h)
//     }
//     destroy_mpv_core(player);
#pragma once

#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

// Names and values, in the interface's order.
using WantedOptions = std::vector<std::pair<std::string, Json>>;
// Names of properties and the format in which their changes are wanted (mpv_format_of).
using ObservedProperties = std::vector<std::pair<std::string, std::string>>;

// Loads libmpv and starts the core, which takes some 100 ms; up to 20 s when the graphics card is slow to
// answer. From then on every event of mpv reaches the interface as "event" of the module "mpv"
// (src/windows/playback/events.h). There is one core at a time, beside those that were left behind; this
// fails when there are too many of them. After a failure there is none, and the next attempt starts afresh.
Result<> create_mpv_core(PlayerState& player, const WantedOptions& options,
                         const ObservedProperties& observed);

// The running core, to be used and let go soon: it cannot end while somebody holds it. Fails with
// "mpv is not initialized" when there is none. Waits while one starts.
Result<std::shared_ptr<Mpv>> lock_mpv_core(PlayerState& player);

// Ends playback, the threads and the core. Waits for everybody who holds it, so whoever calls this must not.
// Without a core nothing happens.
void destroy_mpv_core(PlayerState& player);

// The same for those whom people wait for. False when the core has not ended in time, as when it reads from a
// share that has gone silent: it is left behind then. Another may start, and neither that one's picture, the
// interface nor the log hears of it any more, whenever it ends.
bool try_destroy_mpv_core(std::shared_ptr<PlayerState> player, std::chrono::milliseconds timeout);

// Both halves of that, for those who have something else to do meanwhile. The end is not valid() where the
// system starts no thread for it.
using CoreEnd = std::future<bool>;
CoreEnd begin_to_destroy_mpv_core(std::shared_ptr<PlayerState> player);
bool has_mpv_core_ended(CoreEnd end, std::chrono::milliseconds timeout);

}  // namespace qv::windows
