#include <unistd.h>
#include <xcb/sync.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "base/text.h"
#include "platform/linux/x11_window.h"

namespace qv::platform::x11 {

namespace {

constexpr auto fullscreen_timeout = std::chrono::seconds(1);
constexpr auto curtain_timeout = std::chrono::milliseconds(250);
constexpr auto restoring_time = std::chrono::milliseconds(300);
constexpr std::size_t max_asked_sizes = 64;  // the desktop never reports those that it refuses
constexpr std::size_t max_title = 1000;      // bytes; 16 MB in one request would end the connection

// Values from EWMH (_NET_WM_STATE, source indication), ICCCM (WM_STATE) and XDND.
constexpr std::uint32_t state_remove = 0;
constexpr std::uint32_t state_add = 1;
constexpr std::uint32_t from_application = 1;
constexpr std::uint32_t from_viewer = 2;
constexpr std::uint32_t iconic_state = 3;
constexpr std::uint32_t drag_protocol = 5;

bool contains(const std::vector<std::uint32_t>& atoms, xcb_atom_t atom) {
    return std::ranges::find(atoms, atom) != atoms.end();
}

bool overlap(const Rect& a, const Rect& b) {
    return a.x < b.right() && b.x < a.right() && a.y < b.bottom() && b.y < a.bottom();
}

}  // namespace

X11Window::X11Window(X11System& system, xcb_window_t id, const WindowOptions& options)
    : system_(system), id_(id) {
    xcb_connection_t* const connection = system_.connection();
    const Atoms& atoms = system_.atoms();
    state_.client = {options.position.value_or(Point{}).x, options.position.value_or(Point{}).y,
                     options.size.width, options.size.height};
    state_.frame = state_.client;
    state_.scale = system_.scale();
    state_.least = options.least;
    before_fullscreen_ = state_.client;
    hints_.positioned = options.position.has_value();

    set_property(
        connection, id_, atoms.wm_protocols, XCB_ATOM_ATOM,
        std::vector<std::uint32_t>{atoms.wm_delete_window, atoms.net_wm_ping, atoms.net_wm_sync_request});
    set_property(connection, id_, atoms.net_wm_pid, XCB_ATOM_CARDINAL,
                 std::vector<std::uint32_t>{bits(getpid())});
    set_property(connection, id_, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING,
                 std::string_view("quorvane2\0Quorvane 2\0", 21));
    set_property(connection, id_, atoms.xdnd_aware, XCB_ATOM_ATOM, std::vector<std::uint32_t>{drag_protocol});

    write_size_hints();
    offer_sync_counter();
    set_title(options.title);
    xcb_flush(connection);
}

X11Window::~X11Window() {
    system_.forget(id_);
    if (sync_counter_ != 0) xcb_sync_destroy_counter(system_.connection(), sync_counter_);
    xcb_destroy_window(system_.connection(), id_);
    xcb_flush(system_.connection());
}

void X11Window::on_loop(std::move_only_function<void(X11Window&)> work) {
    if (system_.on_loop_thread()) {
        work(*this);
        xcb_flush(system_.connection());
        return;
    }
    system_.post([&system = system_, id = id_, work = std::move(work)]() mutable {
        if (X11Window* window = system.find(id)) work(*window);
    });
}

void X11Window::after(Clock::duration delay, std::move_only_function<void(X11Window&)> work) {
    system_.post_at(Clock::now() + delay, [&system = system_, id = id_, work = std::move(work)]() mutable {
        if (X11Window* window = system.find(id)) work(*window);
    });
}

void X11Window::on_event(std::function<void(const WindowEvent&)> receiver) {
    on_loop(
        [receiver = std::move(receiver)](X11Window& self) mutable { self.receiver_ = std::move(receiver); });
}

void X11Window::send(const WindowEvent& event) {
    const auto receiver = receiver_;  // it may replace itself
    if (receiver) receiver(event);
}

WindowState X11Window::state() const {
    std::lock_guard lock(state_mutex_);
    return state_;
}

void X11Window::show() {
    on_loop([](X11Window& self) {
        self.shown_ = true;
        xcb_map_window(self.system_.connection(), self.id_);
    });
}

void X11Window::hide() {
    on_loop([](X11Window& self) {
        self.shown_ = false;
        self.curtain_.open();
        xcb_connection_t* const connection = self.system_.connection();
        xcb_unmap_window(connection, self.id_);
        // The manager may have unmapped a minimised window already: only this notice withdraws it
        // (ICCCM 4.1.4).
        xcb_unmap_notify_event_t notice{};
        notice.response_type = XCB_UNMAP_NOTIFY;
        notice.event = self.system_.screen().root;
        notice.window = self.id_;
        xcb_send_event(connection, 0, notice.event,
                       XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                       reinterpret_cast<const char*>(&notice));
        if (!self.mapped_)
            self.change_state([](WindowState& state) { state.visible = state.minimised = false; });
    });
}

void X11Window::set_title(std::string title) {
    title.resize(first_bytes(title, max_title).size());
    on_loop([title = std::move(title)](X11Window& self) {
        const Atoms& atoms = self.system_.atoms();
        set_property(self.system_.connection(), self.id_, atoms.net_wm_name, atoms.utf8_string, title);
        set_property(self.system_.connection(), self.id_, XCB_ATOM_WM_NAME, atoms.utf8_string, title);
    });
}

void X11Window::set_client(Rect client) {
    on_loop([client](X11Window& self) {
        auto& asked = self.asked_sizes_;
        if (client.size() != (asked.empty() ? self.state().client.size() : asked.back()))
            asked.push_back(client.size());
        if (asked.size() > max_asked_sizes) asked.pop_front();
        self.place(client);
    });
}

// The desktop answers in order, and may skip some.
bool X11Window::take_asked_size(Size size) {
    const auto found = std::ranges::find(asked_sizes_, size);
    if (found == asked_sizes_.end()) return false;
    asked_sizes_.erase(asked_sizes_.begin(), std::next(found));
    return true;
}

void X11Window::place(Rect client) {
    const std::uint32_t values[] = {bits(client.x), bits(client.y), bits(std::clamp(client.width, 1, 32767)),
                                    bits(std::clamp(client.height, 1, 32767))};
    xcb_configure_window(
        system_.connection(), id_,
        XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
        values);
}

void X11Window::send_to_desktop(xcb_atom_t type, const std::array<std::uint32_t, 5>& data) const {
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = id_;
    message.type = type;
    std::ranges::copy(data, message.data.data32);
    xcb_send_event(system_.connection(), 0, system_.screen().root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&message));
}

