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
#pragma once

#include <string_view>

namespace qv::host {

inline constexpr std::string_view isolate_argument = "--plugin-isolate";

// Runs until the player closes the pipe. Returns the exit code.
int run_isolate_process();

}  // namespace qv::host
