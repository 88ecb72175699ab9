#include "src/windows/picture_control.h"

#include <stop_token>

#include "src/windows/picture_layout.h"
#include "src/windows/player_state.h"

namespace qv::windows {

namespace {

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
    while (!task.stop.stop_requested()) {
        follow_picture_layout(task.mpv, player.picture);
        player.control_signal.wait(platform::Deadline::never());
    }
}

}  // namespace qv::windows
