// A storage with the same sparse files as filesystem_storage.h, which opens them only when they are used and
// keeps few of them open, however many torrents and files there are.
//
//     const auto limiter = std::make_shared<OpenFileLimiter>();       // one for the whole process
//     options.default_storage_factory = std::make_shared<CappedFileStorageFactory>(limiter);
#pragma once

#include <memory>

#include "engine/torrent/storage/open_file_limiter.h"
#include "engine/torrent/storage/torrent_storage.h"

namespace qv::engine {

class CappedFileStorageFactory final : public StorageFactory {
public:
    explicit CappedFileStorageFactory(std::shared_ptr<OpenFileLimiter> limiter)
        : limiter_(std::move(limiter)) {}

    std::shared_ptr<TorrentStorage> create(std::filesystem::path output_folder) const override;
    bool is_filesystem_storage() const override { return true; }

private:
    std::shared_ptr<OpenFileLimiter> limiter_;
};

}  // namespace qv::engine
