#include "src/windows/playback/picture_layout.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "src/windows/playback/player_state.h"

namespace qv::windows {

namespace {

constexpr const char* watched[] = {
    "video-out-params",
    "video-unscaled",
    "keepaspect",
    "video-recenter",
    "panscan",
    "video-zoom",
    "video-pan-x",
    "video-pan-y",
    "video-align-x",
    "video-align-y",
    "video-scale-x",
    "video-scale-y",
    "video-margin-ratio-left",
    "video-margin-ratio-right",
    "video-margin-ratio-top",
    "video-margin-ratio-bottom",
};

VideoLayout::Unscaled unscaled_of(std::string_view name) {
    if (name == "downscale-big") return VideoLayout::Unscaled::downscale_big;
    return name == "yes" ? VideoLayout::Unscaled::yes : VideoLayout::Unscaled::no;
}

}  // namespace

std::span<const char* const> picture_layout_properties() { return watched; }

void follow_picture_layout(const CoreTask& task) {
    const Mpv& mpv = task.mpv;
    PictureState& picture = task.player.picture;
    const auto pixels = [&](const char* property) { return static_cast<int>(mpv.integer(property)); };
    VideoLayout now;
    now.display = {std::max(0, pixels("video-out-params/dw")), std::max(0, pixels("video-out-params/dh"))};
    now.video = {pixels("video-out-params/w"), pixels("video-out-params/h")};
    // What the viewer turns with `video-rotate` is part of this already.
    if (pixels("video-out-params/rotate") % 180 == 90) {
        std::swap(now.display.width, now.display.height);
        std::swap(now.video.width, now.video.height);
    }
    now.unscaled = unscaled_of(mpv.text("video-unscaled").value_or(""));
    now.keepaspect_generation = picture.layout.get().keepaspect_generation;
    now.keepaspect = mpv.flag("keepaspect", true);
    now.recenter = mpv.flag("video-recenter");
    now.panscan = mpv.number("panscan");
    now.zoom = mpv.number("video-zoom");
    now.pan_x = mpv.number("video-pan-x");
    now.pan_y = mpv.number("video-pan-y");
    now.align_x = mpv.number("video-align-x");
    now.align_y = mpv.number("video-align-y");
    now.scale_x = mpv.number("video-scale-x", 1);
    now.scale_y = mpv.number("video-scale-y", 1);
    now.margin_left = mpv.number("video-margin-ratio-left");
    now.margin_right = mpv.number("video-margin-ratio-right");
    now.margin_top = mpv.number("video-margin-ratio-top");
    now.margin_bottom = mpv.number("video-margin-ratio-bottom");
    const auto held = task.lease.hold();
    if (!held) return;
    picture.size = now.display;
    picture.layout.with([&](VideoLayout& layout) {
        if (layout.keepaspect_generation != now.keepaspect_generation) {  // a command was faster
            now.keepaspect_generation = layout.keepaspect_generation;
            now.keepaspect = layout.keepaspect;
        }
        layout = now;
    });
}

}  // namespace qv::windows
