// The process in which one plugin's script runs: the program itself, started with `isolate_argument`. It has
// no window, no log and no data folder. isolate.h is the player's side.
//
// The two speak in lines of JSON over the process's standard streams:
//
//     to the process   {"name", "main", "modules": {MODULE: {COMMAND: number of arguments}}}     first, once
//                      {"message": value}
//                      {"answer": number, "value": value}  or  {"answer": number, "error": text}
//     to the player    {"step": text, "value": value}      a piece of a message (message_pieces.h)
//                      {"call": number, "command": "native:MODULE.COMMAND", "arguments": […]}
//                      {"error": text}                                                         last
//
// One that takes more than `max_isolate_memory` ends with the exit code `isolate_took_too_much`.
#pragma once

#include <cstdint>
#include <string_view>

namespace qv::host {

inline constexpr std::string_view isolate_argument = "--plugin-isolate";
inline constexpr std::uint64_t max_isolate_memory = std::uint64_t{2} << 30;
inline constexpr int isolate_took_too_much = 3;

// Runs until the player closes the pipe. Returns the exit code.
int run_isolate_process();

}  // namespace qv::host
