// The viewer pulls at the window's edge.
//
// Without a frame the window is sized here, from zones inside its edges. With one the desktop does it. Either
// way the picture fills the window meanwhile, the interface hears "resizing" of the module "mpv" at the start
// and at the end, and the next step waits until the last one is on the screen and its slot has passed
// (src/windows/pace/size_pacer.h). Nothing sleeps: the newest pointer is kept until then.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "host/window.h"
#include "src/windows/layer/picture_layer.h"
#include "src/windows/morph/window_morph.h"
#include "src/windows/pace/size_pacer.h"

namespace qv::windows {

struct SizingSwitches {
    bool resizing = true;  // the event, the pacing and the test drives
    bool waits_for_frames = true;
    bool slots = true;
    bool aspect = true;
    bool shape_guard = true;
    bool wide_top_corners = true;

    static SizingSwitches from_environment();  // docs/switches.md
};

// On the window's thread, but for `frame_shown`. It must outlive the window's loop.
class WindowSizing {
public:
    WindowSizing(host::Window& window, PictureLayer& layer, WindowMorph& morph);

    const SizingSwitches switches = SizingSwitches::from_environment();

    // False for what the interface is not to hear of.
    bool pointer_moved(const platform::PointerMoved& moved);
    bool pointer_pressed(const platform::PointerPressed& pressed);
    void window_resized(const platform::Resized& resized);
    void state_changed();
    // Any thread.
    void frame_shown(const platform::ShownFrame& frame);

    bool dragging() const { return drag_.has_value(); }
    platform::Cursor cursor() const { return cursor_; }
    // For the test drives: what has happened since the last call. Nothing is noted before the first.
    std::vector<std::string> take_drive_notes();

private:
    using Time = platform::Clock::time_point;

    struct Drag {
        platform::Edge edge = platform::Edge::none;  // none: the desktop drags
        platform::Rect start;
        platform::Point pressed_at;  // on the desktop
        platform::Point pointer;
        platform::Rect last;  // that was asked for
        std::optional<Time> released_at;
    };
    // A size on its way to the screen.
    struct Step {
        Time began;
        std::optional<Time> resized_at;
    };

    void begin_drag(const Drag& drag);
    void end_drag();
    void watch_button();
    platform::Rect pulled_by_pointer(std::optional<double> aspect) const;
    platform::Rect rect_for_pointer() const;
    void take_step();
    void begin_step(Time now);
    void step_shown(const platform::ShownFrame& frame, Time at);
    void end_step_at(Time time);
    void push_drive_note(std::string note);

    host::Window& window_;
    PictureLayer& layer_;
    WindowMorph& morph_;

    platform::Cursor cursor_ = platform::Cursor::arrow;
    bool fills_screen_ = false;
    Time fills_screen_changed_at_;
    std::optional<Drag> drag_;
    std::optional<Step> step_;
    std::uint64_t step_timers_ = 0;  // only the newest counts
    std::atomic<bool> awaits_frame_ = false;
    SizePacer pacer_;
    std::optional<std::vector<std::string>> notes_;
};

}  // namespace qv::windows
