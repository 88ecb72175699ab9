// The one window of a running host: what the program is given as a Window and the script knows as `ui`.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host/element.h"
#include "host/host.h"
#include "host/module.h"
#include "host/picture_surface.h"
#include "host/window.h"
#include "platform/composition.h"

namespace qv::host {

class MainWindow final : public Window {
public:
    // Lives until the process ends: threads of the program may use it for as long.
    static MainWindow& make();

    // The script's module "ui". May be asked for before the window is open; its commands may not be called.
    Module module();

    // Opens the window, still hidden. On the thread that will call `run`.
    Result<> open(const Setup& setup);

    // Serves the window until the viewer or the script closes it, or until `end`.
    Result<> run();
    // Any thread.
    void end();

    platform::Window& window() override { return *window_; }
    platform::WindowSystem& system() override { return *system_; }
    platform::Composition* composition() override { return composition_.get(); }
    PictureSurface* picture_surface() override { return picture_surface_.get(); }
    std::optional<Place> place_of(std::string_view element) const override;
    void provide_layer(std::string name, LayerProvider make) override;
    void fill_client_area(const std::string& name) override;
    void set_filter(std::shared_ptr<WindowFilter> filter) override;
    std::shared_ptr<void> explain_wait(std::string text) override;

private:
    // An element that the program shows.
    struct Provided {
        LayerProvider make;
        std::shared_ptr<platform::Visual> parent;  // none when the window cannot show pictures
        std::shared_ptr<Layer> layer;              // once the script has placed the element
    };

    MainWindow() = default;
    void add_elements();
    Provided& element(const std::string& name);
    void handle(const platform::WindowEvent& event);
    void report_display();
    void notify_layers(platform::ShownFrame frame);
    Result<> place(const std::string& name, const std::optional<Placement>& placement);
    void place_layer(const std::string& name, const std::optional<Placement>& placement);
    void place_filling_layer();
    void report_fullscreen();
    Result<> set_fullscreen(bool on);
    Result<> set_maximised(bool on);
    Result<> set_frame(bool on);
    Result<> set_aspect(std::optional<double> aspect);
    // The desktop answers a wish within a second, or refuses it.
    bool wait_for_state(const std::function<bool(const platform::WindowState&)>& reached,
                        std::chrono::milliseconds timeout = std::chrono::seconds(2));

    // Set by `open` and never changed again.
    std::string title_;
    std::unique_ptr<platform::WindowSystem> system_;
    std::unique_ptr<platform::Window> window_;
    std::unique_ptr<platform::Composition> composition_;  // none when the window cannot show pictures
    std::shared_ptr<platform::Visual> cover_;
    std::unique_ptr<PictureSurface> picture_surface_;
    std::function<void(std::uint64_t, const DisplayInfo&)> on_display_change_;

    std::string script_title_;  // the script's thread alone uses it

    // The window's thread alone changes these.
    std::optional<DisplayInfo> display_;  // as last reported
    std::weak_ptr<bool> explained_wait_;  // the script's, once the title tells of it
    bool fullscreen_ = false;             // as last reported
    std::optional<std::string>
        filling_;  // the element that fills the client area; set before the script runs

    mutable std::mutex mutex_;  // guards what follows
    std::condition_variable state_changed_;
    std::map<std::string, std::optional<Place>, std::less<>> places_;
    std::shared_ptr<WindowFilter> filter_;
    std::map<std::string, Provided, std::less<>> provided_;
};

}  // namespace qv::host
