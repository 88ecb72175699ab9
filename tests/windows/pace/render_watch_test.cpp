#include "src/windows/pace/render_watch.h"

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "host/event_sink.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;
using platform::Clock;

// Keeps what the interface would hear.
class Ear final : public host::EventSink {
public:
    void emit(std::string_view module, std::string_view event, Json payload) override {
        const std::scoped_lock lock(mutex_);
        heard_.push_back(std::string(module) + " " + std::string(event) + " " + write_json(payload));
        news_.notify_all();
    }
    // Everything heard, once it is this much.
    std::vector<std::string> heard(std::size_t count) {
        std::unique_lock lock(mutex_);
        news_.wait_for(lock, 10s, [&] { return heard_.size() >= count; });
        return heard_;
    }

private:
    std::mutex mutex_;
    std::condition_variable news_;
    std::vector<std::string> heard_;
};

TEST(RenderWatch, ReportsRendersThatTakeLong) {
    const auto ear = std::make_shared<Ear>();
    host::set_event_sink(ear);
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
    const auto reported = ear->heard(1);
    EXPECT_GE(Clock::now() - began, 300ms);
    ASSERT_EQ(reported.size(), 1);
    const std::string start = "mpv render-busy {\"since\":";
    ASSERT_TRUE(reported[0].starts_with(start)) << reported[0];
    EXPECT_NEAR(std::stod(reported[0].substr(start.size())), now.count(), 100);

    // The next one is stuck as well, until the watch ends.
    watch.end();
    watch.begin();
    const auto again = ear->heard(3);
    ASSERT_EQ(again.size(), 3);
    EXPECT_EQ(again[1], R"(mpv render-busy {"done":true})");
    EXPECT_TRUE(again[2].starts_with(start));
    watcher.request_stop();
    watcher.join();
    EXPECT_EQ(ear->heard(4).back(), R"(mpv render-busy {"done":true})");
    host::set_event_sink(nullptr);
}

}  // namespace
}  // namespace qv::windows
