#include "src/windows/pace/render_watch.h"

#include <chrono>

#include "base/json.h"
#include "host/module.h"
#include "platform/word_wait.h"

namespace qv::windows {

namespace {

using platform::Clock;
using namespace std::chrono_literals;

constexpr auto busy_threshold = 300ms;

void report(const char* key, Json value) {
    host::emit_module_event("mpv", "render-busy", JsonObject{{key, std::move(value)}});
}

std::int64_t unix_milliseconds(Clock::time_point at) {
    return platform::unix_ms(std::chrono::system_clock::now() - (Clock::now() - at));
}

}  // namespace

void RenderWatch::begin() {
    since_ = Clock::now().time_since_epoch().count();
    ++renders_;
    wake_when_asleep();
}

void RenderWatch::end() {
    since_ = 0;
    wake_when_asleep();
}

void RenderWatch::wake_when_asleep() {
    if (!asleep_ || !asleep_.exchange(false)) return;
    ++calls_;
    platform::wake_one(calls_);
}

void RenderWatch::run(const std::stop_token& stop) {
    const std::stop_callback wake(stop, [this] {
        ++calls_;
        platform::wake_one(calls_);
    });
    Clock::rep reported = 0;  // the render that the interface knows of
    std::uint32_t renders = renders_;
    while (!stop.stop_requested()) {
        const std::uint32_t calls = calls_;
        // Whatever comes after this line ends the sleep below.
        asleep_ = true;
        const Clock::rep since = since_;
        const Clock::time_point began{Clock::duration(since)};
        if (reported != 0 && since != reported) {
            report("done", true);
            reported = 0;
        }
        platform::Deadline look_again = platform::Deadline::never();
        if (reported == 0 && since != 0) {
            if (Clock::now() - began >= busy_threshold) {
                report("since", unix_milliseconds(began));
                reported = since;
            } else {
                look_again = began + busy_threshold;
            }
        } else if (reported == 0 && renders != renders_) {
            look_again = busy_threshold;  // no later: a render that begins at once may get stuck
        }
        renders = renders_;
        // While the clock alone counts the render thread need not call.
        if (!look_again.is_never()) asleep_ = false;
        platform::wait_while_equal(calls_, calls, look_again);
    }
    if (reported != 0) report("done", true);
}

}  // namespace qv::windows
