#include <gtest/gtest.h>

#include "src/windows/backdrop/backdrop_pass.h"
#include "tests/support/virtual_display.h"

namespace qv::windows {
namespace {

using platform::Rect;

TEST(Backdrop, CopiesOnlyTheStripThatTheGlassCanReach) {
    const Rect all{0, 0, 1920, 1080};
    EXPECT_EQ(backdrop_strip({all, all}, 320), Rect(0, 760, 1920, 320));
    EXPECT_EQ(backdrop_strip({all, all, {}, 1.25}, 320), Rect(0, 664, 1920, 416));
    EXPECT_EQ(backdrop_strip({{0, 0, 640, 360}, all}, 320), all);
    EXPECT_EQ(backdrop_strip({all, all}, 0), all);
}

int red_of(const platform::Picture& picture, std::size_t pixel) {
    return std::to_integer<int>(picture.pixels.at(4 * pixel + 2));
}

TEST(Backdrop, ShrinksAlikeInMemoryAndOnADevice) {
    // 40 by 32; from row 16 on the first 8 and the last 8 columns are red.
    std::vector<std::byte> pixels(std::size_t{40} * 32 * 4);
    for (std::size_t y = 16; y < 32; ++y)
        for (std::size_t x = 0; x < 40; ++x)
            pixels[(y * 40 + x) * 4 + 2] = std::byte(x < 8 || x >= 32 ? 200 : 0);
    const test::VirtualDisplay display;
    const auto device = platform::GraphicsDevice::create().value();
    const auto use = device->use().value();
    const auto texture = device->create_texture({40, 32}, platform::PixelFormat::bgra8).value();
    ASSERT_TRUE(device->upload(*texture, pixels, 160));
    const platform::Canvas canvas{{40, 32}, device->framebuffer(*texture), false, pixels, 160};

    for (platform::GraphicsDevice* const on :
         {static_cast<platform::GraphicsDevice*>(nullptr), device.get()}) {
        const platform::Picture copy = Shrinker(on).shrink(canvas, {0, 16, 40, 16}, std::nullopt).value();
        ASSERT_EQ(copy.size, platform::Size(3, 1));
        EXPECT_NEAR(red_of(copy, 0), 100, 1);
        EXPECT_EQ(red_of(copy, 1), 0);
        EXPECT_NEAR(red_of(copy, 2), 200, 1);
    }

    // 0.508 on the PQ curve is 100 nits: half of this white, which sRGB writes as 188.
    ASSERT_TRUE(device->clear(*texture, {0.508F, 0.508F, 0.508F}));
    EXPECT_NEAR(red_of(Shrinker(device.get()).shrink(canvas, {0, 0, 16, 16}, 200.0F).value(), 0), 188, 3);
}

}  // namespace
}  // namespace qv::windows
