#include "platform/composition.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cmath>
#include <cstring>
#include <thread>

#include "platform/files.h"
#include "platform/window.h"
#include "tests/support/eventually.h"
#include "tests/support/graphics_driver.h"
#include "tests/support/screen.h"
#include "tests/support/virtual_display.h"

namespace qv::platform {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t black = 0x000000, red = 0xff0000, green = 0x00ff00, blue = 0x0000ff;

// The window is painted by the card's driver or by the processor; both must show the same.
class CompositionTest : public testing::TestWithParam<bool> {
protected:
    static constexpr Size size{320, 200};

    explicit CompositionTest(std::vector<std::string> display_options = {})
        : display_("1920x1080x24", std::move(display_options)) {}

    test::VirtualDisplay display_;
    test::Screen screen_;
    std::unique_ptr<WindowSystem> windows_ = *WindowSystem::open();
    std::unique_ptr<Window> window_ = *windows_->create({.size = size, .position = Point{0, 0}});
    std::unique_ptr<Composition> composition_;

    void SetUp() override {
        if (!GetParam()) test::reconnect_graphics_driver();
        composition_ = *Composition::create(*windows_, *window_, {.in_memory = GetParam()});
        window_->on_event([&](const WindowEvent&) {
            if (window_->state().visible) windows_->quit();
        });
        window_->show();
        ASSERT_TRUE(windows_->run());
    }

    // A swap chain whose picture has one colour.
    static std::shared_ptr<SwapChain> chain_of(std::uint32_t colour, Size of) {
        auto swap_chain = *SwapChain::in_memory(of);
        fill(*swap_chain, colour);
        return swap_chain;
    }
    static void fill(SwapChain& swap_chain, std::uint32_t colour) {
        const Canvas canvas = *swap_chain.begin();
        auto* words = reinterpret_cast<std::uint32_t*>(canvas.pixels.data());
        std::fill_n(words, canvas.pixels.size() / 4, colour);
        ASSERT_TRUE(swap_chain.present());
    }
    std::shared_ptr<Visual> add(Visual& parent, Content content, float x = 0, float y = 0) {
        auto visual = composition_->create_visual();
        visual->set_content(std::move(content));
        visual->set_offset(x, y);
        parent.add(visual);
        return visual;
    }

