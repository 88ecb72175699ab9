// The viewer's choice between HDR where the display can show it, and SDR for everything.
//
// It is made with mpv's option `target-colorspace-hint`: "no" is SDR for everything.
#pragma once

#include <string_view>

#include "src/windows/playback/core_threads.h"

namespace qv::windows {

inline constexpr const char* hdr_choice_option = "target-colorspace-hint";

// For the log.
std::string_view hdr_choice_text(bool sdr);

// Takes over a new value of the option; an empty one changes nothing.
void choose_hdr(PlayerState& player, std::string_view value);

// Takes over what somebody else has set in mpv.
void follow_hdr_choice(const CoreTask& task);

}  // namespace qv::windows
