#include "src/windows/playback/kept_place.h"

#include <fmt/core.h>

#include <cstdint>
#include <string>

#include "src/media/private_media.h"
#include "src/windows/playback/picture_control.h"

namespace qv::windows {

namespace {

constexpr const char* keeps_new_place = "file-local-options/save-position-on-quit";

// Whether the film that this thread's core opens would get a new place if it were not private.
thread_local bool is_withheld = false;
// Its number in the playlist.
thread_local std::int64_t number_in_list = 0;

bool is_private(const Mpv& mpv) { return media::may_play_private_media(mpv.text("path").value_or("")); }

}  // namespace

void restore_kept_place(const Mpv& mpv) {
    number_in_list = mpv.integer("playlist-playing-pos");
    is_withheld = mpv.flag("save-position-on-quit") && is_private(mpv);
    if (is_withheld) mpv.set_property(keeps_new_place, "no");
    // Else "start" is the viewer's own, for all films.
    const bool is_for_film = mpv.flag("option-info/start/set-locally") && mpv.text("start") != "none";
    // It may also come from whoever opens the film, and of a private one nothing is to stay.
    const bool may_stay = !media::may_have_opened_private_media();
    const char* command[] = {"write-watch-later-config", nullptr};
    if (is_for_film && may_stay && mpv.flag("resume-playback")) mpv.lib().mpv_command(mpv.handle(), command);
}

void allow_new_place(const Mpv& mpv) {
    if (is_withheld && !is_private(mpv)) mpv.set_property(keeps_new_place, "yes");
}

void forget_place_in_list(const Mpv& mpv, const mpv_event_end_file& end) {
    if (end.error != MPV_ERROR_LOADING_FAILED && end.error != MPV_ERROR_UNKNOWN_FORMAT) return;
    // This is no film's name where there is no list, or the film has another number in it by now; and where
    // the viewer has mpv ignore all places. mpv logs the text as it stands here, without the name.
    const std::string film = fmt::format(
        "${{?playlist-count==1:!}}${{!playlist/{0}/id=={1}:!}}${{?resume-playback==no:!}}"
        "${{playlist/{0}/filename}}",
        number_in_list, end.playlist_entry_id);
    const char* command[] = {"expand-properties", "delete-watch-later-config", film.c_str(), nullptr};
    mpv.lib().mpv_command_async(mpv.handle(), picture_control_observer, command);
}

void release_kept_place(const Mpv& mpv) {
    // This is no film's name where the film had no place, since another window may have kept one meanwhile;
    // where the viewer has left the film by now; and where he has mpv ignore all places.
    const char* forget[] = {"expand-properties", "delete-watch-later-config",
                            "${!option-info/start/set-locally==yes:!}${?playback-abort==yes:!}"
                            "${?resume-playback==no:!}${path}",
                            nullptr};
    const char* leave_start[] = {"change-list", "file-local-options/watch-later-options", "remove", "start",
                                 nullptr};
    // Under this number the answers are not for the interface.
    for (const char** command : {forget, leave_start})
        mpv.lib().mpv_command_async(mpv.handle(), picture_control_observer, command);
}

}  // namespace qv::windows
