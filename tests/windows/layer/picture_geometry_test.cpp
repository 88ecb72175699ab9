#include "src/windows/layer/picture_geometry.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using platform::Rect;
using platform::Size;

const VideoLayout full_hd{.display = {1920, 1080}, .video = {1920, 1080}};

TEST(PictureGeometry, FindsTheVideoWhereMpvDrawsIt) {
    const std::pair<void (*)(VideoLayout&), std::optional<Rect>> cases[] = {
        {[](VideoLayout&) {}, Rect{0, 219, 1000, 562}},
        {[](VideoLayout& layout) { layout.panscan = 1; }, Rect{-389, 0, 1779, 1000}},
        {[](VideoLayout& layout) { layout.zoom = -1, layout.align_x = 1; }, Rect{500, 359, 500, 281}},
        {[](VideoLayout& layout) { layout.margin_left = 0.5; }, Rect{500, 359, 500, 281}},
        {[](VideoLayout& layout) { layout.unscaled = VideoLayout::Unscaled::yes; },
         Rect{-460, -40, 1920, 1080}},
        {[](VideoLayout& layout) { layout.keepaspect = false; }, std::nullopt},
    };
    for (const auto& [change, rect] : cases) {
        VideoLayout layout = full_hd;
        change(layout);
        EXPECT_EQ(mpv_video_rect(layout, {1000, 1000}), rect);
    }
}

TEST(PictureGeometry, LaysAnOldSwapChainsVideoWhereANewOneWouldHaveIt) {
    const PictureShape shape{full_hd};
    EXPECT_EQ(fs_placement_step(shape, {1280, 720}, {10, 20, 1280, 720}, false),
              PictureTransform(1, 1, 10, 20));
    EXPECT_EQ(fs_placement_step(shape, {1280, 1000}, {0, 0, 640, 360}, false),
              PictureTransform(0.5, 0.5, 0, -70));
    EXPECT_EQ(fs_placement_step(shape, {1280, 720}, {0, 0, 640, 362}, false),
              PictureTransform(0.5, 0.5, 0, 1));
    EXPECT_EQ(fs_placement_step(shape, {1280, 720}, {0, 0, 640, 362}, true),
              PictureTransform(0.5, 362.0 / 720, 0, 0));
    EXPECT_EQ(fs_placement_step({}, {100, 100}, {0, 0, 200, 50}, false), PictureTransform(2, 0.5, 0, 0));
    EXPECT_EQ(fs_placement_step({.unit = 0.75}, {1920, 1080}, {0, 0, 720, 540}, false),
              PictureTransform(0.5, 0.5, -120, 0));
}

TEST(PictureGeometry, GivesALaidOutPictureMoreThanItsBox) {
    EXPECT_EQ(wanted_chain_size({}, {801, 600}, true), Size(801, 600));
    EXPECT_EQ(wanted_chain_size({.unit = 0.75}, {802, 600}, false), Size(1068, 600));
    EXPECT_EQ(wanted_chain_size({.unit = 0.75}, {600, 601}, true), Size(600, 753));

    EXPECT_FALSE(fullscreen_span(0.5625, {1280, 720}, {1920, 1080}));
    EXPECT_FALSE(fullscreen_span(0.75, {1200, 900}, {1920, 1080}));
    const Span span = fullscreen_span(0.75, {1000, 1000}, {1920, 1080}).value();
    EXPECT_EQ(span.size, Size(1336, 1002));
    EXPECT_NEAR(span.shader_scale, 0.748503, 1e-6);

    EXPECT_EQ(glide_corner(1, {100, 200}, {300, 200}), 0.5);
    EXPECT_FALSE(glide_corner(1, {199, 200}, {300, 200}));
}

}  // namespace
}  // namespace qv::windows
