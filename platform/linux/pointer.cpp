#include <bit>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/linux/x11_window.h"

namespace qv::platform::x11 {

namespace {

Reply<xcb_query_pointer_reply_t> ask_pointer(xcb_connection_t* display, xcb_window_t window) {
    return Reply<xcb_query_pointer_reply_t>(
        xcb_query_pointer_reply(display, xcb_query_pointer(display, window), nullptr));
}

// The desktop's settings as its settings program hands them out: a head of 12 bytes, then for each setting
// its type, the length of its name, the name, a serial number and the value, names and texts padded to four
// bytes. All numbers are in the byte order of this machine, or the whole is not for us.
std::optional<std::int32_t> number_in_settings(std::string_view settings, std::string_view wanted) {
    constexpr std::size_t head = 12;
    const auto read = [&]<class T>(std::size_t at, T& value) {
        if (at + sizeof value > settings.size()) return false;
        std::memcpy(&value, settings.data() + at, sizeof value);
        return true;
    };
    const auto padded = [](std::size_t length) { return (length + 3) & ~std::size_t{3}; };
    constexpr char this_byte_order = std::endian::native == std::endian::big ? 1 : 0;
    if (settings.size() < head || settings[0] != this_byte_order) return std::nullopt;

    for (std::size_t at = head; at < settings.size();) {
        enum : std::uint8_t { number, text, colour };
        std::uint8_t type = 0;
        std::uint16_t name_length = 0;
        if (!read(at, type) || !read(at + 2, name_length) || at + 4 > settings.size()) return std::nullopt;
        const std::string_view name = settings.substr(at + 4, name_length);
        at += 4 + padded(name_length) + 4;
        std::int32_t value = 0;
        std::uint32_t text_length = 0;
        switch (type) {
            case number:
                if (!read(at, value)) return std::nullopt;
                if (name == wanted) return value;
                at += 4;
                break;
            case text:
                if (!read(at, text_length)) return std::nullopt;
                at += 4 + padded(text_length);
                break;
            case colour: at += 8; break;
            default: return std::nullopt;
        }
    }
    return std::nullopt;
}

}  // namespace

xcb_connection_t* X11System::question_line() const {
    std::call_once(question_line_opened_, [this] { question_line_.reset(xcb_connect(nullptr, nullptr)); });
    return question_line_.get();
}

bool X11System::primary_button_down() const {
    const auto pointer = ask_pointer(question_line(), screen_->root);
    return pointer && (pointer->mask & XCB_BUTTON_MASK_1) != 0;
}

std::chrono::milliseconds X11System::double_click_time() const {
    constexpr std::chrono::milliseconds usual(400);
    xcb_connection_t* const display = question_line();
    const xcb_atom_t owner_name = ask_atom(display, "_XSETTINGS_S0");
    const xcb_atom_t property = ask_atom(display, "_XSETTINGS_SETTINGS");
    if (owner_name == XCB_ATOM_NONE || property == XCB_ATOM_NONE) return usual;
    const Reply<xcb_get_selection_owner_reply_t> owner(
        xcb_get_selection_owner_reply(display, xcb_get_selection_owner(display, owner_name), nullptr));
    if (!owner || owner->owner == XCB_WINDOW_NONE) return usual;
    const auto settings = read_property<char>(display, owner->owner, property);
    const auto time = number_in_settings({settings.data(), settings.size()}, "Net/DoubleClickTime");
    return time && *time > 0 ? std::chrono::milliseconds(*time) : usual;
}

std::optional<Point> X11Window::pointer() const {
    // Each window names the one inside it that the pointer is over, from the desktop inwards.
    xcb_window_t at = system_.screen().root;
    while (at != XCB_WINDOW_NONE) {
        const auto pointer = ask_pointer(system_.question_line(), at);
        if (!pointer || pointer->same_screen == 0) return std::nullopt;
        if (at == id_) return Point{pointer->win_x, pointer->win_y};
        at = pointer->child;
    }
    return std::nullopt;
}

void X11Window::set_cursor(Cursor cursor) {
    on_loop([cursor](X11Window& self) {
        self.cursor_ = cursor;
        self.update_cursor();
    });
}

void X11Window::show_pointer(bool on) {
    on_loop([on](X11Window& self) {
        self.pointer_hidden_ = !on;
        self.update_cursor();
    });
}

void X11Window::update_cursor() {
    xcb_connection_t* const display = system_.connection();
    const bool hidden = pointer_hidden_ && focused_;
    xcb_cursor_t shape = XCB_CURSOR_NONE;  // the desktop's own arrow
    if (hidden || cursor_ != Cursor::arrow) {
        // Glyphs of the standard cursor font, as Cursor counts; the mask of each is the next glyph.
        constexpr std::array<std::uint16_t, 5> glyphs{0, 108, 116, 14, 12};
        constexpr std::uint16_t white = 0xffff;
        const std::string_view font_name = hidden ? "fixed" : "cursor";
        const std::uint16_t glyph = hidden ? ' ' : glyphs[static_cast<std::size_t>(cursor_)];
        const std::uint16_t mask = hidden ? ' ' : static_cast<std::uint16_t>(glyph + 1);
        const xcb_font_t font = xcb_generate_id(display);
        shape = xcb_generate_id(display);
        xcb_open_font(display, font, static_cast<std::uint16_t>(font_name.size()), font_name.data());
        xcb_create_glyph_cursor(display, shape, font, font, glyph, mask, 0, 0, 0, white, white, white);
        xcb_close_font(display, font);
    }
    xcb_change_window_attributes(display, id_, XCB_CW_CURSOR, &shape);
    if (shape != XCB_CURSOR_NONE) xcb_free_cursor(display, shape);  // the window keeps it
}

void X11Window::start_drag(Edge edge) {
    on_loop([edge](X11Window& self) {
        xcb_connection_t* const display = self.system_.connection();
        const auto pointer = ask_pointer(display, self.system_.screen().root);
        if (!pointer || (pointer->mask & XCB_BUTTON_MASK_1) == 0) return;  // released meanwhile
        // The window holds the pointer while a button is down; the desktop needs it now.
        xcb_ungrab_pointer(display, XCB_CURRENT_TIME);
        constexpr std::uint32_t move = 8;
        constexpr std::array<std::uint32_t, 9> directions{move, 7, 0, 1, 2, 3, 4, 5, 6};  // as Edge counts
        constexpr std::uint32_t button = 1;
        constexpr std::uint32_t from_application = 1;
        self.send_to_desktop(
            self.system_.atoms().net_wm_moveresize,
            {static_cast<std::uint32_t>(pointer->root_x), static_cast<std::uint32_t>(pointer->root_y),
             directions[static_cast<std::size_t>(edge)], button, from_application});
        self.desktop_drags_ = true;
    });
}

// The desktop has taken the pointer too late to hear of the release itself.
void X11Window::cancel_drag() const {
    constexpr std::uint32_t cancel = 11;
    send_to_desktop(system_.atoms().net_wm_moveresize, {0, 0, cancel});
}

}  // namespace qv::platform::x11
