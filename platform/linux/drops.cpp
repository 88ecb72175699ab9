// Files and links dropped on a window, after XDND.
#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text.h"
#include "base/url.h"
#include "platform/linux/x11_window.h"

namespace qv::platform::x11 {
namespace {

constexpr std::size_t max_text_bytes = std::size_t{8} << 20;

// The address or absolute path that a viewer has selected somewhere as text; else nothing.
std::string url_in(std::string_view text) {
    text = trim(text);
    if (text.starts_with('/') && !text.contains('\n')) return "file://" + percent_encode(text, "-._~/");
    const bool is_address = text.contains("://") || text.starts_with("magnet:");
    return is_address && text.find_first_of(" \t\r\n") == std::string_view::npos ? std::string(text) : "";
}

}  // namespace

void X11Window::handle_drag(const xcb_client_message_event_t& message) {
    const Atoms& atoms = system_.atoms();
    const auto& data = message.data.data32;
    if (message.type == atoms.xdnd_enter) {
        drag_ = {.source = data[0]};
        // Up to three kinds of data stand in the message itself, more of them in a property.
        std::vector<std::uint32_t> kinds(std::begin(data) + 2, std::end(data));
        if ((data[1] & 1U) != 0) {
            const xcb_atom_t list = ask_atom(system_.connection(), "XdndTypeList");
            if (list != XCB_ATOM_NONE)
                kinds = read_property<std::uint32_t>(system_.connection(), drag_.source, list);
        }
        for (const xcb_atom_t type : {atoms.text_plain, atoms.text_uri_list})
            if (std::ranges::count(kinds, type) > 0) drag_.type = type;
    } else if (message.type == atoms.xdnd_position) {
        answer_drag(message);
    } else if (message.type == atoms.xdnd_drop && drag_.source != 0) {
        if (drag_.type != XCB_ATOM_NONE) {
            xcb_convert_selection(system_.connection(), id_, atoms.xdnd_selection, drag_.type,
                                  atoms.xdnd_selection, data[2]);
        } else {
            finish_drop(false);
        }
    }
}

void X11Window::answer_drag(const xcb_client_message_event_t& message) {
    const auto& data = message.data.data32;
    const Rect client = state().client;
    drag_.position = {static_cast<int>(data[2] >> 16U) - client.x,
                      static_cast<int>(data[2] & 0xffffU) - client.y};
    const Atoms& atoms = system_.atoms();
    if (drag_.type != XCB_ATOM_NONE) {
        send_to_drag_source(atoms.xdnd_status, {id_, 1, 0, 0, atoms.xdnd_action_copy});
    } else {
        send_to_drag_source(atoms.xdnd_status, {id_});
    }
}

std::string X11Window::take_dropped_text() {
    const xcb_atom_t property = system_.atoms().xdnd_selection;
    const auto text = read_property<char>(system_.connection(), id_, property);
    xcb_delete_property(system_.connection(), id_, property);
    return {text.begin(), text.end()};
}

// A long text is announced by its size, a number, and comes in pieces (INCR of ICCCM).
void X11Window::receive_drop() {
    const xcb_atom_t property = system_.atoms().xdnd_selection;
    drag_.comes_in_pieces = !read_property<std::uint32_t>(system_.connection(), id_, property).empty();
    const std::string text = take_dropped_text();
    if (!drag_.comes_in_pieces) deliver_drop(text);
}

// Taking a piece asks for the next. An empty one is the end.
void X11Window::receive_piece() {
    const std::string piece = take_dropped_text();
    drag_.text += piece;
    if (piece.empty()) {
        deliver_drop(std::exchange(drag_.text, {}));
    } else if (drag_.text.size() > max_text_bytes) {
        finish_drop(false);
    }
}

void X11Window::deliver_drop(std::string text) {
    const Point position = drag_.position;
    if (drag_.type == system_.atoms().text_plain) text = url_in(text);
    finish_drop(!text.empty());

    Dropped dropped{.position = position};  // one URL a line; lines with "#" are remarks
    std::string_view rest = text;
    while (!rest.empty()) {
        const auto end = std::min(rest.find_first_of("\r\n"), rest.size());
        if (end > 0 && rest[0] != '#') dropped.urls.emplace_back(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    if (!dropped.urls.empty()) send(dropped);
}

void X11Window::finish_drop(bool accepted) {
    const Atoms& atoms = system_.atoms();
    if (accepted) {
        send_to_drag_source(atoms.xdnd_finished, {id_, 1, atoms.xdnd_action_copy});
    } else {
        send_to_drag_source(atoms.xdnd_finished, {id_});
    }
    drag_ = {};
}

void X11Window::send_to_drag_source(xcb_atom_t type, const std::array<std::uint32_t, 5>& data) const {
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = drag_.source;
    message.type = type;
    std::ranges::copy(data, message.data.data32);
    xcb_send_event(system_.connection(), 0, drag_.source, 0, reinterpret_cast<const char*>(&message));
}

}  // namespace qv::platform::x11
