#include "engine/torrent/storage/filesystem_storage.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <vector>

#include "base/text.h"
#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/storage/disk_storage.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

namespace fs = std::filesystem;

class FilesystemStorage final : public DiskStorage {
public:
    explicit FilesystemStorage(fs::path output_folder) : output_folder_(std::move(output_folder)) {}

    Result<> init(std::span<const TorrentFile> files, bool allow_overwrite) override {
        std::vector<std::optional<platform::File>> opened(files.size());
        for (std::size_t i = 0; i < files.size(); ++i) {
            if (files[i].attributes.padding) continue;
            QV_TRY(opened[i],
                   create_torrent_file(output_folder_ / files[i].relative_path, allow_overwrite,
                                       "error creating a new file (because allow_overwrite = false)"));
        }
        files_ = std::move(opened);
        return {};
    }

    Result<> remove_file(std::size_t /*file*/, const fs::path& relative_path) override {
        return platform::remove_file(output_folder_ / relative_path);
    }
    Result<> remove_directory_if_empty(const fs::path& relative_path) override {
        const fs::path path = output_folder_ / relative_path;
        QV_TRY(const bool removed, remove_folder_if_empty(path));
        if (!removed) {
            platform::log_warn(storage_log_target, "did not remove {} as it was not empty",
                               qv::quoted(path.native()));
        }
        return {};
    }

    std::shared_ptr<TorrentStorage> take() override {
        auto successor = std::make_shared<FilesystemStorage>(output_folder_);
        taken_ = true;  // before the lock, which would let new readers overtake for ever
        const std::unique_lock lock(mutex_);
        successor->files_ = std::exchange(files_, {});
        return successor;
    }

private:
    Result<> access(std::size_t file, const FileOperation& operation) override {
        const std::shared_lock lock(mutex_);
        if (taken_) return fail(EngineError::fs_file_is_none);
        if (file >= files_.size()) return fail("no such file");
        if (!files_[file]) return fail(EngineError::fs_file_is_none);
        return operation(*files_[file]);
    }

    const fs::path output_folder_;
    std::atomic<bool> taken_ = false;
    std::shared_mutex mutex_;                           // shared for the duration of a read or write
    std::vector<std::optional<platform::File>> files_;  // nothing for padding
};

}  // namespace

std::shared_ptr<TorrentStorage> FilesystemStorageFactory::create(fs::path output_folder) const {
    return std::make_shared<FilesystemStorage>(std::move(output_folder));
}

}  // namespace qv::engine
