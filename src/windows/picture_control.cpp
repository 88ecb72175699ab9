#include "src/windows/picture_control.h"

#include <span>
#include <stop_token>

#include "src/windows/display_rate.h"
#include "src/windows/output_choice.h"
#include "src/windows/picture_colours.h"
#include "src/windows/picture_layout.h"
#include "src/windows/player_state.h"

namespace qv::windows {

namespace {

constexpr const char* output_properties[] = {"target-colorspace-hint", "interpolation", "video-sync"};

void watch(const Mpv& mpv, std::span<const char* const> properties) {
    for (const char* property : properties) {
        mpv.lib().mpv_observe_property(mpv.handle(), picture_control_observer, property, MPV_FORMAT_NONE);
    }
}

}  // namespace

void run_picture_control(const CoreTask& task) {
    PlayerState& player = task.player;
    const std::stop_callback wake_at_end(task.stop, [&] { player.control_signal.ring(); });
    watch(task.mpv, picture_layout_properties());
    watch(task.mpv, output_properties);

    PictureColours colours(task);
    DisplayRate rate(task);
    while (!task.stop.stop_requested()) {
        follow_picture_layout(task.mpv, player.picture);
        follow_output_choice(task.mpv, player);
        auto next = platform::Deadline::never();
        if (const auto display = player.display.get()) {
            next = colours.follow(*display);
            rate.follow(*display);
        }
        player.control_signal.wait(next);
    }
}

}  // namespace qv::windows
