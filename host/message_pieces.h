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

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace qv::host {

using PieceSink = std::function<void(std::string_view step, Json value)>;

// No piece has more than about 32 KiB of text, 1,000 values or 64 levels.
void cut_into_pieces(Json message, const PieceSink& sink);

// For the receiver, which trusts no piece: follows the stack machine by the kinds of its values.
class PieceChecker {
public:
    // False for a piece that is too large, out of place or of the wrong kind. None may follow it.
    bool accept(std::string_view step, const Json& value);
    bool is_between_messages() const { return stack_.empty(); }

private:
    enum class Kind : std::uint8_t { text, array, object, other };
    bool top_is(Kind kind) const { return !stack_.empty() && stack_.back() == kind; }

    std::vector<Kind> stack_;
};

}  // namespace qv::host
