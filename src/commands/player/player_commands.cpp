#include "src/commands/player/player_commands.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "host/module.h"
#include "platform/accent.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "src/home/clipboard_picture.h"
#include "src/home/folders.h"
#include "src/home/mpv_conf.h"
#include "src/home/switches.h"

namespace qv::commands {
namespace {

namespace fs = std::filesystem;

void add_launch_commands(Commands& commands, Launch launch) {
    commands.implement("mpv", "startedWithFile", [started = !launch.sources.empty()] { return started; });
    commands.implement("mpv", "takePendingFiles", [sources = std::move(launch.sources)]() mutable {
        return std::exchange(sources, {});
    });
    commands.implement("mpv", "takeFullscreenRequest",
                       [wanted = launch.fullscreen]() mutable { return std::exchange(wanted, false); });
    commands.implement("mpv", "hidden", [] { return home::switch_is_on("QVUI_HIDDEN"); });
    commands.implement("mpv", "isGuest", [] { return home::guest_dir_env_is_set(); });
    commands.implement("mpv", "guestIndex", [] {
        return parse_number<std::uint32_t>(platform::environment_text("QV_GUEST_INDEX").value_or(""))
            .value_or(0);
    });
}

void add_conf_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player) {
    commands.implement("mpv", "userMpvConf", [player]() -> Result<Json> {
        // However long it takes: a proxy may stand there, and where places are kept.
        const auto explanation = player->window.load()->explain_wait(
            "Still starting: the disk or server with mpv.conf is slow to answer");
        QV_TRY(const auto conf, home::read_mpv_conf());
        JsonArray options;
        for (const auto& [key, value] : conf.options) options.push_back(JsonArray{key, value});
        return JsonObject{{"path", path_text(conf.file)}, {"options", std::move(options)}};
    });
    commands.implement("mpv", "mpvConfSet", [](std::string key, Json value) {
        std::optional<std::string> text;
        if (!value.is_null()) text = value.is_text() ? value.text() : write_json(value);
        return home::set_mpv_conf_key(key, text);
    });
}

// Returns the path of a folder that is there from now on.
Result<std::string> make_folder(const fs::path& folder) {
    QV_TRY(platform::create_folders(folder));
    return path_text(folder);
}

void add_folder_commands(Commands& commands) {
    commands.implement("mpv", "resourceDir", [] { return path_text(home::resolve_resources_dir()); });
    commands.implement("mpv", "dataDir", [] { return path_text(home::resolve_data_dir()); });
    commands.implement("mpv", "portableState", [] {
        const bool portable = home::portable_root().has_value();
        return JsonObject{{"portable", portable},
                          {"installed", !portable},
                          {"location", path_text(home::resolve_data_dir())}};
    });
    commands.implement("mpv", "screenshotDir",
                       [] { return make_folder(home::resolve_first_player_dir() / "screenshots"); });
    commands.implement("mpv", "screenshotClipPath", []() -> Result<std::string> {
        QV_TRY(const fs::path picture, home::clipboard_picture());
        return path_text(picture);
    });
    commands.implement("mpv", "mpvShaderCacheDir", [] {
        const fs::path folder = home::resolve_cache_dir() / "shaders";
        return with_context(make_folder(folder), "cannot create " + path_text(folder));
    });
    commands.implement("mpv", "thirdPartyNotices", [] {
        const fs::path file = home::resolve_resources_dir() / "THIRD-PARTY-NOTICES.md";
        return with_context(platform::read_file(file), path_text(file));
    });
}

// The first question begins to follow the colour, so its answer is mostly null and the event comes soon
// after.
void add_accent_command(Commands& commands) {
    auto known = std::make_shared<platform::Locked<std::optional<std::string>>>();
    commands.implement("mpv", "systemAccent", [known, follows = false]() mutable {
        if (!std::exchange(follows, true)) {
            const auto followed = platform::follow_accent_color([known](const std::string& color) {
                if (known->get() == color) return;
                known->set(color);
                host::emit_module_event("mpv", "accent", JsonObject{{"color", color}});
            });
            if (!followed)
                platform::log_line("[quorvane] the desktop's accent colour stays unknown: {}",
                                   followed.error().message());
        }
        return known->get();
    });
}

}  // namespace

void add_player_commands(Commands& commands, Launch launch,
                         const std::shared_ptr<windows::PlayerState>& player) {
    add_launch_commands(commands, std::move(launch));
    add_conf_commands(commands, player);
    add_folder_commands(commands);
    add_accent_command(commands);
    // Interfaces tell what plays; nothing outside of the player shows it.
    commands.implement("mpv", "nowPlayingStart", [] {});
    commands.implement("mpv", "nowPlayingSet", [](Json) {});
}

}  // namespace qv::commands
