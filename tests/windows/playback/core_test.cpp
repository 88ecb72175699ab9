#include "src/windows/playback/core.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <future>
#include <string>
#include <thread>

#include "platform/descriptor.h"
#include "src/windows/playback/properties.h"
#include "tests/support/event_recorder.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/no_window.h"
#include "tests/support/temporary_folder.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;

class Core : public testing::Test {
protected:
    Core() {
        player.threads = {};
        player.window = &window;
    }

    test::NoWindow window;
    PlayerState player{libmpv_path(), true, OutputRoute::ux_layer};
};

TEST_F(Core, ComesAndGoesWhileOthersUseIt) {
    std::atomic<bool> done = false;
    std::atomic<int> answers = 0;
    std::jthread user([&] {
        for (; !done; std::this_thread::sleep_for(50us)) {
            answers += get_mpv_property(player, "volume", "double") ? 1 : 0;
        }
    });
    for (int i = 0; i < 50; ++i) {
        const int before = answers;
        ASSERT_TRUE(create_mpv_core(player, {}, {{"pause", "flag"}}));
        while (answers == before) std::this_thread::yield();
        destroy_mpv_core(player);
    }
    done = true;
}

// A render thread must be able to answer mpv until nobody asks for the core any more.
TEST_F(Core, EndsItsThreadsAfterTheLastUser) {
    std::promise<void> drawing_ended;
    std::atomic<int> running = 0;
    player.threads.render = [&](const CoreTask& task, std::promise<Result<>> started) {
        started.set_value({});
        while (!task.stop.stop_requested()) task.player.render_signal.wait(5ms);
        drawing_ended.set_value();
    };
    player.threads.control = player.threads.render_watch = [&](const CoreTask& task) {
        ++running;
        while (!task.stop.stop_requested()) std::this_thread::sleep_for(1ms);
        --running;
    };
    ASSERT_TRUE(create_mpv_core(player, {}, {}));
    auto user = lock_mpv_core(player).value();
    std::jthread ending([&] { destroy_mpv_core(player); });
    auto ended = drawing_ended.get_future();
    while (lock_mpv_core(player)) std::this_thread::yield();
    EXPECT_EQ(ended.wait_for(20ms), std::future_status::timeout);
    EXPECT_EQ(user->text("vo"), "libmpv");
    user.reset();
    ending.join();
    EXPECT_EQ(ended.wait_for(0ms), std::future_status::ready);
    EXPECT_EQ(running, 0);
}

TEST_F(Core, StartsAnewThoughTheLastOneHangsUnlessTooManyDo) {
    std::promise<void> disk;
    player.threads.control = [answer = disk.get_future().share()](const CoreTask& task) {
        answer.wait();
        EXPECT_FALSE(task.lease.hold());
    };
    ASSERT_TRUE(create_mpv_core(player, {}, {}));
    auto user = lock_mpv_core(player).value();  // is not waited for
    std::jthread ending([&] { destroy_mpv_core(player); });
    while (lock_mpv_core(player)) std::this_thread::yield();

    player.cores += 15;
    const auto refused = create_mpv_core(player, {}, {});
    player.cores -= 15;
    player.threads.control = nullptr;
    const auto created = create_mpv_core(player, {}, {});
    disk.set_value();
    user.reset();
    ending.join();
    ASSERT_TRUE(created) << created.error().message();
    EXPECT_EQ(player.cores, 1);
    // An interface may ask before it ends the running one.
    player.cores += 15;
    const auto asked = create_mpv_core(player, {}, {});
    player.cores -= 15;
    for (const auto& answer : {refused, asked}) {
        ASSERT_FALSE(answer);
        EXPECT_EQ(answer.error().message(),
                  "too many films have not ended: their disks or servers do not answer");
    }
}

TEST_F(Core, AnswersTheInterfaceWhileItWaitsForASilentDisk) {
    const test::TemporaryFolder folder;
    const std::string pipe = "lavf://" + (folder.path() / "films.m3u").native();
    ASSERT_EQ(::mkfifo((folder.path() / "films.m3u").c_str(), 0600), 0);
    ASSERT_TRUE(create_mpv_core(player, {{"idle", true}}, {}));
    {
        // As a script or a key of the viewer's may do it: the interface knows nothing of it.
        const auto mpv = lock_mpv_core(player).value();
        const char* load[] = {"loadlist", pipe.c_str(), nullptr};
        mpv->lib().mpv_command_async(mpv->handle(), 0, load);
    }
    // mpv answers nothing at all meanwhile.
    const platform::Deadline soon(4s);
    EXPECT_TRUE(test::eventually([&] { return !set_mpv_property(player, "pause", true); }));
    EXPECT_FALSE(soon.passed());
    const auto told = run_mpv_command(player, "ignore", {});
    const auto asked = get_mpv_property(player, "pause", "flag");
    const auto filtered = set_mpv_property(player, "vf", "");
    // FFmpeg's open of a pipe without a writer cannot be interrupted.
    static_cast<void>(
        platform::Descriptor(::open((folder.path() / "films.m3u").c_str(), O_WRONLY | O_NONBLOCK)));
    ASSERT_FALSE(told || asked || filtered);
    EXPECT_EQ(told.error().message(), "mpv command 'ignore' failed: mpv is waiting for a disk or server");
    EXPECT_EQ(asked.error().message(), "Failed to get property 'pause': mpv is waiting for a disk or server");
    EXPECT_TRUE(test::eventually([&] { return get_mpv_property(player, "pause", "flag").has_value(); }));
}

