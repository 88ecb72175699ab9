// Previews: the interface wants to show the very picture that a film has at some time, without seeking there.
//
// The interface calls `previewFrame` and hears the outcome later, as the event "preview" of the module "mpv":
//
//     {"id":7,"ok":true,"value":61.36}      {"id":8,"ok":false,"error":"mpv is not initialized"}
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "base/result.h"
#include "src/windows/layer_target.h"

namespace qv::windows {

class Mpv;
struct PlayerState;

struct PreviewRequest {
    double id = 0;        // the interface's own, for the answer
    std::string source;   // a path or link
    std::string playing;  // the interface's text for the film that plays
    double position = 0;  // in seconds
    std::int64_t width = 0;
    bool force = false;  // also where exact pictures turned out to take too long
    double budget_ms = 0;
};

// Shows the picture in the colours of `target` and gives the film's time that it belongs to. `playback` is
// the running core, whose options the preview shares. On a thread of its own for each request; several may
// run.
using PreviewHost =
    std::function<Result<double>(const PreviewRequest& request, const LayerTarget& target, Mpv& playback)>;

// Returns at once. Exactly one event answers each request.
void start_preview_thread(const std::shared_ptr<PlayerState>& player, PreviewRequest request);

}  // namespace qv::windows
