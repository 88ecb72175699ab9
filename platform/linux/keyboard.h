// From the keyboard's key numbers to what a key means and types. For platform/linux only.
#pragma once

#include <xcb/xcb.h>

#include <memory>

#include "platform/window.h"

namespace qv::platform::x11 {

Modifiers modifiers_of(std::uint16_t state);

class Keyboard {
public:
    Keyboard();
    ~Keyboard();

    // Reads the layout at the first key and after `layout_changed`.
    Key translate(const xcb_key_press_event_t& event, bool pressed, bool repeated);
    void layout_changed();

private:
    struct Layout;
    std::unique_ptr<Layout> layout_;
};

}  // namespace qv::platform::x11
