// The start of the picture's glide into fullscreen and out of it; Placement (src/windows/layer/placement.h)
// does the rest.
//
// A picture that the interface has laid out itself may need a span for it: one swap chain for both boxes.
// While that lasts, the lengths in mpv's `glsl-shader-opts` are scaled to it.
#pragma once

#include <chrono>
#include <mutex>
#include <optional>
#include <string>

#include "host/window.h"
#include "src/windows/playback/player_state.h"

namespace qv::windows {

// The glide's length: QVUI_FS_ANIM, read at each call. 0 when there is to be none.
std::chrono::milliseconds fs_animation_length(OutputRoute route);

// Any thread but the window's. It must outlive the window's loop.
class FullscreenGlide {
public:
    FullscreenGlide(PlayerState& player, host::Window& window);

    // Just before the window becomes fullscreen. False while no picture is placed.
    bool record_fs_enter(std::chrono::milliseconds duration);
    // Before it leaves fullscreen, which it should do after `duration`. Whether the glide has begun.
    bool start_fs_exit(std::chrono::milliseconds duration);
    // `unit` as in PictureShape.
    void set_laid_out(double unit);

private:
    struct ShaderOptions {
        std::string base;
        std::string applied;
    };

    std::optional<platform::Size> monitor_size() const;
    void lay_out_fs_span(platform::Size other);
    void restore_span_shader_opts();

    PlayerState& player_;
    host::Window& window_;
    std::mutex span_mutex_;  // makes those who change the span take turns, and guards what follows
    std::optional<ShaderOptions> options_;
};

}  // namespace qv::windows
