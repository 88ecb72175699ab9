#include "src/guests/storage_hold.h"

#include <utility>

#include "platform/files.h"
#include "platform/log.h"
#include "src/guests/storage_owner.h"
#include "src/guests/waiting_changes.h"

namespace qv::guests {
namespace {

using platform::log_line;

// Puts into the storage what other windows sent and no interface took over. Players that still run in the
// folder do it when they end.
void catch_up(const std::filesystem::path& folder) {
    const auto alone = claim_storage_owner(folder, StorageClaim::exclusive);
    if (!alone) return;
    platform::remove_unfinished_files(folder);
    if (auto saved = save_waiting_changes(folder); !saved) {
        log_line("[guest] changes of other windows still wait for the storage: {}", saved.error().message());
    }
}

}  // namespace

std::unique_ptr<StorageHold> StorageHold::take(const std::filesystem::path& data_folder) {
    static_cast<void>(platform::create_folders(data_folder));  // the claim below fails then, and is logged
    catch_up(data_folder);
    std::optional<platform::FileLock> held;
    if (auto claim = claim_storage_owner(data_folder, StorageClaim::shared)) {
        held = *std::move(claim);
    } else {
        log_line("[guest] the storage file could not be marked as this player's: {}",
                 claim.error().message());
        if (claim.error().kind() == ErrorKind::busy) return nullptr;
    }
    return std::unique_ptr<StorageHold>(new StorageHold(data_folder, std::move(held)));
}

StorageHold::~StorageHold() {
    claim_.reset();
    catch_up(folder_);
}

}  // namespace qv::guests
