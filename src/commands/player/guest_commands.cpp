#include "src/commands/player/guest_commands.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "src/guests/guest_changes.h"
#include "src/guests/new_window.h"
#include "src/guests/waiting_changes.h"
#include "src/guests/window_requests.h"

namespace qv::commands {

void add_guest_commands(Commands& commands) {
    commands.implement("mpv", "openWindow",
                       [](std::vector<std::string> paths) { return guests::launch_guest_window(paths); });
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
