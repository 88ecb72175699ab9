#include "src/system/import_v1/staging.h"

#include <chrono>
#include <optional>
#include <utility>

#include "base/text.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/random.h"
#include "platform/threads.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr std::string_view root_name = "import";
constexpr std::string_view lock_name = "import.lock";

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

Result<std::vector<WebStorageEntry>> read_previous_web_storage(const fs::path& data_folder,
                                                               const PreviousVersion& copy) {
    sweep_import_staging(data_folder);
    // Where there are no locks, nobody sweeps.
    const auto reading = platform::FileLock::shared_before(data_folder / lock_name, 5s);
    const fs::path folder = data_folder / root_name / platform::random_token();
    QV_TRY(create_private_folders(folder));
    auto entries = read_largest(copy.storage_dirs, folder);
    // The copies may have filled the disk, on which the player has to save what it imports.
    static_cast<void>(platform::remove_tree(folder));  // what stays is swept later
    return entries;
}

void sweep_import_staging(const fs::path& data_folder) {
    const fs::path root = data_folder / root_name;
    if (!platform::is_folder(root)) return;
    const auto alone = platform::FileLock::try_exclusive(data_folder / lock_name);
    if (!alone) return;
    static_cast<void>(platform::remove_tree(root));  // the next one tries again
}

void sweep_import_staging_in_background(const fs::path& data_folder) {
    if (!platform::is_folder(data_folder / root_name)) return;
    const auto started =
        platform::start_detached_thread("import-sweep", [data_folder] { sweep_import_staging(data_folder); });
    if (!started) platform::log_line("[import] old copies are not swept: {}", started.error().message());
}

}  // namespace qv::system
