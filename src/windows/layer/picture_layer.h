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
//         player.layer.show(swap_chain);
//     }
//
// Whatever moves, covers or animates the picture changes its Placement in here, under this one lock, so that
// the window never shows half of a change:
//
//     player.layer.change([](Placement& placement, auto now) { placement.end_morph(now); });
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "host/window.h"
#include "platform/clock.h"
#include "platform/composition.h"
#include "platform/geometry.h"
#include "platform/locked.h"
#include "src/windows/layer/picture_visuals.h"
#include "src/windows/layer/placement.h"
#include "src/windows/pace/render_signal.h"

namespace qv::windows {

struct LayerCounts {
    std::uint32_t attaches = 0;
    std::uint32_t places = 0;
    std::uint32_t hides = 0;
    bool no_composition = false;  // the window can show no pictures
};

// How the window shows a swap chain once the picture is at rest.
struct PictureView {
    platform::Rect box;
    platform::Rect source;  // the part of the swap chain that is seen
    PictureTransform transform;
    double scale = 1;  // of the desktop
    bool operator==(const PictureView&) const = default;
};

// Any thread. It must outlive the window's loop.
class PictureLayer {
public:
    // Notifies `render_signal` when the picture is wanted in another size.
    PictureLayer(RenderSignal& render_signal, const platform::Locked<VideoLayout>& video)
        : render_signal_(render_signal), video_(video) {}

    // --- The interface's side ---

    // What the host reports, handed on to this object.
    std::unique_ptr<host::Layer> video_layer_factory();
    void attach_layer(const host::LayerSite& site);
    void place_layer(const std::optional<host::Place>& place);
    void on_layer_frame(const platform::ShownFrame& frame);

    LayerCounts counts() const;

    // --- The effects' side ---

    // Returns what `work(placement, now)` does, and shows what it has changed. The work must neither wait nor
    // set the window's place.
    template <class Work>
    auto change(Work work) {
        const Change scope(*this);
        return work(placement_, scope.now);
    }
    // A copy, to ask it.
    Placement placement() const;
    // Called once for each span, under the lock, when it is over. The span stays until somebody removes it.
    void on_span_over(std::function<void()> listener);

    // --- The render thread's side ---

    // The swap chain that the next frame should have. Nothing while nobody could see it.
    std::optional<PicturePlace> wanted() const;
    // Nothing while the picture is hidden.
    std::optional<PictureView> view_of(platform::Size swap_chain) const;

    // Shows a swap chain, which has a frame already, in the place of the one before. Whatever its size, it is
    // fitted into the box.
    void show(std::shared_ptr<platform::SwapChain> swap_chain);
    // Shows nothing any more.
    void clear() { show(nullptr); }

    // The display's vsync timing; nothing while the window has no compositor.
    std::optional<platform::VsyncTiming> vsync() const;

private:
    using Time = platform::Clock::time_point;

    // Holds the lock, and at its end carries out what has changed.
    class Change {
    public:
        explicit Change(PictureLayer& layer);
        ~Change();

    private:
        PictureLayer& layer_;
        const std::scoped_lock<std::mutex> lock_;

    public:
        const Time now = platform::Clock::now();
    };

    PictureShape shape() const;
    void carry_out(Time now);
    void wake_at(Time deadline);

    RenderSignal& render_signal_;
    const platform::Locked<VideoLayout>& video_;
    mutable std::atomic<bool> unseen_ = false;  // a frame was not wanted since the window is minimised

    mutable std::mutex mutex_;  // guards what follows
    host::LayerSite site_;
    std::optional<PictureVisuals> visuals_;  // none while the window can show no pictures
    std::shared_ptr<platform::SwapChain> swap_chain_;
    Placement placement_{PlacementSwitches::from_environment()};
    std::optional<platform::Rect> notified_box_;  // what the render thread was last woken for
    std::optional<PicturePlace> notified_place_;
    std::optional<Time> timer_;  // the earliest that is set
    std::function<void()> span_over_;
    bool span_over_reported_ = false;
    LayerCounts counts_;
};

}  // namespace qv::windows
