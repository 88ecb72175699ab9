// A plugin's message, cut into pieces that the interface's thread takes one in a turn. Building a value of
// several MiB at once would hold up its timers for as long as that takes.
//
// The pieces are the steps of a stack machine, which the prelude runs; each is sent as [step, value]:
//
//     "whole"   the value is a whole message (all that a small one needs)
//     "push"    puts the value on the stack
//     "extend"  appends the value's characters, items or members to the text, array or object on top
//     "item"    pops a value and appends it to the array on top
//     "member"  pops a value, then its key, and adds them to the object on top
//     "done"    pops the message
#pragma once

#include <cstddef>
#include <functional>
#include <string_view>

#include "base/json.h"

namespace qv::host {

// Takes a piece. After it has returned false, no further one is cut.
using PieceSink = std::function<bool(std::string_view step, Json value)>;

// No piece has more than about 32 KiB of text or 1,000 values.
void cut_into_pieces(Json message, const PieceSink& sink);

// How many values a JSON text holds, without building them; an empty array or object counts twice.
std::size_t count_json_values(std::string_view text);

}  // namespace qv::host
