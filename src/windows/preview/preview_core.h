// A second core of mpv that holds one film paused and returns the exact frame at any time.
//
//     QV_TRY(auto core, PreviewCore::start(lib, path, options));
//     QV_TRY(core->wait_for_first_frame(8s));
//     QV_TRY(const ExactFrame frame, core->frame_at(61.4, 10s));
//
// Any thread. Destroying it waits for its threads and for mpv, so never do that under a lock.
#pragma once

#include <chrono>
#include <memory>
#include <stop_token>
#include <string>
#include <thread>

#include "src/windows/preview/preview_control.h"

namespace qv::windows {

// What a core is connected to.
struct PreviewCoreLinks {
    FrameSink sink;
    std::shared_ptr<KindVerdicts> known_kinds = std::make_shared<KindVerdicts>();
    std::stop_token cancel;  // ends the waits of the start
};

class PreviewCore {
public:
    // Returns when the film has begun to load.
    static Result<std::unique_ptr<PreviewCore>> start(std::shared_ptr<const LibMpv> lib,
                                                      const std::string& source,
                                                      const PreviewCoreOptions& options,
                                                      const PreviewCoreLinks& links = {});
    ~PreviewCore();

    // Returns how long that frame took from the start.
    Result<platform::Clock::duration> wait_for_first_frame(platform::Deadline deadline,
                                                           const std::stop_token& cancel = {});

    // Asks without waiting.
    FrameRequest request_frame(double position);
    // Fails as FrameRequests::wait_for does.
    Result<ExactFrame> wait_for(const FrameRequest& request, std::chrono::seconds timeout) {
        return requests_.wait_for(request, timeout);
    }
    // Both in one.
    Result<ExactFrame> frame_at(double position, std::chrono::seconds timeout);
    // Ends all requests, now and later. Does not wait.
    void stop();

    bool failed() const { return requests_.failed(); }
    Judgement judgement() const { return control_->judgement(); }
    const Mpv& mpv() const { return *mpv_; }
    PreviewRenderer& renderer() { return *renderer_; }
    platform::Clock::duration init_time() const { return initialised_ - started_; }
    platform::Clock::duration render_context_time() const { return render_ready_ - initialised_; }

private:
    PreviewCore() = default;

    const platform::Clock::time_point started_ = platform::Clock::now();
    platform::Clock::time_point initialised_;
    platform::Clock::time_point render_ready_;

    FrameRequests requests_;
    // Each uses those before it.
    std::unique_ptr<Mpv> mpv_;
    std::unique_ptr<PreviewRenderer> renderer_;
    std::unique_ptr<PreviewControl> control_;
    std::jthread control_thread_;
};

}  // namespace qv::windows
