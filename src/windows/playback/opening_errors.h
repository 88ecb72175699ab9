// Why a link did not open, as yt-dlp or the network has it: mpv's events tell no more than that it did not.
// The reason is in mpv's log alone.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

bool has_failed_to_open(const mpv_event_end_file& end);

// To be called before mpv opens the link. Null when there is no log, which is noted in the player's own.
std::unique_ptr<Mpv> listen_to_errors(const Mpv& mpv);

// In an HLS segment's place, a list is a television channel's, or that of another quality.
bool is_named_as_list(std::string_view address);

struct OpeningFailure {
    std::string cause;  // a few words such as "Connection refused", or "" when nobody gave a reason
    // Where an HLS film's segments are refused, mpv takes it for a list of films, and this is the address of
    // one. Else "".
    std::string segment;

    void hide_words();  // yt-dlp may name the film
};
// All is "" if the link did open.
OpeningFailure failure_of(const Mpv& log, const mpv_event_end_file& end);

}  // namespace qv::windows
