#include "platform/linux/work_area.h"

#include <algorithm>

namespace qv::platform::x11 {

namespace {

Rect overlap(const Rect& one, const Rect& other) {
    const int left = std::max(one.x, other.x);
    const int top = std::max(one.y, other.y);
    return {left, top, std::min(one.right(), other.right()) - left,
            std::min(one.bottom(), other.bottom()) - top};
}

Size size_of_all(const std::vector<Display>& displays) {
    Size size;
    for (const Display& display : displays) {
        size.width = std::max(size.width, display.bounds.right());
        size.height = std::max(size.height, display.bounds.bottom());
    }
    return size;
}

// What a panel leaves free, while it keeps a strip at an edge of the desktop (EWMH, _NET_WM_STRUT_PARTIAL).
Rect leave_strip(const std::vector<std::int32_t>& strut, const Rect& display, Size desktop) {
    enum Field { left, right, top, bottom, left_span, right_span = 6, top_span = 8, bottom_span = 10 };
    const auto meets = [&](Field span, int begin, int end) {
        return strut[span] < end && strut[span + 1] >= begin;
    };
    const bool at_left = meets(left_span, display.y, display.bottom());
    const bool at_right = meets(right_span, display.y, display.bottom());
    const bool at_top = meets(top_span, display.x, display.right());
    const bool at_bottom = meets(bottom_span, display.x, display.right());
    const int x = at_left ? strut[left] : 0;
    const int y = at_top ? strut[top] : 0;
    return {x, y, desktop.width - (at_right ? strut[right] : 0) - x,
            desktop.height - (at_bottom ? strut[bottom] : 0) - y};
}

}  // namespace

void find_work_areas(xcb_connection_t* connection, xcb_window_t root, const Atoms& atoms,
                     std::vector<Display>& displays) {
    for (Display& display : displays) display.work_area = display.bounds;
    // One that covers a display wholly is a panel on another one, farther inside.
    const auto leave = [](Display& display, const Rect& free) {
        const Rect part = overlap(display.work_area, free);
        if (!part.empty()) display.work_area = part;
    };

    // The desktop names one area for all displays together, and a panel on a small one makes it smaller on
    // all.
    bool has_panels = false;
    if (displays.size() > 1) {
        const Size desktop = size_of_all(displays);
        for (const std::uint32_t window :
             read_property<std::uint32_t>(connection, root, atoms.net_client_list)) {
            const auto strut = read_property<std::int32_t>(connection, window, atoms.net_wm_strut_partial);
            if (strut.size() < 12) continue;
            has_panels = true;
            for (Display& display : displays) leave(display, leave_strip(strut, display.bounds, desktop));
        }
    }
    const auto area = read_property<std::int32_t>(connection, root, atoms.net_workarea);
    if (has_panels || area.size() < 4) return;
    for (Display& display : displays) leave(display, {area[0], area[1], area[2], area[3]});
}

}  // namespace qv::platform::x11
