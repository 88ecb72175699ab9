#include "src/home/logs/log_redirection.h"

#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "platform/program.h"
#include "src/home/folders.h"

namespace qv::home {

namespace {

std::optional<std::filesystem::path>& the_log_file() {
    static auto& path = *new std::optional<std::filesystem::path>;
    return path;
}

}  // namespace

void redirect_log() {
    const auto folder = resolve_data_dir();
    static_cast<void>(
        platform::create_folders(folder));  // opening the log fails then, and all stays as it was
    const auto [log, last_log] = player_logs();

    // Whoever moved the old log away holds this lock to its end. It lies on a file of its own, because a
    // lock on the log itself would move away with it.
    if (auto writer = platform::FileLock::try_exclusive(folder / "quorvane.log.lock")) {
        static auto& held = *new std::optional<platform::FileLock>;
        held = *std::move(writer);
        // There may be no old log; one that cannot be moved is added to.
        static_cast<void>(platform::rename_path(log, last_log));
    }
    const auto file = platform::File::open(log, platform::OpenFor::creating);
    if (file && platform::send_output_to(*file)) the_log_file() = log;
}

std::array<std::filesystem::path, 2> player_logs() {
    const auto folder = resolve_data_dir();
    return {folder / "quorvane.log", folder / "quorvane.prev.log"};
}

const std::optional<std::filesystem::path>& log_file_path() { return the_log_file(); }

}  // namespace qv::home
