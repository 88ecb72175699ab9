#include "src/commands/player/log_commands.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <utility>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/logs/shown_logs.h"

namespace qv::commands {
namespace {

Result<std::string> mpv_log_path() {
    const std::filesystem::path folder = home::mpv_log_folder();
    QV_TRY(with_context(platform::create_folders(folder), "cannot create " + path_text(folder)));
    home::rotate_mpv_log();
    return path_text(folder / "mpv.log");
}

Json mpv_log_tail() {
    auto log = home::show_mpv_log();
    if (!log) return {};
    const std::size_t shown = log->tail.text.size();
    JsonObject answer{{"source", log->own ? "player" : "mpv.conf"},
                      {"tail", std::move(log->tail.text)},
                      {"total", log->tail.total},
                      {"shown", shown}};
    if (log->withheld) {
        answer.append("withheld", "a plugin's film was opened: a log of the viewer's own is not read");
    }
    return answer;
}

JsonArray lines_of(std::string_view text) {
    JsonArray lines;
    while (!text.empty()) lines.emplace_back(take_line(text));
    return lines;
}

JsonObject player_log_tail() {
    const auto log = home::show_player_log();
    const char* capture = "file quorvane.log";
    if (!log) {
        capture = log.error().kind() == ErrorKind::not_found
                      ? "not collected: stderr is a terminal or a pipe in this run"
                      : "file quorvane.log could not be read";
    }
    return {{"lines", log ? lines_of(log->text) : JsonArray()}, {"dropped", 0}, {"capture", capture}};
}

void add_verbose_commands(Commands& commands) {
    // Both commands run on the script's thread, so the time needs no lock.
    auto since = std::make_shared<std::int64_t>(0);
    const auto state = [since] {
        const bool verbose = platform::debug_log_enabled();
        return JsonObject{
            {"verbose", verbose}, {"since", verbose ? Json(*since) : Json()}, {"from_env", false}};
    };
    commands.implement("mpv", "debugLogState", state);
    commands.implement("mpv", "debugLogSet", [since, state](bool on) {
        if (on && !platform::debug_log_enabled()) *since = platform::unix_ms();
        platform::set_debug_log_enabled(on);
        return state();
    });
}

}  // namespace

void add_log_commands(Commands& commands) {
    add_verbose_commands(commands);
    commands.implement("mpv", "mpvLogPath", mpv_log_path);
    commands.implement("mpv", "diagMpvTail", mpv_log_tail);
    commands.implement("mpv", "diagNativeTail", player_log_tail);
    commands.implement("mpv", "diagLogFile", []() -> Json {
        const auto log = home::log_to_open();
        return log ? Json(path_text(*log)) : Json();
    });
}

}  // namespace qv::commands
