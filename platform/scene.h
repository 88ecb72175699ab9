// The tree of visuals as the compositor sees it, and the flat list of rectangles that it comes to. For use
// inside platform/ only.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <variant>
#include <vector>

#include "platform/composition.h"

namespace qv::platform {

struct Box {
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;
    Box cut(const Box& other) const;
    bool operator==(const Box&) const = default;
};

// A rectangle with rounded corners, in pixels of the window.
struct RoundedBox {
    Box box;
    std::array<float, 4> radii{};
    // How much of the pixel around this point lies inside, 0 to 1.
    float coverage(float x, float y) const;
};

// One rectangle to paint.
struct Quad {
    std::variant<Colour, std::shared_ptr<SwapChain>> content;
    Box place;                      // where the whole content lies, in pixels of the window
    Rect seen;                      // the pixels that it touches
    std::vector<RoundedBox> round;  // it is seen only inside all of these
    float opacity = 1;

    bool opaque() const;
};

// The swap chain whose frame alone fills the window, pixel for pixel; null when more is to be seen.
std::shared_ptr<SwapChain> swap_chain_that_fills(const std::vector<Quad>& quads, Size window);

namespace detail {

// What a visual is told to look like.
struct Look {
    Content content;
    Value offset_x = 0;
    Value offset_y = 0;
    Value scale_x = 1;
    Value scale_y = 1;
    std::optional<Clip> clip;
    Value opacity = 1;
};

struct Node {
    Look look;
    std::vector<std::shared_ptr<Visual>> children;  // from the bottom up
    Visual* parent = nullptr;
};

}  // namespace detail

// A committed tree. Nobody changes it any more.
struct Scene {
    detail::Look look;
    std::vector<Scene> children;

    // The rectangles to paint at a moment, from the bottom up, without those that nobody would see. `moving`
    // is set while an animation runs.
    std::vector<Quad> quads(Size window, Clock::time_point now, bool& moving) const;
};

namespace detail {

// The visuals of one composition and the lock that guards them.
class Tree : public std::enable_shared_from_this<Tree> {
public:
    std::shared_ptr<Visual> create();
    Scene scene(const Visual& root) const;

    template <class Change>
    void change(const Visual& visual, Change change) {
        std::lock_guard lock(mutex_);
        change(*visual.node_);
    }
    void add(Visual& parent, std::shared_ptr<Visual> child, Order order, const Visual* sibling);
    void remove(Visual& parent, const Visual& child);
    // The children of a visual that goes have no parent any more.
    void orphan(Node& node);

private:
    Scene copy(const Node& node) const;

    mutable std::mutex mutex_;
};

}  // namespace detail
}  // namespace qv::platform
