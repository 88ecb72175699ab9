// Keeps an interface from what mpv 0.35 itself crashes over, such as a command that needs a film.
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

// Why mpv would crash over the command with these words, now or at the next film; else "". `ask` returns a
// property of mpv's, or "" without an answer; only commands other than "set" need it. Of a file that mpv maps
// this asks its disk, for up to 2 s.
std::string_view crash_reason(const std::vector<std::string>& words,
                              const std::function<std::string(const char* property)>& ask = {});

}  // namespace qv::windows
