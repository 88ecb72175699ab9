#include "src/app/all_commands.h"

#include <utility>

namespace qv::app {

commands::Commands all_commands(commands::Launch launch) {
    commands::Commands commands;
    add_player_commands(commands, std::move(launch));
    return commands;
}

}  // namespace qv::app
