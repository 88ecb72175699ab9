#include "platform/linux/keyboard.h"

#include <fmt/core.h>
#include <xkbcommon/xkbcommon-compose.h>
#include <xkbcommon/xkbcommon-keysyms.h>
#include <xkbcommon/xkbcommon-x11.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>
#include <utility>

#include "base/text.h"
#include "platform/linux/x11.h"
#include "platform/log.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wpedantic"
#define explicit explicit_  // the header, written for C, names a field so
#include <xcb/xkb.h>
#undef explicit
#pragma GCC diagnostic pop

namespace qv::platform::x11 {

namespace {

constexpr std::pair<xkb_keysym_t, const char*> names[] = {
    {XKB_KEY_BackSpace, "Backspace"},
    {XKB_KEY_Tab, "Tab"},
    {XKB_KEY_ISO_Left_Tab, "Tab"},
    {XKB_KEY_Return, "Enter"},
    {XKB_KEY_KP_Enter, "Enter"},
    {XKB_KEY_Escape, "Escape"},
    {XKB_KEY_Delete, "Delete"},
    {XKB_KEY_KP_Delete, "Delete"},
    {XKB_KEY_Insert, "Insert"},
    {XKB_KEY_KP_Insert, "Insert"},
    {XKB_KEY_Home, "Home"},
    {XKB_KEY_KP_Home, "Home"},
    {XKB_KEY_End, "End"},
    {XKB_KEY_KP_End, "End"},
    {XKB_KEY_Prior, "PageUp"},
    {XKB_KEY_KP_Prior, "PageUp"},
    {XKB_KEY_Next, "PageDown"},
    {XKB_KEY_KP_Next, "PageDown"},
    {XKB_KEY_Left, "ArrowLeft"},
    {XKB_KEY_KP_Left, "ArrowLeft"},
    {XKB_KEY_Right, "ArrowRight"},
    {XKB_KEY_KP_Right, "ArrowRight"},
    {XKB_KEY_Up, "ArrowUp"},
    {XKB_KEY_KP_Up, "ArrowUp"},
    {XKB_KEY_Down, "ArrowDown"},
    {XKB_KEY_KP_Down, "ArrowDown"},
    {XKB_KEY_KP_Begin, "Clear"},
    {XKB_KEY_Menu, "ContextMenu"},
    {XKB_KEY_Print, "PrintScreen"},
    {XKB_KEY_Pause, "Pause"},
    {XKB_KEY_Shift_L, "Shift"},
    {XKB_KEY_Shift_R, "Shift"},
    {XKB_KEY_Control_L, "Control"},
    {XKB_KEY_Control_R, "Control"},
    {XKB_KEY_Alt_L, "Alt"},
    {XKB_KEY_Alt_R, "Alt"},
    {XKB_KEY_Meta_L, "Alt"},
    {XKB_KEY_Meta_R, "Alt"},
    {XKB_KEY_ISO_Level3_Shift, "AltGraph"},
    {XKB_KEY_Super_L, "Meta"},
    {XKB_KEY_Super_R, "Meta"},
    {XKB_KEY_Caps_Lock, "CapsLock"},
    {XKB_KEY_Num_Lock, "NumLock"},
    {XKB_KEY_Scroll_Lock, "ScrollLock"},
    {XKB_KEY_XF86AudioPlay, "MediaPlayPause"},
    {XKB_KEY_XF86AudioPause, "MediaPause"},
    {XKB_KEY_XF86AudioStop, "MediaStop"},
    {XKB_KEY_XF86AudioPrev, "MediaTrackPrevious"},
    {XKB_KEY_XF86AudioNext, "MediaTrackNext"},
    {XKB_KEY_XF86AudioRewind, "MediaRewind"},
    {XKB_KEY_XF86AudioForward, "MediaFastForward"},
    {XKB_KEY_XF86AudioMute, "AudioVolumeMute"},
    {XKB_KEY_XF86AudioLowerVolume, "AudioVolumeDown"},
    {XKB_KEY_XF86AudioRaiseVolume, "AudioVolumeUp"},
    {XKB_KEY_XF86Back, "BrowserBack"},
    {XKB_KEY_XF86Forward, "BrowserForward"},
};

std::string name_of(xkb_keysym_t symbol) {
    if (symbol >= XKB_KEY_F1 && symbol <= XKB_KEY_F24) return fmt::format("F{}", symbol - XKB_KEY_F1 + 1);
    const auto* found = std::ranges::find(names, symbol, &std::pair<xkb_keysym_t, const char*>::first);
    return found == std::end(names) ? std::string() : found->second;
}

std::string characters_of(xkb_keysym_t symbol) {
    std::array<char, 8> text{};
    if (xkb_keysym_to_utf8(symbol, text.data(), text.size()) <= 0) return {};
    return text.data();
}

bool begins_composing(xkb_keysym_t symbol) {
    return symbol == XKB_KEY_Multi_key || (symbol >= XKB_KEY_dead_grave && symbol <= XKB_KEY_dead_greek);
}

// A letter of a script other than Latin: Greek, Cyrillic, Hebrew, Arabic and so on.
bool is_of_another_script(xkb_keysym_t symbol) {
    const std::uint32_t character = xkb_keysym_to_utf32(symbol);
    return character >= 0x370 && character < 0x1e00;
}

// The viewer's language and not the process's: the program itself stays in the plain locale.
std::string viewer_locale() {
    for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
        const char* value = std::getenv(name);
        if (value == nullptr || *value == '\0') continue;
        const std::string locale = value;
        if (locale == "C" || locale == "POSIX" || locale == "C.UTF-8") break;
        return locale;
    }
    return "en_US.UTF-8";
}

template <class T, void (*release)(T*)>
struct Release {
    void operator()(T* object) const { release(object); }
};
template <class T, void (*release)(T*)>
using Owned = std::unique_ptr<T, Release<T, release>>;

}  // namespace