    static std::uint32_t colour_at(const Picture& picture, int x, int y) {
        std::uint32_t word = 0;
        std::memcpy(&word, &picture.pixels[static_cast<std::size_t>(y * picture.size.width + x) * 4], 4);
        return word & 0xffffffU;
    }
    // What the display really shows at a point of the window.
    std::uint32_t screen_at(int x, int y) const { return screen_.colour(screen_.root(), {x, y}); }
    void wait_for_screen(int x, int y, std::uint32_t colour) {
        const Deadline deadline = 5s;
        while (screen_at(x, y) != colour) {
            ASSERT_FALSE(deadline.passed()) << std::hex << screen_at(x, y) << " instead of " << colour;
            composition_->wait_for_frame();
        }
    }
};

TEST_P(CompositionTest, ShowsNestedVisualsAtOneCommit) {
    // A red picture, 20 pixels in from the corner; in it a green one twice as large as its pixels, cut at the
    // right; over all a half transparent blue strip.
    const auto outer = add(composition_->root(), chain_of(red, {200, 100}), 20, 20);
    const auto inner = add(*outer, chain_of(green, {40, 20}), 10, 10);
    inner->set_scale(2, 2);
    inner->set_clip(Clip{.right = 30, .bottom = 20});
    const auto strip = add(composition_->root(), SolidColour{{0, 0, 1, 1}, {320, 10}}, 0, 60);
    strip->set_opacity(0.5);
    EXPECT_EQ(colour_at(*composition_->read_picture(), 25, 25), black);  // nothing shows before the commit

    composition_->commit();
    const Picture picture = *composition_->read_picture();
    EXPECT_EQ(picture.size, size);
    struct Case {
        int x, y;
        std::uint32_t colour;
    };
    for (const auto& [x, y, colour] : std::initializer_list<Case>{{19, 19, black},
                                                                  {20, 20, red},
                                                                  {219, 119, red},
                                                                  {220, 119, black},
                                                                  {29, 30, red},
                                                                  {30, 30, green},
                                                                  {89, 59, green},
                                                                  {90, 59, red},
                                                                  {30, 70, red},
                                                                  {5, 59, black}}) {
        EXPECT_EQ(colour_at(picture, x, y), colour) << x << "," << y;
        wait_for_screen(x, y, colour);
    }
    const std::uint32_t mixed = colour_at(picture, 40, 65);
    EXPECT_NEAR(static_cast<double>(mixed & 0xffU), 127.5, 1.5);
    EXPECT_NEAR(static_cast<double>(mixed >> 8U & 0xffU), 127.5, 1.5);

    // Another order, and one of them gone.
    composition_->root().add(strip, Order::below, outer.get());
    outer->remove(*inner);
    composition_->commit();
    wait_for_screen(40, 65, red);
}

TEST_P(CompositionTest, SwapChainsShowWithoutACommit) {
    // One picture fills the window; it goes there on the shortest way, also when something comes to lie on
    // it.
    const auto swap_chain = chain_of(red, size);
    add(composition_->root(), swap_chain);
    composition_->commit();
    wait_for_screen(319, 199, red);
    fill(*swap_chain, green);
    wait_for_screen(0, 0, green);
    const auto note = add(composition_->root(), SolidColour{{0, 0, 1, 1}, {10, 10}});
    composition_->commit();
    wait_for_screen(0, 0, blue);
    EXPECT_EQ(screen_at(10, 10), green);

    // The window grows and keeps its picture.
    window_->set_client({0, 0, 400, 300});
    window_->on_event([&](const WindowEvent&) { windows_->quit(); });
    ASSERT_TRUE(windows_->run());
    wait_for_screen(5, 5, blue);
    wait_for_screen(319, 199, green);
    EXPECT_EQ(screen_at(399, 299), black);
}

TEST_P(CompositionTest, KeepsNoCanvasForAnEmptyWindowOrAPictureThatFillsIt) {
    const auto pictures_in_memory = [] {
        const std::string maps = read_file("/proc/self/maps").value();
        int count = 0;
        for (std::size_t at = 0; (at = maps.find("qv-picture", at + 1)) != std::string::npos;) ++count;
        return count;
    };
    const auto swap_chain = chain_of(red, size);
    const auto picture = add(composition_->root(), swap_chain);
    composition_->commit();
    wait_for_screen(0, 0, red);
    EXPECT_EQ(pictures_in_memory(), 2);  // the swap chain's

    const auto note = add(composition_->root(), SolidColour{{0, 0, 1, 1}, {10, 10}});
    composition_->commit();
    wait_for_screen(0, 0, blue);
    composition_->root().remove(*note);
    composition_->commit();
    EXPECT_TRUE(test::eventually([&] {
        fill(*swap_chain, green);
        return pictures_in_memory() == 2;
    }));
    wait_for_screen(319, 199, green);

    composition_->root().remove(*picture);
    composition_->commit();
    wait_for_screen(319, 199, black);
    EXPECT_EQ(pictures_in_memory(), 2);
}

TEST_P(CompositionTest, RoundsCorners) {
    const auto card = add(composition_->root(), SolidColour{{1, 0, 0, 1}, {100, 100}});
    card->set_clip(Clip{.right = 100, .bottom = 100, .radii = {40, 0, 20, 0}});
    composition_->commit();
    const Picture picture = *composition_->read_picture();
    EXPECT_EQ(colour_at(picture, 5, 5), black);
    EXPECT_EQ(colour_at(picture, 13, 13), red);
    EXPECT_EQ(colour_at(picture, 99, 0), red);
    EXPECT_EQ(colour_at(picture, 98, 98), black);
    EXPECT_EQ(colour_at(picture, 92, 92), red);
    EXPECT_EQ(colour_at(picture, 0, 99), red);
}

TEST_P(CompositionTest, AnimationsEndExactlyAndThenNothingRuns) {
    const auto visual = add(composition_->root(), SolidColour{{1, 0, 0, 1}, {10, 10}});
    // Easing out from 0 to 100 in a fifth of a second.
    const Animation glide{
        .segments = {{.linear = 1500, .quadratic = -7500, .cubic = 12500}}, .end = 0.2, .last = 100};
    visual->set_offset(glide, 0);
    composition_->commit();
    const auto start = Clock::now();
    wait_for_screen(105, 5, red);
    EXPECT_GE(Clock::now() - start, 100ms);
    for (std::uint64_t last = 0; last != composition_->last_frame().number;
         std::this_thread::sleep_for(300ms))
        last = composition_->last_frame().number;
    EXPECT_EQ(screen_at(99, 5), black);
    EXPECT_EQ(screen_at(100, 5), red);
    EXPECT_EQ(screen_at(109, 5), red);
    EXPECT_EQ(screen_at(110, 5), black);

    const auto frames = composition_->last_frame().number;
    rusage before{};
    getrusage(RUSAGE_SELF, &before);
    std::this_thread::sleep_for(300ms);
    rusage after{};
    getrusage(RUSAGE_SELF, &after);
    EXPECT_EQ(composition_->last_frame().number, frames);
    EXPECT_LE(after.ru_nvcsw - before.ru_nvcsw, 2);  // one is this very sleep
}

TEST_P(CompositionTest, BlanksComeAtASteadyRateWheneverTheDisplayIsAsked) {
    const auto swap_chain = chain_of(red, size);
    add(composition_->root(), swap_chain);
    composition_->commit();
    // It is asked with the first frame after a second, and its answer read with the next one.
    const auto blank_asked_at = [&](Clock::time_point time) {
        std::this_thread::sleep_until(time);
        fill(*swap_chain, green);
        std::this_thread::sleep_for(60ms);
        fill(*swap_chain, red);
        std::this_thread::sleep_for(60ms);
        return composition_->vsync();
    };
    // A virtual display's own clock is late on a busy machine, but not each time.
    const auto is_steady = [&] {
        const auto start = Clock::now() + 1200ms;
        const VsyncTiming first = blank_asked_at(start);
        const VsyncTiming second = blank_asked_at(start + first.period * 145 / 2);
        const double refreshes = std::chrono::duration<double>(second.blank - first.blank) / first.period;
        return std::abs(refreshes - std::round(refreshes)) < 0.25;
    };
    EXPECT_TRUE(is_steady() || is_steady() || is_steady());
}

INSTANTIATE_TEST_SUITE_P(Painters, CompositionTest, testing::Values(true, false),
                         [](const auto& painter) { return painter.param ? "Memory" : "Card"; });

class OnAPlainDisplay : public CompositionTest {
protected:
    OnAPlainDisplay() : CompositionTest({"-extension", "MIT-SHM"}) {}
};

TEST_P(OnAPlainDisplay, PicturesShowWithoutSharedMemory) {
    add(composition_->root(), chain_of(red, size));
    composition_->commit();
    wait_for_screen(319, 199, red);
}

INSTANTIATE_TEST_SUITE_P(Painters, OnAPlainDisplay, testing::Values(true));

}  // namespace
}  // namespace qv::platform
