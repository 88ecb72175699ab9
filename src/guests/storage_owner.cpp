#include "src/guests/storage_owner.h"

namespace qv::guests {

Result<platform::FileLock> claim_storage_owner(const std::filesystem::path& data_folder, StorageClaim claim) {
    const auto file = data_folder / "storage.owner";
    return claim == StorageClaim::exclusive ? platform::FileLock::try_exclusive(file)
                                            : platform::FileLock::try_shared(file);
}

}  // namespace qv::guests
