#include "src/windows/layer/placement.h"

#include <algorithm>
#include <utility>

#include "platform/log.h"
#include "src/home/switches.h"
#include "src/windows/layer/picture_fit.h"
#include "src/windows/layer/window_trace.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Point;
using platform::Rect;
using platform::Size;
using std::chrono::milliseconds;

constexpr auto size_settles = 120ms;  // while the box keeps changing the picture is only stretched
constexpr int jump_frames = 3;
constexpr auto jump_limit = 400ms;
constexpr double covered_area_ratio = 1.5;
constexpr auto entry_limit = 2s;
constexpr auto exit_limit = 1s;  // after its glide
constexpr auto span_limit = 3s;
constexpr auto span_chain_timeout = 250ms;
constexpr auto landing_busy_for = 1s;
constexpr auto new_chain_busy_for = 520ms;

double area_of(Size size) { return size.width * 1.0 * size.height; }

std::string origin_text(Point origin) { return fmt::format("{},{}", origin.x, origin.y); }

void trace_box(const std::optional<Rect>& from, const std::optional<Rect>& to, bool animated, Rect client) {
    fullscreen_trace().write("place {} -> {} animated {} origin {}", text_of(from), text_of(to), animated,
                             origin_text({client.x, client.y}));
}

std::string time_left_text(const std::optional<Glide>& glide, Placement::Time now) {
    if (!glide) return "none";
    return fmt::format("{:.1f} ms", std::max(platform::to_ms(glide->deadline) - platform::to_ms(now), 0.0));
}

}  // namespace

PlacementSwitches PlacementSwitches::from_environment() {
    return {.follow_window = home::rz_sync_level() != 0,
            .size_jump = !home::switch_is_off("QVUI_SIZE_JUMP"),
            .fill = !home::switch_is_off("QVUI_RZ_FILL"),
            .jump_cover = !home::switch_is_off("QVUI_JUMP_COVER"),
            .fit_cover = !home::switch_is_off("QVUI_FIT_PICTURE"),
            .ground_cover = !home::switch_is_off("QVUI_GROUND_COVER")};
}

void Placement::set_box(const std::optional<Rect>& box, Time now) {
    if (box == box_) return;
    trace_box(box_, box, false, client_);
    if (!box_) {
        resized_at_ = {};
    } else if (box && box->size() != box_->size()) {
        resized_at_ = now;
    }
    box_ = box;
}

void Placement::follow_interface(Time now) {
    if (following_ == Following::no && !jump_ && !changing_fullscreen()) set_box(interface_box_, now);
}

bool Placement::at_rest() const { return following_ == Following::no && !changing_fullscreen(); }

void Placement::log_move(Point origin, Time now) const {
    fullscreen_trace().write(
        "fs_landed origin {} pending {} enter_origin {} until {} landing {} full_origin {} bounds {}",
        origin_text(origin), entry_.has_value(), entry_ ? origin_text(entry_->origin) : "none",
        time_left_text(glide_, now), exit_.has_value(), exit_ ? origin_text(exit_->origin) : "none",
        text_of(box_));
    const bool leaves = exit_ && exit_->origin == Point{client_.x, client_.y} && origin != exit_->origin;
    if (!leaves) return;
    platform::log_line("[quorvane mpv] fs-anim landed: origin {} -> {}, animation left {}",
                       origin_text(exit_->origin), origin_text(origin), time_left_text(glide_, now));
}

void Placement::window_moved(Point origin, Time now) {
    log_move(origin, now);
    client_.x = origin.x;
    client_.y = origin.y;
    if (entry_ || exit_) return land();
    if (!glide_ || !windowed_bounds_) return;
    // The desktop has reported the fullscreen size before the move, and the glide has begun at a wrong place.
    glide_->from = windowed_box();
    if (glide_->number != 0) glide_->number = ++glides_;
    glide_->seen = false;
}

void Placement::window_resized(Size size, Time now) {
    if (size == client_.size()) return;
    const bool filled = box_ == whole_window();
    const Size before = client_.size();
    client_ = {client_.x, client_.y, size.width, size.height};
    if (exit_) exit_->resized = true;
    if (following_ != Following::no) {
        if (box_) set_box(whole_window(), now);
        resize_trace().write("sync [0, 0, {}, {}] chain {}", size.width, size.height, text_of(swap_chain_));
        if (following_ == Following::morph) {
            fullscreen_trace().write("morph step [0, 0, {}, {}] chain {}", size.width, size.height,
                                     text_of(swap_chain_));
        }
        return;
    }
    if (switches_.ground_cover && ground_cover.window_resized(size, now)) return;
    if (filled && at_rest() && shape_.unit == 0 && !shape_.span && !swap_chain_.empty())
        jump_from(before, now);
}

