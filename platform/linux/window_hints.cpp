// What a window tells the window manager about its frame and its sizes.
#include <xcb/sync.h>

#include <utility>

#include "base/numbers.h"
#include "platform/linux/x11_window.h"

namespace qv::platform::x11 {

namespace {

using namespace std::chrono_literals;

constexpr auto frame_timeout = 1s;  // some desktops have no frames, or always keep them
constexpr auto sync_timeout = 100ms;

}  // namespace

// WM_NORMAL_HINTS (ICCCM 4.1.2.3). The gravity is static: places are those of the client area and not of the
// frame around it.
void X11Window::write_size_hints() {
    enum Flag : std::uint32_t {
        has_position = 4,
        has_size = 8,
        has_min = 16,
        has_aspect = 128,
        has_gravity = 512
    };
    enum Field {
        flags,
        x,
        y,
        width,
        height,
        min_width,
        min_height,
        min_aspect = 11,
        max_aspect = 13,
        gravity = 17
    };
    constexpr int aspect_denominator = 36'000;  // the usual ratios come out exact
    const WindowState now = state();
    std::vector<std::uint32_t> hints(gravity + 1);
    hints[flags] = has_size | has_min | has_gravity;
    if (hints_.positioned) hints[flags] |= has_position;
    hints[x] = bits(now.client.x);
    hints[y] = bits(now.client.y);
    hints[width] = bits(now.client.width);
    hints[height] = bits(now.client.height);
    hints[min_width] = bits(now.least.width);
    hints[min_height] = bits(now.least.height);
    hints[gravity] = XCB_GRAVITY_STATIC;
    if (now.aspect && hints_.frame && !hints_.aspect_suspended) {
        hints[flags] |= has_aspect;
        hints[min_aspect] = hints[max_aspect] =
            round_to_integer<std::uint32_t>(*now.aspect * aspect_denominator);
        hints[min_aspect + 1] = hints[max_aspect + 1] = aspect_denominator;
    }
    set_property(system_.connection(), id_, XCB_ATOM_WM_NORMAL_HINTS, XCB_ATOM_WM_SIZE_HINTS, hints);
}

// _MOTIF_WM_HINTS: what the viewer may do, and what the frame shows, each bit by bit.
void X11Window::write_motif_hints() {
    constexpr std::uint32_t has_functions_and_parts = 1 | 2;
    constexpr std::uint32_t resize_move_minimise_close = 2 | 4 | 8 | 32;
    constexpr std::uint32_t maximise_function = 16;
    constexpr std::uint32_t border_edges_title_minimise = 2 | 4 | 8 | 32;
    constexpr std::uint32_t menu_button = 16;
    constexpr std::uint32_t maximise_button = 64;
    const std::uint32_t functions = resize_move_minimise_close | (hints_.maximise ? maximise_function : 0);
    const std::uint32_t parts = border_edges_title_minimise | (hints_.menu ? menu_button : 0) |
                                (hints_.maximise ? maximise_button : 0);
    const xcb_atom_t property = system_.atoms().motif_wm_hints;
    set_property(
        system_.connection(), id_, property, property,
        std::vector<std::uint32_t>{has_functions_and_parts, functions, hints_.frame ? parts : 0, 0, 0});
}

void X11Window::set_controls(bool menu, bool maximise) {
    on_loop([menu, maximise](X11Window& self) {
        if (self.hints_.menu == menu && self.hints_.maximise == maximise) return;
        self.hints_.menu = menu;
        self.hints_.maximise = maximise;
        self.write_motif_hints();
    });
}

void X11Window::set_frame(bool on) {
    on_loop([on](X11Window& self) {
        if (std::exchange(self.hints_.frame, on) == on) return;
        const unsigned request = ++self.frame_requests_;
        self.write_size_hints();
        self.write_motif_hints();
        if (!self.shown_ || self.state().fullscreen || !self.system_.managed()) return self.frame_settled();
        self.after(frame_timeout, [request](X11Window& later) {
            if (request == later.frame_requests_) later.frame_settled();
        });
    });
}

void X11Window::frame_settled() {
    change_state([this](WindowState& state) { state.framed = hints_.frame; });
}

void X11Window::set_aspect(std::optional<double> aspect) {
    on_loop([aspect](X11Window& self) {
        self.change_state([aspect](WindowState& state) { state.aspect = aspect; });
        self.write_size_hints();
    });
}

void X11Window::suspend_aspect(bool suspended) {
    on_loop([suspended](X11Window& self) {
        self.hints_.aspect_suspended = suspended;
        if (self.state().aspect) self.write_size_hints();
    });
}

void X11Window::offer_sync_counter() {
    xcb_connection_t* const connection = system_.connection();
    const auto* extension = xcb_get_extension_data(connection, &xcb_sync_id);
    if (extension == nullptr || extension->present == 0) return;
    xcb_discard_reply(connection, xcb_sync_initialize(connection, 3, 1).sequence);
    sync_counter_ = xcb_generate_id(connection);
    xcb_sync_create_counter(connection, sync_counter_, {0, 0});
    set_property(connection, id_, system_.atoms().net_wm_sync_request_counter, XCB_ATOM_CARDINAL,
                 std::vector<std::uint32_t>{sync_counter_});
}

void X11Window::handle_sync_request(const xcb_client_message_event_t& message) {
    if (sync_counter_ == 0) return;
    sync_request_ = SyncRequest{.low = message.data.data32[2], .high = message.data.data32[3]};
    after(sync_timeout, [low = sync_request_->low](X11Window& self) {
        if (!self.sync_request_ || self.sync_request_->low != low) return;
        self.sync_request_->resized = true;
        self.size_shown();
    });
}

void X11Window::size_shown() {
    on_loop([](X11Window& self) {
        if (!self.sync_request_ || !self.sync_request_->resized) return;
        const SyncRequest request = *std::exchange(self.sync_request_, std::nullopt);
        xcb_sync_set_counter(self.system_.connection(), self.sync_counter_,
                             {static_cast<std::int32_t>(request.high), request.low});
    });
}

}  // namespace qv::platform::x11
