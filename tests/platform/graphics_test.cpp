#include "platform/graphics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <cstring>
#include <future>
#include <thread>

#include "platform/composition.h"
#include "platform/linux/gl.h"
#include "platform/window.h"
#include "tests/support/graphics_driver.h"
#include "tests/support/virtual_display.h"

namespace qv::platform {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

std::vector<int> pixel(const Picture& picture, int x, int y) {
    const std::byte* at = &picture.pixels[static_cast<std::size_t>(y * picture.size.width + x) * 4];
    return {std::to_integer<int>(at[0]), std::to_integer<int>(at[1]), std::to_integer<int>(at[2]),
            std::to_integer<int>(at[3])};
}

TEST(Graphics, DrawsCopiesAndReadsWithoutADisplay) {
    auto device = *GraphicsDevice::create();
    auto use = *device->use();
    const auto source = *device->create_texture({4, 2}, PixelFormat::rgba8);
    const std::vector<std::uint8_t> bytes{10, 20, 30, 40, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4};  // one row
    ASSERT_TRUE(device->clear(*source, {1, 0, 0, 1}));
    ASSERT_TRUE(device->upload(*source, std::as_bytes(std::span(bytes)), 16, Rect{0, 0, 4, 1}));
    EXPECT_EQ(device->upload(*source, std::as_bytes(std::span(bytes)), 16).error().kind(),
              ErrorKind::invalid_input);

    const Picture read = *device->read(*source, PixelFormat::rgba8);
    EXPECT_THAT(pixel(read, 0, 0), ElementsAre(10, 20, 30, 40));
    EXPECT_THAT(pixel(read, 3, 0), ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(pixel(read, 3, 1), ElementsAre(255, 0, 0, 255));
    EXPECT_THAT(pixel(*device->read(*source, PixelFormat::bgra8), 0, 0), ElementsAre(30, 20, 10, 40));

    // Premultiplied colours made straight, from half floats.
    const auto light = *device->create_texture({4, 2}, PixelFormat::rgba16f);
    ASSERT_TRUE(device->clear(*light, {0.25, 0.25, 0, 0.5}));
    const auto straight = *device->compile(R"(
        uniform sampler2D input0;
        uniform vec2 gain;
        out vec4 result;
        void main() {
            vec4 texel = texelFetch(input0, ivec2(gl_FragCoord.xy), 0);
            result = vec4(clamp(texel.rgb / texel.a, 0.0, 1.0) * gain.x, texel.a * gain.y);
        })");
    ASSERT_TRUE(device->draw(*straight, *source, {light.get()}, {{"gain", {1, 2}}}));
    EXPECT_THAT(pixel(*device->read(*source, PixelFormat::rgba8), 2, 1),
                ElementsAre(testing::AnyOf(127, 128), testing::AnyOf(127, 128), 0, 255));

    const auto ten = *device->create_texture({2, 2}, PixelFormat::rgb10a2);
    ASSERT_TRUE(device->clear(*ten, {1, 1, 0, 1}));
    ASSERT_TRUE(device->copy(*source, {2, 1, 1, 1}, *ten, {1, 0}));
    const Picture words = *device->read(*ten, PixelFormat::rgb10a2);
    std::uint32_t word = 0;
    std::memcpy(&word, words.pixels.data(), 4);
    EXPECT_EQ(word, 0xc00fffffU);  // red in the lowest ten bits
    std::memcpy(&word, &words.pixels[4], 4);
    EXPECT_NEAR(word & 1023U, 512, 3);
    EXPECT_FALSE(device->copy(*source, {3, 1, 2, 1}, *ten, {0, 0}));

    EXPECT_THAT(device->compile("void main() { nonsense = 1; }").error().message(),
                testing::HasSubstr("nonsense"));
}

TEST(Graphics, ADeviceTakesItsPicturesWithIt) {
    const auto memory = [] {
        const auto held = mallinfo2();
        return held.uordblks + held.hblkhd;
    };
    const auto present_once = [] {
        const auto device = *GraphicsDevice::create();
        const auto use = *device->use();
        const auto swap_chain = *SwapChain::drawn(*device, {1024, 1024});
        ASSERT_TRUE(swap_chain->begin());
        ASSERT_TRUE(swap_chain->present());
    };
    present_once();
    const auto before = memory();
    for (int i = 0; i < 10; ++i) present_once();
    EXPECT_LT(memory(), before + (std::size_t{16} << 20));  // one frame takes 4 MiB
}

TEST(Graphics, DevicesShareTextures) {
    auto painter = *GraphicsDevice::create();
    auto reader = *GraphicsDevice::create();
    std::shared_ptr<Texture> texture;
    {
        auto use = *painter->use();
        texture = *painter->create_texture({64, 64}, PixelFormat::rgba8);
        ASSERT_TRUE(painter->clear(*texture, {50.0F / 255, 0, 0, 1}));
        ASSERT_TRUE(painter->read(*texture, PixelFormat::rgba8));  // waits for the card
    }
    auto use = *reader->use();
    EXPECT_EQ(pixel(*reader->read(*texture, PixelFormat::rgba8), 63, 63)[0], 50);
}

// What a drawn swap chain shows, on either road into the window and in either colour space.
TEST(Graphics, DrawnSwapChainsReachTheWindow) {
    const test::VirtualDisplay display;
    test::reconnect_graphics_driver();
    const auto windows = *WindowSystem::open();
    const auto window = *windows->create({.size = {64, 48}, .position = Point{0, 0}});
    window->on_event([&](const WindowEvent&) {
        if (window->state().visible) windows->quit();
    });
    window->show();
    ASSERT_TRUE(windows->run());

    const auto device = *GraphicsDevice::create();
    auto use = *device->use();
    using Clear = void (*)(unsigned);
    using ClearColour = void (*)(float, float, float, float);
    using Bind = void (*)(unsigned, unsigned);
    const auto clear = reinterpret_cast<Clear>(device->function("glClear"));
    const auto clear_colour = reinterpret_cast<ClearColour>(device->function("glClearColor"));
    const auto bind = reinterpret_cast<Bind>(device->function("glBindFramebuffer"));
    const auto fill = [&](SwapChain& swap_chain, float red, float green, auto... while_drawing) {
        const Canvas canvas = *swap_chain.begin();
        (while_drawing(), ...);
        bind(GL_FRAMEBUFFER, canvas.framebuffer);
        clear_colour(red, green, 0, 1);
        clear(GL_COLOR_BUFFER_BIT);
        // Also the window's own surface can be copied from.
        const auto copy = *device->create_texture({8, 8}, PixelFormat::bgra8);
        EXPECT_TRUE(device->copy(canvas, {0, 40, 8, 8}, *copy, {}));
        EXPECT_THAT(pixel(*device->read(*copy, PixelFormat::bgra8), 7, 7),
                    ElementsAre(0, green * 255, red * 255, 255));
        EXPECT_TRUE(swap_chain.present());
        return canvas.framebuffer == 0;
    };

    for (const bool in_memory : {true, false}) {
        const auto composition = *Composition::create(*windows, *window, {.in_memory = in_memory});
        const auto swap_chain = *SwapChain::drawn(*device, {64, 48});
        std::atomic<bool> redraw = false;
        swap_chain->on_redraw([&] { redraw = true; });
        fill(*swap_chain, 1, 0);
        composition->root().set_content(swap_chain);
        composition->commit();
        EXPECT_THAT(pixel(*composition->read_picture(), 63, 47), ElementsAre(0, 0, 255, 255));

        // Alone in the window, a card's swap chain soon draws into the window itself.
        bool direct = false;
        for (int i = 0; i < 10 && !direct; ++i) {
            composition->wait_for_frame();
            direct = fill(*swap_chain, 1, 1, [&] {
                composition->commit();  // wants to paint the window meanwhile
                std::this_thread::sleep_for(50ms);
            });
        }
        EXPECT_EQ(direct, !in_memory);
        if (direct) {
            // No older frame takes the place of this one: the swap chain is asked for it.
            for (const Deadline deadline = 5s; !redraw && !deadline.passed();) std::this_thread::yield();
            ASSERT_TRUE(redraw);

            // Something else now needs the frame back: the swap chain is asked for it.
            Result<Picture> picture = fail("not read");
            std::jthread reads([&] { picture = composition->read_picture(); });
            while (!redraw) std::this_thread::yield();
            EXPECT_FALSE(fill(*swap_chain, 0, 1));
            reads.join();
            EXPECT_THAT(pixel(*picture, 63, 47), ElementsAre(0, 255, 0, 255));
        }

        const auto bright = *SwapChain::drawn(*device, {64, 48}, PixelFormat::rgb10a2, ColourSpace::hdr10);
        fill(*bright, 0.5806F, 0.5806F);  // 203 nits, the white of an ordinary display
        composition->root().set_content(bright);
        composition->commit();
        const auto white = pixel(*composition->read_picture(), 0, 0);
        EXPECT_GE(white[1], 253);
        EXPECT_GE(white[2], 253);
        EXPECT_LT(white[0], 100);
    }
}

TEST(Graphics, ALostCardFailsOperationsAndLeavesTheRestRunning) {
    const test::VirtualDisplay display;
    test::reconnect_graphics_driver();
    const auto windows = *WindowSystem::open();
    const auto window = *windows->create({.size = {64, 48}});
    window->on_event([&](const WindowEvent&) {
        if (window->state().visible) windows->quit();
    });
    window->show();
    ASSERT_TRUE(windows->run());
    auto composition = *Composition::create(*windows, *window, {.in_memory = false});
    std::promise<Error> lost;
    composition->on_lost([&](const Error& error) { lost.set_value(error); });
    composition->root().set_content(SolidColour{{0, 1, 0, 1}, {64, 48}});
    composition->commit();
    ASSERT_TRUE(composition->read_picture());

    auto device = *GraphicsDevice::create();
    {
        auto use = *device->use();
        (*gl::Group::get())->lose();
        EXPECT_EQ(device->create_texture({1, 1}, PixelFormat::rgba8).error().kind(), ErrorKind::closed);
    }
    composition->commit();
    EXPECT_EQ(lost.get_future().get().message(), "the graphics card was reset");
    EXPECT_THAT(pixel(*composition->read_picture(), 0, 0), ElementsAre(0, 255, 0, 255));
    device = *GraphicsDevice::create();
    auto use = *device->use();
    EXPECT_TRUE(device->create_texture({1, 1}, PixelFormat::rgba8));
}

}  // namespace
}  // namespace qv::platform
