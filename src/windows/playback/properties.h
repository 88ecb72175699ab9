// The interface's way to mpv's properties and commands. Any thread may call these; the errors are worded for
// the interface. Without a running core all of them fail with "mpv is not initialized".
#pragma once

#include <string>

#include "base/json.h"
#include "base/result.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

// `format` says what kind of value is wanted (mpv_format_of).
Result<Json> get_mpv_property(PlayerState& player, const std::string& name, const std::string& format);

// Null sets the empty text. A player that was started muted stays so and reports success. What changes the
// picture is kept for previews as well (PlayerState::picture_options).
Result<> set_mpv_property(PlayerState& player, const std::string& name, const Json& value);

// Runs one of mpv's input commands, such as "seek" with [10, "absolute"], and returns when mpv has accepted
// it. Arguments that are null are left out. A player that was started muted drops commands that would be
// heard.
Result<> run_mpv_command(PlayerState& player, const std::string& name, const JsonArray& arguments);

}  // namespace qv::windows
