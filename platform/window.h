// Windows on the desktop, and the loop that serves them.
//
//     QV_TRY(auto windows, platform::WindowSystem::open());
//     QV_TRY(auto window, windows->create({.title = "Quorvane 2", .size = {1280, 720}}));
//     window->on_event([&](const platform::WindowEvent& event) {
//         if (std::holds_alternative<platform::CloseRequested>(event)) windows->quit();
//     });
//     window->show();
//     QV_TRY(windows->run());
//
// Threads: the loop's thread is the one that called `open`; it creates the windows, runs the loop and
// receives every event. What a window is told to do may come from any thread: it is done by the loop, in the
// order of the calls, and before the call returns when the loop's own thread makes it. The loop sleeps while
// nothing happens.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/displays.h"
#include "platform/geometry.h"

namespace qv::platform {

struct Modifiers {
    bool shift = false;
    bool control = false;
    bool alt = false;
    bool super = false;
    bool operator==(const Modifiers&) const = default;
};

// The client area has another size, or the desktop another scale.
struct Resized {
    Size size;
    double scale = 1;
    bool ours = false;  // `set_client` asked for this size
};
// The client area lies elsewhere on the desktop.
struct Moved {
    Point position;
};
// Shown, hidden, minimised, maximised, fullscreen, focus or borders: `Window::state()` reports which. A
// request for fullscreen is always answered by one, also when the desktop refuses it and nothing changed.
struct StateChanged {};
// The list of displays has changed. Posted by whoever listens to `Displays::on_change`.
struct DisplaysChanged {};
// The viewer wants the window gone. Nothing closes by itself.
struct CloseRequested {};
struct Key {
    // What the key means: the characters it types ("a", "A", "é", " "), or a name such as "Enter", "Escape",
    // "ArrowLeft", "PageDown", "F5", "MediaPlayPause". These are the key values of W3C UI Events. So that
    // shortcuts work in every layout, a Greek or Cyrillic letter is the Latin one that another of the
    // viewer's layouts has on the same key.
    std::string key;
    std::string text;  // what it types into a text field, UTF-8; empty for a name or a shortcut
    Modifiers modifiers;
    bool pressed = true;    // a key that is held while the focus leaves is reported as released
    bool repeated = false;  // held down
    bool keypad = false;    // one of the keys beside the others that have the same `key`
};
struct PointerMoved {
    Point position;  // in pixels of the client area
    Modifiers modifiers;
    Point on_desktop;       // the same point; it stays true when the window moves meanwhile
    bool dragging = false;  // the primary button is down
};
struct PointerLeft {};
enum class PointerButton { left, middle, right, back, forward };
struct PointerPressed {
    PointerButton button = PointerButton::left;
    bool pressed = true;
    Point position;
    Modifiers modifiers;
    Point on_desktop;
};
struct Wheel {
    // Notches, positive to the right and towards the viewer (down).
    double x = 0;
    double y = 0;
    Point position;
    Modifiers modifiers;
};
// Files or links dropped on the window, as URLs ("file:///home/…").
struct Dropped {
    std::vector<std::string> urls;
    Point position;
};

using WindowEvent = std::variant<Resized, Moved, StateChanged, DisplaysChanged, CloseRequested, Key,
                                 PointerMoved, PointerLeft, PointerPressed, Wheel, Dropped>;

// The parts of a window's border that a viewer pulls at.
enum class Edge { none, left, top_left, top, top_right, right, bottom_right, bottom, bottom_left };

// The last four are double arrows, named by the compass points that they join.
enum class Cursor { arrow, size_we, size_ns, size_nwse, size_nesw };

struct WindowOptions {
    std::string title;
    Size size{1280, 720};           // of the client area
    std::optional<Point> position;  // else the desktop chooses
    Size least{160, 90};            // the viewer cannot make it smaller
};

// A copy of what is known of a window.
struct WindowState {
    Rect client;  // the area that the program draws, on the desktop
    Rect frame;   // the same with the desktop's title bar and borders
    double scale = 1;
    bool visible = false;
    bool minimised = false;
    bool maximised = false;
    bool fullscreen = false;
    bool framed = true;            // as `set_frame` asked, once the desktop has followed
    std::optional<double> aspect;  // of `set_aspect`
    Size least;                    // of WindowOptions
    bool operator==(const WindowState&) const = default;
};

class WindowSystem;

// A window exists until the object goes, on the loop's thread. It is invisible until `show`, and everything
// but looking at it works without.
class Window {
public:
    virtual ~Window() = default;

    // The one receiver of this window's events. Replacing it inside of an event is allowed.
    virtual void on_event(std::function<void(const WindowEvent&)> receiver) = 0;

    virtual WindowState state() const = 0;

