#include "src/windows/playback/display_rate.h"

#include <fmt/core.h>

#include <cmath>

#include "platform/log.h"
#include "src/windows/pace/frame_pacing.h"
#include "src/windows/playback/core_options.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

void DisplayRate::follow(const host::DisplayInfo& display) {
    const bool blending = !follows_sound() && task_.mpv.flag("interpolation") &&
                          task_.mpv.text("video-sync").value_or("").starts_with("display-");
    if (const auto held = task_.lease.hold();
        held && task_.player.picture.frame_blending_active.exchange(blending) != blending) {
        platform::log_line("[quorvane mpv] frame blending {}", blending ? "on" : "off");
    }
    if (follows_sound() || !display.refresh) return;
    const double rate = *display.refresh / static_cast<double>(read_pace_divisor());
    if (std::abs(rate - reported_) <= 0.0005) return;
    reported_ = rate;
    // When mpv refuses the rate, it measures one itself.
    static_cast<void>(task_.mpv.set("display-fps-override", fmt::format("{:.3f}", rate)));
}

}  // namespace qv::windows
