#include "src/windows/render/render_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <utility>

#include "platform/composition.h"
#include "platform/linux/gl.h"
#include "platform/window.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/properties.h"
#include "tests/support/event_recorder.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/no_window.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"
#include "tests/support/virtual_display.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::Size;
using test::eventually;

// A window that shows a red film.
class RenderThread : public testing::Test {
protected:
    static constexpr Size size{320, 240};

    void SetUp() override {
        window_->on_event([&](const platform::WindowEvent&) {
            if (window_->state().visible) windows_->quit();
        });
        window_->show();
        ASSERT_TRUE(windows_->run());
        player_->window = &no_window_;
        player_->threads.render = run_render_thread;
        player_->layer.attach_layer({window_.get(), composition_.get(), &composition_->root()});
        place({0, 0, 320, 240});
        test::run_ffmpeg({"-f", "lavfi", "-i", "color=red:s=64x48:r=25:d=9", "-f", "lavfi", "-i", "sine=d=9",
                          "-c:v", "mpeg4", film_});
    }

    void place(host::Place at) {
        player_->layer.place_layer(at);
        composition_->commit();
    }
    void play() {
        ASSERT_TRUE(create_mpv_core(
            *player_, {{"loop", "inf"}, {"force-window", true}, {"override-display-fps", 60}}, {}));
        ASSERT_TRUE(run_mpv_command(*player_, "loadfile", {film_}));
        ASSERT_TRUE(eventually([&] { return red_at(160, 120); }));
    }
    double position() const {
        const auto mpv = lock_mpv_core(*player_);
        return mpv ? (*mpv)->number("time-pos", -1) : -1;
    }

    bool red_at(int x, int y) const {
        const auto picture = composition_->read_picture().value();
        const auto* pixel = &picture.pixels[static_cast<std::size_t>(y * size.width + x) * 4];
        const auto shade = [&](int channel) { return std::to_integer<int>(pixel[channel]); };
        return shade(2) > 230 && shade(1) < 25 && shade(0) < 25;
    }
    // Replaces functions of libmpv that only the render thread calls, before it calls the first.
    void change_libmpv(void (*change)(LibMpv&)) const {
        player_->threads.render = [change](const CoreTask& task, std::promise<Result<>> started) {
            change(const_cast<LibMpv&>(task.mpv.lib()));
            run_render_thread(task, std::move(started));
        };
    }
    const test::VirtualDisplay display_;
    const test::TemporaryFolder folder_;
    const std::string film_ = folder_ / "red.mkv";
    const std::unique_ptr<platform::WindowSystem> windows_ = *platform::WindowSystem::open();
    const std::unique_ptr<platform::Window> window_ = *windows_->create({.size = size});
    const std::unique_ptr<platform::Composition> composition_ =
        *platform::Composition::create(*windows_, *window_);
    test::NoWindow no_window_;
    const std::shared_ptr<PlayerState> player_ = new_player_state(libmpv_path(), true, OutputRoute::ux_layer);
    const RenderStats& counts_ = player_->picture.render_stats;
};

TEST_F(RenderThread, FollowsThePictureToItsPlace) {
    play();
    player_->layer.place_layer(std::nullopt);
    composition_->commit();
    EXPECT_FALSE(red_at(160, 120));
    const double hidden_at = position();
    EXPECT_TRUE(eventually([&] { return position() > hidden_at + 0.2; }));
    EXPECT_GT(counts_.skipped, 0);

    // No new frame comes from a film that stands still.
    ASSERT_TRUE(set_mpv_property(*player_, "pause", true));
    place({100, 60, 120, 90});
    EXPECT_TRUE(
        eventually([&] { return red_at(102, 62) && counts_.swap_chain_size.load() == Size(120, 90); }));
    EXPECT_FALSE(red_at(98, 62));

    const auto swap_chains = counts_.swap_chains.load();
    for (int width = 121; width <= 160; ++width) place({0, 0, static_cast<double>(width), 120});
    EXPECT_TRUE(eventually([&] { return counts_.swap_chain_size.load() == Size(160, 120); }));
    EXPECT_EQ(counts_.swap_chains, swap_chains + 1);
    EXPECT_TRUE(red_at(158, 118));
}

