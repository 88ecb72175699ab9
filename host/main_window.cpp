#include "host/main_window.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/numbers.h"
#include "platform/log.h"

namespace qv::host {
namespace {

constexpr std::chrono::milliseconds new_size_timeout{300};
constexpr std::chrono::seconds unexplained_wait{5};
constexpr double max_aspect = 100;

constexpr const char* glass_element = "qvui-video-picture";
constexpr const char* preview_element = "preview";

void add_modifiers(JsonObject& event, const platform::Modifiers& modifiers) {
    event.append("shift", modifiers.shift);
    event.append("control", modifiers.control);
    event.append("alt", modifiers.alt);
    event.append("super", modifiers.super);
}

std::string_view name_of(platform::PointerButton button) {
    switch (button) {
        case platform::PointerButton::left: return "left";
        case platform::PointerButton::middle: return "middle";
        case platform::PointerButton::right: return "right";
        case platform::PointerButton::back: return "back";
        case platform::PointerButton::forward: return "forward";
    }
    return "";
}

Json size_record(platform::Size size, double scale) {
    return JsonObject{{"width", size.width}, {"height", size.height}, {"scale", scale}};
}

// In device-independent pixels.
Json bounds_record(const platform::WindowState& state) {
    const double scale = std::max(state.scale, 1.0);
    return JsonObject{{"x", state.frame.x / scale},
                      {"y", state.frame.y / scale},
                      {"width", state.frame.width / scale},
                      {"height", state.frame.height / scale}};
}

// Desktops may cut off a window that doesn't fit between their panels with its title bar.
platform::Size first_size(const platform::Displays& displays, double scale) {
    constexpr int title_bar = 48;
    constexpr double least_share = 0.25;
    const platform::Size usual = platform::WindowOptions().size;
    const std::vector<platform::Display> all = displays.list();
    if (all.empty()) return usual;
    const platform::Size room = all.front().work_area.size();
    const double share =
        std::clamp(std::min(1.0 * room.width / usual.width, (room.height - title_bar * scale) / usual.height),
                   least_share, scale);
    return {round_to_integer<int>(share * usual.width), round_to_integer<int>(share * usual.height)};
}

// What the script hears of an event of the window.
struct ScriptEvents {
    void operator()(const platform::Resized& resized) const {
        report("resize", size_record(resized.size, resized.scale));
    }
    void operator()(const platform::Key& key) const {
        JsonObject event{{"key", key.key},
                         {"text", key.text},
                         {"pressed", key.pressed},
                         {"repeated", key.repeated},
                         {"keypad", key.keypad}};
        add_modifiers(event, key.modifiers);
        report("key", std::move(event));
    }
    void operator()(const platform::PointerMoved& moved) const {
        pointer("move", moved.position, moved.modifiers);
    }
    void operator()(const platform::PointerLeft&) const { report("pointer", JsonObject{{"type", "leave"}}); }
    void operator()(const platform::PointerPressed& pressed) const {
        pointer(pressed.pressed ? "press" : "release", pressed.position, pressed.modifiers,
                name_of(pressed.button));
    }
    void operator()(const platform::Wheel& wheel) const {
        JsonObject event{
            {"x", wheel.position.x}, {"y", wheel.position.y}, {"right", wheel.x}, {"down", wheel.y}};
        add_modifiers(event, wheel.modifiers);
        report("wheel", std::move(event));
    }
    void operator()(const platform::Dropped& dropped) const {
        report("drop", JsonObject{{"x", dropped.position.x},
                                  {"y", dropped.position.y},
                                  {"addresses", to_json(dropped.urls)}});
    }
    void operator()(const auto&) const {}

private:
    static void report(std::string_view event, Json payload) {
        emit_module_event("ui", event, std::move(payload));
    }
    static void pointer(std::string_view type, platform::Point at, const platform::Modifiers& modifiers,
                        std::string_view button = {}) {
        JsonObject event{{"type", type}, {"x", at.x}, {"y", at.y}};
        if (!button.empty()) event.append("button", button);
        add_modifiers(event, modifiers);
        report("pointer", std::move(event));
    }
};

}  // namespace

MainWindow& MainWindow::make() {
    static auto& windows = *new std::vector<std::unique_ptr<MainWindow>>;
    return *windows.emplace_back(new MainWindow);
}

Module MainWindow::module() {
    Module module("ui");
    module.at_once("place", {"element", "place"},
                   [this](std::string element, std::optional<Placement> placement) {
                       return place(element, placement);
                   });
    module.at_once("size", {}, [this] {
        const platform::WindowState state = window_->state();
        return size_record(state.client.size(), state.scale);
    });
    module.by_promise("fullscreen", {"on"}, [this](bool on) { return set_fullscreen(on); });
    module.by_promise("maximise", {"on"}, [this](bool on) { return set_maximised(on); });
    module.at_once("bounds", {}, [this] { return bounds_record(window_->state()); });
    module.at_once("onTop", {"on"}, [this](bool on) { window_->set_on_top(on); });
    module.by_promise("frame", {"on"}, [this](bool on) { return set_frame(on); });
    module.at_once("aspect", {"ratio"}, [this](std::optional<double> ratio) { return set_aspect(ratio); });
    module.at_once("title", {"text"}, [this](const std::optional<std::string>& text) {
        script_title_ = text.value_or(title_);
        window_->set_title(script_title_);
    });
    module.at_once("drag", {}, [this] { window_->start_drag(platform::Edge::none); });
    module.at_once("pointer", {"shown"}, [this](bool shown) { window_->show_pointer(shown); });
    module.at_once("minimise", {}, [this] { window_->minimise(); });
    module.at_once("close", {}, [this] { window_->request_close(); });
    for (const char* event : {"resize", "key", "pointer", "wheel", "drop", "fullscreen", "close"})
        module.event(event);
    return module;
}

Result<> MainWindow::open(const Setup& setup) {
    QV_TRY(system_, platform::WindowSystem::open());
    script_title_ = title_ = setup.title;
    QV_TRY(window_,
           system_->create(
               {.title = title_, .size = first_size(system_->displays(), std::max(system_->scale(), 1.0))}));
    if (auto composition =
            platform::Composition::create(*system_, *window_, {.exact_feedback = setup.exact_feedback})) {
        composition_ = *std::move(composition);
    } else {
        platform::log_error("host", "the window can show no pictures: {}", composition.error().message());
    }
    add_elements();
    if (composition_)
        composition_->on_frame([this](const platform::ShownFrame& frame) { notify_layers(frame); });
    on_display_change_ = setup.on_display_change;
    window_->on_event([this](const platform::WindowEvent& event) { handle(event); });
    system_->displays().on_change([this] {
        report_display();
        window_->post_event(platform::DisplaysChanged{});
    });
    report_display();
    return {};
}

Result<> MainWindow::run() {
    Result<> served = system_->run();
    window_->hide();
    system_->retire();
    return served;
}

void MainWindow::end() { system_->quit(); }

void MainWindow::handle(const platform::WindowEvent& event) {
    if (std::holds_alternative<platform::CloseRequested>(event)) return end();
    // The title says that the script waits, and it would hear of a key only then.
    const auto* key = std::get_if<platform::Key>(&event);
    if (key && key->pressed && (key->key == "q" || key->key == "Q") && !explained_wait_.expired())
        return end();
    const bool passes = !filter_ || filter_->pass(event);  // this thread alone changes the filter
    if (std::holds_alternative<platform::StateChanged>(event)) report_fullscreen();
    const bool resized = std::holds_alternative<platform::Resized>(event);
    if (resized || std::holds_alternative<platform::StateChanged>(event)) {
        const std::scoped_lock lock(mutex_);
        state_changed_.notify_all();
    }
    if (resized) place_filling_layer();
    if (resized || std::holds_alternative<platform::Moved>(event)) {
        report_display();
    }
    if (passes) std::visit(ScriptEvents{}, event);
}

void MainWindow::report_fullscreen() {
    const bool on = window_->state().fullscreen;
    if (std::exchange(fullscreen_, on) != on) emit_module_event("ui", "fullscreen", JsonObject{{"on", on}});
}

void MainWindow::report_display() {
    if (!on_display_change_) return;
    const auto display = system_->displays().nearest(window_->state().client);
    DisplayInfo info;
    if (display) {
        const platform::DisplayColour& colour = display->colour;
        info = {.known = colour.known,
                .hdr = colour.hdr,
                .sdr_white_nits = colour.sdr_white_nits,
                .peak_nits = colour.peak_nits,
                .full_frame_nits = colour.full_frame_nits,
                .refresh = static_cast<float>(display->refresh)};
        if (colour.hdr && colour.peak_nits && colour.sdr_white_nits.value_or(0) > 0) {
            info.potential_headroom = *colour.peak_nits / *colour.sdr_white_nits;
        }
    }
    if (display_ == info) return;
    display_ = info;
    on_display_change_(window_->id(), info);
}

// Waits for the desktop's answer, on the thread of a body.
bool MainWindow::wait_for_state(const std::function<bool(const platform::WindowState&)>& reached,
                                std::chrono::milliseconds timeout) {
    std::unique_lock lock(mutex_);
    return state_changed_.wait_for(lock, timeout, [&] { return reached(window_->state()); });
}

Result<> MainWindow::set_fullscreen(bool on) {
    const auto display = system_->displays().nearest(window_->state().client);
    if (on && display && composition_) composition_->reserve(display->bounds.size());
    window_->set_fullscreen(on);
    if (wait_for_state([on](const auto& state) { return state.fullscreen == on; })) return {};
    return fail(on ? "the desktop refuses fullscreen" : "the desktop keeps the window fullscreen");
}

// Ends when the size has followed, too, so that whoever asks for a size next is not overtaken.
Result<> MainWindow::set_maximised(bool on) {
    const platform::WindowState before = window_->state();
    if (before.maximised && on) return {};
    window_->set_maximised(on);
    if (before.maximised == on) return {};  // it may have been so in one direction alone
    if (!wait_for_state([on](const auto& state) { return state.maximised == on; }))
        return fail(on ? "the desktop does not maximise the window"
                       : "the desktop keeps the window maximised");
    // None follows when the viewer had made the window as large before.
    wait_for_state([&](const auto& state) { return state.client.size() != before.client.size(); },
                   new_size_timeout);
    return {};
}

Result<> MainWindow::set_frame(bool on) {
    window_->set_frame(on);
    if (wait_for_state([on](const auto& state) { return state.framed == on; })) return {};
    return fail("the desktop does not change the window's frame");
}

Result<> MainWindow::set_aspect(std::optional<double> aspect) {
    if (aspect && !(*aspect >= 1 / max_aspect && *aspect <= max_aspect))
        return fail("no window can have this aspect ratio");
    window_->set_aspect(aspect);
    return {};
}

std::shared_ptr<void> MainWindow::explain_wait(std::string text) {
    const std::shared_ptr<bool> explained(new bool(false), [this, title = script_title_](const bool* shown) {
        if (*shown) window_->set_title(title);
        delete shown;
    });
    system_->post_at(platform::Clock::now() + unexplained_wait,
                     [this, text = std::move(text), wait = std::weak_ptr(explained)] {
                         const auto shown = wait.lock();
                         if (!shown) return;
                         *shown = true;
                         explained_wait_ = shown;
                         window_->set_title(text);
                     });
    return explained;
}

std::optional<Place> MainWindow::place_of(std::string_view element) const {
    const std::scoped_lock lock(mutex_);
    const auto found = places_.find(element);
    return found == places_.end() ? std::nullopt : found->second;
}

void MainWindow::add_elements() {
    const std::scoped_lock lock(mutex_);
    if (composition_) {
        cover_ = composition_->create_visual();
        composition_->root().add(cover_);
    }
    for (const char* name : {"video", "overlay", glass_element, preview_element}) element(name);
    if (const auto& glass = element(glass_element).parent) {
        apply_placement(*glass, std::nullopt);
        picture_surface_ = std::make_unique<PictureSurface>(*composition_, *glass);
    }
}

// With the lock held. A new one lies above the earlier ones.
MainWindow::Provided& MainWindow::element(const std::string& name) {
    places_.try_emplace(name);
    Provided& provided = provided_[name];
    if (composition_ && !provided.parent) {
        provided.parent = composition_->create_visual();
        composition_->root().add(provided.parent, platform::Order::below, cover_.get());
    }
    return provided;
}

void MainWindow::provide_layer(std::string name, LayerProvider make) {
    const std::scoped_lock lock(mutex_);
    element(name).make.swap(make);
}

void MainWindow::set_filter(std::shared_ptr<WindowFilter> filter) {
    const std::scoped_lock lock(mutex_);
    filter_.swap(filter);
}

void MainWindow::fill_client_area(const std::string& name) {
    filling_ = name;
    place_filling_layer();
}

void MainWindow::place_filling_layer() {
    if (!filling_) return;
    const platform::Rect client = window_->state().client;
    place_layer(*filling_,
                Placement{0, 0, static_cast<double>(client.width), static_cast<double>(client.height)});
}

Result<> MainWindow::place(const std::string& name, const std::optional<Placement>& placement) {
    if (placement) QV_TRY(placement->check());
    {
        const std::scoped_lock lock(mutex_);
        const auto element = places_.find(name);
        if (element == places_.end()) return fail(fmt::format("there is no element \"{}\"", name));
        element->second = placement ? std::optional(placement->place()) : std::nullopt;
    }
    if (name != filling_) place_layer(name, placement);
    return {};
}

void MainWindow::place_layer(const std::string& name, const std::optional<Placement>& placement) {
    Provided provided;
    {
        const std::scoped_lock lock(mutex_);
        provided = element(name);
    }
    if (!provided.layer && provided.make && placement) {
        provided.layer = provided.make();
        provided.layer->attach(
            {window_.get(), composition_.get(), provided.parent.get(), cover_.get(), system_.get()});
        const std::scoped_lock lock(mutex_);
        provided_[name].layer = provided.layer;
    }
    const bool styled = provided.parent && (name == glass_element || name == preview_element);
    if (styled) apply_placement(*provided.parent, placement);
    if (provided.layer) {
        provided.layer->place(placement ? std::optional(placement->place()) : std::nullopt,
                              window_->state().scale);
    }
    if (composition_ && (styled || provided.layer)) composition_->commit();
    if (picture_surface_ && name == glass_element) picture_surface_->set_read(placement.has_value());
}

void MainWindow::notify_layers(platform::ShownFrame frame) {
    frame.backdrop = picture_surface_->copy_shown_in(frame);
    std::vector<std::shared_ptr<Layer>> layers;
    std::shared_ptr<WindowFilter> filter;
    {
        const std::scoped_lock lock(mutex_);
        filter = filter_;
        for (const auto& [name, provided] : provided_) {
            if (provided.layer) layers.push_back(provided.layer);
        }
    }
    for (const auto& layer : layers) layer->frame(frame);
    if (filter) filter->frame(frame);
}

}  // namespace qv::host
