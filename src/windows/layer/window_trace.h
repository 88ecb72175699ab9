// Traces of how the window and its picture move, to find out afterwards why something jumped or flickered.
//
//     fullscreen_trace().write("place {}", text_of(box));
//
// leaves the line "81234.567 place 1280x720 at 0,0" in the file that QVUI_FS_LOG names. Any thread.
#pragma once

#include <fmt/core.h>

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "platform/geometry.h"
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
    template <class... Values>
    void write(fmt::format_string<const Values&...> format, const Values&... values) {
        if (on()) add(fmt::format(format, values...));
    }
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

std::string text_of(platform::Size size);                       // "1280x720"
std::string text_of(const std::optional<platform::Rect>& box);  // "1280x720 at 0,0" or "none"
std::string edges_of(const platform::Rect& box);                // "0,0,1280,720": left, top, right, bottom

}  // namespace qv::windows