TEST_F(RenderThread, ChangesTheColoursBehindTheViewersBack) {
    const test::TemporaryVariable renderer("QVUI_RENDERER", "opengl");
    display_change_hook(*player_, 1, {.known = true});
    play();
    display_change_hook(*player_, 1, {.known = true, .hdr = true, .sdr_white_nits = 203.0F});
    // The window goes on with the old swap chain until mpv draws in the new colours.
    testing::internal::CaptureStderr();
    for (const auto end = Clock::now() + 1500ms; Clock::now() < end;) EXPECT_TRUE(red_at(160, 120));
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_NE(log.find("chain of the other kind shown after"), std::string::npos) << log;
}

TEST_F(RenderThread, GoesOnAfterTheCardWasLost) {
    const test::TemporaryVariable renderer("QVUI_RENDERER", "opengl");
    play();
    ASSERT_TRUE(eventually([&] { return !player_->picture.size.load().empty(); }));
    (*platform::gl::Group::get())->lose();
    EXPECT_TRUE(eventually([&] { return counts_.swap_chains == 2; }));
    EXPECT_TRUE(eventually([&] { return red_at(160, 120); }));
    const double back_at = position();
    EXPECT_TRUE(eventually([&] { return position() > back_at; }));
    EXPECT_TRUE(eventually([&] { return lock_mpv_core(*player_).value()->text("force-window") == "yes"; }));
}

TEST_F(RenderThread, ReportsALostCardThatNothingReplaces) {
    const test::TemporaryVariable renderer("QVUI_RENDERER", "opengl");
    test::EventRecorder events;
    static decltype(LibMpv::mpv_render_context_create) create = nullptr;
    static std::atomic<bool> unsupported;
    change_libmpv([](LibMpv& lib) {
        create =
            std::exchange(lib.mpv_render_context_create,
                          [](mpv_render_context** context, mpv_handle* core, mpv_render_param* how) -> int {
                              return unsupported ? MPV_ERROR_UNSUPPORTED : create(context, core, how);
                          });
    });
    play();
    unsupported = true;
    (*platform::gl::Group::get())->lose();
    std::string event;
    while (event != "no event" && !event.contains("render-failed")) event = events.next("mpv", "event");
    EXPECT_EQ(event, R"({"event":"render-failed","error":"the film goes on without its picture: )"
                     R"(mpv_render_context_create (sw): not supported"})");
    unsupported = false;
    ASSERT_TRUE(eventually([&] { return lock_mpv_core(*player_).value()->text("current-vo") == "null"; }));
    const double failed_at = position();
    ASSERT_TRUE(set_mpv_property(*player_, "speed", 1.5));
    EXPECT_TRUE(eventually([&] { return position() > failed_at + 0.2; }));
}

TEST_F(RenderThread, WaitsForTheNextFrameAfterARenderError) {
    static decltype(LibMpv::mpv_render_context_render) render = nullptr;
    static std::atomic<bool> failing;
    change_libmpv([](LibMpv& lib) {
        render = std::exchange(lib.mpv_render_context_render,
                               [](mpv_render_context* context, mpv_render_param* how) -> int {
                                   const int code = render(context, how);
                                   return failing ? MPV_ERROR_GENERIC : code;
                               });
    });
    play();
    testing::internal::CaptureStderr();
    failing = true;
    EXPECT_TRUE(eventually([&] { return counts_.render_errors > 8; }));
    EXPECT_TRUE(set_mpv_property(*player_, "pause", true));
    EXPECT_TRUE(eventually([&] {
        const std::uint64_t errors = counts_.render_errors;
        std::this_thread::sleep_for(300ms);
        return counts_.render_errors == errors;
    }));
    const std::string log = testing::internal::GetCapturedStderr();
    int lines = 0;
    for (std::size_t at = 0; (at = log.find("] render: ", at)) != std::string::npos; ++at) ++lines;
    EXPECT_EQ(lines, 5) << log;
    failing = false;
}

