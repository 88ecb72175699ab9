#include "platform/scene.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qv::platform {

float Animation::at(double seconds) const {
    if (seconds >= end || segments.empty()) return last;
    const auto next =
        std::ranges::find_if(segments, [&](const Segment& segment) { return segment.begin > seconds; });
    const Segment& segment = next == segments.begin() ? segments.front() : *std::prev(next);
    const double t = std::max(seconds - segment.begin, 0.0);
    return static_cast<float>(segment.constant +
                              t * (segment.linear + t * (segment.quadratic + t * segment.cubic)));
}

namespace detail {

struct Running {
    Animation animation;
    std::optional<Clock::time_point> start;  // the compositor's thread alone touches it
};

}  // namespace detail

Value::Value(Animation animation)
    : number_(animation.last),
      running_(std::make_shared<detail::Running>(detail::Running{std::move(animation), std::nullopt})) {}

float Value::at(Clock::time_point now, bool& moving) const {
    if (!running_) return number_;
    if (!running_->start) running_->start = now;
    const double seconds = std::chrono::duration<double>(now - *running_->start).count();
    if (seconds < running_->animation.end) moving = true;
    return running_->animation.at(seconds);
}

Box Box::cut(const Box& other) const {
    return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
}

float RoundedBox::coverage(float x, float y) const {
    const bool right = x > (box.left + box.right) / 2;
    const bool lower = y > (box.top + box.bottom) / 2;
    const float radius = radii[lower ? (right ? 2 : 3) : (right ? 1 : 0)];
    // How far the point lies beyond the centre of its corner's circle, towards the corner.
    const float dx = (right ? x - box.right : box.left - x) + radius;
    const float dy = (lower ? y - box.bottom : box.top - y) + radius;
    if (dx <= 0 || dy <= 0) return 1;
    return std::clamp(radius - std::sqrt(dx * dx + dy * dy) + 0.5F, 0.0F, 1.0F);
}

bool Quad::opaque() const {
    const Colour* colour = std::get_if<Colour>(&content);
    return opacity >= 1 && round.empty() && (!colour || colour->alpha >= 1);
}

std::shared_ptr<SwapChain> swap_chain_that_fills(const std::vector<Quad>& quads, Size window) {
    if (quads.size() != 1 || !quads[0].opaque()) return nullptr;
    const auto* swap_chain = std::get_if<std::shared_ptr<SwapChain>>(&quads[0].content);
    const Box whole{0, 0, static_cast<float>(window.width), static_cast<float>(window.height)};
    return swap_chain && (*swap_chain)->size() == window && quads[0].place == whole ? *swap_chain : nullptr;
}

namespace {

// Where a visual's own space lies in the window, and what of it is seen.
struct Space {
    float x = 0;
    float y = 0;
    float scale_x = 1;
    float scale_y = 1;
    Box seen;
    std::vector<RoundedBox> round;
    float opacity = 1;

    Box place(const Box& box) const {
        return {x + box.left * scale_x, y + box.top * scale_y, x + box.right * scale_x,
                y + box.bottom * scale_y};
    }
};

// The pixels whose centres lie inside.
Rect pixels(const Box& box) {
    const auto edge = [](float value) {
        return static_cast<int>(std::ceil(std::clamp(value, -1e6F, 1e6F) - 0.5F));
    };
    const Rect rect{edge(box.left), edge(box.top), edge(box.right) - edge(box.left),
                    edge(box.bottom) - edge(box.top)};
    return rect.empty() ? Rect{} : rect;
}

void collect(const Scene& scene, Space space, Clock::time_point now, bool& moving, std::vector<Quad>& quads) {
    const detail::Look& look = scene.look;
    // Every value is asked for, also those of what is hidden: an animation runs on while nobody looks.
    space.x += look.offset_x.at(now, moving) * space.scale_x;
    space.y += look.offset_y.at(now, moving) * space.scale_y;
    space.scale_x *= std::max(look.scale_x.at(now, moving), 0.0F);
    space.scale_y *= std::max(look.scale_y.at(now, moving), 0.0F);
    space.opacity *= std::clamp(look.opacity.at(now, moving), 0.0F, 1.0F);
    if (look.clip) {
        const Clip& clip = *look.clip;
        const Box box = space.place({clip.left.at(now, moving), clip.top.at(now, moving),
                                     clip.right.at(now, moving), clip.bottom.at(now, moving)});
        space.seen = space.seen.cut(box);
        if (clip.radii != std::array<float, 4>{}) {
            // A corner is a quarter of a circle, never larger than half of the box.
            const float max_radius = std::min(box.right - box.left, box.bottom - box.top) / 2;
            RoundedBox rounded{box, clip.radii};
            for (float& radius : rounded.radii)
                radius = std::clamp(radius * space.scale_x, 0.0F, std::max(max_radius, 0.0F));
            space.round.push_back(rounded);
        }
    }

    Quad quad{.round = space.round, .opacity = space.opacity};
    Size size;
    if (const auto* solid = std::get_if<SolidColour>(&look.content)) {
        quad.content = solid->colour;
        size = solid->size;
    } else if (const auto* swap_chain = std::get_if<std::shared_ptr<SwapChain>>(&look.content);
               swap_chain && *swap_chain) {
        quad.content = *swap_chain;
        size = (*swap_chain)->size();
    }
    quad.place = space.place({0, 0, static_cast<float>(size.width), static_cast<float>(size.height)});
    quad.seen = pixels(quad.place.cut(space.seen));
    if (!quad.seen.empty() && quad.opacity > 0) quads.push_back(std::move(quad));

    for (const Scene& child : scene.children) collect(child, space, now, moving, quads);
}

}  // namespace

