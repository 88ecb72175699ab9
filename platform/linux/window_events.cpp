// What X11 tells a window, and what the program hears of it.
#include <chrono>
#include <utility>

#include "platform/linux/x11_window.h"

namespace qv::platform::x11 {

namespace {

constexpr std::chrono::milliseconds reframing_time{100};

}  // namespace

// The client area, as a ConfigureNotify tells it.
Rect X11Window::client_place(const xcb_generic_event_t& event) const {
    const auto& place = as<xcb_configure_notify_event_t>(event);
    const Rect client{place.x, place.y, place.width, place.height};
    if (!has_parent_ || sent_by_client(event)) return client;
    // Inside a frame the position counts from the frame's corner.
    const auto cookie = xcb_translate_coordinates(system_.connection(), id_, system_.screen().root, 0, 0);
    const Reply<xcb_translate_coordinates_reply_t> reply(
        xcb_translate_coordinates_reply(system_.connection(), cookie, nullptr));
    return reply ? Rect{reply->dst_x, reply->dst_y, client.width, client.height} : client;
}

void X11Window::handle_property(const xcb_property_notify_event_t& change) {
    const xcb_atom_t property = change.atom;
    const Atoms& atoms = system_.atoms();
    if (property == atoms.net_frame_extents) read_frame();
    if ((property == atoms.net_wm_state || property == atoms.wm_state) && system_.managed())
        read_desktop_state();
    if (property == atoms.xdnd_selection && change.state == XCB_PROPERTY_NEW_VALUE && drag_.comes_in_pieces)
        receive_piece();
}

void X11Window::handle(const xcb_generic_event_t& event) {
    switch (const int type = type_of(event)) {
        case XCB_KEY_PRESS:
        case XCB_KEY_RELEASE: handle_key(as<xcb_key_press_event_t>(event), type == XCB_KEY_PRESS); break;
        case XCB_BUTTON_PRESS:
        case XCB_BUTTON_RELEASE:
            handle_button(as<xcb_button_press_event_t>(event), type == XCB_BUTTON_PRESS);
            break;
        case XCB_MOTION_NOTIFY: {
            const auto& motion = as<xcb_motion_notify_event_t>(event);
            if (pointer_hidden_) show_pointer(true);
            send(PointerMoved{{motion.event_x, motion.event_y},
                              modifiers_of(motion.state),
                              {motion.root_x, motion.root_y},
                              (motion.state & XCB_BUTTON_MASK_1) != 0});
            break;
        }
        case XCB_LEAVE_NOTIFY:
            if (as<xcb_leave_notify_event_t>(event).mode == XCB_NOTIFY_MODE_NORMAL) send(PointerLeft{});
            break;
        case XCB_FOCUS_IN:
        case XCB_FOCUS_OUT:
            focused_ = type == XCB_FOCUS_IN;
            if (!focused_) release_held_keys();
            if (pointer_hidden_) update_cursor();
            break;
        case XCB_CONFIGURE_NOTIFY: place_changed(client_place(event)); break;
        case XCB_EXPOSE:
            if (as<xcb_expose_event_t>(event).count == 0 && repaint_) repaint_();
            break;
        case XCB_REPARENT_NOTIFY:
            has_parent_ = as<xcb_reparent_notify_event_t>(event).parent != system_.screen().root;
            manager_is_new_ = true;
            // The window's size follows, so that it takes up as much room as before.
            reframing_ = true;
            after(reframing_time, [](X11Window& self) {
                self.reframing_ = false;
                self.read_frame();
            });
            break;
        case XCB_MAP_NOTIFY:
        case XCB_UNMAP_NOTIFY:
            // The desktop takes a minimised window away; for the viewer it is still there.
            mapped_ = type == XCB_MAP_NOTIFY;
            if (mapped_ && on_top_) ask_for_stacking();  // before, the desktop does not hear of it
            change_state(
                [this](WindowState& state) { state.visible = mapped_ || (state.visible && shown_); });
            if (system_.managed()) read_desktop_state();
            break;
        case XCB_PROPERTY_NOTIFY: handle_property(as<xcb_property_notify_event_t>(event)); break;
        case XCB_CLIENT_MESSAGE: handle_message(as<xcb_client_message_event_t>(event)); break;
        case XCB_SELECTION_NOTIFY: receive_drop(); break;
        case XCB_DESTROY_NOTIFY: send(CloseRequested{}); break;  // by another program: it is gone already
        default: break;
    }
}

void X11Window::handle_key(const xcb_key_press_event_t& event, bool pressed) {
    const Key key = system_.keyboard().translate(event, pressed);
    if (pressed) {
        held_keys_.insert_or_assign(event.detail, key);
    } else {
        held_keys_.erase(event.detail);
    }
    send(key);
}

// Their releases will go to whoever has the keyboard now.
void X11Window::release_held_keys() {
    for (const auto& [code, key] : std::exchange(held_keys_, {})) send(Key{.key = key.key, .pressed = false});
}

void X11Window::handle_button(const xcb_button_press_event_t& event, bool pressed) {
    if (event.detail == 1 && std::exchange(desktop_drags_, false) && !pressed) cancel_drag();
    const Point position{event.event_x, event.event_y};
    const Modifiers modifiers = modifiers_of(event.state);
    const auto button = [&](PointerButton which) {
        send(PointerPressed{which, pressed, position, modifiers, {event.root_x, event.root_y}});
    };
    const auto wheel = [&](double x, double y) {  // each notch is a press and a release of a button
        if (pressed) send(Wheel{x, y, position, modifiers});
    };
    switch (event.detail) {
        case 1: button(PointerButton::left); break;
        case 2: button(PointerButton::middle); break;
        case 3: button(PointerButton::right); break;
        case 4: wheel(0, -1); break;
        case 5: wheel(0, 1); break;
        case 6: wheel(-1, 0); break;
        case 7: wheel(1, 0); break;
        case 8: button(PointerButton::back); break;
        case 9: button(PointerButton::forward); break;
        default: break;
    }
}

void X11Window::handle_message(const xcb_client_message_event_t& message) {
    const Atoms& atoms = system_.atoms();
    const auto& data = message.data.data32;
    if (message.type == atoms.wm_protocols && data[0] == atoms.wm_delete_window) {
        send(CloseRequested{});
    } else if (message.type == atoms.wm_protocols && data[0] == atoms.net_wm_ping) {
        xcb_client_message_event_t answer = message;  // "still here"
        answer.window = system_.screen().root;
        xcb_send_event(system_.connection(), 0, answer.window,
                       XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                       reinterpret_cast<const char*>(&answer));
    } else if (message.type == atoms.wm_protocols && data[0] == atoms.net_wm_sync_request) {
        handle_sync_request(message);
    } else {
        handle_drag(message);
    }
}

}  // namespace qv::platform::x11
