#include "src/home/logs/updater_log.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/program.h"
#include "platform/updater/installation.h"
#include "src/home/folders.h"

namespace qv::home {

void append_update_log(std::string_view text) {
    const std::int64_t now = platform::unix_ms();
    const auto line =
        fmt::format("{}.{:03} pid {} {}\n", now / 1000, now % 1000, platform::process_id(), text);
    const auto folder = resolve_data_dir();
    // A diary must not stop an update, and an installer's hook has no other log to complain to.
    static_cast<void>(platform::create_folders(folder, platform::Access::owner_only));
    static_cast<void>(platform::append_to_file(folder / "updater.log", line));  // as above
}

void route_updater_records() {
    platform::route_log_records(platform::updater_log_target,
                                [](platform::LogLevel level, std::string_view message) {
                                    append_update_log(fmt::format("{} {} {}", platform::updater_log_target,
                                                                  platform::log_level_word(level), message));
                                });
}

}  // namespace qv::home