Modifiers modifiers_of(std::uint16_t state) {
    return {.shift = (state & XCB_MOD_MASK_SHIFT) != 0,
            .control = (state & XCB_MOD_MASK_CONTROL) != 0,
            .alt = (state & XCB_MOD_MASK_1) != 0,
            .super = (state & XCB_MOD_MASK_4) != 0};
}

struct Keyboard::Layout {
    Owned<xkb_context, xkb_context_unref> context;
    Owned<xkb_keymap, xkb_keymap_unref> map;
    Owned<xkb_state, xkb_state_unref> state;
    // Dead keys and the compose key. The table is large: it is read when the first such key comes.
    Owned<xkb_compose_table, xkb_compose_table_unref> compose_table;
    Owned<xkb_compose_state, xkb_compose_state_unref> compose;

    bool composing() const {
        return compose && xkb_compose_state_get_status(compose.get()) == XKB_COMPOSE_COMPOSING;
    }

    void start_composing() {
        if (compose) return;
        compose_table.reset(xkb_compose_table_new_from_locale(context.get(), viewer_locale().c_str(),
                                                              XKB_COMPOSE_COMPILE_NO_FLAGS));
        if (compose_table)
            compose.reset(xkb_compose_state_new(compose_table.get(), XKB_COMPOSE_STATE_NO_FLAGS));
    }

    // Whether the viewer's present layout has letters of another script where Latin ones have Q to P.
    bool types_another_script() const {
        constexpr xkb_keycode_t q = 24;
        constexpr xkb_keycode_t p = 33;
        for (xkb_keycode_t key = q; key <= p; ++key)
            if (is_of_another_script(xkb_state_key_get_one_sym(state.get(), key))) return true;
        return false;
    }

    // What the key types in the first of the viewer's layouts that has ASCII there, or a letter of it; ""
    // when none has.
    std::string ascii_of(xkb_keycode_t key, bool as_letter) const {
        for (xkb_layout_index_t group = 0; group < xkb_keymap_num_layouts_for_key(map.get(), key); ++group) {
            const xkb_level_index_t level = xkb_state_key_get_level(state.get(), key, group);
            const xkb_keysym_t* symbols = nullptr;
            if (xkb_keymap_key_get_syms_by_level(map.get(), key, group, level, &symbols) != 1) continue;
            const std::uint32_t character = xkb_keysym_to_utf32(*symbols);
            if (character <= ' ' || character >= 0x7f) continue;
            if (!as_letter || is_ascii_letter(static_cast<char>(character)))
                return {static_cast<char>(character)};
        }
        return "";
    }
};

Keyboard::Keyboard(xcb_connection_t* connection) : connection_(connection) {
    if (xkb_x11_setup_xkb_extension(connection, XKB_X11_MIN_MAJOR_XKB_VERSION, XKB_X11_MIN_MINOR_XKB_VERSION,
                                    XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr, nullptr, &xkb_event_,
                                    nullptr) == 0)
        return;
    // A held key is then pressed again and again, and released once. By default each repetition is a release
    // and a press, like a key that is struck often.
    constexpr std::uint32_t repeat = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
    xcb_discard_reply(
        connection,
        xcb_xkb_per_client_flags(connection, XCB_XKB_ID_USE_CORE_KBD, repeat, repeat, 0, 0, 0).sequence);
    // Another layout. Who uses XKB is no longer told of it by MappingNotify.
    constexpr std::uint16_t layout = XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY;
    constexpr std::uint16_t all_parts = 0xff;
    xcb_xkb_select_events(connection, XCB_XKB_ID_USE_CORE_KBD, layout, 0, layout, all_parts, all_parts,
                          nullptr);
}

