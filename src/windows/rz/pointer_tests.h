// The command `testPointer`: an interface feeds itself pointer events, and the log says which cursor they
// bring.
#pragma once

#include <string>

#include "base/result.h"
#include "src/windows/rz/synthetic_pointer.h"

namespace qv::windows {

// Does nothing unless QVUI_PTR_TEST is "1", or "2" for no "[ptr] feed" and "[ptr] after" lines. The kinds are
// 0 move, 1 down, 2 up, 3 drag, 4 exit, 5 read, 6 dragup, and 7 for a sweep that `tag` describes
// (PointerSweep). x and y are in units of 1/96 inch. Never waits; fails when a thread does not start.
Result<> test_pointer(SyntheticPointer& pointer, int kind, double x, double y, const std::string& tag);

}  // namespace qv::windows
