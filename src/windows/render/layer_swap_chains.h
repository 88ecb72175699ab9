// The swap chains that the render thread fills, one at a time, and when the window moves on to the next.
//
//     LayerSwapChains swap_chains(player, device);
//     QV_TRY(auto* swap_chain, swap_chains.swap_chain());
//     if (swap_chain) {
//         … draw into swap_chain->begin(), swap_chain->present() …
//         swap_chains.hand_over();
//     }
//
// A swap chain is replaced when its place has another size and has stopped changing, and when the display
// wants other colours. In the second case the window keeps the old swap chain until mpv draws in the new
// colours. Belongs to the render thread.
#pragma once

#include <memory>
#include <optional>

#include "platform/clock.h"
#include "platform/graphics.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/tonemap/layer_target.h"

namespace qv::windows {

class LayerSwapChains {
public:
    // Without a device the swap chains lie in memory and show SDR alone.
    LayerSwapChains(PlayerState& player, platform::GraphicsDevice* device);
    // The window shows no picture any more.
    ~LayerSwapChains();
    LayerSwapChains(const LayerSwapChains&) = delete;
    LayerSwapChains& operator=(const LayerSwapChains&) = delete;

    // Where the next frame belongs; nullptr while nobody could see it, or while the route keeps no swap
    // chain.
    Result<platform::SwapChain*> swap_chain();
    // After each frame presented: shows the swap chain when its time has come.
    void hand_over();
    // The swap chain has the colours of the one in the window, or is that one.
    bool has_shown_colours() const { return !new_colours_since_; }
    // It is new, and goes into the window with its first frame.
    bool needs_first_frame() const { return !shown_ && has_shown_colours(); }

    // When the film's present frame should be drawn once more, though nobody asks for it.
    std::optional<platform::Clock::time_point> redraw_at() const;

private:
    using Time = platform::Clock::time_point;

    LayerKind wanted_kind() const;
    void release();
    Result<> make(platform::Size size, LayerKind kind);
    Time colours_ready_at() const;

    PlayerState& player_;
    platform::GraphicsDevice* const device_;
    const bool releases_when_idle_;
    std::shared_ptr<platform::SwapChain> swap_chain_;
    LayerKind kind_ = LayerKind::undecided;
    bool shown_ = false;
    std::optional<Time> new_colours_since_;  // while the window still shows the old ones
    std::optional<Time> settles_at_;         // while its place has a newer size
    bool visible_ = false;
};

// How many pixels a frame gets in a place of this size. In the routes that leave the last step to the
// window they are no more than the film has.
platform::Size swap_chain_size(OutputRoute route, platform::Size place, platform::Size film);

}  // namespace qv::windows
