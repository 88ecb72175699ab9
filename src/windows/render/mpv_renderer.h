// mpv's frames, drawn by mpv itself to wherever the player wants them.
//
//     QV_TRY(auto renderer, MpvRenderer::create(mpv, signal, device));
//     signal.wait(…);
//     if (renderer->has_new_frame()) {
//         QV_TRY(auto canvas, swap_chain->begin());
//         QV_TRY(renderer->draw(canvas, swap_chain->format(), Until::drawn));
//         QV_TRY(swap_chain->present());
//         renderer->shown();
//     }
//
// Everything here belongs to one thread, which asks nothing else of mpv: it would wait for itself.
#pragma once

#include <memory>

#include "base/result.h"
#include "platform/graphics.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/pace/render_signal.h"

namespace qv::windows {

// What mpv says of the frame that it has ready.
struct NextFrame {
    bool repeated = false;         // the same as the one before
    bool follows_display = false;  // it is due with the next vsync, not at a time of its own
};

// When drawing is over: at once, or when mpv wants the frame on the screen.
enum class Until : bool { drawn, due };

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

    // Whether mpv has a frame that nobody has drawn or skipped yet.
    bool has_new_frame();
    NextFrame next() const;

    // Draws the newest frame, once more when there is none newer, with black around it where its shape
    // differs from the canvas.
    Result<> draw(const platform::Canvas& canvas, platform::PixelFormat format, Until until);
    // Takes the newest frame without drawing it.
    void skip();
    // To be called after each frame drawn or skipped, once it is on its way to the display: mpv's vsync.
    void shown();

private:
    MpvRenderer(const LibMpv& lib, mpv_render_context* context, bool in_memory)
        : lib_(lib), context_(context), in_memory_(in_memory) {}

    const LibMpv& lib_;
    mpv_render_context* const context_;
    const bool in_memory_;
};

}  // namespace qv::windows
