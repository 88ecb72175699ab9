// What hides the window's elements for a moment while their places are out of date.
//
// The jump cover is the picture itself, raised above glass and preview, after the window has jumped to
// another size and during a morph. As the fit cover it stays after a morph until the glass has the box's new
// shape. The ground cover is a plain colour, after a switch of fullscreen without the glide.
//
// Rules only: time is an argument, and PictureLayer holds the lock and draws.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/clock.h"
#include "platform/geometry.h"
#include "platform/graphics.h"

namespace qv::windows {

class JumpCover {
public:
    using Time = platform::Clock::time_point;

    bool on() const { return on_; }
    // When a held fit cover ends at the latest.
    std::optional<Time> limit() const;

    void put_on();
    void take_off();
    // The next `release` holds it as the fit cover, if there is glass.
    void await_fit() { fit_pending_ = true; }
    bool awaits_fit() const { return fit_pending_; }
    // The interface has followed the jump, or has had its time. The picture's `box` is for the trace.
    void release(const std::optional<platform::Rect>& box, Time now);

    // From a new box of the interface until the next frame, which is worth a little more time.
    void set_layout_pending(bool pending) { layout_pending_ = pending; }
    void set_glass_read(bool read) { glass_read_ = read; }
    void note_backdrop_copy(std::uint64_t id, platform::Size swap_chain);
    // Ends the fit cover when a frame has shown glass of the `wanted` swap chain's shape, when no such frame
    // can come, and at the limit.
    void backdrop_fit_cover_off(std::optional<std::uint64_t> shown_copy, platform::Size wanted, Time now);

    // The id of the first copy that had the newest copy's shape.
    std::uint64_t first_copy_of_shape() const { return first_copy_; }

private:
    bool on_ = false;
    bool fit_pending_ = false;
    std::optional<Time> fit_held_since_;
    bool layout_pending_ = false;
    bool glass_read_ = false;
    platform::Size shape_;
    platform::Size newest_size_;
    std::uint64_t first_copy_ = 0;
};

class GroundCover {
public:
    using Time = platform::Clock::time_point;

    // Its colour while it is on.
    std::optional<platform::Colour> shown() const { return hold_ ? colour_ : std::nullopt; }
    std::optional<Time> limit() const;

    // Without a colour there is no cover.
    void set_colour(std::optional<platform::Colour> colour, Time now);
    // Fullscreen is about to be switched without the glide.
    void expect(Time now) { expected_at_ = now; }
    // Puts it on, if it is expected, until the interface has placed a box of the window's new size. Whether
    // it did.
    bool window_resized(platform::Size client, Time now);
    void placed(platform::Size box, Time now);
    void frame_shown(Time now);
    void expire(Time now);

private:
    struct Hold {
        Time since;
        platform::Size client;
        std::optional<Time> placed_at;
    };

    void end_ground_cover(Time now);

    std::optional<platform::Colour> colour_;
    std::optional<Time> expected_at_;
    std::optional<Hold> hold_;
};

}  // namespace qv::windows
