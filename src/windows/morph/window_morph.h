// Moves and resizes the window smoothly, one step for each refresh of the display: into the mini player and
// back.
//
// The picture fills the window meanwhile, and the interface hears one `resize`, at the end. A size that the
// morph did not ask for ends it. It has no thread: its steps are timers of the window's loop.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string_view>

#include "host/window.h"
#include "src/windows/layer/picture_layer.h"
#include "src/windows/morph/morph_path.h"

namespace qv::windows {

// On the window's thread, but for `busy`. It must outlive the window's loop.
class WindowMorph {
public:
    WindowMorph(host::Window& window, PictureLayer& layer);

    // For the next morph alone: "out" eases out, "past" also lets it leave the work area.
    void set_next_ease(std::string_view kind);
    // The target in the request's units; nothing when no morph has begun.
    std::optional<host::Place> start_mini_morph(const MorphRequest& request);
    // Any thread.
    bool busy() const { return busy_; }

    // False for a size that the interface is not to hear of.
    bool window_resized(const platform::Resized& resized);
    void give_up_morph();

private:
    using Time = platform::Clock::time_point;

    struct Run {
        platform::Rect from;  // client areas
        platform::Rect to;
        std::chrono::duration<double, std::milli> duration{};
        MorphCurve curve{};
        bool grow = false;
        Time accepted_at;
        std::optional<Time> started_at;  // once the swap chain is ready
        platform::Rect last;             // that was asked for
        Time last_at;
        int steps = 0;
    };

    void step_at_next_refresh();
    void step();
    bool swap_chain_ready(Time now);
    void end(bool report_size);

    host::Window& window_;
    PictureLayer& layer_;
    const bool enabled_;
    const bool synced_;  // else each step follows as soon as the last one is reported
    const bool may_ease_out_;
    const bool logs_;

    bool ease_out_next_ = false;
    bool unclamped_next_ = false;
    std::optional<Run> run_;
    std::uint64_t timers_ = 0;  // only the newest counts
    std::atomic<bool> busy_ = false;
};

}  // namespace qv::windows
