// The accent colour that the viewer has chosen for the desktop (the Settings interface of the XDG desktop
// portal).
#pragma once

#include <functional>
#include <string>

#include "base/result.h"

namespace qv::platform {

// Reports the colour ("#1a73e8") as soon as it is known and again whenever it changes, on a thread of its own
// that lasts as long as the process. Desktops without an accent colour never report one. Returns at once.
Result<> follow_accent_color(std::function<void(std::string color)> report);

}  // namespace qv::platform
