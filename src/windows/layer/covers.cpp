#include "src/windows/layer/covers.h"

#include <cmath>
#include <utility>

#include "base/numbers.h"
#include "platform/log.h"
#include "src/home/switches.h"
#include "src/windows/layer/window_trace.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Size;
using platform::to_ms;

constexpr auto fit_limit = 150ms;
constexpr auto fit_limit_with_layout_pending = 192ms;
constexpr auto ground_expected_for = 500ms;
constexpr auto ground_limit = 400ms;
constexpr auto ground_frame_time = 33ms;
constexpr double shape_tolerance = 0.005;

bool has_shape_of(Size size, Size other) {
    if (size.empty() || other.empty()) return false;
    const double aspect = other.width * 1.0 / other.height;
    return std::abs(size.width * 1.0 / size.height - aspect) <= shape_tolerance * aspect;
}

}  // namespace

std::optional<JumpCover::Time> JumpCover::limit() const {
    if (!fit_held_since_) return std::nullopt;
    return *fit_held_since_ + (layout_pending_ ? fit_limit_with_layout_pending : fit_limit);
}

void JumpCover::put_on() {
    fit_pending_ = false;
    fit_held_since_.reset();
    if (!std::exchange(on_, true)) fullscreen_trace().add("jump cover on");
}

void JumpCover::take_off() {
    fit_pending_ = false;
    fit_held_since_.reset();
    if (std::exchange(on_, false)) fullscreen_trace().add("jump cover off");
}

void JumpCover::release(const std::optional<platform::Rect>& box, Time now) {
    if (std::exchange(fit_pending_, false) && glass_read_) {
        fit_held_since_ = now;
        fullscreen_trace().write("fit cover held for the picture at {}", text_of(box));
    }
    if (!fit_held_since_) take_off();
}

void JumpCover::note_backdrop_copy(std::uint64_t id, Size swap_chain) {
    newest_size_ = swap_chain;
    if (has_shape_of(shape_, swap_chain)) return;
    shape_ = swap_chain;
    first_copy_ = id;
}

void JumpCover::backdrop_fit_cover_off(std::optional<std::uint64_t> shown_copy, Size wanted, Time now) {
    if (!fit_held_since_) return;
    const bool shapes_match = has_shape_of(shape_, wanted) && has_shape_of(newest_size_, wanted);
    const bool taken = shapes_match && shown_copy >= first_copy_;
    const bool late = now >= *limit();
    if (!taken && !late && (shown_copy || glass_read_)) return;

    const std::string shown = optional_text(shown_copy);
    const std::string first = optional_text(shapes_match ? std::optional(first_copy_) : std::nullopt);
    const double waited = to_ms(now) - to_ms(*fit_held_since_);
    const char* const suffix = late && !taken ? " (limit)" : "";
    resize_trace().write("fit cover off: picture {}, first of the box's shape {}, after {:.1f} ms{}", shown,
                         first, waited, suffix);
    if (home::glass_log_on()) {
        platform::log_line(
            "[quorvane backdrop] t={:.1f} fit cover off: page picture {}, first of the box's shape {}, "
            "waited "
            "{:.1f} ms{}",
            to_ms(now), shown, first, waited, suffix);
    }
    take_off();
}

std::optional<GroundCover::Time> GroundCover::limit() const {
    return hold_ ? std::optional(hold_->since + ground_limit) : std::nullopt;
}

void GroundCover::set_colour(std::optional<platform::Colour> colour, Time now) {
    if (colour && colour != colour_)
        fullscreen_trace().write("ground ({}, {}, {}) painted in 0.0 ms", colour->red, colour->green,
                                 colour->blue);
    colour_ = colour;
    if (!colour) end_ground_cover(now);
}

bool GroundCover::window_resized(Size client, Time now) {
    if (!colour_ || !expected_at_ || now - *expected_at_ >= ground_expected_for) return false;
    hold_ = Hold{now, client};
    fullscreen_trace().write("ground cover on, until a placement of {} and a frame {}ms later",
                             text_of(client), ground_frame_time.count());
    return true;
}

void GroundCover::placed(Size box, Time now) {
    if (hold_ && !hold_->placed_at && std::abs(box.width - hold_->client.width) <= 1 &&
        std::abs(box.height - hold_->client.height) <= 1)
        hold_->placed_at = now;
}

void GroundCover::frame_shown(Time now) {
    if (hold_ && hold_->placed_at && now - *hold_->placed_at >= ground_frame_time) end_ground_cover(now);
}

void GroundCover::expire(Time now) {
    if (!hold_ || now < *limit()) return;
    fullscreen_trace().add("ground cover: the hold is over without a page frame (limit)");
    end_ground_cover(now);
}

void GroundCover::end_ground_cover(Time now) {
    const auto hold = std::exchange(hold_, std::nullopt);
    if (!hold) return;
    const auto placed = hold->placed_at ? std::optional(to_ms(now) - to_ms(*hold->placed_at)) : std::nullopt;
    fullscreen_trace().write("ground cover off after {:.1f} ms, {} after the placement",
                             to_ms(now) - to_ms(hold->since), optional_text(placed));
}

}  // namespace qv::windows
