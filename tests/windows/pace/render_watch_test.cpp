#include "src/windows/pace/render_watch.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <thread>

#include "tests/support/event_recorder.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;
using platform::Clock;

TEST(RenderWatch, ReportsRendersThatTakeLong) {
    test::EventRecorder events;
    const auto next = [&] { return events.next("mpv", "render-busy"); };
    RenderWatch watch;
    std::jthread watcher([&](const std::stop_token& stop) { watch.run(stop); });

    for (int i = 0; i < 8; ++i) {
        watch.begin();
        std::this_thread::sleep_for(10ms);
        watch.end();
    }
    const std::chrono::duration<double, std::milli> now = std::chrono::system_clock::now().time_since_epoch();
    const auto began = Clock::now();
    watch.begin();
    const std::string reported = next();
    EXPECT_GE(Clock::now() - began, 300ms);
    const std::string start = R"({"since":)";
    ASSERT_TRUE(reported.starts_with(start)) << reported;
    EXPECT_NEAR(std::stod(reported.substr(start.size())), now.count(), 100);

    // The next one is stuck as well, until the watch ends.
    watch.end();
    watch.begin();
    EXPECT_EQ(next(), R"({"done":true})");
    EXPECT_TRUE(next().starts_with(start));
    watcher.request_stop();
    watcher.join();
    EXPECT_EQ(next(), R"({"done":true})");
    EXPECT_EQ(events.waiting(), 0);
}

}  // namespace
}  // namespace qv::windows
