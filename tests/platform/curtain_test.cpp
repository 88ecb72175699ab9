#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <future>

#include "platform/composition.h"
#include "platform/processes.h"
#include "platform/window.h"
#include "tests/support/eventually.h"
#include "tests/support/screen.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_display.h"

namespace qv::platform {
namespace {

using test::eventually;

constexpr std::uint32_t black = 0x000000, red = 0xff0000, ground = 0x0000ff;
constexpr Rect windowed{400, 300, 320, 200};
constexpr Rect whole_screen{0, 0, 800, 600};

// A red box that is to keep its place on the desktop while the window under it changes.
class CurtainTest : public testing::Test {
protected:
    void SetUp() override {
        while (desktop_.output.next_line().value() != "started") {
        }
        screen_.paint_ground(ground);
        box_->set_content(SolidColour{{1, 0, 0}, windowed.size()});
        composition_->root().add(box_);
        window_->set_frame(false);
        window_->show();
        run_until_at(windowed);
        ASSERT_TRUE(eventually([&] { return box_stands(); }));
    }

    void run_until_at(Rect client) {
        window_->on_event([this, client](const WindowEvent&) {
            const WindowState state = window_->state();
            box_->set_offset(windowed.x - state.client.x, windowed.y - state.client.y);
            composition_->commit();
            if (state.visible && state.client == client) windows_->quit();
        });
        ASSERT_TRUE(windows_->run());
    }
    bool desktop_moves_to(Rect client) const {
        return eventually([&] { return screen_.place_of(screen_.wait_for_window()) == client; });
    }
    void signal_desktop(int signal) { ::kill(static_cast<pid_t>(desktop_.process.id()), signal); }
    // A desktop that has grabbed the display at that moment would stop everybody: it goes on then.
    void freeze_desktop() {
        for (;;) {
            signal_desktop(SIGSTOP);
            const auto display_answers = std::async(std::launch::async, [this] {
                for (int i = 0; i < 20; ++i) colour(0, 0);  // a grab may still be on its way
            });
            if (display_answers.wait_for(std::chrono::seconds(1)) == std::future_status::ready) return;
            signal_desktop(SIGCONT);
        }
    }
    std::uint32_t colour(int x, int y) const { return screen_.colour(screen_.root(), {x, y}); }
    bool box_stands() const { return colour(400, 300) == red && colour(719, 499) == red; }

    test::VirtualDisplay display_{"800x600x24"};
    test::TemporaryFolder home_;
    Started desktop_ = *start_program({.program = "/usr/bin/openbox",
                                       .arguments = {"--startup", "echo started"},
                                       .environment = {{"HOME", home_.path().native()}},
                                       .output = Stream::pipe});
    test::Screen screen_;
    std::unique_ptr<WindowSystem> windows_ = *WindowSystem::open();
    std::unique_ptr<Window> window_ =
        *windows_->create({.size = windowed.size(), .position = windowed.origin()});
    std::unique_ptr<Composition> composition_ =
        *Composition::create(*windows_, *window_, {.in_memory = true});
    std::shared_ptr<Visual> box_ = composition_->create_visual();
};

// While the loop does not run, the window neither hears of the move nor times out.
TEST_F(CurtainTest, ThePictureStaysInPlaceUntilTheWindowHasHeardOfItsMove) {
    window_->set_fullscreen(true);
    ASSERT_TRUE(desktop_moves_to(whole_screen));
    EXPECT_TRUE(box_stands());
    EXPECT_EQ(colour(10, 10), ground);
    run_until_at(whole_screen);
    ASSERT_TRUE(eventually([&] { return colour(10, 10) == black && box_stands(); }));

    window_->set_fullscreen(false);
    ASSERT_TRUE(desktop_moves_to(windowed));
    EXPECT_TRUE(box_stands());
    run_until_at(windowed);
    EXPECT_TRUE(eventually([&] { return colour(10, 10) == ground && box_stands(); }));
}

TEST_F(CurtainTest, OpensWhenTheDesktopDoesNotAnswerHoweverOftenItIsAsked) {
    freeze_desktop();
    window_->set_fullscreen(true);
    screen_.paint_ground(black);
    EXPECT_EQ(colour(10, 10), ground);
    std::jthread watcher([&] {
        EXPECT_TRUE(eventually([&] {
            window_->set_fullscreen(true);
            return colour(10, 10) == black;
        }));
        windows_->quit();
    });
    window_->on_event({});
    EXPECT_TRUE(windows_->run());
    signal_desktop(SIGCONT);
}

}  // namespace
}  // namespace qv::platform
