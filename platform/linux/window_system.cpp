#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <xcb/randr.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <limits>
#include <string_view>

#include <fmt/core.h>

#include "platform/linux/work_area.h"
#include "platform/linux/x11_window.h"
#include "platform/log.h"

namespace qv::platform {

Result<std::unique_ptr<WindowSystem>> WindowSystem::open() {
    int number = 0;
    x11::Connection connection(xcb_connect(nullptr, &number));
    if (xcb_connection_has_error(connection.get()) != 0) {
        const char* name = std::getenv("DISPLAY");
        if (name == nullptr || *name == '\0')
            return fail("there is no display to open a window on (DISPLAY is not set)", ErrorKind::not_found);
        return fail("the display " + std::string(name) + " does not answer", ErrorKind::not_found);
    }
    auto screen = xcb_setup_roots_iterator(xcb_get_setup(connection.get()));
    for (; number > 0 && screen.rem > 1; --number) xcb_screen_next(&screen);
    return std::make_unique<x11::X11System>(std::move(connection), screen.data);
}

std::string WindowSystem::display_name() {
    char* host = nullptr;
    int number = 0;
    if (xcb_parse_display(nullptr, &host, &number, nullptr) == 0) return "";
    const std::unique_ptr<char, decltype(&std::free)> owned(host, std::free);
    return fmt::format("{}:{}", std::string_view(host) == "unix" ? "" : host, number);
}

namespace x11 {

Atoms::Atoms(xcb_connection_t* connection) {
    const std::pair<const char*, xcb_atom_t*> names[] = {
        {"WM_PROTOCOLS", &wm_protocols},
        {"WM_DELETE_WINDOW", &wm_delete_window},
        {"WM_STATE", &wm_state},
        {"WM_CHANGE_STATE", &wm_change_state},
        {"_NET_WM_NAME", &net_wm_name},
        {"_NET_WM_PING", &net_wm_ping},
        {"_NET_WM_PID", &net_wm_pid},
        {"_NET_WM_STATE", &net_wm_state},
        {"_NET_WM_STATE_HIDDEN", &net_wm_state_hidden},
        {"_NET_WM_STATE_FULLSCREEN", &net_wm_state_fullscreen},
        {"_NET_WM_STATE_MAXIMIZED_VERT", &net_wm_state_maximized_vert},
        {"_NET_WM_STATE_MAXIMIZED_HORZ", &net_wm_state_maximized_horz},
        {"_NET_WM_STATE_ABOVE", &net_wm_state_above},
        {"_NET_WM_MOVERESIZE", &net_wm_moveresize},
        {"_NET_WM_SYNC_REQUEST", &net_wm_sync_request},
        {"_NET_WM_SYNC_REQUEST_COUNTER", &net_wm_sync_request_counter},
        {"_MOTIF_WM_HINTS", &motif_wm_hints},
        {"_NET_FRAME_EXTENTS", &net_frame_extents},
        {"_NET_SUPPORTING_WM_CHECK", &net_supporting_wm_check},
        {"_NET_ACTIVE_WINDOW", &net_active_window},
        {"_NET_WORKAREA", &net_workarea},
        {"_NET_CLIENT_LIST", &net_client_list},
        {"_NET_WM_STRUT_PARTIAL", &net_wm_strut_partial},
        {"_NET_WM_DESKTOP", &net_wm_desktop},
        {"_NET_CURRENT_DESKTOP", &net_current_desktop},
        {"UTF8_STRING", &utf8_string},
        {"text/uri-list", &text_uri_list},
        {"text/plain", &text_plain},
        {"XdndAware", &xdnd_aware},
        {"XdndEnter", &xdnd_enter},
        {"XdndPosition", &xdnd_position},
        {"XdndStatus", &xdnd_status},
        {"XdndDrop", &xdnd_drop},
        {"XdndFinished", &xdnd_finished},
        {"XdndSelection", &xdnd_selection},
        {"XdndActionCopy", &xdnd_action_copy},
    };
    std::vector<xcb_intern_atom_cookie_t> cookies;  // all questions first: one round trip instead of many
    for (const auto& [name, atom] : names)
        cookies.push_back(
            xcb_intern_atom(connection, 0, static_cast<std::uint16_t>(std::strlen(name)), name));
    for (std::size_t i = 0; i < cookies.size(); ++i) {
        const Reply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(connection, cookies[i], nullptr));
        *names[i].second = reply ? reply->atom : static_cast<xcb_atom_t>(XCB_ATOM_NONE);
    }
}

X11System::X11System(Connection connection, xcb_screen_t* screen)
    : thread_(std::this_thread::get_id()),
      connection_(std::move(connection)),
      screen_(screen),
      atoms_(connection_.get()),
      keyboard_(connection_.get()),
      wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(connection_.get(), screen_->root, XCB_CW_EVENT_MASK, &events);
    const auto* randr =
        xcb_get_extension_data(connection_.get(), &xcb_randr_id);  // none: the display is gone
    if (randr != nullptr && randr->present != 0) {
        display_events_ = randr->first_event;
        xcb_randr_select_input(connection_.get(), screen_->root,
                               XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE | XCB_RANDR_NOTIFY_MASK_CRTC_CHANGE);
    }
    read_scale();
    read_displays();
}

