#include "platform/window.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "tests/support/virtual_display.h"

namespace qv::platform {
namespace {

class WindowTest : public testing::Test {
protected:
    test::VirtualDisplay display_;
    std::unique_ptr<WindowSystem> windows_ = *WindowSystem::open();
    std::unique_ptr<Window> window_ = *windows_->create({.title = "Test", .size = {640, 360}});

    // Runs the loop until an event of the window is what the test waits for.
    template <class Wanted>
    void run_until(Wanted wanted) {
        window_->on_event([&](const WindowEvent& event) {
            if (wanted(event)) windows_->quit();
        });
        ASSERT_TRUE(windows_->run());
    }
    void show() {
        window_->show();
        run_until([&](const WindowEvent&) { return window_->state().visible; });
    }
    // What a viewer would do with hands.
    static void by_hand(const std::string& actions) {
        ASSERT_EQ(std::system(("xdotool " + actions).c_str()), 0);
    }
};

TEST_F(WindowTest, TellsWhereItIsAndFollowsOrdersFromAnyThread) {
    show();
    EXPECT_EQ(window_->state().client.size(), (Size{640, 360}));

    std::jthread other([&] { window_->set_client({100, 50, 800, 450}); });
    run_until([](const WindowEvent& event) { return std::holds_alternative<Resized>(event); });
    EXPECT_EQ(window_->state().client, (Rect{100, 50, 800, 450}));

    window_->set_fullscreen(true);
    run_until([](const WindowEvent& event) { return std::holds_alternative<Resized>(event); });
    EXPECT_TRUE(window_->state().fullscreen);
    EXPECT_EQ(window_->state().client, (Rect{0, 0, 1920, 1080}));
    window_->set_fullscreen(false);
    run_until([](const WindowEvent& event) { return std::holds_alternative<Resized>(event); });
    EXPECT_EQ(window_->state().client, (Rect{100, 50, 800, 450}));

    window_->hide();
    run_until([&](const WindowEvent&) { return !window_->state().visible; });
}

TEST_F(WindowTest, HandsOverKeysPointerAndWheel) {
    window_->set_client({0, 0, 640, 360});
    show();
    const std::string focus = "windowfocus --sync " + std::to_string(window_->id());
    std::vector<std::string> seen;
    const auto note = [&](const WindowEvent& event) {
        if (const auto* key = std::get_if<Key>(&event); key && key->pressed)
            seen.push_back(key->key + "/" + key->text + (key->modifiers.control ? "/control" : ""));
        if (const auto* button = std::get_if<PointerPressed>(&event))
            seen.push_back((button->pressed ? "press " : "release ") + std::to_string(button->position.x) +
                           "," + std::to_string(button->position.y));
        if (const auto* wheel = std::get_if<Wheel>(&event))
            seen.push_back("wheel " + std::to_string(wheel->y));
        return std::holds_alternative<Wheel>(event);
    };
    by_hand(focus + " key a shift+a Left space ctrl+c F11 mousemove 30 40 click 1 click 5");
    run_until(note);
    EXPECT_THAT(seen,
                testing::ElementsAre("a/a", "Shift/", "A/A", "ArrowLeft/", " / ", "Control/", "c//control",
                                     "F11/", "press 30,40", "release 30,40", "wheel 1.000000"));

    // Another layout holds from the next key on.
    seen.clear();
    ASSERT_EQ(std::system("setxkbmap de"), 0);
    by_hand("key 29 key 21 key 26 click 5");  // where an American keyboard has "y", "=" and "e"
    run_until(note);
    EXPECT_THAT(seen, testing::ElementsAre("z/z", "Dead/", "é/é", "wheel 1.000000"));
}

TEST_F(WindowTest, RunsWorkOfOtherThreadsOnTheLoop) {
    std::jthread other([&] {
        EXPECT_TRUE(*windows_->call([&] { return windows_->on_loop_thread(); }));
        EXPECT_EQ(windows_->call([]() -> Result<int> { return fail("no"); }).error().message(), "no");
        window_->request_close();
    });
    run_until([](const WindowEvent& event) { return std::holds_alternative<CloseRequested>(event); });

    // What the loop never reaches is given back unrun.
    auto held = std::make_shared<int>();
    const std::weak_ptr<int> alive = held;
    windows_->post([held = std::move(held)] { FAIL(); });
    window_.reset();
    windows_.reset();
    EXPECT_TRUE(alive.expired());
}

TEST_F(WindowTest, ManyWindowsComeAndGo) {
    for (int i = 0; i < 50; ++i) {
        auto window = *windows_->create({.title = std::to_string(i)});
        window->show();
        window->set_title("again");
    }
    show();  // the loop still answers, also to events of windows that are gone
}

TEST_F(WindowTest, SaysInOneSentenceThatThereIsNoDisplay) {
    window_->on_event([&](const WindowEvent&) { display_.stop(); });
    window_->show();
    EXPECT_EQ(windows_->run().error().kind(), ErrorKind::closed);
    EXPECT_EQ(WindowSystem::open().error().message(),
              "there is no display to open a window on (DISPLAY is not set)");
    setenv("DISPLAY", ":9999", 1);
    EXPECT_EQ(WindowSystem::open().error().message(), "the display :9999 does not answer");
}

TEST_F(WindowTest, ListsDisplays) {
    Displays& displays = windows_->displays();
    ASSERT_EQ(displays.list().size(), 1U);
    EXPECT_EQ(displays.list()[0].bounds, (Rect{0, 0, 1920, 1080}));

    int changes = 0;
    displays.on_change([&] { ++changes; });
    const Display left{.name = "left", .bounds = {0, 0, 1000, 1000}};
    const Display right{
        .name = "right", .bounds = {1000, 0, 1000, 1000}, .colour = {.known = true, .hdr = true}};
    displays.replace({left, right});
    displays.update({left});  // the system's own list no longer counts
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(displays.nearest({900, 0, 300, 300})->name, "right");
    EXPECT_EQ(displays.nearest({700, 0, 500, 300})->name, "left");
    EXPECT_EQ(displays.nearest({5000, 5000, 10, 10})->name, "right");
}

}  // namespace
}  // namespace qv::platform
