// Reports to the interface when mpv takes too long to draw a frame, so that it can say so and the viewer
// knows that the player lives.
//
// The render thread marks what may take long; the other, "mpv-render-watch", sleeps and looks at the
// clock only while frames are being drawn:
//
//     watch.begin();
//     renderer->draw(…);
//     watch.end();
//
// From 300 ms on the interface gets the event "render-busy" of the module "mpv" with {"since": N}, N being
// milliseconds of Unix time, and when it is over {"done": true}.
#pragma once

#include <atomic>
#include <cstdint>
#include <stop_token>

#include "platform/clock.h"

namespace qv::windows {

class RenderWatch {
public:
    // The render thread's side.
    void begin();
    void end();

    // Watches until `stop`. A render that it has reported is then reported as done.
    void run(const std::stop_token& stop);

private:
    void wake_when_asleep();

    std::atomic<platform::Clock::rep> since_ = 0;  // when the present render began, 0 between two
    std::atomic<std::uint32_t> renders_ = 0;       // begun so far
    std::atomic<std::uint32_t> calls_ = 0;         // for the sleeping watcher
    std::atomic<bool> asleep_ = false;             // it waits for a call, not for the clock
};

}  // namespace qv::windows