TEST_F(RenderThread, ShowsAPausedFrameThatMpvGaveUpWaitingFor) {
    static decltype(LibMpv::mpv_render_context_update) update = nullptr;
    static std::atomic<bool> stalled;
    change_libmpv([](LibMpv& lib) {
        update = std::exchange(lib.mpv_render_context_update, [](mpv_render_context* context) {
            stalled.wait(true);
            return update(context);
        });
    });
    ASSERT_OK(create_mpv_core(*player_, {{"pause", true}, {"osd-level", 0}, {"hr-seek", true}}, {}));
    const std::string film = folder_ / "turns-red.mkv";
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=red:s=64x48:r=5:d=4,fade=in:st=1:d=1:c=blue", film});
    ASSERT_OK(run_mpv_command(*player_, "loadfile", {film}));
    ASSERT_TRUE(eventually([&] { return position() == 0 && counts_.presented > 0; }));

    std::this_thread::sleep_for(500ms);  // for the redraws of the start
    ASSERT_FALSE(red_at(160, 120));
    stalled = true;
    EXPECT_TRUE(run_mpv_command(*player_, "seek", {"3", "absolute"}));
    EXPECT_TRUE(eventually([&] { return position() == 3; }));
    std::this_thread::sleep_for(1500ms);  // mpv waits 200 ms for each frame, and for each redraw of its own
    stalled = false;
    stalled.notify_all();
    EXPECT_TRUE(eventually([&] { return red_at(160, 120); }));
}

// mpv's software renderer aborts the process on a rotated frame, whichever thread was late.
class RotatedFrames : public RenderThread {
protected:
    void rotate_back_and_forth() {
        for (int i = 0; i < 24; ++i) {
            ASSERT_OK(set_mpv_property(*player_, "video-rotate", i % 2 == 0 ? 90 : 0));
            ASSERT_OK(run_mpv_command(*player_, "vf", {"set", i % 3 == 0 ? "hflip" : ""}));
            for (int redraws = 0; redraws < 20 + i; ++redraws) {
                player_->render_signal.notify(Redraw::yes);
                std::this_thread::sleep_for(2ms);
            }
        }
        EXPECT_TRUE(eventually([&] { return red_at(20, 120); }));
        EXPECT_EQ(counts_.render_errors, 0);
    }

    const test::TemporaryVariable renderer_{"QVUI_RENDERER", "sw"};
};

TEST_F(RotatedFrames, MayArriveWhileTheRenderThreadStalls) {
    static decltype(LibMpv::mpv_render_context_render) render = nullptr;
    change_libmpv([](LibMpv& lib) {
        render = std::exchange(lib.mpv_render_context_render,
                               [](mpv_render_context* context, mpv_render_param* how) {
                                   std::this_thread::sleep_for(20ms);
                                   return render(context, how);
                               });
    });
    play();
    rotate_back_and_forth();
}

TEST_F(RotatedFrames, MayStayWhileMpvStallsBehindEachLineOfItsLog) {
    play();
    const auto slow = lock_mpv_core(*player_).value()->create_client("slow", {MPV_EVENT_LOG_MESSAGE}).value();
    const LibMpv& lib = slow->lib();
    lib.mpv_set_wakeup_callback(
        slow->handle(), [](void*) { std::this_thread::sleep_for(4ms); }, nullptr);
    lib.mpv_request_log_messages(slow->handle(), "v");
    const std::jthread reader([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) lib.mpv_wait_event(slow->handle(), 0.05);
    });
    rotate_back_and_forth();
}

TEST_F(RenderThread, ComesAndGoesWithItsCore) {
    for (int i = 0; i < 5; ++i) {
        play();
        destroy_mpv_core(*player_);
        EXPECT_FALSE(red_at(160, 120));
    }
}

}  // namespace
}  // namespace qv::windows
