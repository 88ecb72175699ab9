// The numbers (`reply_userdata`) under which mpv tells the player itself of properties. The thread
// "mpv-events" keeps these events from the interface, whose own observers count up from 1.
#pragma once

#include <cstdint>

namespace qv::windows {

enum OwnObserver : std::uint64_t {
    picture_control_observer = ~std::uint64_t{0} - 15,  // wakes "mpv-control"
    playlist_change_observer,                           // without its value
    playlist_text_observer,
    place_name_observer,
    place_time_observer,
    force_window_observer,
    track_list_observer,
};

}  // namespace qv::windows
