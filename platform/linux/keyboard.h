// From the keyboard's key numbers to what a key means and types. For platform/linux only.
#pragma once

#include <xcb/xcb.h>

#include <bitset>
#include <cstdint>
#include <memory>

#include "platform/window.h"

namespace qv::platform::x11 {

Modifiers modifiers_of(std::uint16_t state);

// The keyboard of one connection, whose windows must select XCB_EVENT_MASK_FOCUS_CHANGE and
// XCB_EVENT_MASK_KEYMAP_STATE.
class Keyboard {
public:
    explicit Keyboard(xcb_connection_t* connection);
    ~Keyboard();

    // Takes what the display tells about the keyboard beside the keys themselves; false for other events.
    bool handle(const xcb_generic_event_t& event);
    // Reads the layout at the first key, and after it has changed.
    Key translate(const xcb_key_press_event_t& event, bool pressed);

private:
    struct Layout;
    void read_layout();

    xcb_connection_t* const connection_;
    std::uint8_t xkb_event_ = 0;  // the number that all events of XKB share; 0 without XKB
    std::unique_ptr<Layout> layout_;
    std::bitset<256> held_;  // by key number
    bool focus_came_ = false;
};

}  // namespace qv::platform::x11