void X11Window::set_fullscreen(bool on) {
    on_loop([on](X11Window& self) {
        const Atoms& atoms = self.system_.atoms();
        const WindowState now = self.state();
        const auto display = self.system_.displays().nearest(now.client);
        // One that fills its display may be on its way back from the last time.
        if (on && !now.fullscreen && display && now.client != display->bounds)
            self.before_fullscreen_ = now.client;
        // Tells a manager that sees the window only later what it should be.
        const auto write_state = [&] {
            set_property(self.system_.connection(), self.id_, atoms.net_wm_state, XCB_ATOM_ATOM,
                         on ? std::vector<std::uint32_t>{atoms.net_wm_state_fullscreen}
                            : std::vector<std::uint32_t>{});
        };
        if (now.fullscreen == on) {
            self.send(StateChanged{});
        } else if (!self.system_.managed()) {
            write_state();
            if (on) {
                if (display) self.place(display->bounds);
            } else {
                self.place(self.before_fullscreen_);
                self.after(restoring_time, &X11Window::return_to_displays);
            }
            self.change_state([on](WindowState& state) { state.fullscreen = on; });
        } else if (now.visible) {  // or minimised, or on another workspace
            // A desktop that has not answered the last request is not worth stopping the screen for.
            if (!std::exchange(self.awaits_fullscreen_, true) && self.mapped_) self.close_curtain(on);
            self.after(fullscreen_timeout, [request = ++self.fullscreen_requests_](X11Window& later) {
                if (request == later.fullscreen_requests_ && std::exchange(later.awaits_fullscreen_, false))
                    later.send(StateChanged{});  // refused
            });
            self.send_to_desktop(atoms.net_wm_state, {on ? state_add : state_remove,
                                                      atoms.net_wm_state_fullscreen, 0, from_application});
        } else {
            write_state();
        }
    });
}

