// mpv's frames, drawn by mpv itself to wherever the player wants them.
//
//     QV_TRY(auto renderer, MpvRenderer::create(mpv, signal, device));
//     signal.wait(…);
//     if (renderer->has_new_frame()) {
//         QV_TRY(auto canvas, swap_chain->begin());
//         QV_TRY(renderer->draw(canvas, swap_chain->format()));
//         QV_TRY(swap_chain->present());
//         renderer->shown();
//     }
//
// Everything here belongs to one thread, which asks nothing else of mpv: it would wait for itself. With a
// graphics card mpv's core waits for this thread while it takes a screenshot. So `has_new_frame`, which draws
// that, is to be called soon after each notification, also while nobody sees the window; and this thread must
// wait for nobody who may be asking mpv.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/descriptor.h"
#include "platform/graphics.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/mpv/software_filters.h"
#include "src/windows/pace/render_signal.h"
#include "src/windows/render/software_renderer.h"

namespace qv::windows {

// What mpv says of the frame that it has ready.
struct NextFrame {
    bool repeated = false;            // the same as the one before
    bool follows_display = false;     // it is due with the next vsync, not at a time of its own
    platform::Clock::time_point due;  // that time; long ago for a frame that has none
};

class MpvRenderer {
public:
    // Draws with `device`, which this thread has in use until the renderer is gone, or in memory without one.
    // From now on `signal` is notified whenever mpv may have a frame. There is one renderer for a core at a
    // time.
    static Result<std::unique_ptr<MpvRenderer>> create(Mpv& mpv, RenderSignal& signal,
                                                       platform::GraphicsDevice* device);
    // Ends the film's picture when one is playing.
    ~MpvRenderer();
    MpvRenderer(const MpvRenderer&) = delete;
    MpvRenderer& operator=(const MpvRenderer&) = delete;

    // Whether mpv has a frame that nobody has drawn or skipped yet. Does first what mpv's core waits for.
    bool has_new_frame();
    // Whether the last `has_new_frame` came too late for one: mpv waits 200 ms. `draw` still draws it.
    bool missed_frame() const { return missed_frame_; }
    NextFrame next() const;

    // Draws the newest frame, once more when there is none newer, with black around it where its shape
    // differs from the canvas. Does not wait until the frame is due.
    Result<Drawn> draw(const platform::Canvas& canvas, platform::PixelFormat format);
    // Takes the newest frame without drawing it.
    void skip();
    // To be called after each frame drawn or skipped, once it is on its way to the display: mpv's vsync.
    void shown();

    // For any thread but this one: frames decoded from now on pass the filters that the film needs.
    void update_filters();

private:
    MpvRenderer(const Mpv& mpv, RenderSignal& signal) : mpv_(mpv), lib_(mpv.lib()), signal_(signal) {}

    static void on_update(void* renderer);
    Result<> open_in_memory();
    Result<> open_with(platform::GraphicsDevice& device);
    Result<> open(const char* api, std::vector<mpv_render_param> parameters);
    mpv_render_frame_info next_info() const;
    int draw_with_device(const platform::Canvas& canvas, platform::PixelFormat format);

    const Mpv& mpv_;
    const LibMpv& lib_;
    RenderSignal& signal_;
    std::atomic<platform::Clock::time_point> called_at_{};  // by mpv, first since the last `has_new_frame`
    bool missed_frame_ = false;
    bool left_frame_ = false;  // the last `has_new_frame` found one, and nobody has drawn or skipped it
    mpv_render_context* context_ = nullptr;
    platform::Descriptor render_node_;  // with a device, for direct hardware decoding
    // In memory alone.
    std::unique_ptr<SoftwareRenderer> software_;
    std::unique_ptr<SoftwareFilters> filters_;
};

}  // namespace qv::windows
