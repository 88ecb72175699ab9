// `audioOutputDefault` and the event "audio-output": the desktop's default output as {"id", "name"}, or null.
// The first call starts the watcher, so it mostly answers null and the event follows. mpv's own output is
// left alone.
#pragma once

#include "src/commands/registry/commands.h"

namespace qv::commands {

void add_audio_output_commands(Commands& commands);

}  // namespace qv::commands
