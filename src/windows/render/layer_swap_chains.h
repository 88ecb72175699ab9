// The chains that the drawing thread fills, one at a time, and when the window moves on to the next.
//
//     LayerSwapChains chains(player, device);
//     QV_TRY(auto* chain, chains.chain());
//     if (chain) {
//         … draw into chain->begin(), chain->present() …
//         chains.hand_over();
//     }
//
// A chain is replaced when its place has another size and has stopped changing, and when the display wants
// other colours. In the second case the window keeps the old chain until mpv draws in the new colours.
// Belongs to the drawing thread.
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
    // Without a device the chains lie in memory and show SDR alone.
    LayerSwapChains(PlayerState& player, platform::GraphicsDevice* device);
    // The window shows no picture any more.
    ~LayerSwapChains();
    LayerSwapChains(const LayerSwapChains&) = delete;
    LayerSwapChains& operator=(const LayerSwapChains&) = delete;

    // Where the next picture belongs; nullptr while nobody could see it.
    Result<platform::SwapChain*> chain();
    // After each picture presented: shows the chain when its time has come.
    void hand_over();

    // When the film's present picture should be drawn once more, though nobody asks for it.
    std::optional<platform::Clock::time_point> redraw_at() const;

private:
    using Time = platform::Clock::time_point;

    LayerKind wanted_kind() const;
    Result<> make(platform::Size size, platform::Size place, LayerKind kind);
    Time colours_ready_at() const;

    PlayerState& player_;
    platform::GraphicsDevice* const device_;
    std::shared_ptr<platform::SwapChain> chain_;
    platform::Size place_;  // for which the chain was made
    LayerKind kind_ = LayerKind::undecided;
    bool shown_ = false;
    std::optional<Time> new_colours_since_;  // while the window still shows the chain of the old ones
    std::optional<Time> settles_at_;         // while the chain's size is an older one than its place's
    bool visible_ = false;
};

// How many pixels a picture gets in a place of this size. In the routes that leave the last step to the
// window they are no more than the film has.
platform::Size chain_size(OutputRoute route, platform::Size place, platform::Size film);

}  // namespace qv::windows
