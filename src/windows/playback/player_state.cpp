#include "src/windows/playback/player_state.h"

#include "base/numbers.h"
#include "platform/log.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/picture_control.h"

namespace qv::windows {

OutputRoute output_route_of(std::string_view name) {
    if (name == "layer") return OutputRoute::layer;
    if (name == "split") return OutputRoute::split;
    if (name == "video") return OutputRoute::video;
    if (name == "element") return OutputRoute::element;
    return OutputRoute::ux_layer;
}

std::string_view route_name(OutputRoute route) {
    switch (route) {
        case OutputRoute::ux_layer: return "UxLayer";
        case OutputRoute::layer: return "Layer";
        case OutputRoute::split: return "Split";
        case OutputRoute::video: return "Video";
        case OutputRoute::element: return "Element";
    }
    return "";
}

PlayerState::~PlayerState() { destroy_mpv_core(*this); }

std::shared_ptr<PlayerState> new_player_state(std::filesystem::path libmpv, bool muted, OutputRoute route) {
    auto player = std::make_shared<PlayerState>(std::move(libmpv), muted, route);
    player->threads.control = watch_video_params;
    player->threads.render_watch = [](const CoreTask& task) { task.player.render_watch.run(task.stop); };
    return player;
}

void display_change_hook(PlayerState& player, std::uint64_t window, const host::DisplayInfo& display) {
    static std::atomic<unsigned> calls = 0;
    platform::log_line(
        "[qvui] on_display_change {}: window {}, known {}, hdr {}, potential_headroom {:.3f}, sdr_white_nits "
        "{}, peak_nits {}, full_frame_nits {}, refresh {}",
        ++calls, window, display.known, display.hdr, display.potential_headroom,
        optional_text(display.sdr_white_nits), optional_text(display.peak_nits),
        optional_text(display.full_frame_nits), optional_text(display.refresh));
    player.display.set(display);
    player.control_signal.notify();
}

LayerTarget layer_target(const PlayerState& player, const host::DisplayInfo& display) {
    return decide_layer_target(display, player.picture.sdr_output_chosen || player.picture.in_memory);
}

bool mpv_core_hdr_active(const PlayerState& player) {
    host::Window* window = player.window;
    if (player.route != OutputRoute::ux_layer || !window || !window->composition()) return false;
    const auto display = player.display.get();
    return display && layer_target(player, *display).kind == LayerKind::hdr10;
}

}  // namespace qv::windows
