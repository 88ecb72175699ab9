// Keeps an interface from what mpv 0.35 itself crashes over, such as a command that needs a film, and from
// options that would keep the film from being shown.
//
//     crash_reason({"set", "vf", "lavfi=[]"})  ->  "a filter needs a graph"
//
// The viewer's own keys and scripts reach mpv without coming here. Any thread.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace qv::windows {

// Why mpv must not run the command with these words, for this film or the next; else "". `ask` returns a
// property of mpv's, or "" without an answer; only commands other than "set" need it. Of a file that mpv maps
// this asks its disk, for up to 2 s.
std::string_view crash_reason(const std::vector<std::string>& words,
                              const std::function<std::string(const char* property)>& ask = {});

}  // namespace qv::windows
