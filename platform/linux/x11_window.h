// The X11 window system and its windows, after ICCCM and EWMH; drops follow XDND. For platform/linux only.
#pragma once

#include <array>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/linux/curtain.h"
#include "platform/linux/keyboard.h"
#include "platform/linux/x11.h"
#include "platform/window.h"

namespace qv::platform::x11 {

class X11Window;

class X11System final : public WindowSystem {
public:
    explicit X11System(Connection connection, xcb_screen_t* screen);
    ~X11System() override;

    Result<std::unique_ptr<Window>> create(const WindowOptions& options) override;
    Result<> run() override;
    void quit() override;
    void retire() override;
    void post(std::move_only_function<void()> work) override;
    void post_at(Clock::time_point time, std::move_only_function<void()> work) override;
    bool on_loop_thread() const override;
    Displays& displays() override { return displays_; }
    bool primary_button_down() const override;
    std::chrono::milliseconds double_click_time() const override;

    // For questions of any thread. On the loop's own connection an answer could bring events along that the
    // sleeping loop would not notice.
    xcb_connection_t* question_line() const;

    // Everything below: on the loop's thread.
    xcb_connection_t* connection() const { return connection_.get(); }
    const xcb_screen_t& screen() const { return *screen_; }
    const Atoms& atoms() const { return atoms_; }
    Keyboard& keyboard() { return keyboard_; }
    double scale() const override { return scale_; }
    // Whether an EWMH window manager runs. Without one the program places its windows itself.
    bool managed() const;
    X11Window* find(xcb_window_t id) const;
    void forget(xcb_window_t id) { windows_.erase(id); }

private:
    void drain_events();
    void handle(const xcb_generic_event_t& event);
    void run_posted();
    void read_scale();
    void read_displays();
    void wake() const;
    // How long the loop may sleep, in milliseconds; -1 without limit.
    int poll_timeout();

    const std::thread::id thread_;
    const Connection connection_;
    mutable std::once_flag question_line_opened_;
    mutable Connection question_line_;
    xcb_screen_t* const screen_;
    const Atoms atoms_;
    Keyboard keyboard_;
    Displays displays_;
    std::map<xcb_window_t, X11Window*> windows_;
    double scale_ = 1;
    int display_events_ = -1;  // number of the first event about displays, or -1
    int wake_;                 // readable while there is posted work

    std::mutex posted_mutex_;
    std::vector<std::move_only_function<void()>> posted_;
    std::multimap<Clock::time_point, std::move_only_function<void()>> timers_;
    bool quit_ = false;
    bool retired_ = false;
};

class X11Window final : public Window {
public:
    X11Window(X11System& system, xcb_window_t id, const WindowOptions& options);
    ~X11Window() override;

    void on_event(std::function<void(const WindowEvent&)> receiver) override;
    WindowState state() const override;
    void show() override;
    void hide() override;
    void set_title(std::string title) override;
    void set_client(Rect client) override;
    void set_fullscreen(bool on) override;
    void set_maximised(bool on) override;
    void set_on_top(bool on) override;
    void minimise() override;
    void raise() override;
    void start_drag(Edge edge) override;
    void set_controls(bool menu, bool maximise) override;
    void set_frame(bool on) override;
    void set_aspect(std::optional<double> aspect) override;
    void suspend_aspect(bool suspended) override;
    void set_cursor(Cursor cursor) override;
    void show_pointer(bool on) override;
    void size_shown() override;
    void post_event(WindowEvent event) override;
    std::optional<Point> pointer() const override;
    std::uint32_t id() const override { return id_; }
    void on_repaint(std::function<void()> needed) override;
    void frame_begins() override { curtain_.open_if_released(); }

