// Tells mpv how often the display refreshes, and the player whether mpv blends frames to match that.
#pragma once

#include "host/host.h"
#include "src/windows/playback/core_threads.h"

namespace qv::windows {

class DisplayRate {
public:
    explicit DisplayRate(const CoreTask& task) : task_(task) {}

    void follow(const host::DisplayInfo& display);

private:
    const CoreTask& task_;
    double reported_ = 0;  // Hz
};

}  // namespace qv::windows
