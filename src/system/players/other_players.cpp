#include "src/system/players/other_players.h"

#include <algorithm>

#include "base/text.h"
#include "platform/desktop_programs.h"
#include "src/system/players/player_icon.h"

namespace qv::system {

namespace {

using platform::DesktopProgram;

struct KnownPlayer {
    std::string_view id;
    std::vector<std::string_view> program_names;
    std::vector<std::string_view> id_fragments;  // of a desktop entry's id, in lower case
};

std::vector<KnownPlayer> known_players() {
    return {
        {"mpv", {"mpv", "mpvnet"}, {"mpv"}},
        {"vlc", {"vlc"}, {"vlc"}},
        {"mpc", {"mpc-hc64", "mpc-hc", "mpc-be64", "mpc-be"}, {"mpc-hc", "mplayerc", "mpc-be"}},
        {"potplayer", {"potplayermini64", "potplayermini"}, {"potplayer"}},
    };
}

// A Flatpak is started through a launcher, and bears its name at the end of its id: "org.videolan.VLC".
bool is_named(const DesktopProgram& program, std::string_view name) {
    return equals_ignoring_ascii_case(program.program.filename().native(), name) ||
           equals_ignoring_ascii_case(std::string_view(program.id).substr(program.id.rfind('.') + 1), name);
}

// Shortcuts that people make for themselves start the same program, often without an icon.
const DesktopProgram* find_installation(const KnownPlayer& player,
                                        const std::vector<DesktopProgram>& programs) {
    const DesktopProgram* found = nullptr;
    for (const std::string_view name : player.program_names) {
        for (const DesktopProgram& program : programs) {
            if (is_named(program, name) && (!found || found->icon.empty())) found = &program;
        }
    }
    return found;
}

// The id of the first player that the entry stands for; empty when there is none.
std::string_view player_behind(const DesktopProgram& program, const std::vector<KnownPlayer>& players) {
    const std::string id = ascii_lower(program.id);
    for (const KnownPlayer& player : players) {
        if (std::ranges::any_of(player.id_fragments, [&](auto part) { return id.contains(part); }) ||
            std::ranges::any_of(player.program_names, [&](auto name) { return is_named(program, name); })) {
            return player.id;
        }
    }
    return {};
}

}  // namespace

std::vector<DetectedPlayer> detect_default_players() {
    const auto players = known_players();
    const auto desktop = platform::read_desktop_programs({"mkv", "mp4"});
    std::vector<DetectedPlayer> detected;
    for (const KnownPlayer& player : players) {
        const DesktopProgram* installation = find_installation(player, desktop.installed);
        const auto opener = std::ranges::find_if(desktop.openers, [&](const auto& one) {
            return player_behind(one.second, players) == player.id;
        });
        const bool opens_video = opener != desktop.openers.end();
        if (!installation && !opens_video) continue;
        detected.push_back({.id = std::string(player.id),
                            .installed = installation != nullptr,
                            .opens_video = opens_video,
                            .icon = icon_data_url(installation ? installation->icon : opener->second.icon)});
    }
    return detected;
}

void add_other_player_commands(commands::Commands& commands) {
    commands.implement("mpv", "detectPlayers", [] {
        return Json(JsonObject{{"players", to_json(detect_default_players())}});
    });
}

}  // namespace qv::system
