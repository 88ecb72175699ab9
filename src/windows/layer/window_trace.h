// Traces of how the window and its picture move, to find out afterwards why something jumped or flickered.
//
//     if (Trace& trace = fullscreen_trace(); trace.on()) trace.add(fmt::format("place {}", place));
//
// leaves the line "81234.567 place 1280x720 at 0,0" in the file that QVUI_FS_LOG names. Any thread.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>

#include "platform/locked.h"

namespace qv::windows {

// Lives until the process ends.
class Trace {
public:
    // An empty path means that nobody wants the trace. No more than `max_lines` lines wait to be written;
    // what comes then is lost.
    Trace(std::filesystem::path file, std::size_t max_lines);

    bool on() const { return !file_.empty(); }
    void add(std::string_view text);
    // Writes what there is. Happens by itself 2 s after the first line.
    void write_out();

private:
    struct Lines {
        std::string text;
        std::size_t count = 0;
    };

    const std::filesystem::path file_;
    const std::size_t max_lines_;
    platform::Locked<Lines> lines_;
};

Trace& fullscreen_trace();  // QVUI_FS_LOG: everything that is placed or animated
Trace& resize_trace();      // QVUI_RZ_LOG: how the picture follows the window's size

}  // namespace qv::windows
