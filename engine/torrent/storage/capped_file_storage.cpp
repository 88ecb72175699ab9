#include "engine/torrent/storage/capped_file_storage.h"

#include <vector>

#include "engine/torrent/storage/disk_storage.h"
#include "engine/torrent/storage/file_table.h"

namespace qv::engine {
namespace {

namespace fs = std::filesystem;
using Slot = std::shared_ptr<OpenedFile>;

class CappedFileStorage final : public DiskStorage {
public:
    CappedFileStorage(fs::path output_folder, std::shared_ptr<OpenFileLimiter> limiter)
        : output_folder_(std::move(output_folder)), limiter_(std::move(limiter)) {}

    Result<> init(std::span<const TorrentFile> files, bool allow_overwrite) override {
        std::vector<Slot> created(files.size());
        for (std::size_t i = 0; i < files.size(); ++i) {
            if (files[i].attributes.padding) continue;
            const fs::path path = output_folder_ / files[i].relative_path;
            QV_TRY(create_torrent_file(path, allow_overwrite,
                                       "error creating a new file (allow_overwrite = false)"));
            created[i] = std::make_shared<OpenedFile>(path);
        }
        files_.fill(std::move(created));
        return {};
    }

    Result<> remove_file(std::size_t file, const fs::path& relative_path) override {
        files_.with_slot(file, [](const Slot* slot) {
            if (slot != nullptr && *slot) (*slot)->close();
        });
        return platform::remove_file(output_folder_ / relative_path);
    }
    Result<> remove_directory_if_empty(const fs::path& relative_path) override {
        QV_TRY(remove_folder_if_empty(output_folder_ / relative_path));
        return {};
    }

    std::shared_ptr<TorrentStorage> take() override {
        auto successor = std::make_shared<CappedFileStorage>(output_folder_, limiter_);
        successor->files_.fill(files_.take());
        return successor;
    }

private:
    Result<> access(std::size_t file, const FileOperation& operation) override {
        return files_.with_slot(file, [&](const Slot* slot) -> Result<> {
            if (files_.is_taken()) return fail("this storage has been taken over");
            if (slot == nullptr) return fail("no such file");
            if (!*slot) return fail("bug: this torrent entry is padding and has no file");
            return (*slot)->access(*limiter_, operation);
        });
    }

    const fs::path output_folder_;
    const std::shared_ptr<OpenFileLimiter> limiter_;
    FileTable<Slot> files_;
};

}  // namespace

std::shared_ptr<TorrentStorage> CappedFileStorageFactory::create(fs::path output_folder) const {
    return std::make_shared<CappedFileStorage>(std::move(output_folder), limiter_);
}

}  // namespace qv::engine