X11System::~X11System() { close(wake_); }

bool X11System::on_loop_thread() const { return std::this_thread::get_id() == thread_; }

void X11System::wake() const {
    const std::uint64_t one = 1;
    [[maybe_unused]] const auto written = write(wake_, &one, sizeof one);  // full means awake already
}

void X11System::quit() {
    {
        std::lock_guard lock(posted_mutex_);
        quit_ = true;
    }
    wake();
}

void X11System::post(std::move_only_function<void()> work) {
    {
        std::lock_guard lock(posted_mutex_);
        if (retired_) return;
        posted_.push_back(std::move(work));
    }
    wake();
}

void X11System::post_at(Clock::time_point time, std::move_only_function<void()> work) {
    {
        std::lock_guard lock(posted_mutex_);
        if (retired_) return;
        timers_.emplace(time, std::move(work));
    }
    if (!on_loop_thread()) wake();
}

void X11System::retire() {
    decltype(posted_) dropped;  // both go after the lock
    decltype(timers_) dropped_timers;
    std::lock_guard lock(posted_mutex_);
    retired_ = true;
    dropped.swap(posted_);
    dropped_timers.swap(timers_);
}

void X11System::run_posted() {
    std::vector<std::move_only_function<void()>> works;
    {
        std::lock_guard lock(posted_mutex_);
        works.swap(posted_);
        for (const auto now = Clock::now(); !timers_.empty() && timers_.begin()->first <= now;)
            works.push_back(std::move(timers_.extract(timers_.begin()).mapped()));
    }
    for (auto& work : works) work();
}

Result<> X11System::run() {
    for (;;) {
        std::uint64_t count = 0;
        [[maybe_unused]] const auto cleared = read(wake_, &count, sizeof count);
        run_posted();
        drain_events();
        {
            std::lock_guard lock(posted_mutex_);
            if (std::exchange(quit_, false)) return {};
        }
        xcb_flush(connection_.get());
        if (xcb_connection_has_error(connection_.get()) != 0)
            return fail("the display is gone", ErrorKind::closed);
        // Waiting for an answer may have read events that came before it: then nothing wakes the poll.
        if (Event event{xcb_poll_for_queued_event(connection_.get())}) {
            handle(*event);
            continue;
        }
        pollfd sources[] = {{xcb_get_file_descriptor(connection_.get()), POLLIN, 0}, {wake_, POLLIN, 0}};
        poll(sources, std::size(sources), poll_timeout());
    }
}

int X11System::poll_timeout() {
    std::lock_guard lock(posted_mutex_);
    if (timers_.empty()) return -1;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(timers_.begin()->first - Clock::now());
    return static_cast<int>(std::clamp<long>(left.count(), 0, std::numeric_limits<int>::max()));
}

void X11System::drain_events() {
    Event event(xcb_poll_for_event(connection_.get()));
    while (event) {
        Event next(xcb_poll_for_event(connection_.get()));
        // Of several pointer moves in a row only the last one counts.
        const bool outdated =
            next && type_of(*event) == XCB_MOTION_NOTIFY && type_of(*next) == XCB_MOTION_NOTIFY &&
            as<xcb_motion_notify_event_t>(*next).event == as<xcb_motion_notify_event_t>(*event).event;
        if (!outdated) handle(*event);
        event = std::move(next);
    }
}