    virtual void show() = 0;
    virtual void hide() = 0;
    virtual void set_title(std::string title) = 0;
    // Moves and resizes the client area. Changes neither focus nor stacking.
    virtual void set_client(Rect client) = 0;
    // The screen stands still from now until the first frame in the new place, 250 ms at most.
    virtual void set_fullscreen(bool on) = 0;
    // Between the whole work area and the size before. StateChanged reports it, and a Resized of its own.
    virtual void set_maximised(bool on) = 0;
    // Whether the window stays above the others.
    virtual void set_on_top(bool on) = 0;
    virtual void minimise() = 0;
    // Back from minimised, and in front of the others.
    virtual void raise() = 0;
    // Lets the viewer go on moving the window, or pulling at one of its edges, with the button that he holds
    // down. The desktop does the rest: Moved and Resized report it, and the button's release is not heard
    // of.
    virtual void start_drag(Edge edge) = 0;
    // What the window's title bar offers besides closing. Some desktops decide that for themselves.
    virtual void set_controls(bool menu, bool maximise) = 0;
    // Whether the desktop puts its title bar and borders around the window. StateChanged reports it.
    virtual void set_frame(bool on) = 0;
    // The width over height that the client area keeps while the viewer pulls at the desktop's frame. Whoever
    // sizes a window without a frame reads it from `state`.
    virtual void set_aspect(std::optional<double> aspect) = 0;
    // While suspended the desktop does not know the aspect, and so alters no size of `set_client`.
    virtual void suspend_aspect(bool suspended) = 0;
    virtual void set_cursor(Cursor cursor) = 0;
    // A hidden pointer is shown again when it moves, and for as long as another window has the focus.
    virtual void show_pointer(bool on) = 0;
    // Says that the last size is on the screen. While the viewer pulls at the frame, the desktop waits for
    // this before its next step (_NET_WM_SYNC_REQUEST); after 100 ms it is said unasked.
    virtual void size_shown() = 0;

    // Gives the window an event as if the desktop had sent it.
    virtual void post_event(WindowEvent event) = 0;
    void request_close() { post_event(CloseRequested{}); }

    // Where in the client area the pointer is now; nothing when it is elsewhere or over another window that
    // covers this one there.
    virtual std::optional<Point> pointer() const = 0;

    // The window system's number for this window: what the compositor draws into.
    virtual std::uint32_t id() const = 0;

    // Calls `needed` on the loop's thread when the window must be painted anew: it was shown, resized or
    // uncovered. It comes after the events that report the change. The compositor's.
    virtual void on_repaint(std::function<void()> needed) = 0;
    // The compositor calls this on its own thread, before it looks at what a frame is to show.
    virtual void frame_begins() = 0;
};

class WindowSystem {
public:
    // Fails in one sentence for the viewer when there is no display.
    static Result<std::unique_ptr<WindowSystem>> open();
    // The display that `open` connects to, by one name however DISPLAY spells it: ":0", ":0.0" and "unix:0"
    // are the same. "" when DISPLAY names none.
    static std::string display_name();
    virtual ~WindowSystem() = default;

    virtual Result<std::unique_ptr<Window>> create(const WindowOptions& options) = 0;

    // Serves events until `quit`. Fails with ErrorKind::closed when the display goes away.
    virtual Result<> run() = 0;
    // Any thread. Also ends a `run` that has not begun yet.
    virtual void quit() = 0;

    // Runs `work` on the loop's thread, after what was posted before it. Any thread; never waits. Work that
    // the loop no longer reaches is dropped unrun when the window system goes or is retired.
    virtual void post(std::move_only_function<void()> work) = 0;
    // The same, but not before `time`.
    virtual void post_at(Clock::time_point time, std::move_only_function<void()> work) = 0;
    // Says that `run` will not be called again: for a window system that outlives its loop, so that nobody
    // waits in vain. Any thread.
    virtual void retire() = 0;

    // Runs `work` on the loop's thread and hands back its result; a Result stays as it is. On the loop's own
    // thread that is a plain call. Fails with ErrorKind::closed when the work is dropped unrun.
    template <class Work>
    auto call(Work work) -> AsResult<std::invoke_result_t<Work&>> {
        using Answer = AsResult<std::invoke_result_t<Work&>>;
        auto answering = [work = std::move(work)]() mutable -> Answer {
            if constexpr (std::is_void_v<std::invoke_result_t<Work&>>) {
                work();
                return {};
            } else {
                return work();
            }
        };
        if (on_loop_thread()) return answering();
        std::packaged_task<Answer()> task(std::move(answering));
        std::future<Answer> answer = task.get_future();
        post(std::move(task));
        try {
            return answer.get();
        } catch (const std::future_error&) {
            return fail("the window's loop has ended", ErrorKind::closed);
        }
    }
    virtual bool on_loop_thread() const = 0;

    virtual Displays& displays() = 0;
    // How many pixels the desktop gives a device-independent one; the `scale` of each window that is made
    // now.
    virtual double scale() const = 0;

    // Whether the viewer holds down the primary button of his mouse now, wherever the pointer is. Any thread.
    virtual bool primary_button_down() const = 0;
    // Two presses within this time are a double click. Any thread.
    virtual std::chrono::milliseconds double_click_time() const = 0;
};

}  // namespace qv::platform
