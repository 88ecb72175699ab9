// Frosted glass over the film: what the element "qvui-video-picture" shows.
//
// The program hands over copies of the film's picture, shrunk `PictureSurface::shrink` times. Wherever the
// script places the element, the newest copy is seen, stretched smoothly and 30 % darker.
//
//     const auto held = composition.hold();          // glass and picture change in one frame
//     QV_TRY(const auto id, surface.present(copy, place));
//     QV_TRY(swap_chain.present());
//
// Any thread, but one at a time presents and clears. Listeners are called without a lock and must not wait.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "base/result.h"
#include "host/window.h"
#include "platform/composition.h"

namespace qv::host {

class PictureSurface {
public:
    static constexpr int shrink = 16;

    struct State {
        bool read = false;  // the element is placed
        std::uint64_t presented = 0;
        std::uint64_t shown = 0;
        std::uint64_t last_shown = 0;  // the id of the newest copy that a frame has shown
    };
    struct Listeners {
        std::function<void(const State&)> read_changed;
        // A copy was replaced before any frame showed it.
        std::function<void(std::uint64_t id, std::string_view reason)> dropped;
    };

    // Hangs its visual into `parent`, which the host cuts and hides.
    PictureSurface(platform::Composition& composition, platform::Visual& parent);

    State state() const;
    void listen(Listeners listeners);

    // Takes a copy (bgra8) of what the window shows at `place`, and returns its id. Ids count up from 1.
    Result<std::uint64_t> present(const platform::Picture& copy, const Place& place);
    // Shows nothing until the next copy.
    void clear();

    // --- The host's side ---

    void set_read(bool read);
    // The id of the copy that this frame showed.
    std::optional<std::uint64_t> copy_shown_in(const platform::ShownFrame& frame);

private:
    struct Copy {
        std::uint64_t id = 0;
        platform::Clock::time_point presented_at;
        bool shown = false;
    };

    Result<> fill(const platform::Picture& copy, const Place& place);

    platform::Composition& composition_;
    platform::Visual& parent_;

    // The presenting thread's own.
    std::shared_ptr<platform::Visual> visual_;
    std::shared_ptr<platform::SwapChain> swap_chain_;
    Place place_;

    mutable std::mutex mutex_;  // guards what follows
    State state_;
    std::deque<Copy> copies_;  // the last two, the newest first
    Listeners listeners_;
};

}  // namespace qv::host
