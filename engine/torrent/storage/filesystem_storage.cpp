#include "engine/torrent/storage/filesystem_storage.h"

#include <vector>

#include "base/text.h"
#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/storage/disk_storage.h"
#include "engine/torrent/storage/file_table.h"
#include "net/shared_file.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

namespace fs = std::filesystem;
using Slot = net::SharedFile;

class FilesystemStorage final : public DiskStorage {
public:
    explicit FilesystemStorage(fs::path output_folder) : output_folder_(std::move(output_folder)) {}

    Result<> init(std::span<const TorrentFile> files, bool allow_overwrite) override {
        std::vector<Slot> opened(files.size());
        for (std::size_t i = 0; i < files.size(); ++i) {
            if (files[i].attributes.padding) continue;
            QV_TRY(auto file,
                   create_torrent_file(output_folder_ / files[i].relative_path, allow_overwrite,
                                       "error creating a new file (because allow_overwrite = false)"));
            opened[i] = net::share_file(std::move(file));
        }
        files_.fill(std::move(opened));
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
        successor->files_.fill(files_.take());
        return successor;
    }

private:
    Result<> access(std::size_t file, const FileOperation& operation) override {
        return files_.with_slot(file, [&](const Slot* slot) -> Result<> {
            if (files_.is_taken()) return fail(EngineError::fs_file_is_none);
            if (slot == nullptr) return fail("no such file");
            if (!*slot) return fail(EngineError::fs_file_is_none);
            return operation(**slot);
        });
    }

    const fs::path output_folder_;
    FileTable<Slot> files_;
};

}  // namespace

std::shared_ptr<TorrentStorage> FilesystemStorageFactory::create(fs::path output_folder) const {
    return std::make_shared<FilesystemStorage>(std::move(output_folder));
}

}  // namespace qv::engine
