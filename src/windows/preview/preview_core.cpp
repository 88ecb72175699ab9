#include "src/windows/preview/preview_core.h"

#include <algorithm>
#include <utility>

#include "platform/heap.h"
#include "platform/threads.h"
#include "src/windows/playback/neighbour_files.h"
#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

using platform::Clock;

constexpr std::chrono::seconds render_context_timeout(5);

}  // namespace

Result<std::unique_ptr<PreviewCore>> PreviewCore::start(std::shared_ptr<const LibMpv> lib,
                                                        const std::string& source,
                                                        const PreviewCoreOptions& options,
                                                        const PreviewCoreLinks& links) {
    QV_TRY(refuse_nul(source));
    std::unique_ptr<PreviewCore> core(new PreviewCore());
    QV_TRY(core->mpv_, create_preview_mpv(std::move(lib), options));
    Mpv& mpv = *core->mpv_;
    core->initialised_ = Clock::now();
    QV_TRY(core->renderer_,
           PreviewRenderer::start(mpv, options, core->started_ + render_context_timeout, links.cancel));
    core->render_ready_ = Clock::now();
    core->control_ = std::make_unique<PreviewControl>(mpv, *core->renderer_, core->requests_, options,
                                                      links.known_kinds, links.sink);
    QV_TRY(
        core->control_thread_,
        platform::start_thread("mpv-preview-control", [control = core->control_.get()] { control->run(); }));
    QV_TRY(platform::check_for_free_thread());  // mpv would wait for one
    keep_core_from_servers(mpv, source);
    const int code = mpv.command({"loadfile", source.c_str()});
    if (code < 0) return fail("loadfile: " + mpv.lib().error_text(code));
    return core;
}

PreviewCore::~PreviewCore() {
    if (!mpv_) return;
    const auto began = Clock::now();
    stop();
    control_thread_ = {};
    control_.reset();
    renderer_.reset();
    mpv_.reset();
    platform::release_free_memory();
    trace_preview("closed in {:.1f} ms after {:.1f} s", in_ms(Clock::now() - began),
                  in_seconds(Clock::now() - started_));
}

Result<Clock::duration> PreviewCore::wait_for_first_frame(platform::Deadline deadline,
                                                          const std::stop_token& cancel) {
    QV_TRY(const auto at, requests_.wait_for_first_frame(deadline, cancel));
    return at - started_;
}

FrameRequest PreviewCore::request_frame(double position) {
    // mpv would count a negative time from the film's end.
    const FrameRequest request = requests_.submit(std::max(position, 0.0));
    mpv_->lib().mpv_wakeup(mpv_->handle());
    return request;
}

Result<ExactFrame> PreviewCore::frame_at(double position, std::chrono::seconds timeout) {
    return wait_for(request_frame(position), timeout);
}

void PreviewCore::stop() {
    requests_.close();
    mpv_->lib().mpv_wakeup(mpv_->handle());
}

}  // namespace qv::windows