void X11System::handle(const xcb_generic_event_t& event) {
    const int type = type_of(event);
    if (type == 0) {
        const auto& error = as<xcb_generic_error_t>(event);
        log_debug("window", "the display refused request {}.{}: error {}", error.major_code, error.minor_code,
                  error.error_code);
        return;
    }
    if (keyboard_.handle(event)) return;
    // A display that is split in two, or joined with another, is told by the root window alone.
    const bool root_changed =
        type == XCB_CONFIGURE_NOTIFY && as<xcb_configure_notify_event_t>(event).window == screen_->root;
    if (root_changed || (display_events_ >= 0 && (type == display_events_ + XCB_RANDR_SCREEN_CHANGE_NOTIFY ||
                                                  type == display_events_ + XCB_RANDR_NOTIFY))) {
        read_displays();
        return;
    }
    xcb_window_t target = 0;
    switch (type) {
        case XCB_KEY_PRESS:
        case XCB_KEY_RELEASE:
        case XCB_BUTTON_PRESS:
        case XCB_BUTTON_RELEASE:
        case XCB_MOTION_NOTIFY:
        case XCB_ENTER_NOTIFY:
        case XCB_LEAVE_NOTIFY: target = as<xcb_key_press_event_t>(event).event; break;
        case XCB_FOCUS_IN:
        case XCB_FOCUS_OUT: target = as<xcb_focus_out_event_t>(event).event; break;
        case XCB_CONFIGURE_NOTIFY: target = as<xcb_configure_notify_event_t>(event).event; break;
        case XCB_REPARENT_NOTIFY: target = as<xcb_reparent_notify_event_t>(event).event; break;
        case XCB_EXPOSE: target = as<xcb_expose_event_t>(event).window; break;
        case XCB_MAP_NOTIFY: target = as<xcb_map_notify_event_t>(event).event; break;
        case XCB_UNMAP_NOTIFY: target = as<xcb_unmap_notify_event_t>(event).event; break;
        case XCB_DESTROY_NOTIFY: target = as<xcb_destroy_notify_event_t>(event).window; break;
        case XCB_CLIENT_MESSAGE: target = as<xcb_client_message_event_t>(event).window; break;
        case XCB_SELECTION_NOTIFY: target = as<xcb_selection_notify_event_t>(event).requestor; break;
        case XCB_PROPERTY_NOTIFY: {
            const auto& property = as<xcb_property_notify_event_t>(event);
            target = property.window;
            if (target != screen_->root) break;
            if (property.atom == XCB_ATOM_RESOURCE_MANAGER) read_scale();
            if (property.atom == atoms_.net_workarea) read_displays();
            return;
        }
        default: return;
    }
    if (X11Window* window = find(target)) window->handle(event);
}

X11Window* X11System::find(xcb_window_t id) const {
    const auto found = windows_.find(id);
    return found == windows_.end() ? nullptr : found->second;
}

bool X11System::managed() const {
    // A manager that died leaves the name of its window behind; the window itself is gone.
    const auto owner =
        read_property<std::uint32_t>(connection_.get(), screen_->root, atoms_.net_supporting_wm_check);
    return !owner.empty() &&
           read_property<std::uint32_t>(connection_.get(), owner[0], atoms_.net_supporting_wm_check) == owner;
}

void X11System::read_scale() {
    // The desktop's scale is its dots per inch over 96, a line in a text of settings.
    const auto settings = read_property<char>(connection_.get(), screen_->root,
                                              static_cast<xcb_atom_t>(XCB_ATOM_RESOURCE_MANAGER));
    const std::string_view text(settings.data(), settings.size());
    constexpr std::string_view key = "Xft.dpi:";
    double dots = 96;
    if (const auto at = text.find(key); at != std::string_view::npos) {
        const auto value = text.find_first_not_of(" \t", at + key.size());
        if (value != std::string_view::npos)
            std::from_chars(text.data() + value, text.data() + text.size(), dots);
    }
    const double scale = dots >= 48 && dots <= 960 ? dots / 96 : 1;
    if (std::exchange(scale_, scale) == scale) return;
    for (const auto& [id, window] : std::map(windows_))
        if (find(id) != nullptr) window->scale_changed();
}

