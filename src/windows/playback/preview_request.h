// Previews: the interface wants to show the very frame that a film has at some time, without seeking there.
//
// The interface calls `previewFrame` and hears the outcome later, as the event "preview" of the module "mpv":
//
//     {"id":7,"ok":true,"value":61.36}      {"id":8,"ok":false,"error":"mpv is not initialized"}
#pragma once

#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>

#include "base/result.h"
#include "src/windows/tonemap/layer_target.h"

namespace qv::windows {

class Mpv;
struct PlayerState;

struct PreviewRequest {
    double id = 0;        // the interface's own, for the answer
    std::string source;   // a path or link; the command calls it `path`
    std::string playing;  // the interface's text for the film that plays; the command calls it `source`
    double position = 0;  // in seconds
    std::int64_t width = 0;
    bool force = false;  // also where exact frames turned out to take too long
    double budget_ms = 0;
    // Taken at the call, which the request's thread may run long after.
    std::uint64_t order = 0;  // rises from call to call
    std::stop_token film;     // PreviewHost::film
};

// What shows previews, with a core of its own. Any thread may call any of this.
class PreviewHost {
public:
    virtual ~PreviewHost() = default;

    // Shows the frame in the colours of `target` and returns the film's time that it belongs to. `playback`
    // is the running core; the options to share with it are in PlayerState::picture_options. Each request
    // comes on a thread of its own, and several may run.
    virtual Result<double> show(const PreviewRequest& request, const LayerTarget& target, Mpv& playback) = 0;

    // The viewer has changed how the picture looks. Without a preview there is nothing to do.
    virtual void set_option(const std::string& name, const std::string& value) = 0;

    // Stopped by the next `release`. Never waits.
    virtual std::stop_token film() = 0;

    // Another film is about to begin, or playback ends, which waits for every `show`: those that were asked
    // for until now must return, and open nothing any more. Lets go of the file and the decoder.
    virtual void release() = 0;
};

// Returns at once. Exactly one event answers each request.
void start_preview_thread(const std::shared_ptr<PlayerState>& player, PreviewRequest request);

}  // namespace qv::windows
