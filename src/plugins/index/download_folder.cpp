#include "src/plugins/index/download_folder.h"

#include <fmt/core.h>

#include "base/text.h"
#include "platform/files.h"
#include "platform/random.h"
#include "src/plugins/disk/primitives.h"

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view owner_name = ".owner";
constexpr std::string_view sweep_name = ".sweep";
constexpr std::chrono::seconds sweep_lock_timeout{2};

std::vector<platform::FolderEntry> entries_except(const fs::path& folder, std::string_view name) {
    auto entries = platform::readable_entries(folder);
    std::erase_if(entries, [&](const platform::FolderEntry& entry) { return entry.name() == name; });
    return entries;
}

}  // namespace

Result<fs::path> DownloadFolder::claim() {
    if (!owner_) QV_TRY(with_context(make_own_folder(), path_text(root_)));
    return own_;
}

void DownloadFolder::sweep() {
    if (!claim()) return;
    const auto marker = lock_sweep_marker();
    if (!marker) return;
    for (const platform::FolderEntry& entry : entries_except(own_, owner_name)) discard(entry.path);
    for (const platform::FolderEntry& entry : entries_except(root_, sweep_name)) {
        const bool has_no_owner = !entry.is(platform::FileKind::folder) ||
                                  platform::FileLock::try_exclusive(entry.path / owner_name).has_value();
        if (has_no_owner) discard(entry.path);
    }
}

Result<platform::FileLock> DownloadFolder::lock_sweep_marker() const {
    return lock_file_with_deadline(root_ / sweep_name, sweep_lock_timeout);
}

Result<> DownloadFolder::make_own_folder() {
    QV_TRY(const platform::FileLock marker, lock_sweep_marker());
    own_ = root_ / fmt::format("{:016x}", platform::random_number<std::uint64_t>());
    QV_TRY(platform::create_folder(own_));
    auto owner = platform::FileLock::exclusive(own_ / owner_name);
    if (!owner) discard(own_);
    QV_TRY(owner_, std::move(owner));
    return {};
}

}  // namespace qv::plugins
