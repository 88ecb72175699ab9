#include "src/guests/storage_hold.h"

#include <chrono>
#include <thread>
#include <utility>

#include "platform/files.h"
#include "platform/log.h"
#include "src/guests/storage_owner.h"
#include "src/guests/waiting_changes.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;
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

std::optional<platform::FileLock> claim(const std::filesystem::path& folder) {
    for (int failures = 0;;) {
        auto claim = claim_storage_owner(folder, StorageClaim::shared);
        if (claim) return *std::move(claim);
        if (claim.error().kind() != ErrorKind::busy && ++failures == 100) {
            log_line("[guest] the storage file could not be marked as this player's: {}",
                     claim.error().message());
            return std::nullopt;
        }
        std::this_thread::sleep_for(50ms);
    }
}

}  // namespace

StorageHold::StorageHold(std::filesystem::path data_folder) : folder_(std::move(data_folder)) {
    static_cast<void>(platform::create_folders(folder_));
    catch_up(folder_);
    claim_ = claim(folder_);
}

StorageHold::~StorageHold() {
    claim_.reset();
    catch_up(folder_);
}

}  // namespace qv::guests
