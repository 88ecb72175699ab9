#include "src/commands/player/guest_commands.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "src/guests/guest_changes.h"
#include "src/guests/new_window.h"
#include "src/guests/waiting_changes.h"
#include "src/guests/window_requests.h"
#include "src/media/cache/moved_films.h"
#include "src/media/private_media.h"
#include "src/windows/playback/place_files.h"

namespace qv::commands {
namespace {

// A window does not hear what is hidden in this one, and may have kept the place in such a film.
void forget_private_places() {
    media::PrivateMediaList list = media::private_media();
    if (const auto filter = media::forgotten_source_filter(list))
        windows::forget_places(filter, media::files_of_moved_films(std::move(list)));
}

}  // namespace

void add_guest_commands(Commands& commands) {
    commands.implement("mpv", "openWindow", [](std::vector<std::string> paths) {
        return guests::launch_guest_window(paths, forget_private_places);
    });
    commands.implement("mpv", "takeWindowRequests", [] { return guests::window_requests().take(); });
    commands.implement("mpv", "answerWindowRequest", [](std::uint32_t id, std::string error) {
        guests::window_requests().answer(id, std::move(error));
    });
    commands.implement_in_two_steps("mpv", "saveGuestChanges", [](std::string changes) {
        return guests::send_guest_changes(std::move(changes));
    });
    commands.implement("mpv", "saveGuestChangesNow", [](std::string changes) {
        return guests::save_guest_changes_now(std::move(changes));
    });
    commands.implement("mpv", "takeGuestChanges", [] { return guests::take_guest_changes(); });
}

}  // namespace qv::commands
