#include "src/commands/player/audio_output_commands.h"

#include <memory>
#include <optional>
#include <utility>

#include "host/module.h"
#include "platform/audio_outputs.h"
#include "platform/locked.h"
#include "platform/log.h"

namespace qv::commands {
namespace {

void watch_audio_output(const std::shared_ptr<platform::Locked<Json>>& known) {
    const auto started =
        platform::follow_default_audio_output([known](const std::optional<platform::AudioOutput>& output) {
            Json device;
            if (output) device = JsonObject{{"id", output->id}, {"name", output->name}};
            known->set(device);
            host::emit_module_event("mpv", "audio-output", std::move(device));
        });
    if (!started) {
        platform::log_line("[audio-output] could not start the watcher: {}", started.error().message());
    }
}

}  // namespace

void add_audio_output_commands(Commands& commands) {
    auto known = std::make_shared<platform::Locked<Json>>();
    commands.implement("mpv", "audioOutputDefault", [known, watching = false]() mutable {
        if (!std::exchange(watching, true)) watch_audio_output(known);
        return known->get();
    });
}

}  // namespace qv::commands
