// Opening another player window: a process of its own that shares this player's settings.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/result.h"

namespace qv::guests {

// Opens a window that shows these files and links. A window that was opened by another player itself asks the
// first player to do it, which lets its interface decide and may take minutes; it does the work alone when
// there is none, or none that this viewer can see or reach (QV_GUEST_APART). Success means that the window's
// process runs. Any thread. `when_closed` runs on a thread of its own when the window has ended, if it was
// this process that opened it.
Result<> launch_guest_window(const std::vector<std::string>& paths, std::function<void()> when_closed = {});

// The other side, in the window that was opened: what it is to show. Nothing from the second call on.
std::vector<std::string> take_guest_files();

}  // namespace qv::guests