void X11Window::close_curtain(bool entering) {
    const Rect client = state().client;
    const auto display = system_.displays().nearest(client);
    if (!display || (entering && client == display->bounds)) return;
    passage_ = Passage{display->bounds, entering};
    // A further change behind the same curtain does not extend its time.
    if (!curtain_.close(system_.question_line(), display->bounds)) return;
    after(curtain_timeout, [number = ++passages_](X11Window& later) {
        if (number != later.passages_) return;
        later.passage_.reset();
        later.curtain_.open();
    });
}

// Place and size may come apart. On the way out the size comes last.
void X11Window::release_curtain_at(Rect client) {
    if (!passage_) return;
    if (passage_->entering ? client != passage_->display : client.size() == passage_->display.size()) return;
    passage_.reset();
    curtain_.release();
    if (repaint_) repaint_();
}

void X11Window::set_maximised(bool on) {
    on_loop([on](X11Window& self) {
        const Atoms& atoms = self.system_.atoms();
        self.send_to_desktop(atoms.net_wm_state,
                             {on ? state_add : state_remove, atoms.net_wm_state_maximized_vert,
                              atoms.net_wm_state_maximized_horz, from_application});
    });
}

void X11Window::set_on_top(bool on) {
    on_loop([on](X11Window& self) {
        if (std::exchange(self.on_top_, on) != on && self.mapped_) self.ask_for_stacking();
    });
}

void X11Window::ask_for_stacking() const {
    const Atoms& atoms = system_.atoms();
    send_to_desktop(atoms.net_wm_state,
                    {on_top_ ? state_add : state_remove, atoms.net_wm_state_above, 0, from_application});
}

void X11Window::minimise() {
    on_loop(
        [](X11Window& self) { self.send_to_desktop(self.system_.atoms().wm_change_state, {iconic_state}); });
}

// The viewer asks for the window from where he is. A desktop would only mark it in its list of windows.
void X11Window::come_to_current_workspace() const {
    constexpr std::uint32_t all_workspaces = 0xFFFFFFFF;
    const Atoms& atoms = system_.atoms();
    const auto own = read_property<std::uint32_t>(system_.connection(), id_, atoms.net_wm_desktop);
    const auto current =
        read_property<std::uint32_t>(system_.connection(), system_.screen().root, atoms.net_current_desktop);
    if (own.empty() || current.empty() || own == current || own[0] == all_workspaces) return;
    send_to_desktop(atoms.net_wm_desktop, {current[0], from_application});
}

void X11Window::raise() {
    on_loop([](X11Window& self) {
        self.shown_ = true;
        xcb_connection_t* const connection = self.system_.connection();
        xcb_map_window(connection, self.id_);
        if (self.system_.managed()) {
            self.come_to_current_workspace();
            // Where an application asks by itself, some desktops only mark its window as long as another is
            // in use.
            self.send_to_desktop(self.system_.atoms().net_active_window, {from_viewer, XCB_CURRENT_TIME});
        } else {
            const std::uint32_t above = XCB_STACK_MODE_ABOVE;
            xcb_configure_window(connection, self.id_, XCB_CONFIG_WINDOW_STACK_MODE, &above);
        }
    });
}

void X11Window::post_event(WindowEvent event) {
    system_.post([&system = system_, id = id_, event = std::move(event)] {
        if (X11Window* window = system.find(id)) window->send(event);
    });
}

void X11Window::on_repaint(std::function<void()> needed) {
    on_loop([needed = std::move(needed)](X11Window& self) mutable { self.repaint_ = std::move(needed); });
}

void X11Window::scale_changed() {
    const double scale = system_.scale();
    Size size;
    {
        std::lock_guard lock(state_mutex_);
        state_.scale = scale;
        size = state_.client.size();
    }
    send(Resized{size, scale});
}

void X11Window::displays_changed() {
    if (system_.managed()) return;  // then this is the manager's work
    const WindowState now = state();
    if (!now.fullscreen) return return_to_displays();
    if (const auto display = system_.displays().nearest(now.client); display && now.client != display->bounds)
        place(display->bounds);
}

