// Where the desktop's sound comes out.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/result.h"

namespace qv::platform {

struct AudioOutput {
    std::string id;    // the sound server's name for it, which mpv knows as "pulse/" and the id
    std::string name;  // the one for people; the id where it has none
    bool operator==(const AudioOutput&) const = default;
};

// Reports the default output as soon as it is known and again whenever it changes, be it only its name;
// nothing while there is none. That happens on a thread of its own that lasts as long as the process and
// sleeps between the changes. Returns at once.
Result<> follow_default_audio_output(std::function<void(std::optional<AudioOutput> output)> report);

}  // namespace qv::platform