void X11System::read_displays() {
    xcb_connection_t* const connection = connection_.get();
    std::vector<Display> displays;
    const Reply<xcb_randr_get_monitors_reply_t> monitors(
        display_events_ < 0 ? nullptr
                            : xcb_randr_get_monitors_reply(
                                  connection, xcb_randr_get_monitors(connection, screen_->root, 1), nullptr));
    const Reply<xcb_randr_get_screen_resources_current_reply_t> resources(
        !monitors
            ? nullptr
            : xcb_randr_get_screen_resources_current_reply(
                  connection, xcb_randr_get_screen_resources_current(connection, screen_->root), nullptr));

    const auto refresh_of = [&](xcb_randr_output_t output) {
        const Reply<xcb_randr_get_output_info_reply_t> info(xcb_randr_get_output_info_reply(
            connection, xcb_randr_get_output_info(connection, output, XCB_CURRENT_TIME), nullptr));
        const Reply<xcb_randr_get_crtc_info_reply_t> crtc(
            !info ? nullptr
                  : xcb_randr_get_crtc_info_reply(
                        connection, xcb_randr_get_crtc_info(connection, info->crtc, XCB_CURRENT_TIME),
                        nullptr));
        if (!crtc || !resources) return 60.0;
        const auto* modes = xcb_randr_get_screen_resources_current_modes(resources.get());
        for (int i = 0; i < resources->num_modes; ++i) {
            const double dots = static_cast<double>(modes[i].htotal) * modes[i].vtotal;
            if (modes[i].id == crtc->mode && dots > 0 && modes[i].dot_clock > 0)
                return modes[i].dot_clock / dots;
        }
        return 60.0;
    };

    if (monitors) {
        for (auto at = xcb_randr_get_monitors_monitors_iterator(monitors.get()); at.rem > 0;
             xcb_randr_monitor_info_next(&at)) {
            const auto& monitor = *at.data;
            Display display{.bounds = {monitor.x, monitor.y, monitor.width, monitor.height}};
            if (const Reply<xcb_get_atom_name_reply_t> name(xcb_get_atom_name_reply(
                    connection, xcb_get_atom_name(connection, monitor.name), nullptr));
                name)
                display.name.assign(xcb_get_atom_name_name(name.get()), name->name_len);
            if (monitor.nOutput > 0) display.refresh = refresh_of(*xcb_randr_monitor_info_outputs(&monitor));
            displays.insert(monitor.primary != 0 ? displays.begin() : displays.end(), display);
        }
    }
    if (displays.empty())
        displays.push_back({.bounds = {0, 0, screen_->width_in_pixels, screen_->height_in_pixels}});

    for (Display& display : displays) display.colour.known = true;  // the desktop shows everything as SDR
    find_work_areas(connection, screen_->root, atoms_, displays);
    displays_.update(std::move(displays));
    for (const auto& [id, window] : std::map(windows_))
        if (find(id) != nullptr) window->displays_changed();
}

Result<std::unique_ptr<Window>> X11System::create(const WindowOptions& options) {
    xcb_connection_t* const connection = connection_.get();
    const xcb_window_t id = xcb_generate_id(connection);
    // Black until the first frame comes; a resize keeps what is there instead of flashing.
    const std::uint32_t values[] = {
        screen_->black_pixel, XCB_GRAVITY_NORTH_WEST,
        XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE | XCB_EVENT_MASK_BUTTON_PRESS |
            XCB_EVENT_MASK_BUTTON_RELEASE | XCB_EVENT_MASK_POINTER_MOTION | XCB_EVENT_MASK_LEAVE_WINDOW |
            XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_FOCUS_CHANGE |
            XCB_EVENT_MASK_KEYMAP_STATE | XCB_EVENT_MASK_PROPERTY_CHANGE};
    const Point at = options.position.value_or(Point{});
    const auto cookie = xcb_create_window_checked(
        connection, XCB_COPY_FROM_PARENT, id, screen_->root, static_cast<std::int16_t>(at.x),
        static_cast<std::int16_t>(at.y), static_cast<std::uint16_t>(std::clamp(options.size.width, 1, 32767)),
        static_cast<std::uint16_t>(std::clamp(options.size.height, 1, 32767)), 0,
        XCB_WINDOW_CLASS_INPUT_OUTPUT, screen_->root_visual,
        XCB_CW_BACK_PIXEL | XCB_CW_BIT_GRAVITY | XCB_CW_EVENT_MASK, values);
    if (const Reply<xcb_generic_error_t> error(xcb_request_check(connection, cookie)); error)
        return fail("the display refuses a window (error " + std::to_string(error->error_code) + ")");
    if (xcb_connection_has_error(connection) != 0) return fail("the display is gone", ErrorKind::closed);
    auto window = std::make_unique<X11Window>(*this, id, options);
    windows_[id] = window.get();
    return window;
}

}  // namespace x11
}  // namespace qv::platform