    // Everything below: on the loop's thread.
    void handle(const xcb_generic_event_t& event);
    void scale_changed();
    void displays_changed();

private:
    // Runs `work` on the loop's thread if the window still lives then.
    void on_loop(std::move_only_function<void(X11Window&)> work);
    // The same after a while.
    void after(Clock::duration delay, std::move_only_function<void(X11Window&)> work);
    void send(const WindowEvent& event);
    void send_to_desktop(xcb_atom_t type, const std::array<std::uint32_t, 5>& data) const;
    void place(Rect client);
    Rect client_place(const xcb_generic_event_t& event) const;
    void place_changed(Rect client);
    void ask_for_stacking() const;
    void come_to_current_workspace() const;
    void close_curtain(bool entering);
    void release_curtain_at(Rect client);
    bool take_asked_size(Size size);
    void read_frame();
    void frame_settled();
    void write_size_hints();
    void write_motif_hints();
    void offer_sync_counter();
    void handle_sync_request(const xcb_client_message_event_t& message);
    void read_desktop_state();
    void restore_size();
    void return_to_displays();
    template <class Change>
    void change_state(Change change);
    void handle_message(const xcb_client_message_event_t& message);
    void handle_property(const xcb_property_notify_event_t& change);
    void handle_key(const xcb_key_press_event_t& event, bool pressed);
    void release_held_keys();
    void update_cursor();
    void cancel_drag() const;
    void handle_button(const xcb_button_press_event_t& event, bool pressed);
    void handle_drag(const xcb_client_message_event_t& message);
    void answer_drag(const xcb_client_message_event_t& message);
    std::string take_dropped_text();
    void receive_drop();
    void receive_piece();
    void deliver_drop(std::string text);
    void finish_drop(bool accepted);
    void send_to_drag_source(xcb_atom_t type, const std::array<std::uint32_t, 5>& data) const;

    X11System& system_;
    const xcb_window_t id_;
    std::function<void(const WindowEvent&)> receiver_;
    std::function<void()> repaint_;
    bool has_parent_ = false;  // the window manager put a frame around the window
    bool reframing_ = false;   // it has just done so, or taken it away
    bool mapped_ = false;
    std::map<xcb_keycode_t, Key> held_keys_;
    Cursor cursor_ = Cursor::arrow;
    bool pointer_hidden_ = false;
    bool desktop_drags_ = false;  // since `start_drag`, until a button is heard of again
    bool focused_ = true;
    bool shown_ = false;
    bool on_top_ = false;
    bool awaits_fullscreen_ = false;
    unsigned fullscreen_requests_ = 0;
    unsigned frame_requests_ = 0;
    bool manager_is_new_ = false;   // has come or gone since fullscreen began
    Rect before_fullscreen_;        // for the way back when the manager has died, or there is none
    std::deque<Size> asked_sizes_;  // by `set_client`, and not reported yet

    // A change of fullscreen behind the curtain.
    struct Passage {
        Rect display;
        bool entering = false;
    };
    Curtain curtain_{system_.screen(), id_};
    std::optional<Passage> passage_;
    unsigned passages_ = 0;

    // What the desktop is told.
    struct Hints {
        bool positioned = false;
        bool frame = true;
        bool menu = true;
        bool maximise = true;
        bool aspect_suspended = false;
    } hints_;

    // _NET_WM_SYNC_REQUEST of EWMH.
    struct SyncRequest {
        std::uint32_t low = 0;
        std::uint32_t high = 0;
        bool resized = false;  // the size that it announced has come
    };
    std::uint32_t sync_counter_ = 0;  // none without the SYNC extension
    std::optional<SyncRequest> sync_request_;

    struct Drag {
        xcb_window_t source = 0;
        xcb_atom_t type = XCB_ATOM_NONE;  // of the data to ask for; none when there is nothing to play
        Point position;
        bool comes_in_pieces = false;  // once it is dropped; then `text` is what has come
        std::string text;
    } drag_;

    mutable std::mutex state_mutex_;
    WindowState state_;
};

template <class Change>
void X11Window::change_state(Change change) {
    bool changed = false;
    {
        std::lock_guard lock(state_mutex_);
        const WindowState before = state_;
        change(state_);
        changed = state_ != before;
    }
    if (changed) send(StateChanged{});
}

}  // namespace qv::platform::x11
