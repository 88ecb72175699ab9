// A plugin's message, cut into pieces that the interface's thread takes one in a turn. Building a value of
// several MiB at once would hold up its timers for as long as that takes. The plugin's own process cuts it,
// so that the player holds a large message only once, in the interface's script.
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
#include <optional>
#include <string_view>

#include "base/json.h"

namespace qv::host {

using PieceSink = std::function<void(std::string_view step, Json value)>;

// No piece has more than about 32 KiB of text or 1,000 values.
void cut_into_pieces(Json message, const PieceSink& sink);

// For the receiver, which trusts no piece: how many values lie on the stack after this one, when `depth` lay
// there before. 0 ends a message. Nothing for a piece that is too large or out of place.
std::optional<std::size_t> depth_after_piece(std::size_t depth, std::string_view step, const Json& value);

}  // namespace qv::host
