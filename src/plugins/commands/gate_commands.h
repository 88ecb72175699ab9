// The commands of "plugins" that concern the network: origins and pins, films, pictures and finding intros.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"

namespace qv::media {
struct MediaServices;
}

namespace qv::plugins {

class Gate;

void add_gate_commands(commands::Commands& commands, const std::shared_ptr<Gate>& gate,
                       const std::shared_ptr<media::MediaServices>& media);

}  // namespace qv::plugins