// libmpv would crash if the film were opened then.
TEST_F(Core, EndsWhileItsFilmWaitsForAThread) {
    test::run_in_fresh_process([this] {
        test::EventRecorder events;
        ASSERT_TRUE(create_mpv_core(player, {{"idle", true}}, {}));
        constexpr uid_t nobody = 65534;  // root has no limit on its threads
        ASSERT_TRUE(::geteuid() != 0 || ::setresuid(nobody, nobody, nobody) == 0);
        const rlimit none{0, 0};
        ASSERT_EQ(::setrlimit(RLIMIT_NPROC, &none), 0);
        ASSERT_TRUE(run_mpv_command(player, "loadfile", {"av://lavfi:testsrc"}));
        for (std::string event; !event.contains("load-delayed");) {
            ASSERT_NE(event = events.next("mpv", "event"), "no event");
        }
        destroy_mpv_core(player);
    });
}

TEST_F(Core, DoesNotStartWithoutItsRenderContext) {
    player.threads.render = [](const CoreTask&, std::promise<Result<>> started) {
        started.set_value(fail("no graphics card"));
    };
    const auto refused = create_mpv_core(player, {}, {});
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().message(), "no graphics card");

    player.threads.render = [](const CoreTask&, const std::promise<Result<>>&) {};
    const auto silent = create_mpv_core(player, {}, {});
    ASSERT_FALSE(silent);
    EXPECT_EQ(silent.error().message(), "the render context did not start");

    player.threads.render = nullptr;
    EXPECT_TRUE(create_mpv_core(player, {}, {}));
    EXPECT_TRUE(test::eventually([&] { return player.cores == 1; }));  // the silent one was left behind
}

TEST_F(Core, UsesTheOptionNamesOfItsLibrary) {
    ASSERT_TRUE(create_mpv_core(player, {}, {}));
    auto mpv = lock_mpv_core(player).value();
    EXPECT_TRUE(mpv->set("display-fps-override", "59.940"));
    EXPECT_DOUBLE_EQ(std::max(mpv->number("override-display-fps"), mpv->number("display-fps-override")),
                     59.94);
    testing::internal::CaptureStderr();
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(mpv->set("option-of-tomorrow", "1"));
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "[quorvane mpv] this libmpv has no option option-of-tomorrow: left alone\n");
    EXPECT_FALSE(mpv->set("volume", "loud"));
}

TEST(RenderSignal, LosesNoNotification) {
    RenderSignal signal;
    signal.notify(Redraw::yes);
    signal.notify();
    signal.wait(platform::Deadline::never());  // both at once
    EXPECT_TRUE(signal.take_redraw());
    EXPECT_FALSE(signal.take_redraw());
    const auto begin = platform::Clock::now();
    signal.wait(5ms);
    EXPECT_GE(platform::Clock::now() - begin, 5ms);
    std::jthread other([&] { RenderSignal::render_update_callback(&signal); });
    signal.wait(platform::Deadline::never());
    EXPECT_FALSE(signal.take_redraw());
}

TEST(LayerTarget, FollowsTheDisplay) {
    const host::DisplayInfo unknown;
    EXPECT_EQ(decide_layer_target(unknown, true).kind, LayerKind::undecided);
    host::DisplayInfo display{.known = true, .hdr = true, .sdr_white_nits = 80.4F, .peak_nits = 600.4F};
    EXPECT_EQ(decide_layer_target(display, false), (LayerTarget{LayerKind::hdr10, 80, 600}));
    EXPECT_EQ(decide_layer_target(display, true).kind, LayerKind::sdr);
    display.sdr_white_nits = 39.9F;
    display.peak_nits = 200.0F;  // below the white that is used instead
    EXPECT_EQ(decide_layer_target(display, false), (LayerTarget{LayerKind::hdr10, 203, 1000}));
}

}  // namespace
}  // namespace qv::windows
