// The interface's window, as the program behind it sees it.
//
// The program gets it once, when the window exists and before any script runs (host/host.h), and may keep
// it: a Window lives until the process ends. After the interface has closed it is hidden, what it is told
// changes nothing any more, and work for its thread fails with ErrorKind::closed.
//
// The script places named elements in the window:  ui.place("video", {x, y, width, height}).
// The program follows them in one of two ways. It reads where "video" and "overlay" lie:
//
//     if (auto place = window.place_of("video")) render(place->width, place->height);
//
// or it provides the layer that shows an element, and is called at every step:
//
//     window.provide_layer("video", [player] { return player->layer.video_layer_factory(); });
//
// From below the window shows "video", the glass "qvui-video-picture", "preview", and the layers' covers. The
// host itself cuts, rounds, fades and hides the glass and the preview as the script places them.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json_record.h"
#include "platform/window.h"

namespace qv::platform {
class Composition;
class Visual;
struct ShownFrame;
}  // namespace qv::platform

namespace qv::host {

class PictureSurface;  // host/picture_surface.h

// Where an element lies, in pixels of the window.
struct Place {
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;
    bool operator==(const Place&) const = default;

    static constexpr JsonField json[] = {
        json_field<&Place::x>("x"),
        json_field<&Place::y>("y"),
        json_field<&Place::width>("width"),
        json_field<&Place::height>("height"),
    };
};

// Where a layer hangs its own visuals.
struct LayerSite {
    platform::Window* window = nullptr;
    // Both are nullptr when the window cannot show pictures; the reason is in the log.
    platform::Composition* composition = nullptr;
    platform::Visual* parent = nullptr;  // in pixels of the window; the layer moves its own visuals inside
    platform::Visual* cover = nullptr;   // the same, but above every element; all layers share it
    platform::WindowSystem* system = nullptr;
};

// What the program shows in the place of an element. The host commits the composition after `attach` and
// `place`; at any other time the layer does so itself.
class Layer {
public:
    virtual ~Layer() = default;

    // Comes first, on the script's thread. When it comes again, whatever hung at the old site is gone.
    virtual void attach(const LayerSite& site) = 0;

    // The script has placed the element, or hidden it. `scale` is that of the desktop. On the script's
    // thread.
    virtual void place(const std::optional<Place>& place, double scale) = 0;

    // The window has shown a frame, with or without something new from this layer. On the thread that
    // showed it, which must not be kept waiting.
    virtual void frame(const platform::ShownFrame& frame) = 0;
};

// Follows the window ahead of the script.
class WindowFilter {
public:
    virtual ~WindowFilter() = default;

    // Sees each event before the script does and before the window is painted anew. The script hears of it
    // only when this returns true. On the window's thread.
    virtual bool pass(const platform::WindowEvent& event) = 0;

    // As Layer::frame.
    virtual void frame(const platform::ShownFrame& frame) = 0;
};

// Any thread may call any of this.
class Window {
public:
    virtual ~Window() = default;

    // Title, fullscreen, closing, the window system's own number for it.
    virtual platform::Window& window() = 0;
    // The window's thread, to run work on, and the displays.
    virtual platform::WindowSystem& system() = 0;
    // nullptr when the window cannot show pictures.
    virtual platform::Composition* composition() = 0;
    // What the element "qvui-video-picture" shows; nullptr as well when the window cannot show pictures.
    virtual PictureSurface* picture_surface() = 0;

    // Where the script has put an element; nothing while it is hidden.
    virtual std::optional<Place> place_of(std::string_view element) const = 0;

    // From now on `make` makes the layer for the element of this name, when the script places it for the
    // first time. An earlier provider of the name is replaced; a layer that exists stays.
    using LayerProvider = std::function<std::unique_ptr<Layer>()>;
    virtual void provide_layer(std::string name, LayerProvider make) = 0;

    // From now on the element's layer fills the client area, wherever the script places the element, and is
    // called on the window's thread. To be called there, after `provide_layer` and before the script runs.
    virtual void fill_client_area(const std::string& name) = 0;

    // There is one filter, which the window keeps. To be called on the window's thread.
    virtual void set_filter(std::shared_ptr<WindowFilter> filter) = 0;

    // For what keeps the script waiting: if it takes longer than 5 s, the title is `text` until the returned
    // object goes. On the script's thread.
    virtual std::shared_ptr<void> explain_wait(std::string text) = 0;
};

}  // namespace qv::host
