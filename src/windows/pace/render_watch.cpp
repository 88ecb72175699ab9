#include "src/windows/pace/render_watch.h"

#include <chrono>

#include "base/json.h"
#include "host/module.h"
#include "platform/word_wait.h"

namespace qv::windows {

namespace {

using platform::Clock;
using namespace std::chrono_literals;

constexpr auto patience = 300ms;

void tell(const char* key, Json value) {
    host::emit_module_event("mpv", "render-busy", JsonObject{{key, std::move(value)}});
}

std::int64_t unix_milliseconds(Clock::time_point at) {
    const auto time = std::chrono::system_clock::now() - (Clock::now() - at);
    return std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

}  // namespace

void RenderWatch::begin() {
    since_ = Clock::now().time_since_epoch().count();
    ++drawings_;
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
    Clock::rep told = 0;  // the drawing that the interface knows of
    std::uint32_t drawings = drawings_;
    while (!stop.stop_requested()) {
        const std::uint32_t calls = calls_;
        // Whatever comes after this line ends the sleep below.
        asleep_ = true;
        const Clock::rep since = since_;
        const Clock::time_point began{Clock::duration(since)};
        if (told != 0 && since != told) {
            tell("done", true);
            told = 0;
        }
        platform::Deadline look_again = platform::Deadline::never();
        if (told == 0 && since != 0) {
            if (Clock::now() - began >= patience) {
                tell("since", unix_milliseconds(began));
                told = since;
            } else {
                look_again = began + patience;
            }
        } else if (told == 0 && drawings != drawings_) {
            look_again = patience;  // no later: a drawing that begins at once may get stuck
        }
        drawings = drawings_;
        // While the clock alone counts the drawing thread need not call.
        if (!look_again.is_never()) asleep_ = false;
        platform::wait_while_equal(calls_, calls, look_again);
    }
    if (told != 0) tell("done", true);
}

}  // namespace qv::windows
