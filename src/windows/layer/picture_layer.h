// The film's picture in the window: it stands where the interface puts the element "video".
//
// The interface's side: the host reports where the element lies (host/window.h).
//
//     window.provide_layer("video", [player] { return player->layer.video_layer_factory(); });
//
// The render thread's side: it fills swap chains (platform/graphics.h) and shows them here.
//
//     if (auto place = player.layer.wanted()) {
//         … a swap chain of place->size, filled and presented …
//         player.layer.show(swap_chain, place->size);
//     }
//
// Whatever moves, covers or animates the picture changes its placement in here, under this one lock, so that
// the window never shows half of a change.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "host/window.h"
#include "platform/clock.h"
#include "platform/composition.h"
#include "platform/geometry.h"
#include "src/windows/pace/render_signal.h"

namespace qv::windows {

struct LayerCounts {
    std::uint32_t attaches = 0;
    std::uint32_t places = 0;
    std::uint32_t hides = 0;
    bool no_composition = false;  // the window can show no pictures
};

// The place for a picture, in pixels.
struct PicturePlace {
    platform::Size size;
    platform::Clock::time_point resized_at;  // long ago, unless its size has changed before the viewer's eyes
};

// Any thread.
class PictureLayer {
public:
    // Notifies `render_signal` when the picture is wanted in another size.
    explicit PictureLayer(RenderSignal& render_signal) : render_signal_(render_signal) {}

    // --- The interface's side ---

    // What the host reports, handed on to this object, which must outlive the window.
    std::unique_ptr<host::Layer> video_layer_factory();
    void attach_layer(const host::LayerSite& site);
    void place_layer(const std::optional<host::Place>& place);
    // The window has shown a frame: it can be seen again when it was minimised.
    void layer_page_frame();

    LayerCounts counts() const;

    // --- The render thread's side ---

    // Where the next frame will be seen. Nothing while nobody could see it.
    std::optional<PicturePlace> wanted() const;

    // Shows a swap chain, which has a frame already, in the place of the one before. It was made for a place
    // of the size `made_for`; until there is one for another size it is fitted into the new place.
    void show(std::shared_ptr<platform::SwapChain> swap_chain, platform::Size made_for);
    // Shows nothing any more.
    void clear();

    // The display's vsync timing; nothing while the window has no compositor.
    std::optional<platform::VsyncTiming> vsync() const;

private:
    std::shared_ptr<platform::Visual> hang_up() const;
    void arrange(platform::Visual& picture) const;

    RenderSignal& render_signal_;
    mutable std::atomic<bool> unseen_ = false;  // a frame was not wanted since the window is minimised

    mutable std::mutex mutex_;  // guards what follows
    platform::Window* window_ = nullptr;
    platform::Composition* composition_ = nullptr;
    platform::Visual* parent_ = nullptr;
    std::shared_ptr<platform::Visual> picture_;  // hangs under the parent while there is something to see
    std::shared_ptr<platform::SwapChain> swap_chain_;
    platform::Size made_for_;
    std::optional<platform::Rect> box_;
    platform::Clock::time_point resized_at_;
    LayerCounts counts_;
};

}  // namespace qv::windows
