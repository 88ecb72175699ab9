// The film's picture in the window: it stands where the interface puts the element "video".
//
// The interface's side: the host tells where the element lies (host/window.h).
//
//     window.provide_layer("video", [player] { return player->layer.for_host(); });
//
// The drawing side: one thread fills chains (platform/graphics.h) and shows them here.
//
//     if (auto place = player.layer.wanted()) {
//         … a chain of place->size, filled and presented …
//         player.layer.show(chain, place->size);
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
    // Rings `drawing` when the picture is wanted in another size.
    explicit PictureLayer(RenderSignal& drawing) : drawing_(drawing) {}

    // --- The interface's side ---

    // What the host tells, handed on to this object, which must outlive the window.
    std::unique_ptr<host::Layer> for_host();
    void attach(const host::LayerSite& site);
    void place(const std::optional<host::Place>& place);
    // The window has shown a picture: it can be seen again when it was minimised.
    void shown_by_window();

    LayerCounts counts() const;

    // --- The drawing side ---

    // Where the next picture will be seen. Nothing while nobody could see it.
    std::optional<PicturePlace> wanted() const;

    // Shows a chain, which has a picture already, in the place of the one before. It was made for a place of
    // the size `made_for`; until there is one for another size it is fitted into the new place.
    void show(std::shared_ptr<platform::SwapChain> chain, platform::Size made_for);
    // Shows nothing any more.
    void clear();

    // The display's beat; nothing while the window shows no pictures.
    std::optional<platform::VsyncTiming> beat() const;

private:
    std::shared_ptr<platform::Visual> hang_up() const;
    void arrange(platform::Visual& picture) const;

    RenderSignal& drawing_;
    mutable std::atomic<bool> unseen_ = false;  // a picture was not wanted since the window is minimised

    mutable std::mutex mutex_;  // guards what follows
    platform::Window* window_ = nullptr;
    platform::Composition* composition_ = nullptr;
    platform::Visual* parent_ = nullptr;
    std::shared_ptr<platform::Visual> picture_;  // hangs under the parent while there is something to see
    std::shared_ptr<platform::SwapChain> chain_;
    platform::Size made_for_;
    std::optional<platform::Rect> box_;
    platform::Clock::time_point resized_at_;
    LayerCounts counts_;
};

}  // namespace qv::windows
