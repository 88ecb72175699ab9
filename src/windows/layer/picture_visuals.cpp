#include "src/windows/layer/picture_visuals.h"

#include <cmath>
#include <utility>

#include "platform/log.h"
#include "src/windows/layer/ease_out.h"
#include "src/windows/layer/window_trace.h"

namespace qv::windows {

namespace {

using platform::Rect;

constexpr platform::Size any_window{32767, 32767};

std::array<float, 4> numbers_of(const PictureTransform& transform) {
    return {static_cast<float>(transform.scale_x), static_cast<float>(transform.scale_y),
            static_cast<float>(transform.x), static_cast<float>(transform.y)};
}

std::string numbers_text(const std::array<float, 4>& numbers) {
    return fmt::format("({}, {}, {}, {})", numbers[0], numbers[1], numbers[2], numbers[3]);
}

host::Place box_at(const Glide& glide, double share) {
    const host::Place from = place_of(glide.from);
    const host::Place to = place_of(glide.to);
    return {std::lerp(from.x, to.x, share), std::lerp(from.y, to.y, share),
            std::lerp(from.width, to.width, share), std::lerp(from.height, to.height, share)};
}

}  // namespace

PictureVisuals::Motion PictureVisuals::at_rest(const Look& look) {
    const auto [scale_x, scale_y, x, y] = numbers_of(look.transform);
    return {0,
            look.swap_chain->size(),
            {scale_x, scale_y, x, y},
            {look.box.x, look.box.y, look.box.right(), look.box.bottom()}};
}

PictureVisuals::Motion PictureVisuals::along(const Glide& glide, const PictureShape& shape,
                                             platform::Size swap_chain) {
    const auto transform_at = [&](double share) {
        return numbers_of(fs_placement_step(shape, swap_chain, box_at(glide, share), false));
    };
    BoxGlide way{transform_at(0), transform_at(1), std::chrono::duration<double>(glide.duration).count()};
    if (const auto corner = glide_corner(shape.unit, glide.from.size(), glide.to.size()))
        way.middle = {transform_at(*corner), *corner};
    platform::log_line("[quorvane mpv] fs-anim {}: {} -> {} over {} ms, chain {}, fit {} -> {}", glide.number,
                       text_of(glide.from), text_of(glide.to), glide.duration.count(), text_of(swap_chain),
                       numbers_text(way.start), numbers_text(way.end));

    const auto part = [&](std::size_t component) { return make_split_ease_out_animation(way, component); };
    const auto edge = [&](int from, int to) {
        return make_ease_out_animation(way.seconds, static_cast<float>(from), static_cast<float>(to));
    };
    const Rect& from = glide.from;
    const Rect& to = glide.to;
    return {glide.number,
            swap_chain,
            {part(0), part(1), part(2), part(3)},
            {edge(from.x, to.x), edge(from.y, to.y), edge(from.right(), to.right()),
             edge(from.bottom(), to.bottom())}};
}

bool PictureVisuals::update(const Placement& placement, const PictureShape& shape,
                            const std::shared_ptr<platform::SwapChain>& swap_chain) {
    const bool ground_changed = update_ground(placement.ground_cover.shown());
    const auto& glide = placement.glide();
    std::optional<Look> look;
    if (swap_chain && placement.box()) {
        const Rect box = glide ? glide->from : *placement.box();
        look = Look{swap_chain, box,
                    fs_placement_step(shape, swap_chain->size(), place_of(box), placement.stretches_bars()),
                    glide ? glide->number : 0, placement.jump_cover.on()};
    }
    if (look == look_) return ground_changed;
    if (look && look->glide == 0) {
        motion_ = at_rest(*look);
    } else if (look && (!motion_ || motion_->glide != look->glide)) {
        motion_ = along(*glide, shape, swap_chain->size());
    }
    hang_up(look);
    return true;
}

// The new visual comes complete, before the old one goes: a commit by somebody else may show any step.
void PictureVisuals::hang_up(const std::optional<Look>& look) {
    const auto old = std::exchange(picture_, look ? build(*look, *motion_) : nullptr);
    if (picture_) parent(look->covers).add(picture_);
    if (old) parent(look_->covers).remove(*old);
    look_ = look;
}

std::shared_ptr<platform::Visual> PictureVisuals::build(const Look& look, const Motion& motion) const {
    auto content = site_.composition->create_visual();
    const platform::Size size = look.swap_chain->size();
    content->set_content(look.swap_chain);
    content->set_scale(motion.swap_chain.width * 1.0 / size.width,
                       motion.swap_chain.height * 1.0 / size.height);

    auto moved = site_.composition->create_visual();
    moved->set_scale(motion.transform[0], motion.transform[1]);
    moved->set_offset(motion.transform[2], motion.transform[3]);
    moved->add(std::move(content));

    auto box = site_.composition->create_visual();
    box->set_clip(motion.clip);
    if (look.covers) box->set_content(platform::SolidColour{{}, any_window});  // also beside the picture
    box->add(std::move(moved));
    return box;
}

bool PictureVisuals::update_ground(std::optional<platform::Colour> colour) {
    if (std::exchange(ground_colour_, colour) == colour) return false;
    if (!ground_) {
        ground_ = site_.composition->create_visual();
        parent(true).add(ground_, platform::Order::below);
    }
    ground_->set_content(colour ? platform::Content(platform::SolidColour{*colour, any_window})
                                : platform::Content());
    return true;
}

}  // namespace qv::windows