void Placement::jump_from(Size before, Time now) {
    if (!switches_.size_jump || !switches_.follow_window) return;
    fullscreen_trace().write("jump {} -> [0, 0, {}, {}] chain {}, commit", text_of(box_), client_.width,
                             client_.height, text_of(swap_chain_));
    set_box(whole_window(), now);
    jump_ = Jump{now};
    const double ratio = area_of(client_.size()) / area_of(before);
    if (switches_.jump_cover && std::max(ratio, 1 / ratio) > covered_area_ratio) jump_cover.put_on();
    resize_trace().write("jump [0, 0, {}, {}] chain {}", client_.width, client_.height, text_of(swap_chain_));
}

void Placement::end_jump(Time now) {
    jump_.reset();
    jump_cover.release(box_, now);
    follow_interface(now);
}

void Placement::place(const std::optional<Rect>& box, Time now) {
    if (std::exchange(interface_box_, box) != box) jump_cover.set_layout_pending(true);
    if (box) ground_cover.placed(box->size(), now);
    if (!box || !box_) {
        entry_.reset();
        glide_.reset();
        exit_.reset();
        jump_.reset();
        jump_cover.take_off();
        return set_box(box, now);
    }
    if (jump_ && box == box_) end_jump(now);
    if (const auto before = box_; entry_ && box->size() != box_->size()) {
        if (start_fs_animation(windowed_box(), *box, std::exchange(entry_, std::nullopt)->duration, now))
            trace_box(before, box_, true, client_);
    } else if (exit_ && exit_->resized) {
        exit_.reset();
        glide_.reset();
    }
    follow_interface(now);
    trace_place(*box);
}

void Placement::trace_place(const Rect& box) const {
    const bool kept_aside = box != box_;
    resize_trace().write("place {} chain {}{}", text_of(box), text_of(swap_chain_),
                         kept_aside ? fmt::format(" (kept {})", text_of(box_)) : "");
    if (!kept_aside) return;
    const char* reason = following_ != Following::no ? " (morph)" : jump_ ? " (jump)" : "";
    fullscreen_trace().write("place {} kept aside: the box is {}{}", text_of(box), text_of(box_), reason);
}

void Placement::frame_shown(std::optional<std::uint64_t> backdrop, Time now) {
    // The compositor starts it with a frame, and the first in a new size may take long.
    if (glide_ && glide_->number != 0 && !std::exchange(glide_->seen, true)) {
        glide_->deadline = now + glide_->duration;
        resized_at_ = glide_->deadline - size_settles;
    }
    jump_cover.set_layout_pending(false);
    if (box_) jump_cover.backdrop_fit_cover_off(backdrop, wanted_size(), now);
    ground_cover.frame_shown(now);
    if (jump_ && ++jump_->frames >= jump_frames) end_jump(now);
}

void Placement::lay_out(double unit, double monitor_aspect) {
    shape_.unit = unit > 0 ? unit : 0;
    shape_.monitor_aspect = monitor_aspect;
}

void Placement::begin_drag() {
    if (!switches_.follow_window || !at_rest() || box_ != whole_window()) return;
    following_ = Following::drag;
    jump_.reset();
    jump_cover.take_off();
}

void Placement::end_drag(Time now) {
    if (following_ != Following::drag) return;
    following_ = Following::no;
    if (box_ != interface_box_) jump_ = Jump{now};
}

bool Placement::morph_accepts(std::optional<Size> final_size) {
    if (!at_rest() || swap_chain_.empty() || requests.target() || shape_.span || shape_.unit > 0 ||
        box_ != whole_window())
        return false;
    following_ = Following::morph;
    morph_final_size_ = final_size;
    jump_.reset();
    if (switches_.jump_cover) jump_cover.put_on();
    return true;
}

void Placement::end_morph(Time now) {
    if (following_ != Following::morph) return;
    following_ = Following::no;
    morph_final_size_.reset();
    jump_ = Jump{now};
    resized_at_ = now - size_settles;  // no further size is to come
    if (switches_.fit_cover && box_) jump_cover.await_fit();
    fullscreen_trace().write("morph end {} chain {}", text_of(box_), text_of(swap_chain_));
}

Rect Placement::windowed_box() const {
    return {windowed_bounds_->x - client_.x, windowed_bounds_->y - client_.y, windowed_bounds_->width,
            windowed_bounds_->height};
}

// The window has moved under the picture, which stays where it is on the desktop.
void Placement::land() {
    if (glide_) resized_at_ = {};  // the sharp picture was to wait for its end
    glide_.reset();
    box_ = windowed_box();
    fullscreen_trace().write("fs_landed {}: bounds -> {}, commit", entry_ ? "enter" : "exit", text_of(box_));
}

bool Placement::record_fs_enter(milliseconds duration, Time now) {
    if (!box_) return false;
    windowed_bounds_ = Rect{box_->x + client_.x, box_->y + client_.y, box_->width, box_->height};
    entry_ = Entry{now, duration, {client_.x, client_.y}};
    exit_.reset();
    fullscreen_trace().write("fs_enter bounds {} screen {}", text_of(box_), text_of(windowed_bounds_));
    return true;
}

