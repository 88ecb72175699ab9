// The other media players on this machine, so that the interface can offer to take over from them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "src/commands/registry/commands.h"

namespace qv::system {

struct DetectedPlayer {
    std::string id;  // "mpv", "vlc", "mpc" or "potplayer"
    bool installed = false;
    bool opens_video = false;         // the desktop opens mkv or mp4 with it
    std::optional<std::string> icon;  // a PNG as a data URL

    static constexpr JsonField json[] = {
        json_field<&DetectedPlayer::id>("id"),
        json_field<&DetectedPlayer::installed>("installed"),
        json_field<&DetectedPlayer::opens_video>("opensVideo"),
        json_field<&DetectedPlayer::icon>("icon"),
    };
};

// Those that are installed or open video, in a fixed order. Only reads, and blocks on the disk.
std::vector<DetectedPlayer> detect_default_players();

// `detectPlayers` of the module "mpv".
void add_other_player_commands(commands::Commands& commands);

}  // namespace qv::system
