// What the files of the window system share. For platform/linux only.
#pragma once

#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qv::platform::x11 {

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using Reply = std::unique_ptr<T, Free>;
using Event = Reply<xcb_generic_event_t>;

struct Disconnect {
    void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
};
using Connection = std::unique_ptr<xcb_connection_t, Disconnect>;

// Event numbers carry a flag for events that another client sent.
inline int type_of(const xcb_generic_event_t& event) { return event.response_type & 0x7f; }
inline bool sent_by_client(const xcb_generic_event_t& event) { return (event.response_type & 0x80) != 0; }
template <class T>
const T& as(const xcb_generic_event_t& event) {
    return reinterpret_cast<const T&>(event);
}

// Requests and properties carry signed numbers in unsigned words.
inline std::uint32_t bits(int value) { return static_cast<std::uint32_t>(value); }

// The atoms of ICCCM, EWMH and XDND that the program uses, interned once.
struct Atoms {
    explicit Atoms(xcb_connection_t* connection);

    xcb_atom_t wm_protocols, wm_delete_window, wm_state, wm_change_state;
    xcb_atom_t net_wm_name, net_wm_ping, net_wm_pid, net_wm_state, net_wm_state_hidden,
        net_wm_state_fullscreen, net_wm_state_maximized_vert, net_wm_state_maximized_horz, net_wm_state_above;
    xcb_atom_t net_wm_moveresize, net_wm_sync_request, net_wm_sync_request_counter, motif_wm_hints;
    xcb_atom_t net_frame_extents, net_supporting_wm_check, net_active_window, net_workarea;
    xcb_atom_t net_client_list, net_wm_strut_partial;
    xcb_atom_t net_wm_desktop, net_current_desktop;
    xcb_atom_t utf8_string, text_uri_list, text_plain;
    xcb_atom_t xdnd_aware, xdnd_enter, xdnd_position, xdnd_status, xdnd_drop, xdnd_finished, xdnd_selection,
        xdnd_action_copy;
};

// XCB_ATOM_NONE for a name that no program has used yet.
inline xcb_atom_t ask_atom(xcb_connection_t* display, std::string_view name) {
    const Reply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(
        display, xcb_intern_atom(display, 1, static_cast<std::uint16_t>(name.size()), name.data()), nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

// The value of a property in units of T; empty when it is missing or has another width.
template <class T>
std::vector<T> read_property(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property) {
    const auto cookie =
        xcb_get_property(connection, 0, window, property, XCB_GET_PROPERTY_TYPE_ANY, 0, 1U << 22U);
    const Reply<xcb_get_property_reply_t> reply(xcb_get_property_reply(connection, cookie, nullptr));
    if (!reply || reply->format != sizeof(T) * 8) return {};
    const T* values = static_cast<const T*>(xcb_get_property_value(reply.get()));
    return {values, values + reply->value_len};
}

inline void set_property(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property,
                         xcb_atom_t type, const std::vector<std::uint32_t>& values) {
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, property, type, 32,
                        static_cast<std::uint32_t>(values.size()), values.data());
}
inline void set_property(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property,
                         xcb_atom_t type, std::string_view text) {
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, property, type, 8,
                        static_cast<std::uint32_t>(text.size()), text.data());
}

}  // namespace qv::platform::x11
