#include "src/windows/rz/synthetic_pointer.h"

#include <array>
#include <chrono>
#include <thread>

#include "src/windows/rz/sizing_rules.h"

namespace qv::windows {

namespace {

using platform::Point;

constexpr int before_first_zone_code = 9;

}  // namespace

Point SyntheticPointer::on_desktop(Point in_client) const {
    const platform::Rect client = window_state().client;
    return {client.x + in_client.x, client.y + in_client.y};
}

Point SyntheticPointer::in_client(Point on_desktop) const {
    const platform::Rect client = window_state().client;
    return {on_desktop.x - client.x, on_desktop.y - client.y};
}

void SyntheticPointer::move(Point point) const {
    window_.window().post_event(platform::PointerMoved{.position = in_client(point), .on_desktop = point});
}

void SyntheticPointer::drag(Point point) const {
    window_.window().post_event(
        platform::PointerMoved{.position = in_client(point), .on_desktop = point, .dragging = true});
}

void SyntheticPointer::set_button(Point point, bool pressed) const {
    window_.window().post_event(
        platform::PointerPressed{.pressed = pressed, .position = in_client(point), .on_desktop = point});
}

int SyntheticPointer::hit_code(Point position) const {
    const platform::WindowState state = window_state();
    const platform::Edge edge = sizing_zone_at(state, position, sizing_.switches.wide_top_corners);
    if (edge != platform::Edge::none) return before_first_zone_code + sizing_code(edge);
    const bool inside = position.x >= 0 && position.y >= 0 && position.x < state.client.width &&
                        position.y < state.client.height;
    return inside ? 1 : 0;
}

std::string_view SyntheticPointer::cursor_name() const {
    constexpr std::array names{"arrow", "size-we", "size-ns", "size-nwse", "size-nesw"};  // as Cursor counts
    const auto cursor = window_.system().call([this] { return sizing_.cursor(); });
    return cursor ? names.at(static_cast<std::size_t>(*cursor)) : "none";
}

std::vector<std::string> SyntheticPointer::take_drive_notes() const {
    return window_.system()
        .call([this] { return sizing_.take_drive_notes(); })
        .value_or(std::vector<std::string>());
}

std::string_view hit_code_name(int code) {
    constexpr std::array zones{"left",     "right",  "top",        "topleft",
                               "topright", "bottom", "bottomleft", "bottomright"};
    if (code <= before_first_zone_code) return code == 0 ? "nowhere" : "client";
    return zones.at(static_cast<std::size_t>(code - before_first_zone_code - 1));
}

void sleep_ms(double ms) {
    if (ms > 0)
        std::this_thread::sleep_until(platform::Deadline(std::chrono::duration<double, std::milli>(ms)).at());
}

}  // namespace qv::windows