bool Placement::start_fs_exit(milliseconds duration, Time now) {
    if (!box_ || !windowed_bounds_ || !start_fs_animation(*box_, windowed_box(), duration, now)) return false;
    entry_.reset();
    exit_ = Exit{now, glide_->deadline + exit_limit, {client_.x, client_.y}};
    fullscreen_trace().write("fs_exit from {} to {}", text_of(glide_->from), text_of(glide_->to));
    return true;
}

void Placement::note_fs_direct(bool on, Time now) {
    ground_cover.expect(now);
    if (!on) return;
    windowed_bounds_.reset();
    entry_.reset();
    exit_.reset();
    fullscreen_trace().add("fs_forget");
}

bool Placement::start_fs_animation(Rect from, Rect to, milliseconds duration, Time now) {
    if (duration <= 0ms || swap_chain_.empty()) return false;
    const bool deferred = shape_.unit > 0 && shape_.span && shape_.span->size != swap_chain_;
    glide_ = Glide{from, to, duration, deferred ? 0 : ++glides_,
                   now + duration + (deferred ? span_chain_timeout : 0ms)};
    box_ = to;
    resized_at_ = glide_->deadline - size_settles;  // the sharp picture follows at once
    if (deferred) {
        fullscreen_trace().write("animate deferred {} -> {} chain {}", text_of(from), text_of(to),
                                 text_of(swap_chain_));
    }
    return true;
}

bool Placement::fs_animation_busy(Time now) const {
    const bool new_chain_due = box_ && !swap_chain_.empty() && wanted_size() != swap_chain_;
    return (entry_ && now < entry_->since + landing_busy_for) || (glide_ && now < glide_->deadline) ||
           (exit_ && now < exit_->since + landing_busy_for) ||
           (new_chain_due && now < resized_at_ + new_chain_busy_for) ||
           (shape_.span && now < span_since_ + span_limit);
}

void Placement::set_span(std::optional<Span> span, Time now) {
    shape_.span = span;
    span_since_ = now;
    if (!span) resized_at_ = {};  // mpv's frames no longer suit the span's swap chain
}

bool Placement::span_is_over(Time now) const {
    if (!shape_.span) return false;
    const bool settled = !changing_fullscreen() && swap_chain_ == shape_.span->size &&
                         now >= std::max(resized_at_, span_since_) + size_settles;
    return settled || now >= span_since_ + span_limit;
}

Size Placement::wanted_size() const {
    return morph_final_size_.value_or(wanted_chain_size(shape_, box_->size(), following_ == Following::drag));
}

std::optional<PicturePlace> Placement::wanted() const {
    if (!box_) return std::nullopt;
    const bool leaves_gaps = shape_.unit > 0 && !changing_fullscreen() &&
                             !picture_covers_box(shape_.unit, swap_chain_, box_->size());
    const bool at_once = morph_final_size_ || shape_.span || leaves_gaps;
    return PicturePlace{wanted_size(), at_once ? Time() : resized_at_ + size_settles};
}

void Placement::swap_chain_shown(Size size, Time now) {
    swap_chain_ = size;
    if (glide_ && glide_->number == 0 && shape_.span && shape_.span->size == size)
        start_fs_animation(glide_->from, glide_->to, glide_->duration, now);
}

void Placement::advance(Time now) {
    if (entry_ && now >= entry_->since + entry_limit) entry_.reset();
    if (glide_ && now >= glide_->deadline) glide_.reset();
    if (exit_ && now >= exit_->limit) exit_.reset();
    if (jump_ && now >= jump_->since + jump_limit) {
        if (jump_cover.awaits_fit())
            fullscreen_trace().add("fit wait: the hold passed with no page frame to begin it");
        end_jump(now);
    }
    if (const auto limit = jump_cover.limit(); limit && now >= *limit)
        resize_trace().add("fit cover: its limit passed with no page frame to end it");
    if (box_) jump_cover.backdrop_fit_cover_off(std::nullopt, wanted_size(), now);
    ground_cover.expire(now);
    follow_interface(now);
}

std::optional<Placement::Time> Placement::next_deadline(Time now) const {
    std::optional<Time> first;
    const auto consider = [&](std::optional<Time> time) {
        if (time > now && (!first || time < first)) first = time;
    };
    if (entry_) consider(entry_->since + entry_limit);
    if (glide_) consider(glide_->deadline);
    if (exit_) consider(exit_->limit);
    if (jump_) consider(jump_->since + jump_limit);
    if (shape_.span) consider(std::max(resized_at_, span_since_) + size_settles);
    if (shape_.span) consider(span_since_ + span_limit);
    consider(jump_cover.limit());
    consider(ground_cover.limit());
    return first;
}

bool Placement::waits_for_frames() const { return jump_ || jump_cover.limit() || ground_cover.limit(); }

void Placement::trace_commit(Time now) const {
    if (!fullscreen_trace().on()) return;
    fullscreen_trace().write("apply commit true animating {} bounds {} chain {} pending {} landing {}",
                             glide_ && now < glide_->deadline, text_of(box_), text_of(swap_chain_),
                             entry_.has_value(), exit_.has_value());
}

}  // namespace qv::windows
