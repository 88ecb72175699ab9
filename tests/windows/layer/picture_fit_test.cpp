#include "src/windows/layer/picture_fit.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using platform::Rect;

TEST(PictureFit, ShowsTheMiddleOfThePicture) {
    EXPECT_DOUBLE_EQ(picture_fit_scale(0.5625, {1280, 720}, {1920, 1080})->fit, 1.5);
    EXPECT_TRUE(picture_covers_box(0.5625, {1280, 720}, {1920, 1080}));
    EXPECT_FALSE(picture_covers_box(0.5625, {1280, 720}, {1920, 1200}));
    EXPECT_FALSE(picture_covers_box(0, {1280, 720}, {1920, 1080}));

    // A wide film in a narrow place fills its height and loses its sides.
    EXPECT_EQ(fit_picture_rect(0.5625, {1920, 1080}, {800, 600}), Rect(240, 0, 1440, 1080));
    EXPECT_EQ(fit_picture_rect(0.5625, {1920, 1080}, {0, 600}), Rect(959, 0, 2, 1080));
    EXPECT_EQ(fit_picture_rect(0, {1920, 1080}, {800, 600}), Rect(0, 0, 1920, 1080));
}

}  // namespace
}  // namespace qv::windows
