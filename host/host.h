// The interface host: opens the window, runs the interface's script and answers its calls.
//
//     host::Setup setup;
//     setup.package = "interface.js";
//     setup.data_folder = data;
//     setup.modules.push_back(std::move(player));
//     setup.on_window_ready = [&](host::Window& window) { … };
//     Result<host::End> end = host::run(std::move(setup));
//
// Threads: `run` is called on the main thread and becomes the window's thread. The script has a thread of
// its own, on which at-once commands run; by-promise commands run on workers. The script's thread may wait
// for the window's; the window's thread never waits for the script's.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/result.h"
#include "host/module.h"

namespace qv::host {

class Window;  // host/window.h

// What is known of the display that shows the main window. Replaced whole at every change.
struct DisplayInfo {
    bool known = false;  // the colour state of the display could be read
    bool hdr = false;
    float potential_headroom = 1.0F;
    std::optional<float> sdr_white_nits;
    std::optional<float> peak_nits;
    std::optional<float> full_frame_nits;
    std::optional<float> refresh;  // Hz
    bool operator==(const DisplayInfo&) const = default;
};

// The work of `plugin.fetch`. Called on a thread that may block, several at a time.
using PluginFetch = std::function<Result<Json>(const Caller& caller, const std::string& url, Json options)>;

// The number of the installation that an isolate of this name runs, which no other installation of the plugin
// has. Asked once for each isolate, on a thread that may block.
using PluginInstallation = std::function<std::uint64_t(const std::string& isolate)>;

struct Setup {
    std::filesystem::path package;      // the interface: one JavaScript file
    std::filesystem::path data_folder;  // holds localStorage.json
    std::string title = "Quorvane 2";
    bool visible = true;                 // false: the window is never shown; everything else works
    bool exact_feedback = false;         // layers learn the vertical blank at which each frame appears
    bool single_instance = false;        // hand a later launch to the one that runs
    std::vector<std::string> arguments;  // the command line, handed over when another instance runs
    std::vector<Module> modules;
    PluginFetch plugin_fetch;
    PluginInstallation plugin_installation;
    // How long the script and running commands may take to end once the window has closed. What takes longer
    // is left behind.
    std::chrono::milliseconds close_timeout = std::chrono::seconds(5);

    // Called once on the window's thread when the window exists, before the script runs.
    std::function<void(Window&)> on_window_ready;
    // Called on the window's thread at every change of the display, also before the window is ready.
    std::function<void(std::uint64_t window, const DisplayInfo&)> on_display_change;
    // Called on a thread of its own when a later launch hands its command line to this one; the answer is
    // that launch's exit code. The window comes to the front either way.
    std::function<int(std::vector<std::string> arguments)> on_later_launch;
    // Masks what nobody may read in what the interface is about to print, on its thread.
    std::function<void(std::string& text, bool is_error)> mask_printed = [](std::string&, bool) {};
    // Called when the script and the plugins have ended, or were left behind, and before the storage is
    // saved, which can take as long as a disk is silent.
    std::function<void()> on_script_end;
};

// The viewer closed the interface, or the interface closed itself.
struct Closed {
    bool clean = true;  // false when a thread had to be left behind, or the storage could not be saved
};
// Another instance runs for this data folder and took the command line.
struct HandedOver {
    int exit_code = 0;
};
// Another instance runs for this data folder. It has its window on another display, does not answer, or takes
// long to end: nothing was opened.
struct Unanswered {};
using End = std::variant<Closed, HandedOver, Unanswered>;

// Runs the interface until it ends. An error means that it never started: its message is for the viewer.
Result<End> run(Setup setup);

}  // namespace qv::host