void X11Window::place_changed(Rect client) {
    Rect before;
    double scale = 1;
    {
        std::lock_guard lock(state_mutex_);
        before = state_.client;
        scale = state_.scale;
        // The borders stay as they are; `read_frame` reads them anew when the desktop changes them.
        state_.frame = {state_.frame.x + client.x - before.x, state_.frame.y + client.y - before.y,
                        state_.frame.width + client.width - before.width,
                        state_.frame.height + client.height - before.height};
        state_.client = client;
    }
    const bool resized = client.size() != before.size();
    if (sync_request_ && !std::exchange(sync_request_->resized, true) && !resized) size_shown();
    if (client.origin() != before.origin()) send(Moved{client.origin()});
    if (resized) send(Resized{client.size(), scale, take_asked_size(client.size())});
    release_curtain_at(client);
    if (resized && repaint_) repaint_();
}

void X11Window::read_frame() {
    auto borders =  // left, right, top, bottom
        read_property<std::int32_t>(system_.connection(), id_, system_.atoms().net_frame_extents);
    if (borders.size() < 4) return;
    // A manager that has taken its frame away may leave the property as it was.
    if (!has_parent_) std::ranges::fill(borders, 0);
    change_state([&](WindowState& state) {
        const Rect client = state.client;
        state.frame = {client.x - borders[0], client.y - borders[2], client.width + borders[0] + borders[1],
                       client.height + borders[2] + borders[3]};
    });
    if (const WindowState now = state(); !reframing_ && hints_.frame == (now.frame != now.client))
        frame_settled();
}

void X11Window::read_desktop_state() {
    const Atoms& atoms = system_.atoms();
    const auto states = read_property<std::uint32_t>(system_.connection(), id_, atoms.net_wm_state);
    const auto icon = read_property<std::uint32_t>(system_.connection(), id_, atoms.wm_state);
    const bool fullscreen = contains(states, atoms.net_wm_state_fullscreen);
    if (fullscreen != state().fullscreen) awaits_fullscreen_ = false;
    const bool was_minimised = state().minimised;
    if (!state().fullscreen && fullscreen) manager_is_new_ = false;
    if (state().fullscreen && !fullscreen) after(restoring_time, &X11Window::restore_size);
    change_state([&](WindowState& state) {
        state.fullscreen = fullscreen;
        state.maximised = contains(states, atoms.net_wm_state_maximized_vert) &&
                          contains(states, atoms.net_wm_state_maximized_horz);
        state.minimised = shown_ && (contains(states, atoms.net_wm_state_hidden) ||
                                     (!icon.empty() && icon[0] == iconic_state));
    });
    // Nobody has painted it meanwhile, and it may have been uncovered before this was known.
    if (was_minimised && !state().minimised && repaint_) repaint_();
}

// A manager that was started during fullscreen does not know the size before it.
void X11Window::restore_size() {
    const WindowState now = state();
    const Rect work = system_.displays().nearest(now.frame).value_or(Display{}).work_area;
    const bool fills_display = now.frame.width >= work.width && now.frame.height >= work.height;
    const bool was_smaller = before_fullscreen_.width < work.width && before_fullscreen_.height < work.height;
    if (std::exchange(manager_is_new_, false) && fills_display && was_smaller && !now.fullscreen &&
        !now.maximised) {
        place(before_fullscreen_);
        after(restoring_time, &X11Window::return_to_displays);
    } else {
        return_to_displays();
    }
}

// Some managers put a window that leaves fullscreen back onto a display that has been unplugged meanwhile.
void X11Window::return_to_displays() {
    const WindowState now = state();
    const auto display = system_.displays().nearest(now.frame);
    if (!display || now.fullscreen || overlap(now.frame, display->bounds)) return;
    const Rect& work = display->work_area;
    const int x = std::max(std::min(now.frame.x, work.right() - now.frame.width), work.x);
    const int y = std::max(std::min(now.frame.y, work.bottom() - now.frame.height), work.y);
    place({x + now.client.x - now.frame.x, y + now.client.y - now.frame.y, now.client.width,
           now.client.height});
}

}  // namespace qv::platform::x11
