// The record behind the module "mpv": the one player of this window, with or without a running core.
//
// Start-up makes it and it lives until the process ends. Commands, window hooks and the threads of the
// playback engine share it.
#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/host.h"
#include "host/window.h"
#include "platform/locked.h"
#include "src/windows/layer/picture_layer.h"
#include "src/windows/pace/render_signal.h"
#include "src/windows/pace/render_watch.h"
#include "src/windows/playback/core_threads.h"
#include "src/windows/playback/picture_state.h"
#include "src/windows/playback/playlist_copy.h"
#include "src/windows/playback/preview_request.h"

namespace qv::windows {

struct MpvCore;
class WindowEffects;  // src/windows/effects/window_effects.h

// How the swap chain is placed and sized. All but the first are for measuring and for finding faults; the
// last three keep no swap chain while there is no picture, unless QVUI_IDLE_RING is "1".
enum class OutputRoute : std::uint8_t {
    ux_layer,  // in the element "video", with as many pixels as that
    layer,     // in the window's whole client area, whatever the interface places
    split,     // as `video`: libmpv cannot draw subtitles and controller apart, for "overlay"
    video,     // in the element "video", with no more pixels than the film; the compositor scales it up
    element,   // in the element "video", with as many pixels as that
};
// The route that QVUI_ROUTE names: "layer", "split", "video" or "element"; any other text is the first one.
OutputRoute output_route_of(std::string_view name);
// "UxLayer", "Layer", "Split", "Video" or "Element".
std::string_view route_name(OutputRoute route);

using MpvOptions = std::vector<std::pair<std::string, std::string>>;

// What a second core needs to show the film in the same way, for previews.
struct PictureOptions {
    MpvOptions options;  // in the order in which they were set; of a name that stands twice the last counts
    std::string hwdec;
    std::string sdr_transfer;  // `target-trc` for 8-bit sRGB
};

struct PlayerState {
    PlayerState(std::filesystem::path libmpv_file, bool start_muted, OutputRoute output)
        : libmpv(std::move(libmpv_file)), muted(start_muted), route(output) {}
    ~PlayerState();  // ends the core

    const std::filesystem::path libmpv;
    const bool muted;  // nothing is heard, whatever the interface asks for
    const OutputRoute route;

    // nullptr until the window exists; set once.
    std::atomic<host::Window*> window = nullptr;
    // Set with the window, which owns it, before the interface runs.
    WindowEffects* effects = nullptr;
    // The display that shows the window; empty until the host has reported it.
    platform::Locked<std::optional<host::DisplayInfo>> display;

    PictureState picture;
    RenderSignal render_signal;
    RenderSignal control_signal;  // wakes "mpv-control"
    PictureLayer layer{render_signal, picture.layout};
    std::timed_mutex
        drawing;  // whoever holds it keeps the render thread from drawing, which skips frames meanwhile
    // Held by the render thread whose swap chains the window shows, from the first to the last of them.
    std::timed_mutex swap_chains;
    std::atomic<std::uint32_t> glass_strip_css =
        0;  // how high the interface's glass reaches, in units of 1/96 inch
    RenderWatch render_watch;
    platform::Locked<PictureOptions> picture_options;
    PlaylistCopy playlist;

    // What runs beside every core. To be changed before the first one.
    CoreThreads threads;
    // Holds fonts for subtitles, beside the system's. mpv's configuration folder lies beside it
    // (config_folder.h). To be set before the first core.
    std::optional<std::filesystem::path> fonts_folder;
    // To be set before the interface runs; without one previews fail.
    std::shared_ptr<PreviewHost> preview_host;

    // The running core. Use lock_mpv_core (src/windows/playback/core.h).
    std::timed_mutex core_mutex;  // held for as long as a core starts
    std::shared_ptr<MpvCore> core;
    std::atomic<int> cores = 0;  // with those that have left their place here and not ended yet
};

std::shared_ptr<PlayerState> new_player_state(std::filesystem::path libmpv, bool muted, OutputRoute route);

// Keeps what the host reports about the display, with a line in the log. For host::Setup::on_display_change.
void display_change_hook(PlayerState& player, std::uint64_t window, const host::DisplayInfo& display);

// How the picture goes to this display, after the viewer's choice and what the render thread can do.
LayerTarget layer_target(const PlayerState& player, const host::DisplayInfo& display);

// Whether the picture is shown as HDR now.
bool mpv_core_hdr_active(const PlayerState& player);

}  // namespace qv::windows