Keyboard::~Keyboard() = default;

bool Keyboard::handle(const xcb_generic_event_t& event) {
    const int type = type_of(event);
    if (type == XCB_FOCUS_IN) {
        // After a grab the focus is back where it was. The key that caused the grab may be handed on only
        // now: it is held already, and its press still comes.
        focus_came_ = as<xcb_focus_in_event_t>(event).mode != XCB_NOTIFY_MODE_UNGRAB;
        return false;  // its window follows it, too
    } else if (type == XCB_KEYMAP_NOTIFY) {
        // Follows each FocusIn, and says which keys are held. Some were released while others had the focus,
        // and one that was pressed there only repeats here.
        std::bitset<256> now;
        for (std::size_t key = 8; key < now.size(); ++key)
            now[key] = (as<xcb_keymap_notify_event_t>(event).keys[key / 8 - 1] >> (key % 8) & 1) != 0;
        held_ = std::exchange(focus_came_, false) ? now : held_ & now;
    } else if (xkb_event_ != 0 && type == xkb_event_) {
        layout_.reset();
    } else {
        return false;
    }
    return true;
}

void Keyboard::read_layout() {
    layout_ = std::make_unique<Layout>();
    layout_->context.reset(xkb_context_new(XKB_CONTEXT_NO_FLAGS));
    const auto device = xkb_event_ == 0 ? -1 : xkb_x11_get_core_keyboard_device_id(connection_);
    if (device >= 0)
        layout_->map.reset(xkb_x11_keymap_new_from_device(layout_->context.get(), connection_, device,
                                                          XKB_KEYMAP_COMPILE_NO_FLAGS));
    if (layout_->map) layout_->state.reset(xkb_state_new(layout_->map.get()));
    if (!layout_->state) log_error("window", "the keyboard's layout cannot be read");
}

Key Keyboard::translate(const xcb_key_press_event_t& event, bool pressed) {
    if (!layout_) read_layout();
    const bool repeated = pressed && held_[event.detail];
    held_[event.detail] = pressed;

    Key key{.modifiers = modifiers_of(event.state), .pressed = pressed, .repeated = repeated};
    Layout& layout = *layout_;
    if (!layout.state) return key;

    // Each event carries the modifiers and the layout group that were in force just before it.
    xkb_state_update_mask(layout.state.get(), event.state & 0xffU, 0, 0, (event.state >> 13U) & 3U, 0, 0);
    xkb_keysym_t symbol = xkb_state_key_get_one_sym(layout.state.get(), event.detail);
    key.key = name_of(symbol);
    key.keypad = symbol >= XKB_KEY_KP_Space && symbol <= XKB_KEY_KP_Equal;

    if (pressed && (begins_composing(symbol) || layout.composing())) {
        layout.start_composing();
        if (layout.compose &&
            xkb_compose_state_feed(layout.compose.get(), symbol) == XKB_COMPOSE_FEED_ACCEPTED) {
            switch (xkb_compose_state_get_status(layout.compose.get())) {
                case XKB_COMPOSE_COMPOSING: key.key = "Dead"; return key;
                case XKB_COMPOSE_COMPOSED: {
                    std::array<char, 64> text{};
                    xkb_compose_state_get_utf8(layout.compose.get(), text.data(), text.size());
                    key.key = key.text = text.data();
                    return key;
                }
                case XKB_COMPOSE_CANCELLED:  // nothing is composed of these two: the key counts by itself
                case XKB_COMPOSE_NOTHING: break;
            }
        }
    }
    if (key.key.empty()) {
        key.key = characters_of(symbol);
        const bool shortcut = key.modifiers.control || key.modifiers.alt || key.modifiers.super;
        if (pressed && !shortcut) key.text = key.key;
        // Such a layout may have a mark in the place of a letter: the key Q types ";" in Greek.
        const bool is_letter = is_of_another_script(symbol);
        if (is_letter || layout.types_another_script()) {
            if (std::string shortcut_key = layout.ascii_of(event.detail, !is_letter); !shortcut_key.empty())
                key.key = std::move(shortcut_key);
        }
        if (key.key.empty()) key.key = begins_composing(symbol) ? "Dead" : "Unidentified";
    }
    return key;
}

}  // namespace qv::platform::x11
