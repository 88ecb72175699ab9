#include "src/windows/playback/kept_place.h"

#include "src/media/private_media.h"
#include "src/windows/playback/picture_control.h"

namespace qv::windows {

void restore_kept_place(const Mpv& mpv) {
    if (media::may_play_private_media(mpv.text("path").value_or("")))
        mpv.set_property("file-local-options/save-position-on-quit", "no");
    // Else "start" is the viewer's own, for all films.
    const bool is_for_film = mpv.flag("option-info/start/set-locally") && mpv.text("start") != "none";
    // It may also come from whoever opens the film, and of a private one nothing is to stay.
    const bool may_stay = !media::may_have_opened_private_media();
    const char* command[] = {"write-watch-later-config", nullptr};
    if (is_for_film && may_stay && mpv.flag("resume-playback")) mpv.lib().mpv_command(mpv.handle(), command);
}

void forget_place_in_list(const Mpv& mpv) {
    const char* command[] = {"delete-watch-later-config", nullptr};
    // The viewer may have left a link while yt-dlp searched for the film.
    const bool is_gone = !mpv.flag("playback-abort");
    if (is_gone && mpv.text("playlist-count") != "1" && mpv.flag("resume-playback"))
        mpv.lib().mpv_command(mpv.handle(), command);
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
