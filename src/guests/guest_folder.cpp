#include "src/guests/guest_folder.h"

#include <fmt/core.h>

#include <chrono>
#include <limits>

#include "base/digest.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/paths.h"
#include "platform/program.h"
#include "platform/retry.h"
#include "src/home/folders.h"

namespace qv::guests {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using platform::log_line;

constexpr const char* pid_file = "guest.pid";

fs::path lock_file(const fs::path& guest_folder, std::int64_t process) {
    return guest_folder / fmt::format("guest.{}.lock", process);
}

bool is_guest_folder(const fs::path& path) {
    return parse_hex<8>(path.filename().native()) && platform::is_folder(path, platform::Links::keep);
}

bool runs(std::int64_t process) {
    return process >= 1 && process <= std::numeric_limits<std::uint32_t>::max() &&
           !platform::wait_for_process(static_cast<std::uint32_t>(process), 0s);
}

// Also when its age cannot be read, or lies in the future.
bool is_young(const fs::path& path) {
    const auto info = platform::file_info(path, platform::Links::keep);
    return !info || std::chrono::system_clock::now() - info->modified < 60s;
}

bool is_used_by(const fs::path& guest_folder, std::int64_t process) {
    const fs::path lock = lock_file(guest_folder, process);
    if (platform::path_exists(lock)) {
        // A lock that cannot be asked about, on a network share for instance, is not a free one.
        const auto taken = platform::FileLock::try_shared(lock);
        if (taken) return false;
        if (taken.error().kind() == ErrorKind::busy) return true;
    }
    return runs(process) || is_young(guest_folder / pid_file);
}

bool in_use(const fs::path& guest_folder) {
    const auto process = read_guest_pid(guest_folder);
    if (!process) return is_young(guest_folder);
    if (is_used_by(guest_folder, *process)) return true;
    // A player that opens a window, or restarts, names that process in its place: it may have done so just
    // now.
    const auto successor = read_guest_pid(guest_folder);
    return successor && *successor != *process && is_used_by(guest_folder, *successor);
}

}  // namespace

fs::path guest_root_dir() {
    if (auto root = platform::environment_bytes("QV_GUEST_ROOT")) return *std::move(root);
    return home::resolve_cache_dir() / "guests";
}

Result<> write_guest_pid_file(const fs::path& guest_folder, std::uint32_t process) {
    // The id means nothing after a power cut.
    return platform::replace_file(guest_folder / pid_file, std::to_string(process), {.durable = false});
}

std::optional<std::int64_t> read_guest_pid(const fs::path& guest_folder) {
    const auto text = platform::read_file(guest_folder / pid_file, 1024);
    return text ? parse_number<std::int64_t>(trim(*text)) : std::nullopt;
}

Result<platform::FileLock> lock_guest_folder(const fs::path& guest_folder) {
    // Locked before it gets its name: a sweep must never find it free.
    const fs::path file = lock_file(guest_folder, platform::process_id());
    const fs::path unnamed = fs::path(file).concat(".new");
    QV_TRY(auto lock, platform::FileLock::try_exclusive(unnamed));
    QV_TRY(platform::rename_path(unnamed, file));
    return lock;
}

void sweep_ended_guest_folders(const fs::path& root) {
    for (const auto& entry : platform::readable_entries(root)) {
        if (!is_guest_folder(entry.path) || in_use(entry.path)) continue;
        const auto removed = platform::remove_tree(entry.path);
        log_line("[guest] swept the folder of a window that ended ({}): {}", entry.name(),
                 removed ? "done" : removed.error().message());
    }
}

void leave_guest_folder(const fs::path& guest_folder) {
    if (is_guest_folder(guest_folder) && platform::same_path(guest_folder.parent_path(), guest_root_dir()) &&
        read_guest_pid(guest_folder) == platform::process_id()) {
        static_cast<void>(platform::remove_tree(guest_folder));  // what stays is left to the next sweep
    }
}

void watch_guest_window(const platform::Process& window, const fs::path& guest_folder) {
    window.wait();
    std::int64_t last = window.id();
    for (auto next = read_guest_pid(guest_folder); next && *next != last && runs(*next);
         next = read_guest_pid(guest_folder)) {
        last = *next;
        platform::wait_for_process(static_cast<std::uint32_t>(last), platform::Deadline::never());
    }
    // Programs that the window had started may need a moment to end, and still write there.
    // The line below reports what stays.
    static_cast<void>(platform::retry(
        {.max_attempts = 7, .pause = 100ms, .factor = 2}, [&] { return platform::remove_tree(guest_folder); },
        [](const Error& error) { return error.kind() != ErrorKind::not_found; }));
    log_line("[guest] the window of pid {} ended; its folder {}", window.id(),
             platform::path_exists(guest_folder) ? "is left to the next sweep" : "is removed");
}

}  // namespace qv::guests
