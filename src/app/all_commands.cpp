#include "src/app/all_commands.h"

#include <utility>

#include "src/commands/file_commands.h"
#include "src/commands/guest_commands.h"
#include "src/commands/log_commands.h"
#include "src/commands/playback_commands.h"
#include "src/commands/statistics_commands.h"
#include "src/commands/update_commands.h"

namespace qv::app {

commands::Commands all_commands(commands::Launch launch,
                                const std::shared_ptr<windows::PlayerState>& player) {
    commands::Commands commands;
    add_file_commands(commands, player);
    add_log_commands(commands);
    add_player_commands(commands, std::move(launch));
    add_guest_commands(commands);
    add_playback_commands(commands, player);
    add_statistics_commands(commands, player);
    add_update_commands(commands, player);
    return commands;
}

}  // namespace qv::app
