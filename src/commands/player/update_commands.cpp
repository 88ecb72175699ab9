#include "src/commands/player/update_commands.h"

#include <string>

#include "platform/processes.h"
#include "platform/program.h"
#include "src/home/logs/updater_log.h"

namespace qv::commands {
namespace {

// The new run waits until this one has ended.
Result<> start_successor() {
    QV_TRY(const auto program, platform::program_path());
    platform::Command command{.program = program, .life = platform::Life::on_its_own};
    command.environment = {{"QV_AFTER_EXIT", std::to_string(platform::process_id())}};
    QV_TRY(platform::start_program(command));
    return {};
}

Result<> restart(windows::PlayerState& player) {
    QV_TRY(with_context(start_successor(), "restart"));
    home::append_update_log("closing the window for the update");
    if (host::Window* window = player.window) window->window().request_close();
    return {};
}

}  // namespace

void add_update_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player) {
    commands.implement("mpv", "restart", [player] { return restart(*player); });
}

}  // namespace qv::commands
