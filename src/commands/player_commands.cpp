#include "src/commands/player_commands.h"

#include <fmt/format.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/log.h"
#include "src/home/folders.h"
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

void add_log_commands(Commands& commands) {
    // Both commands run on the script's thread, so the time needs no lock.
    auto since = std::make_shared<std::int64_t>(0);
    const auto state = [since] {
        const bool verbose = platform::verbose_logging();
        return JsonObject{
            {"verbose", verbose}, {"since", verbose ? Json(*since) : Json()}, {"from_env", false}};
    };
    commands.implement("mpv", "debugLogState", state);
    commands.implement("mpv", "debugLogSet", [since, state](bool on) {
        if (on && !platform::verbose_logging()) {
            const auto now = std::chrono::system_clock::now().time_since_epoch();
            *since = std::max<std::int64_t>(0, std::chrono::floor<std::chrono::milliseconds>(now).count());
        }
        platform::set_verbose_logging(on);
        return state();
    });
}

// Gives the path of a folder that is there from now on.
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
                       [] { return make_folder(home::resolve_data_dir() / "screenshots"); });
    commands.implement("mpv", "screenshotClipPath", []() -> Result<std::string> {
        QV_TRY(const fs::path folder, platform::temporary_folder());
        return path_text(folder / "qvui-clipboard.png");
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

}  // namespace

void add_player_commands(Commands& commands, Launch launch) {
    add_launch_commands(commands, std::move(launch));
    add_log_commands(commands);
    add_folder_commands(commands);
    // Interfaces tell what plays; nothing outside of the player shows it.
    commands.implement("mpv", "nowPlayingStart", [] {});
    commands.implement("mpv", "nowPlayingSet", [](Json) {});
}

}  // namespace qv::commands
