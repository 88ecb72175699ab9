#include "src/system/import_v1/staging.h"

#include <fmt/core.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/threads.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;
using std::chrono::system_clock;

constexpr std::string_view root_name = "import";
constexpr milliseconds max_age = std::chrono::minutes(10);

std::uint64_t stamp_of(system_clock::time_point time) {
    return static_cast<std::uint64_t>(platform::unix_ms(time));
}

bool is_stale(std::string_view name, system_clock::time_point now) {
    const auto stamp = parse_number<std::uint64_t>(name.substr(0, name.find('-')));
    return stamp && *stamp < stamp_of(now - max_age);
}

Result<> create_private_folders(const fs::path& folder) {
    return with_context(platform::create_folders(folder, platform::Access::owner_only),
                        "cannot create " + path_text(folder));
}

Result<std::vector<WebStorageEntry>> copy_and_read(const fs::path& storage, const fs::path& copy) {
    QV_TRY(create_private_folders(copy));
    QV_TRY(const auto entries,
           with_context(platform::list_folder(storage), "cannot read " + path_text(storage)));
    for (const platform::FolderEntry& entry : entries) {
        if (!entry.is(platform::FileKind::file) || entry.name() == "LOCK") continue;
        QV_TRY(with_context(platform::copy_plain_file(entry.path, copy / entry.name()),
                            "cannot copy " + path_text(entry.path)));
    }
    return read_webview_local_storage(copy);
}

Result<std::vector<WebStorageEntry>> read_largest(const std::vector<fs::path>& storages,
                                                  const fs::path& folder) {
    std::vector<WebStorageEntry> largest;
    std::optional<Error> last_error;
    for (std::size_t index = 0; index < storages.size(); ++index) {
        auto entries = copy_and_read(storages[index], folder / std::to_string(index));
        if (!entries) {
            last_error = entries.error();
        } else if (entries->size() > largest.size()) {
            largest = *std::move(entries);
        }
    }
    if (largest.empty() && last_error) return fail(*last_error);
    return largest;
}

}  // namespace

ImportStaging::ImportStaging(const fs::path& data_folder) : root_(data_folder / root_name) {}

Result<fs::path> ImportStaging::make_folder() {
    // What stays is swept at a later start.
    std::call_once(cleared_, [this] { static_cast<void>(platform::remove_tree(root_)); });
    fs::path folder = root_ / fmt::format("{}-{}", stamp_of(system_clock::now()), readings_++);
    QV_TRY(create_private_folders(folder));
    return folder;
}

Result<std::vector<WebStorageEntry>> ImportStaging::read_previous_web_storage(const PreviousVersion& copy) {
    QV_TRY(const fs::path folder, make_folder());
    auto entries = read_largest(copy.storage_dirs, folder);
    // The copies may have filled the disk, on which the player has to save what it imports.
    static_cast<void>(platform::remove_tree(folder));  // what stays is swept at a later start
    return entries;
}

void sweep_import_staging(const fs::path& data_folder, system_clock::time_point now) {
    const fs::path root = data_folder / root_name;
    for (const platform::FolderEntry& entry : platform::readable_entries(root)) {
        // The next start tries again.
        if (is_stale(entry.name(), now)) static_cast<void>(platform::remove_tree(entry.path));
    }
    static_cast<void>(platform::remove_empty_folder(root));  // fails while a reading is left
}

void sweep_import_staging_in_background(const fs::path& data_folder) {
    if (!platform::is_folder(data_folder / root_name)) return;
    const auto started = platform::start_detached_thread(
        "import-sweep", [data_folder] { sweep_import_staging(data_folder, system_clock::now()); });
    if (!started) platform::log_line("[import] old copies are not swept: {}", started.error().message());
}

}  // namespace qv::system
