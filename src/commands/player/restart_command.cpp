#include "src/commands/player/restart_command.h"

#include <string>

#include "platform/processes.h"
#include "platform/program.h"
#include "src/guests/guest_folder.h"
#include "src/home/folders.h"
#include "src/update/state/updates.h"

namespace qv::commands {
namespace {

// The new run waits until this one has ended.
Result<> start_successor() {
    QV_TRY(const auto program, platform::program_path());
    platform::Command command{.program = program, .life = platform::Life::on_its_own};
    command.environment = {{"QV_AFTER_EXIT", std::to_string(platform::process_id())}};
    QV_TRY(const auto started, platform::start_program(command));
    if (!home::guest_dir_env_is_set()) return {};
    // A guest window's folder is deleted as soon as the process that it names has ended.
    auto handed_over = guests::write_guest_pid_file(home::resolve_data_dir(), started.process.id());
    if (!handed_over) started.process.kill();
    return handed_over;
}

Result<> restart(update::Updates& updates) {
    if (!updates.apply_update_for_restart()) QV_TRY(with_context(start_successor(), "restart"));
    updates.post_close_for_update();
    return {};
}

}  // namespace

void add_restart_command(Commands& commands, const std::shared_ptr<update::Updates>& updates) {
    commands.implement("mpv", "restart", [updates] { return restart(*updates); });
}

}  // namespace qv::commands
