// Why a link did not open, as yt-dlp or the network has it: mpv's events tell no more than that it did not.
// The reason is in mpv's log alone.
#pragma once

#include <memory>
#include <string>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

bool has_failed_to_open(const mpv_event_end_file& end);

// To be called before mpv opens the link. Null when there is no log, which is noted in the player's own.
std::unique_ptr<Mpv> listen_to_errors(const Mpv& mpv);

// The cause where an HLS film's segments are refused and the server gives no reason.
constexpr const char* no_segments = "none of its segments can be played";

// A few words such as "Connection refused", or "" when nobody gave a reason. Also of an HLS film whose
// segments are refused: mpv takes that for a list of films. "" if the film did open.
std::string cause_of_failure(const Mpv& log, const mpv_event_end_file& end);

}  // namespace qv::windows
