// Keeps the screen as it is while the desktop moves a window into or out of fullscreen. For platform/linux
// only.
//
// X11 carries a window's old pixels along when it moves, and reports the move only afterwards: until the next
// frame the picture would stand in the screen's corner. Bit gravity does not help, because the window manager
// moves its own frame and not our window. But pixels that are covered are not copied, and a window without a
// background leaves on the screen what was there. So the curtain is such a window, above all others and
// transparent to the pointer.
#pragma once

#include <mutex>

#include "platform/geometry.h"
#include "platform/linux/x11.h"

namespace qv::platform::x11 {

// Any thread. Each call returns when the display has carried it out.
class Curtain {
public:
    Curtain(const xcb_screen_t& screen, xcb_window_t window) : screen_(screen), window_(window) {}
    ~Curtain() { open(); }

    // Returns whether this call has closed it. It stays open under a compositing manager: windows do not
    // share the screen's pixels there.
    bool close(xcb_connection_t* connection, Rect area);
    // The window has arrived: each frame that begins from now on fits its new place.
    void release();
    void open_if_released();
    void open();

private:
    void open_locked();

    const xcb_screen_t& screen_;
    const xcb_window_t window_;

    std::mutex mutex_;
    xcb_connection_t* connection_ = nullptr;  // null while it is open
    xcb_window_t id_ = 0;
    bool released_ = false;
};

}  // namespace qv::platform::x11