std::vector<Quad> Scene::quads(Size window, Clock::time_point now, bool& moving) const {
    std::vector<Quad> quads;
    Space space;
    space.seen = {0, 0, static_cast<float>(window.width), static_cast<float>(window.height)};
    collect(*this, space, now, moving, quads);
    // Nobody sees what lies under a rectangle that covers the window.
    const auto cover = std::ranges::find_if(quads.rbegin(), quads.rend(), [&](const Quad& quad) {
        return quad.opaque() && quad.seen == Rect{0, 0, window.width, window.height};
    });
    if (cover != quads.rend()) quads.erase(quads.begin(), std::prev(cover.base()));
    return quads;
}

namespace detail {

std::shared_ptr<Visual> Tree::create() { return std::shared_ptr<Visual>(new Visual(shared_from_this())); }

Scene Tree::copy(const Node& node) const {
    Scene scene{node.look, {}};
    scene.children.reserve(node.children.size());
    for (const auto& child : node.children) scene.children.push_back(copy(*child->node_));
    return scene;
}

Scene Tree::scene(const Visual& root) const {
    std::lock_guard lock(mutex_);
    return copy(*root.node_);
}

void Tree::add(Visual& parent, std::shared_ptr<Visual> child, Order order, const Visual* sibling) {
    std::lock_guard lock(mutex_);
    for (const Visual* at = &parent; at != nullptr; at = at->node_->parent)
        if (at == child.get()) return;  // a visual cannot lie inside itself
    Node& node = *child->node_;
    if (node.parent) std::erase(node.parent->node_->children, child);
    node.parent = &parent;
    auto& children = parent.node_->children;
    auto at = std::ranges::find(children, sibling, &std::shared_ptr<Visual>::get);
    if (at == children.end()) {
        at = order == Order::above ? children.end() : children.begin();
    } else if (order == Order::above) {
        ++at;
    }
    children.insert(at, std::move(child));
}

void Tree::remove(Visual& parent, const Visual& child) {
    std::shared_ptr<Visual> removed;  // goes after the lock: it may be the last to hold the visual
    std::lock_guard lock(mutex_);
    auto& children = parent.node_->children;
    const auto at = std::ranges::find(children, &child, &std::shared_ptr<Visual>::get);
    if (at == children.end()) return;
    removed = std::move(*at);
    removed->node_->parent = nullptr;
    children.erase(at);
}

void Tree::orphan(Node& node) {
    std::vector<std::shared_ptr<Visual>> children;
    std::lock_guard lock(mutex_);
    children.swap(node.children);
    for (const auto& child : children) child->node_->parent = nullptr;
}

}  // namespace detail

Visual::Visual(std::shared_ptr<detail::Tree> tree)
    : tree_(std::move(tree)), node_(std::make_unique<detail::Node>()) {}

Visual::~Visual() { tree_->orphan(*node_); }

void Visual::set_content(Content content) {
    // The old content leaves with `content`, outside of the lock.
    tree_->change(*this, [&](detail::Node& node) { std::swap(node.look.content, content); });
}

void Visual::set_offset(Value x, Value y) {
    tree_->change(*this, [&](detail::Node& node) {
        node.look.offset_x = std::move(x);
        node.look.offset_y = std::move(y);
    });
}

void Visual::set_scale(Value x, Value y) {
    tree_->change(*this, [&](detail::Node& node) {
        node.look.scale_x = std::move(x);
        node.look.scale_y = std::move(y);
    });
}

void Visual::set_clip(std::optional<Clip> clip) {
    tree_->change(*this, [&](detail::Node& node) { node.look.clip = std::move(clip); });
}

void Visual::set_opacity(Value opacity) {
    tree_->change(*this, [&](detail::Node& node) { node.look.opacity = std::move(opacity); });
}

void Visual::add(std::shared_ptr<Visual> child, Order order, const Visual* sibling) {
    tree_->add(*this, std::move(child), order, sibling);
}

void Visual::remove(const Visual& child) { tree_->remove(*this, child); }

}  // namespace qv::platform
