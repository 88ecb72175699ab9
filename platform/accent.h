// The accent colour that the viewer has chosen for his desktop.
#pragma once

#include <functional>
#include <string>

#include "base/result.h"

namespace qv::platform {

// Tells the colour ("#1a73e8") as soon as it is known and again whenever it changes, on a thread of its own
// that lasts as long as the process. Desktops without an accent colour never tell one. Returns at once.
Result<> follow_accent_color(std::function<void(std::string color)> tell);

}  // namespace qv::platform
