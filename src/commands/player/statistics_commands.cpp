#include "src/commands/player/statistics_commands.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <optional>
#include <string>

#include "base/numbers.h"
#include "host/window.h"
#include "platform/clock.h"
#include "platform/library.h"
#include "platform/log.h"
#include "src/home/folders.h"
#include "src/home/switches.h"
#include "src/windows/layer/picture_log.h"
#include "src/windows/pace/frame_pacing.h"
#include "src/windows/playback/core_options.h"

namespace qv::commands {
namespace {

using windows::PlayerState;

Json number(std::optional<float> value) { return value && std::isfinite(*value) ? Json(*value) : Json(); }

Json element_size(const PlayerState& player, const char* name) {
    const host::Window* window = player.window;
    if (!window) return {};
    const auto place = window->place_of(name);
    const auto pixels = [&](double host::Place::*side) {
        return place ? round_to_integer<std::int64_t>((*place).*side) : 0;
    };
    return JsonObject{{"width", pixels(&host::Place::width)},
                      {"height", pixels(&host::Place::height)},
                      {"visible", place.has_value()}};
}

Json surface(const PlayerState& player) {
    Json answer = element_size(player, "video");
    if (answer.is_null()) return answer;
    const auto display = player.display.get().value_or(host::DisplayInfo{});
    JsonObject& record = answer.object();
    record.append("displayKnown", display.known);
    record.append("headroom", number(std::max(1.0F, display.potential_headroom)));
    record.append("hdr", display.hdr);
    record.append("refreshHz", number(display.refresh));
    return answer;
}

JsonObject producer_stats(const PlayerState& player) {
    const windows::RenderStats& counts = player.picture.render_stats;
    const platform::Size ring = counts.swap_chain_size;
    return {
        {"surface", surface(player)},
        {"presented", counts.presented.load()},
        {"busy", 0},  // nobody keeps a picture's memory for so long that the next one has to wait
        {"presentErrors", counts.present_errors.load()},
        {"renderErrors", counts.render_errors.load()},
        {"skipped", counts.skipped.load()},
        {"slotTimeouts", counts.slot_timeouts.load()},
        {"ringRebuilds", counts.swap_chains.load()},
        {"ringWidth", ring.width},
        {"ringHeight", ring.height},
        // mpv draws subtitles and its controller into the picture.
        {"overlay", JsonObject{{"on", false},
                               {"presented", 0},
                               {"unchanged", 0},
                               {"busy", 0},
                               {"made", 0},
                               {"freed", 0},
                               {"width", 0},
                               {"height", 0},
                               {"element", element_size(player, "overlay")}}},
        {"route", windows::route_name(player.route)},
        {"sync", windows::follows_sound() ? "audio" : "display-resample"},
        {"pace", JsonObject{{"turns", counts.slots.load()},
                            {"lost", counts.lost_refreshes.load()},
                            {"late", counts.late_slots.load()},
                            {"divisor", windows::read_pace_divisor()},
                            {"blending", player.picture.frame_blending_active.load()}}},
    };
}

JsonObject layer_stats(const PlayerState& player) {
    const windows::LayerCounts counts = player.layer.counts();
    Json display;
    if (const auto info = player.display.get()) {
        display = JsonObject{{"hdr", info->hdr},
                             {"sdrWhite", number(info->sdr_white_nits)},
                             {"peak", number(info->peak_nits)},
                             {"fullFrame", number(info->full_frame_nits)},
                             {"potentialHeadroom", number(info->potential_headroom)}};
    }
    return {{"attaches", counts.attaches},
            {"places", counts.places},
            {"hides", counts.hides},
            {"noComposition", counts.no_composition},
            {"display", std::move(display)}};
}

// Asked of libmpv, so it is the libavcodec that plays the films, whatever its file is called.
Result<std::string> decoder_version(const std::filesystem::path& libmpv) {
    QV_TRY(const auto library, platform::Library::load(libmpv));
    QV_TRY(const auto version, library.function<unsigned()>("avcodec_version"));
    const unsigned parts = version();
    return fmt::format("libavcodec {}.{}.{}", parts >> 16, parts >> 8 & 255, parts & 255);
}

JsonObject build(const PlayerState& player) {
    const auto decoder = decoder_version(player.libmpv);
    if (!decoder) platform::log_line("[quorvane mpv] {}", decoder.error().message());
    return {{"installed", home::installed_layout_present()},
            {"portable", home::portable_root().has_value()},
            {"ffmpeg", decoder.value_or("libavcodec unknown")}};
}

}  // namespace

void add_statistics_commands(Commands& commands, const std::shared_ptr<PlayerState>& player) {
    commands.implement("mpv", "producerStats", [player] { return producer_stats(*player); });
    commands.implement("mpv", "skLayerStats", [player] { return layer_stats(*player); });
    commands.implement("mpv", "diagBuild", [player] { return build(*player); });

    commands.implement("mpv", "glassMs", platform::now_ms);
    commands.implement("mpv", "oscLog", home::osc_log_on);
    commands.implement("mpv", "oscLogLine", [](std::string line) {
        platform::log_line("[qv-osc] t={:.1f} {}", platform::now_ms(), line);
    });
    commands.implement("mpv", "oscLogPresents", [](double milliseconds) {
        windows::log_frames_for(std::chrono::duration<double, std::milli>(milliseconds));
    });
}

}  // namespace qv::commands
