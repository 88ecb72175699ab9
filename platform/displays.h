// The displays of this machine.
//
// The list belongs to the window system (platform/window.h) and keeps itself up to date:
//
//     const Displays& displays = windows.displays();
//     if (auto display = displays.nearest(window.state().client)) use(display->refresh);
//
// Everything here may be called from any thread.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/geometry.h"

namespace qv::platform {

// What is known of a display's colours. This system shows everything as SDR and reports no more about a
// display that it lists; a list set by hand may say more.
struct DisplayColour {
    bool known = false;
    bool hdr = false;
    std::optional<float> sdr_white_nits;
    std::optional<float> peak_nits;
    std::optional<float> full_frame_nits;
    bool operator==(const DisplayColour&) const = default;
};

struct Display {
    std::string name;     // the connector, such as "HDMI-1"
    Rect bounds;          // on the desktop, in pixels
    Rect work_area;       // the part that panels leave free
    double refresh = 60;  // frames a second
    DisplayColour colour;
    bool operator==(const Display&) const = default;
};

class Displays {
public:
    // The primary display comes first. Empty only when the system names none.
    std::vector<Display> list() const;

    // The display that shows most of `place`, or else the one closest to it.
    std::optional<Display> nearest(const Rect& place) const;

    // Calls `listener` after every change of the list, on the thread that made it: the loop's thread for
    // the system's own changes. There is one listener; a new one replaces it.
    void on_change(std::function<void()> listener);

    // Puts a list of one's own in the place of the system's, for good. For tests and for trying out how
    // the player behaves on other displays.
    void replace(std::vector<Display> displays);

    // What the window system calls with the list that it found. Ignored after `replace`.
    void update(std::vector<Display> displays);

private:
    void set(std::vector<Display> displays, bool by_hand);

    mutable std::mutex mutex_;
    std::vector<Display> displays_;
    std::function<void()> listener_;
    bool by_hand_ = false;
};

}  // namespace qv::platform
