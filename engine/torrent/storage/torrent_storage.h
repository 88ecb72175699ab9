// Where a torrent's content lies: the interface that the engine reads and writes it through.
//
//     QV_TRY(auto storage, factory.create_and_init(output_folder, info->files, allow_overwrite));
//     QV_TRY(storage->pwrite_all(file_index, offset, bytes));
//
// A storage knows files and offsets; file_ops.h maps pieces and chunks to them. Every operation blocks on the
// disk. After init(), any number of threads may use a storage at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/formats/metainfo.h"

namespace qv::engine {

class TorrentStorage {
public:
    virtual ~TorrentStorage() = default;

    // Creates every file but padding, with the folders above it. A file that exists keeps its content with
    // `allow_overwrite`, and is a failure without. What was created before a failure stays.
    virtual Result<> init(std::span<const TorrentFile> files, bool allow_overwrite) = 0;

    // Fills the whole buffer; "eof" with ErrorKind::unexpected_end when the file is too short.
    virtual Result<> pread_exact(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) = 0;
    virtual Result<> pwrite_all(std::size_t file, std::uint64_t offset, ByteView bytes) = 0;
    // Grows the file, without taking disk space, or shrinks it.
    virtual Result<> ensure_file_length(std::size_t file, std::uint64_t length) = 0;

    // These two work without init(), and after take().
    virtual Result<> remove_file(std::size_t file, const std::filesystem::path& relative_path) = 0;
    virtual Result<> remove_directory_if_empty(const std::filesystem::path& relative_path) = 0;

    // Moves the files into a new storage. It waits for reads and writes that have begun, and later ones fail
    // on this object: whoever still holds it can no longer touch the content.
    virtual std::shared_ptr<TorrentStorage> take() = 0;

    // Called for each piece that has passed its hash check. A failure is only logged.
    virtual Result<> on_piece_completed(std::uint32_t /*piece*/) { return {}; }
};

class StorageFactory {
public:
    virtual ~StorageFactory() = default;

    // A storage without files yet; it does not touch the disk.
    virtual std::shared_ptr<TorrentStorage> create(std::filesystem::path output_folder) const = 0;

    // Whether its storages keep plain files under the output folder, where a later session finds them again.
    virtual bool is_filesystem_storage() const { return false; }

    Result<std::shared_ptr<TorrentStorage>> create_and_init(std::filesystem::path output_folder,
                                                            std::span<const TorrentFile> files,
                                                            bool allow_overwrite) const {
        auto storage = create(std::move(output_folder));
        QV_TRY(storage->init(files, allow_overwrite));
        return storage;
    }
};

}  // namespace qv::engine
