#include "src/windows/rz/pointer_tests.h"

#include <array>

#include "base/numbers.h"
#include "platform/environment.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/windows/morph/morph_path.h"
#include "src/windows/rz/drive_scripts.h"

namespace qv::windows {

namespace {

using platform::log_line;
using platform::now_ms;
using platform::Point;

enum class Kind { move, down, up, drag, exit, read, dragup, sweep };
constexpr std::array kind_names{"move", "down", "up", "drag", "exit", "read", "dragup"};

Point position_of(const SyntheticPointer& pointer, double x, double y) {
    const double scale = pointer.window_state().scale;
    return {to_pixels(x, scale), to_pixels(y, scale)};
}

void run_pointer_feed(const SyntheticPointer& pointer, const char* kind, const std::string& tag, double x,
                      double y) {
    const double began = now_ms();
    sleep_ms(40);
    log_line("[ptr] feed t={:.1f} {} {} at {:.1f},{:.1f} cursor {}", now_ms(), kind, tag, x, y,
             pointer.cursor_name());
    for (const int offset : {150, 400}) {
        sleep_ms(began + offset - now_ms());
        log_line("[ptr] after t={:.1f} {} {} +{} cursor {}", now_ms(), kind, tag, offset,
                 pointer.cursor_name());
    }
}

void run_pointer_sweep(SyntheticPointer& pointer, const PointerSweep& sweep) {
    const double began = now_ms();
    log_line("[ptr] sweep start t={:.3f} {}:{}:{}:{}:{}:{}", began, shortest_decimal(sweep.x0),
             shortest_decimal(sweep.x1), shortest_decimal(sweep.y), shortest_decimal(sweep.period),
             shortest_decimal(sweep.duration), shortest_decimal(sweep.interval));
    Point position = position_of(pointer, sweep.x0, sweep.y);
    std::uint64_t moves = 0;
    while (now_ms() - began < sweep.duration) {
        position = position_of(pointer, sweep.x_after(now_ms() - began), sweep.y);
        pointer.impose(position);
        pointer.drag(pointer.on_desktop(position));
        sleep_ms(began + sweep.interval / 1000 * static_cast<double>(++moves) - now_ms());
    }
    pointer.set_button(pointer.on_desktop(position), false);
    log_line("[ptr] sweep end t={:.3f} moves {}", now_ms(), moves);
}

Result<> start_sweep(SyntheticPointer& pointer, const std::string& tag) {
    if (const auto sweep = parse_pointer_sweep(tag))
        return platform::start_detached_thread("ptr-sweep",
                                               [&pointer, sweep] { run_pointer_sweep(pointer, *sweep); });
    log_line("[ptr] sweep bad spec {}", tag);
    return {};
}

void feed(SyntheticPointer& pointer, Kind kind, Point position) {
    if (kind == Kind::read) return;
    pointer.impose(kind == Kind::exit ? std::nullopt : std::optional(position));
    if (kind == Kind::exit) return pointer.window().window().post_event(platform::PointerLeft{});
    if (kind == Kind::move) return pointer.move(pointer.on_desktop(position));
    if (kind == Kind::drag) return pointer.drag(pointer.on_desktop(position));
    pointer.set_button(pointer.on_desktop(position), kind == Kind::down);
}

}  // namespace

Result<> test_pointer(SyntheticPointer& pointer, int kind, double x, double y, const std::string& tag) {
    const auto mode = platform::environment_text("QVUI_PTR_TEST");
    if ((mode != "1" && mode != "2") || kind < 0 || kind > static_cast<int>(Kind::sweep)) return {};
    if (static_cast<Kind>(kind) == Kind::sweep) return start_sweep(pointer, tag);
    feed(pointer, static_cast<Kind>(kind), position_of(pointer, x, y));
    if (mode == "2") return {};
    return platform::start_detached_thread(
        "ptr-feed", [&pointer, name = kind_names.at(static_cast<std::size_t>(kind)), tag, x, y] {
            run_pointer_feed(pointer, name, tag, x, y);
        });
}

}  // namespace qv::windows
