#include "src/commands/player/playback_commands.h"

#include <fmt/core.h>

#include <chrono>
#include <string>
#include <utility>
#include <vector>

#include "base/text.h"
#include "platform/clock.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/switches.h"
#include "src/media/private_media.h"
#include "src/windows/playback/bounded_calls.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/film_places.h"
#include "src/windows/playback/properties.h"

namespace qv::commands {
namespace {

using namespace std::chrono_literals;
using Player = std::shared_ptr<windows::PlayerState>;

// Far more than a core needs unless its film's disk or server has gone silent.
constexpr auto core_end_timeout = 3s;
constexpr auto hung_core_end_timeout = 1s;  // it has had its time

// Does the work and leaves a start mark when it kept the interface waiting; `describe` names the call.
template <class Describe, class Work>
auto timed(Describe describe, Work work) {
    const auto begin = platform::Clock::now();
    auto result = work();
    const auto took = std::chrono::floor<std::chrono::milliseconds>(platform::Clock::now() - begin);
    if (took >= 20ms) {
        home::log_start_mark(fmt::format("slow call: {} took {} ms", describe(), took.count()));
    }
    return result;
}

// The interface has waited already: no disk is asked what of this is private.
std::string describe_command(const std::string& name, JsonArray arguments) {
    const bool hides_films = media::private_media() != media::PrivateMediaList();
    for (Json& argument : arguments) {
        if (hides_films && argument.is_text()) argument = "****";
    }
    const std::string list = arguments.empty() ? "" : write_json(arguments);
    return fmt::format("command {} {}", name, first_characters(list, 40));
}

Result<> zoom_and_pan(windows::PlayerState& player, double zoom, double x, double y) {
    QV_TRY(windows::set_mpv_property(player, "video-zoom", zoom));
    QV_TRY(windows::set_mpv_property(player, "video-pan-x", x));
    return windows::set_mpv_property(player, "video-pan-y", y);
}

bool hangs(windows::PlayerState& player) {
    const auto calls = windows::lock_mpv_calls(player);
    return calls && (*calls)->get("pause", MPV_FORMAT_FLAG, {}) == windows::BoundedCalls::no_answer;
}

void add_core_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "init",
                       [player](windows::WantedOptions options, windows::ObservedProperties observed) {
                           return windows::create_mpv_core(*player, options, observed);
                       });
    commands.implement("mpv", "destroy", [player] {
        const auto timeout = hangs(*player) ? hung_core_end_timeout : core_end_timeout;
        // One that is left behind has been logged, and does not concern the interface.
        static_cast<void>(windows::try_destroy_mpv_core(player, timeout));
    });
    // Pictures never hold anything that the interface could have back before the core ends.
    commands.implement("mpv", "unload", [](bool) { return false; });
}

void add_control_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "command", [player](std::string name, JsonArray arguments) {
        return timed([&] { return describe_command(name, arguments); },
                     [&] { return windows::run_mpv_command(*player, name, arguments); });
    });
    commands.implement("mpv", "setProperty", [player](std::string name, Json value) {
        return timed([&] { return "set " + name; },
                     [&] { return windows::set_mpv_property(*player, name, value); });
    });
    commands.implement("mpv", "getProperty", [player](std::string name, std::string format) {
        return timed([&] { return "get " + name; },
                     [&] { return windows::get_mpv_property(*player, name, format); });
    });
    commands.implement("mpv", "zoomPan", [player](double zoom, double x, double y) {
        return zoom_and_pan(*player, zoom, x, y);
    });
}

// While mpv closes a film it answers at once, also where the disk does not. Else it may hang.
bool is_leaving_film(windows::PlayerState& player) {
    bool is_leaving = false;
    const auto calls = windows::lock_mpv_calls(player);
    if (calls)
        (*calls)->get("playback-abort", MPV_FORMAT_FLAG,
                      [&](const void* value) { is_leaving = *static_cast<const int*>(value) != 0; });
    return is_leaving;
}

void set_private_media(windows::PlayerState& player, media::PrivateMediaList list) {
    if (list == media::private_media()) return;
    windows::close_left_places([&] { return is_leaving_film(player); });
    media::set_private_media(std::move(list));
    // mpv's log may already name a film that is private only now.
    if (media::may_have_opened_private_media()) home::note_private_film();
    windows::judge_open_places();
}

void add_privacy_command(Commands& commands, const Player& player) {
    commands.implement("mpv", "setPrivatePaths",
                       [player](std::vector<std::string> paths, bool all, std::vector<std::string> allowed,
                                bool links, std::string torrent_root) {
                           set_private_media(*player, {std::move(paths), all, std::move(allowed), links,
                                                       std::move(torrent_root)});
                       });
}

void add_picture_commands(Commands& commands, const Player& player) {
    commands.implement("mpv", "layerRoute", [player] {
        return player->route == windows::OutputRoute::ux_layer ||
               player->route == windows::OutputRoute::layer;
    });
    commands.implement("mpv", "picturePresents",
                       [player] { return player->picture.picture_present_count.load(); });
    commands.implement("mpv", "windowHdr", [player] {
        const auto display = player->display.get();
        return display && display->hdr;
    });
}

}  // namespace

void add_playback_commands(Commands& commands, const Player& player) {
    add_core_commands(commands, player);
    add_control_commands(commands, player);
    add_privacy_command(commands, player);
    add_picture_commands(commands, player);
}

}  // namespace qv::commands
