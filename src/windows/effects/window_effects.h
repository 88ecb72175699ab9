// All that moves, sizes and covers the window and its picture, joined to the window's events.
//
//     auto& effects = WindowEffects::install(player, window);      // once, on the window's thread
//
// The window keeps it, and so it lives until the process ends.
#pragma once

#include <memory>

#include "host/window.h"
#include "src/windows/effects/fullscreen_glide.h"
#include "src/windows/morph/window_morph.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/rz/synthetic_pointer.h"
#include "src/windows/rz/window_sizing.h"

namespace qv::windows {

class WindowEffects final : public host::WindowFilter {
public:
    static WindowEffects& install(std::shared_ptr<PlayerState> player, host::Window& window);

    bool pass(const platform::WindowEvent& event) override;
    void frame(const platform::ShownFrame& frame) override;

    // Each says which thread may use it.
    host::Window& window() { return window_; }
    FullscreenGlide& glide() { return glide_; }
    WindowMorph& morph() { return morph_; }
    SyntheticPointer& pointer() { return pointer_; }

private:
    WindowEffects(std::shared_ptr<PlayerState> player, host::Window& window);
    void watch_glass();
    bool window_resized(const platform::Resized& resized);
    void window_moved(platform::Point position);

    const std::shared_ptr<PlayerState> player_;
    host::Window& window_;
    FullscreenGlide glide_;
    WindowMorph morph_;
    WindowSizing sizing_;
    SyntheticPointer pointer_;
    double scale_;  // of the desktop, as last reported
};

}  // namespace qv::windows
