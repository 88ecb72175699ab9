// A pointer for tests and measurements. Its events go through the window's queue and the code that serves a
// real one. Any thread; it must outlive those that use it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/window.h"
#include "platform/locked.h"
#include "src/windows/rz/window_sizing.h"

namespace qv::windows {

class SyntheticPointer {
public:
    SyntheticPointer(host::Window& window, WindowSizing& sizing) : window_(window), sizing_(sizing) {}

    platform::WindowState window_state() const { return window_.window().state(); }
    host::Window& window() const { return window_; }
    platform::Point on_desktop(platform::Point in_client) const;

    // At points of the desktop. They never wait.
    void move(platform::Point point) const;
    void drag(platform::Point point) const;  // a move with the button down
    void set_button(platform::Point point, bool pressed) const;

    // While a position in the client area is imposed, the interface does not hear the real pointer leave.
    void impose(std::optional<platform::Point> position) { override_.set(position); }
    std::optional<platform::Point> read_pointer_override() const { return override_.get(); }

    // What lies at a point of the client area: 0 nothing, 1 the interface, 10 to 17 a sizing zone.
    int hit_code(platform::Point position) const;
    // These two wait for the window's thread.
    std::string_view cursor_name() const;
    std::vector<std::string> take_drive_notes() const;

private:
    platform::Point in_client(platform::Point on_desktop) const;

    host::Window& window_;
    WindowSizing& sizing_;
    platform::Locked<std::optional<platform::Point>> override_;
};

std::string_view hit_code_name(int code);

// Takes any number: what is none, or negative, counts as 0.
void sleep_ms(double ms);

}  // namespace qv::windows
