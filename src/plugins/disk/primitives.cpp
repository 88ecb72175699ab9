#include "src/plugins/disk/primitives.h"

#include <fmt/core.h>

#include "platform/files.h"
#include "platform/log.h"
#include "platform/random.h"
#include "platform/retry.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

constexpr platform::RetryPolicy while_busy{.max_attempts = 10, .pause = std::chrono::milliseconds(50)};

template <class Operation>
auto with_retry(const Operation& operation) {
    return platform::retry(while_busy, operation,
                           [](const Error& error) { return error.kind() == ErrorKind::busy; });
}

Result<platform::FileLock> or_held_for(std::chrono::seconds timeout, Result<platform::FileLock> lock) {
    if (lock || lock.error().kind() != ErrorKind::busy) return lock;
    return fail(fmt::format("another process has held the lock for over {}s", timeout.count()),
                ErrorKind::busy);
}

fs::path sibling_path_with_prefix(const fs::path& path, std::string_view prefix) {
    return path.parent_path() / fmt::format("{}{}-{:x}", prefix, path.filename().native(),
                                            platform::random_number<std::uint32_t>());
}

}  // namespace

Result<platform::FileLock> lock_file_with_deadline(const fs::path& file, std::chrono::seconds timeout) {
    QV_TRY(platform::create_folders(file.parent_path()));
    return or_held_for(timeout, platform::FileLock::exclusive_before(file, timeout));
}

Result<platform::FileLock> lock_file_in_turn(const fs::path& file, const fs::path& turn,
                                             std::chrono::seconds timeout) {
    QV_TRY(platform::create_folders(file.parent_path()));
    return or_held_for(timeout, platform::FileLock::exclusive_in_turn(file, turn, timeout));
}

Result<std::optional<std::string>> read_file_with_retry(const fs::path& file) {
    auto content = with_retry([&] { return platform::read_file(file); });
    if (!content && content.error().kind() == ErrorKind::not_found) return std::nullopt;
    return content;
}

Result<> write_file_atomically(const fs::path& file, ByteView content) {
    QV_TRY(platform::create_folders(file.parent_path()));
    return with_retry([&] { return platform::replace_file(file, content); });
}

Result<> rename_with_retry(const fs::path& from, const fs::path& to) {
    return with_retry([&] { return platform::rename_path(from, to); });
}

Result<> put_broken_file_aside(const fs::path& file) {
    return rename_with_retry(file, file.native() + ".broken");
}

Result<bool> move_aside_with_retry(const fs::path& path, std::string_view prefix) {
    const auto moved = rename_with_retry(path, sibling_path_with_prefix(path, prefix));
    if (!moved && moved.error().kind() != ErrorKind::not_found) return fail(moved.error());
    return moved.has_value();
}

Result<> create_removed_marker(const fs::path& path) {
    return platform::create_folder(sibling_path_with_prefix(path, removed_prefix));
}

std::vector<RemovedEntry> list_removed_entries(const fs::path& folder) {
    std::vector<RemovedEntry> removed;
    for (const platform::FolderEntry& entry : platform::readable_entries(folder)) {
        const std::string name = entry.name();
        if (!name.starts_with(removed_prefix)) continue;
        const std::string rest = name.substr(removed_prefix.size());
        if (rest.contains('-')) removed.push_back({rest.substr(0, rest.rfind('-')), entry.path});
    }
    return removed;
}

void sweep_removed_entries(const fs::path& folder) {
    for (const RemovedEntry& entry : list_removed_entries(folder)) discard(entry.path);
}

void discard(const fs::path& path) {
    if (const auto removed = platform::remove_tree(path); !removed) {
        platform::log_debug("plugins", "{} stays for now: {}", path.native(), removed.error().message());
    }
}

}  // namespace qv::plugins
