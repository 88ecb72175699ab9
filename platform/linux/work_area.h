// The part of each display that panels leave free.
#pragma once

#include <vector>

#include "platform/displays.h"
#include "platform/linux/x11.h"

namespace qv::platform::x11 {

// Sets it in each of these, which are all displays of the desktop.
void find_work_areas(xcb_connection_t* connection, xcb_window_t root, const Atoms& atoms,
                     std::vector<Display>& displays);

}  // namespace qv::platform::x11
