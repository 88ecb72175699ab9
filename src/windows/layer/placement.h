// Where the picture's box lies at each moment.
//
// Usually where the interface has placed it. But the interface hears of the window's changes late, so for a
// while the box is decided here, and the interface's own is kept aside:
//
//     following   the picture fills the window during a drag or a morph
//     jump        the same for three frames after these, and after any other new size
//     entry       it keeps its place on the desktop while the window becomes fullscreen
//     glide       it moves to its new box as an animation of the compositor
//     exit        it keeps the place that the glide led to while the window leaves fullscreen
//
// Rules only: time is an argument, and PictureLayer holds the lock, draws, and calls `advance`.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/clock.h"
#include "platform/geometry.h"
#include "src/windows/layer/covers.h"
#include "src/windows/layer/fullscreen_requests.h"
#include "src/windows/layer/picture_geometry.h"

namespace qv::windows {

struct PlacementSwitches {
    bool follow_window = true;
    bool size_jump = true;
    bool fill = true;
    bool jump_cover = true;
    bool fit_cover = true;
    bool ground_cover = true;

    static PlacementSwitches from_environment();  // docs/switches.md
};

struct Glide {
    platform::Rect from;
    platform::Rect to;
    std::chrono::milliseconds duration{};
    std::uint32_t number = 0;  // counts up from 1; 0 while it waits for the span's swap chain
    platform::Clock::time_point deadline;
    bool seen = false;  // a frame has been shown since it began
};

// The swap chain that the box should have.
struct PicturePlace {
    platform::Size size;
    platform::Clock::time_point settles_at;  // until then one of another size is only stretched
    bool operator==(const PicturePlace&) const = default;
};

class Placement {
public:
    using Time = platform::Clock::time_point;

    explicit Placement(const PlacementSwitches& switches = {}) : switches_(switches) {}

    // --- The window and the interface ---

    void set_client(platform::Rect client) { client_ = client; }
    void window_moved(platform::Point origin, Time now);
    void window_resized(platform::Size size, Time now);
    void place(const std::optional<platform::Rect>& box, Time now);
    void frame_shown(std::optional<std::uint64_t> backdrop, Time now);
    void lay_out(double unit, double monitor_aspect);

    void begin_drag();
    void end_drag(Time now);
    // Refuses unless the picture fills the window and is at rest. With `final_size` the swap chain gets that
    // size at once.
    bool morph_accepts(std::optional<platform::Size> final_size);
    void end_morph(Time now);

    // --- Fullscreen ---

    // False without a box.
    bool record_fs_enter(std::chrono::milliseconds duration, Time now);
    // Whether the glide has begun.
    bool start_fs_exit(std::chrono::milliseconds duration, Time now);
    void note_fs_direct(bool on, Time now);
    bool fs_animation_busy(Time now) const;
    // The box from before fullscreen, on the desktop.
    std::optional<platform::Rect> windowed_bounds() const { return windowed_bounds_; }
    void set_span(std::optional<Span> span, Time now);
    // The glide that the span was made for is over, or has had its time.
    bool span_is_over(Time now) const;

    // --- The render thread ---

    std::optional<PicturePlace> wanted() const;
    // Empty when none is shown.
    void swap_chain_shown(platform::Size size, Time now);

    // --- What follows from it all ---

    // Ends whatever has run out.
    void advance(Time now);
    // When there is more to end.
    std::optional<Time> next_deadline(Time now) const;
    bool waits_for_frames() const;
    // Writes to the fullscreen trace what a commit is about to show.
    void trace_commit(Time now) const;

    const std::optional<platform::Rect>& box() const { return box_; }
    const std::optional<Glide>& glide() const { return glide_; }
    // But for the video's layout, which is mpv's.
    const PictureShape& shape() const { return shape_; }
    bool stretches_bars() const { return following_ == Following::drag && switches_.fill; }
    platform::Size swap_chain_size() const { return swap_chain_; }

    FullscreenRequests requests;
    JumpCover jump_cover;
    GroundCover ground_cover;

private:
    enum class Following { no, drag, morph };
    struct Jump {
        Time since;
        int frames = 0;
    };
    struct Entry {
        Time since;
        std::chrono::milliseconds duration{};
        platform::Point origin;  // of the client area, then
    };
    struct Exit {
        Time since;
        Time limit;
        platform::Point origin;  // likewise
        bool resized = false;
    };

    platform::Rect whole_window() const { return {0, 0, client_.width, client_.height}; }
    platform::Rect windowed_box() const;
    platform::Size wanted_size() const;
    bool changing_fullscreen() const { return entry_ || glide_ || exit_; }
    bool at_rest() const;
    void set_box(const std::optional<platform::Rect>& box, Time now);
    void follow_interface(Time now);
    void jump_from(platform::Size before, Time now);
    void end_jump(Time now);
    void land();
    void log_move(platform::Point origin, Time now) const;
    void trace_place(const platform::Rect& box) const;
    bool start_fs_animation(platform::Rect from, platform::Rect to, std::chrono::milliseconds duration,
                            Time now);

    PlacementSwitches switches_;
    platform::Rect client_;  // on the desktop
    platform::Size swap_chain_;
    PictureShape shape_;
    Time span_since_;

    std::optional<platform::Rect> box_;
    std::optional<platform::Rect> interface_box_;
    Time resized_at_;  // of the box; long ago unless before the viewer's eyes

    Following following_ = Following::no;
    std::optional<platform::Size> morph_final_size_;
    std::optional<Jump> jump_;

    std::optional<platform::Rect> windowed_bounds_;
    std::optional<Entry> entry_;
    std::optional<Glide> glide_;
    std::optional<Exit> exit_;
    std::uint32_t glides_ = 0;
};

}  // namespace qv::windows
