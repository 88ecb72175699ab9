#include "platform/linux/curtain.h"

#include <xcb/shape.h>

#include <string>
#include <utility>

namespace qv::platform::x11 {

namespace {

// Errors, such as those about a window that is gone, are dropped.
void wait_for_display(xcb_connection_t* connection) {
    const Reply<xcb_get_input_focus_reply_t> done(
        xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
    while (Event event{xcb_poll_for_queued_event(connection)}) {
    }
}

// EWMH: a compositing manager owns the selection _NET_WM_CM_Sn of its screen.
bool is_composited(xcb_connection_t* connection, xcb_window_t root) {
    auto screen = xcb_setup_roots_iterator(xcb_get_setup(connection));
    int number = 0;
    for (; screen.rem > 1 && screen.data->root != root; xcb_screen_next(&screen)) ++number;
    const xcb_atom_t selection = ask_atom(connection, "_NET_WM_CM_S" + std::to_string(number));
    if (selection == XCB_ATOM_NONE) return false;
    const Reply<xcb_get_selection_owner_reply_t> owner(
        xcb_get_selection_owner_reply(connection, xcb_get_selection_owner(connection, selection), nullptr));
    return owner && owner->owner != XCB_NONE;
}

}  // namespace

bool Curtain::close(xcb_connection_t* connection, Rect area) {
    const std::scoped_lock lock(mutex_);
    released_ = false;
    if (connection_ != nullptr) return false;
    const auto* shape = xcb_get_extension_data(connection, &xcb_shape_id);
    if (shape == nullptr || shape->present == 0 || is_composited(connection, screen_.root)) return false;
    connection_ = connection;
    id_ = xcb_generate_id(connection);
    const std::uint32_t override_redirect = 1;
    xcb_create_window(connection, XCB_COPY_FROM_PARENT, id_, screen_.root, static_cast<std::int16_t>(area.x),
                      static_cast<std::int16_t>(area.y), static_cast<std::uint16_t>(area.width),
                      static_cast<std::uint16_t>(area.height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      screen_.root_visual, XCB_CW_OVERRIDE_REDIRECT, &override_redirect);
    xcb_shape_rectangles(connection, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, id_, 0,
                         0, 0, nullptr);
    xcb_map_window(connection, id_);
    wait_for_display(connection);
    return true;
}

void Curtain::release() {
    const std::scoped_lock lock(mutex_);
    released_ = true;
}

void Curtain::open_if_released() {
    const std::scoped_lock lock(mutex_);
    if (released_) open_locked();
}

void Curtain::open() {
    const std::scoped_lock lock(mutex_);
    open_locked();
}

// With its background the window would turn black as it is uncovered.
void Curtain::open_locked() {
    xcb_connection_t* const connection = std::exchange(connection_, nullptr);
    if (connection == nullptr) return;
    const std::uint32_t none = XCB_BACK_PIXMAP_NONE;
    xcb_change_window_attributes(connection, window_, XCB_CW_BACK_PIXMAP, &none);
    xcb_destroy_window(connection, id_);
    xcb_change_window_attributes(connection, window_, XCB_CW_BACK_PIXEL, &screen_.black_pixel);
    wait_for_display(connection);
}

}  // namespace qv::platform::x11
