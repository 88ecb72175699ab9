// What a window shows: a tree of visuals that changes all at once.
//
//     QV_TRY(auto composition, platform::Composition::create(windows, window));
//     auto video = composition->create_visual();
//     video->set_content(swap_chain);
//     video->set_offset(0, 40);
//     composition->root().add(video);
//     composition->commit();                       // only now anything shows
//
// A visual draws its content, then its children over it. All of that is cut by the visual's clip, made
// larger or smaller by its scale, moved by its offset, and so lands in the space of its parent; the root's
// parent is the window's client area, in pixels. Where nothing covers the window it is black.
//
// Any thread may change the tree at any time; the window keeps showing the tree of the last `commit`. What
// several threads change meanwhile shows together with the next commit of any of them, so threads that build
// one change together share a lock of their own. What a swap chain presents shows without a commit.
//
// The compositor has a thread of its own. It draws when something changed, at most once for each refresh of
// the display, and sleeps otherwise.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <variant>
#include <vector>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/graphics.h"

namespace qv::platform {

class Window;
class WindowSystem;

// A value that runs by itself: from `begin` on (seconds after the start) the segment's cubic,
// constant + linear·t + quadratic·t² + cubic·t³ with t counted from its own begin, until the next segment
// begins. At `end` the value becomes exactly `last` and stays. It starts with the first frame that shows
// the commit.
struct Animation {
    struct Segment {
        double begin = 0;
        double constant = 0;
        double linear = 0;
        double quadratic = 0;
        double cubic = 0;
    };
    std::vector<Segment> segments;
    double end = 0;
    float last = 0;

    // The value `seconds` after the start.
    float at(double seconds) const;
};

namespace detail {
struct Running;
struct Node;
class Tree;
}  // namespace detail

// A number or an animation of it.
class Value {
public:
    Value(float number) : number_(number) {}
    Value(double number) : number_(static_cast<float>(number)) {}
    Value(int number) : number_(static_cast<float>(number)) {}
    Value(Animation animation);

    // The value now. Starts an animation that has not begun, and sets `moving` while one runs. For the
    // compositor, whose thread alone calls it.
    float at(Clock::time_point now, bool& moving) const;

private:
    float number_ = 0;
    std::shared_ptr<detail::Running> running_;
};

// The part of a visual that is seen, in the visual's own space. Each corner may be rounded.
struct Clip {
    Value left = 0;
    Value top = 0;
    Value right = 0;
    Value bottom = 0;
    std::array<float, 4> radii{};  // upper left, upper right, lower right, lower left
};

struct SolidColour {
    Colour colour;
    Size size;
};

using Content = std::variant<std::monostate, SolidColour, std::shared_ptr<SwapChain>>;

enum class Order { above, below };

// Lives as long as somebody holds it: its parent does too.
class Visual {
public:
    ~Visual();

    void set_content(Content content);
    void set_offset(Value x, Value y);
    void set_scale(Value x, Value y);
    void set_clip(std::optional<Clip> clip);
    // Multiplied into everything below, 0 to 1.
    void set_opacity(Value opacity);

    // Puts a child above or below a sibling, without one above or below all others. A visual that has a
    // parent leaves it.
    void add(std::shared_ptr<Visual> child, Order order = Order::above, const Visual* sibling = nullptr);
    // Nothing happens when it is no child.
    void remove(const Visual& child);

private:
    friend class detail::Tree;
    explicit Visual(std::shared_ptr<detail::Tree> tree);

    const std::shared_ptr<detail::Tree> tree_;
    const std::unique_ptr<detail::Node> node_;  // guarded by the tree's lock
};

// A frame that the window has shown.
struct ShownFrame {
    std::uint64_t number = 0;  // counts up from 1
    Clock::time_point at;
    Clock::time_point began;  // it shows what was committed and presented before this
    Size size;                // of the window, as it was painted
    // The copy of the film that its glass showed. The host fills this in (host/picture_surface.h).
    std::optional<std::uint64_t> backdrop;
};

// The display's vsync: it scans out a new frame at the vertical blanks `blank`, `blank + period`, and so on.
struct VsyncTiming {
    Clock::time_point blank;
    std::chrono::nanoseconds period{};
    std::optional<std::uint64_t> count;  // the display's own number for `blank`, once it has reported one
};

struct CompositionOptions {
    // Whether to draw with the graphics card or in memory. Without a wish, what suits the machine.
    std::optional<bool> in_memory;
    // ShownFrame::at is the vertical blank at which the frame appears, not the moment of its hand-over.
    bool exact_feedback = false;
};

// Any thread, save where told otherwise.
class Composition {
public:
    // On the loop's thread, which also ends it, before the window.
    static Result<std::unique_ptr<Composition>> create(WindowSystem& windows, Window& window,
                                                       const CompositionOptions& options = {});
    virtual ~Composition() = default;

    virtual Visual& root() = 0;
    virtual std::shared_ptr<Visual> create_visual() = 0;
    virtual void commit() = 0;
    // Waits for the frame that is being painted. No other begins while the lock is held, so what is presented
    // and committed meanwhile shows in one frame. Hold it for moments only.
    [[nodiscard]] virtual std::unique_lock<std::mutex> hold() = 0;
    // Gets the memory for a window of this size now, on the caller's thread, so that no frame waits for it.
    virtual void reserve(Size size) = 0;

    // Sleeps until the window shows its next frame, or for one period of the display when none comes.
    virtual void wait_for_frame() = 0;
    virtual ShownFrame last_frame() const = 0;
    virtual VsyncTiming vsync() const = 0;

    // Calls `listener` after every frame shown, on the thread that showed it: the compositor's, or that of
    // a swap chain whose canvas is the window. It must not wait.
    virtual void on_frame(std::function<void(const ShownFrame&)> listener) = 0;
    // Calls `listener` on the compositor's thread when the graphics card or the display failed. The window
    // goes on with the frames that can still be had.
    virtual void on_lost(std::function<void(const Error&)> listener) = 0;

    // Draws the tree of the last commit once more and hands out the picture, as bgra8. Not on the
    // compositor's thread.
    virtual Result<Picture> read_picture() = 0;
};

}  // namespace qv::platform
