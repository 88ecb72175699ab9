#include "engine/torrent/storage/capped_file_storage.h"

#include <atomic>
#include <vector>

#include "engine/torrent/storage/disk_storage.h"

namespace qv::engine {
namespace {

namespace fs = std::filesystem;

class CappedFileStorage final : public DiskStorage {
public:
    CappedFileStorage(fs::path output_folder, std::shared_ptr<OpenFileLimiter> limiter)
        : output_folder_(std::move(output_folder)), limiter_(std::move(limiter)) {}

    Result<> init(std::span<const TorrentFile> files, bool allow_overwrite) override {
        std::vector<std::shared_ptr<OpenedFile>> created(files.size());
        for (std::size_t i = 0; i < files.size(); ++i) {
            if (files[i].attributes.padding) continue;
            const fs::path path = output_folder_ / files[i].relative_path;
            QV_TRY(create_torrent_file(path, allow_overwrite,
                                       "error creating a new file (allow_overwrite = false)"));
            created[i] = std::make_shared<OpenedFile>(path);
        }
        files_ = std::move(created);
        return {};
    }

    Result<> remove_file(std::size_t file, const fs::path& relative_path) override {
        if (const std::shared_lock lock(mutex_); file < files_.size() && files_[file]) files_[file]->close();
        return platform::remove_file(output_folder_ / relative_path);
    }
    Result<> remove_directory_if_empty(const fs::path& relative_path) override {
        QV_TRY(remove_folder_if_empty(output_folder_ / relative_path));
        return {};
    }

    std::shared_ptr<TorrentStorage> take() override {
        auto successor = std::make_shared<CappedFileStorage>(output_folder_, limiter_);
        taken_ = true;  // before the lock, which would let new readers overtake for ever
        const std::unique_lock lock(mutex_);
        successor->files_ = std::exchange(files_, {});
        return successor;
    }

private:
    Result<> access(std::size_t file, const FileOperation& operation) override {
        const std::shared_lock lock(mutex_);
        if (taken_) return fail("this storage has been taken over");
        if (file >= files_.size()) return fail("no such file");
        if (!files_[file]) return fail("bug: this torrent entry is padding and has no file");
        return files_[file]->access(*limiter_, operation);
    }

    const fs::path output_folder_;
    const std::shared_ptr<OpenFileLimiter> limiter_;
    std::atomic<bool> taken_ = false;
    std::shared_mutex mutex_;                         // shared for the duration of a read or write
    std::vector<std::shared_ptr<OpenedFile>> files_;  // null for padding
};

}  // namespace

std::shared_ptr<TorrentStorage> CappedFileStorageFactory::create(fs::path output_folder) const {
    return std::make_shared<CappedFileStorage>(std::move(output_folder), limiter_);
}

}  // namespace qv::engine
