#include "src/windows/layer/window_trace.h"

#include <fmt/core.h>

#include <chrono>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/threads.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

constexpr auto gathering_time = 2s;

// Never freed: it has a thread of its own.
Trace& new_trace(std::string_view variable, std::size_t max_lines) {
    return *new Trace(platform::environment_text(variable).value_or(""), max_lines);
}

}  // namespace

Trace::Trace(std::filesystem::path file, std::size_t max_lines)
    : file_(std::move(file)), max_lines_(max_lines) {}

void Trace::add(std::string_view text) {
    if (!on()) return;
    const std::string line = fmt::format("{:.3f} {}\n", platform::now_ms(), text);
    const bool first = lines_.with([&](Lines& lines) {
        if (lines.count == max_lines_) return false;
        lines.text += line;
        return ++lines.count == 1;
    });
    if (!first) return;
    const auto writer = platform::start_detached_thread("window-trace", [this] {
        std::this_thread::sleep_for(gathering_time);
        write_out();
    });
    if (!writer) write_out();
}

void Trace::write_out() {
    const Lines lines = lines_.with([](Lines& waiting) { return std::exchange(waiting, {}); });
    if (lines.count == 0) return;
    if (const auto written = platform::append_to_file(file_, lines.text); !written) {
        platform::log_line("[quorvane mpv] trace not written: {}", written.error().message());
    }
}

std::string text_of(platform::Size size) { return fmt::format("{}x{}", size.width, size.height); }

std::string text_of(const std::optional<platform::Rect>& box) {
    return box ? fmt::format("{} at {},{}", text_of(box->size()), box->x, box->y) : "none";
}

std::string edges_of(const platform::Rect& box) {
    return fmt::format("{},{},{},{}", box.x, box.y, box.right(), box.bottom());
}

Trace& fullscreen_trace() {
    static Trace& trace = new_trace("QVUI_FS_LOG", 400'000);
    return trace;
}

Trace& resize_trace() {
    static Trace& trace = new_trace("QVUI_RZ_LOG", 200'000);
    return trace;
}

}  // namespace qv::windows
