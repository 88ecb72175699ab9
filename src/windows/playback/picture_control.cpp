#include "src/windows/playback/picture_control.h"

#include <span>
#include <stop_token>
#include <utility>

#include "src/windows/playback/display_rate.h"
#include "src/windows/playback/hdr_choice.h"
#include "src/windows/playback/own_observers.h"
#include "src/windows/playback/picture_colours.h"
#include "src/windows/playback/picture_layout.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/tonemap/cell_tone_map.h"

namespace qv::windows {

namespace {

constexpr const char* output_properties[] = {hdr_choice_option, "interpolation", "video-sync",
                                             "vo-configured"};

// What tone mapping depends on. Only films drawn as HDR need it.
constexpr const char* tone_properties[] = {
    "path",
    "video-params",
    "video-target-params",
    "target-trc",
    "target-peak",
    "target-contrast",
    "tone-mapping",
    "gamut-mapping-mode",
    "hdr-compute-peak",
    "hdr-film-strength",
    "hdr-contrast-recovery",
    "tone-mapping-knee-adaptation",
    "tone-mapping-knee-minimum",
    "tone-mapping-knee-maximum",
    "tone-mapping-knee-default",
    "tone-mapping-slope-tuning",
    "tone-mapping-slope-offset",
    "tone-mapping-spline-contrast",
    "inverse-tone-mapping",
    "target-gamut",
};

void watch(const Mpv& mpv, std::span<const char* const> properties) {
    for (const char* property : properties) {
        mpv.lib().mpv_observe_property(mpv.handle(), picture_control_observer, property, MPV_FORMAT_NONE);
    }
}

}  // namespace

void watch_video_params(const CoreTask& task) {
    PlayerState& player = task.player;
    const std::stop_callback wake_at_end(task.stop, [&] { player.control_signal.notify(); });
    watch(task.mpv, picture_layout_properties());
    watch(task.mpv, output_properties);

    PictureColours colours(task);
    DisplayRate rate(task);
    bool watches_tones = false;
    std::pair<platform::Size, bool> last_output;
    while (!task.stop.stop_requested()) {
        follow_picture_layout(task);
        // No frame announces that the picture has gone, and the size of the swap chain may depend on it.
        const std::pair output(player.picture.size.load(), task.mpv.flag("vo-configured"));
        if (std::exchange(last_output, output) != output) player.render_signal.notify(Redraw::yes);
        follow_hdr_choice(task);
        auto next = platform::Deadline::never();
        if (const auto display = player.display.get()) {
            next = colours.follow(*display);
            rate.follow(*display);
        }
        if (const auto& target = colours.applied();
            target && (watches_tones || target->kind == LayerKind::hdr10)) {
            if (!std::exchange(watches_tones, true)) watch(task.mpv, tone_properties);
            auto& kept = player.picture.cell_tone_map_state;
            auto changed = follow_tone_mapping(task.mpv, *target, kept.get());
            if (const auto held = task.lease.hold(); held && changed) kept.set(*std::move(changed));
        }
        if (task.stop.stop_requested()) return;  // perhaps long ago, and the signal is another core's now
        player.control_signal.wait(next);
    }
}

}  // namespace qv::windows
