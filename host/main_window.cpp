#include "host/main_window.h"

#include <chrono>
#include <cmath>
#include <utility>

#include <fmt/core.h>

#include "platform/log.h"

namespace qv::host {
namespace {

using std::chrono::seconds;

// The desktop answers a wish for fullscreen within a second, or refuses it.
constexpr seconds fullscreen_timeout{2};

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

// No window is larger, and what shows the element may make a picture of its whole size.
constexpr double max_pixels = 32767;

bool is_possible(const Place& place) {
    return std::abs(place.x) <= max_pixels && std::abs(place.y) <= max_pixels && place.width >= 0 &&
           place.width <= max_pixels && place.height >= 0 && place.height <= max_pixels;
}

// What the script hears of an event of the window.
struct ScriptEvents {
    void operator()(const platform::Resized& resized) const {
        report("resize", size_record(resized.size, resized.scale));
    }
    void operator()(const platform::Key& key) const {
        JsonObject event{
            {"key", key.key}, {"text", key.text}, {"pressed", key.pressed}, {"repeated", key.repeated}};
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
    module.at_once("place", {"element", "place"}, [this](std::string element, std::optional<Place> place) {
        return this->place(element, place);
    });
    module.at_once("size", {}, [this] {
        const platform::WindowState state = window_->state();
        return size_record(state.client.size(), state.scale);
    });
    module.body("fullscreen", {"on"}, [this](bool on) { return set_fullscreen(on); });
    module.at_once("minimise", {}, [this] { window_->minimise(); });
    module.at_once("close", {}, [this] { window_->request_close(); });
    for (const char* event : {"resize", "key", "pointer", "wheel", "fullscreen", "close"})
        module.event(event);
    return module;
}

Result<> MainWindow::open(const Setup& setup) {
    QV_TRY(system_, platform::WindowSystem::open());
    QV_TRY(window_, system_->create({.title = setup.title}));
    if (auto composition =
            platform::Composition::create(*system_, *window_, {.exact_feedback = setup.exact_feedback})) {
        composition_ = *std::move(composition);
        composition_->on_frame([this](const platform::ShownFrame& frame) { notify_layers(frame); });
    } else {
        platform::log_error("host", "the window can show no pictures: {}", composition.error().message());
    }
    on_display_change_ = setup.on_display_change;
    window_->on_event([this](const platform::WindowEvent& event) { handle(event); });
    system_->displays().on_change([this] { report_display(); });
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
    if (std::holds_alternative<platform::StateChanged>(event)) {
        report_fullscreen();
        const std::scoped_lock lock(mutex_);
        state_changed_.notify_all();
    }
    if (std::holds_alternative<platform::Resized>(event)) place_filling_layer();
    if (std::holds_alternative<platform::Moved>(event) || std::holds_alternative<platform::Resized>(event)) {
        report_display();
    }
    std::visit(ScriptEvents{}, event);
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
Result<> MainWindow::set_fullscreen(bool on) {
    window_->set_fullscreen(on);
    std::unique_lock lock(mutex_);
    const auto done = [&] { return window_->state().fullscreen == on; };
    if (state_changed_.wait_for(lock, fullscreen_timeout, done)) return {};
    return fail(on ? "the desktop refuses fullscreen" : "the desktop keeps the window fullscreen");
}

std::optional<Place> MainWindow::place_of(std::string_view element) const {
    const std::scoped_lock lock(mutex_);
    const auto found = places_.find(element);
    return found == places_.end() ? std::nullopt : found->second;
}

void MainWindow::provide_layer(std::string name, LayerProvider make) {
    const std::scoped_lock lock(mutex_);
    places_.try_emplace(name);
    Provided& provided = provided_[std::move(name)];
    provided.make.swap(make);
    if (composition_ && !provided.parent) {
        provided.parent = composition_->create_visual();
        composition_->root().add(provided.parent);
    }
}

void MainWindow::fill_client_area(const std::string& name) {
    filling_ = name;
    place_filling_layer();
}

void MainWindow::place_filling_layer() {
    if (!filling_) return;
    const platform::Rect client = window_->state().client;
    place_layer(*filling_,
                Place{0, 0, static_cast<double>(client.width), static_cast<double>(client.height)});
}

Result<> MainWindow::place(const std::string& name, std::optional<Place> place) {
    if (place && !is_possible(*place)) return fail("the place is out of all bounds");
    {
        const std::scoped_lock lock(mutex_);
        const auto element = places_.find(name);
        if (element == places_.end()) return fail(fmt::format("there is no element \"{}\"", name));
        element->second = place;
    }
    if (name != filling_) place_layer(name, place);
    return {};
}

void MainWindow::place_layer(const std::string& name, const std::optional<Place>& place) {
    Provided provided;
    {
        const std::scoped_lock lock(mutex_);
        if (const auto found = provided_.find(name); found != provided_.end()) provided = found->second;
    }
    if (!provided.layer && provided.make && place) {
        provided.layer = provided.make();
        provided.layer->attach({window_.get(), composition_.get(), provided.parent.get()});
        const std::scoped_lock lock(mutex_);
        provided_[name].layer = provided.layer;
    }
    if (provided.layer) {
        provided.layer->place(place, window_->state().scale);
        if (composition_) composition_->commit();
    }
}

void MainWindow::notify_layers(const platform::ShownFrame& frame) {
    std::vector<std::shared_ptr<Layer>> layers;
    {
        const std::scoped_lock lock(mutex_);
        for (const auto& [name, provided] : provided_) {
            if (provided.layer) layers.push_back(provided.layer);
        }
    }
    for (const auto& layer : layers) layer->frame(frame);
}

}  // namespace qv::host
