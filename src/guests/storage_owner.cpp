#include "src/guests/storage_owner.h"

#include <chrono>

namespace qv::guests {

namespace {
constexpr std::chrono::seconds shared_claim_timeout{2};  // the viewer waits for a window

std::filesystem::path file_in(const std::filesystem::path& data_folder) {
    return data_folder / "storage.owner";
}
}  // namespace

Result<platform::FileLock> claim_storage_owner(const std::filesystem::path& data_folder, StorageClaim claim) {
    const auto file = file_in(data_folder);
    return claim == StorageClaim::exclusive ? platform::FileLock::try_exclusive(file)
                                            : platform::FileLock::shared_before(file, shared_claim_timeout);
}

bool player_runs_in(const std::filesystem::path& data_folder) {
    return platform::FileLock::is_shared(file_in(data_folder));
}

}  // namespace qv::guests
