// The graphics driver connects to DISPLAY once and keeps that connection, as it may in a program with one
// display. Where several tests run in one process, each has a display of its own, and Mesa crashes when it is
// given a window over the connection to a display that has ended.
#pragma once

#include "platform/linux/gl.h"

namespace qv::test {

// Its next user connects to the present DISPLAY.
inline void reconnect_graphics_driver() { platform::gl::Group::get().value()->lose(); }

}  // namespace qv::test
