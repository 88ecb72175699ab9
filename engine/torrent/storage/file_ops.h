// Chunks and pieces on top of a storage: a range of the torrent's content is cut at the file boundaries, and
// padding files read as zeros and are never written.
//
// Everything here blocks on the disk. It keeps no state, so any number of threads may use one FileOps.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/formats/bitfield.h"
#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/storage/torrent_storage.h"

namespace qv::engine {

// The part of a range of the content that lies in one file.
struct FileSegment {
    std::size_t file = 0;
    std::uint64_t file_offset = 0;
    std::uint32_t length = 0;
    std::uint32_t range_offset = 0;  // the bytes of the range that come before it
};

// Never an empty segment. The range must lie within the content.
std::vector<FileSegment> file_segments(std::span<const TorrentFile> files, std::uint64_t offset,
                                       std::uint32_t length);

// For plain files under the output folder: waits until the content of these pieces lies on the disk itself.
// Files that are gone are left out.
Result<> sync_pieces(const InfoDictionary& info, const std::filesystem::path& output_folder,
                     const Bitfield& pieces);

class FileOps {
public:
    // Both must outlive it.
    FileOps(const InfoDictionary& info, TorrentStorage& storage) : info_(info), storage_(storage) {}

    // `block` has the size of the chunk.
    Result<> write_chunk(const ChunkInfo& chunk, ByteView block) const;
    Result<> read_chunk(const ChunkInfo& chunk, std::span<std::uint8_t> block) const;

    // Whether the piece on the disk has the hash that the torrent names.
    Result<bool> compare_hash(std::uint32_t piece) const;

    // Hashes every piece and returns those that are right. A file that fails to read once is not read again,
    // and its remaining pieces count as missing. `before_piece` gets each piece's length; its failure ends
    // the check.
    Result<Bitfield> initial_check(const std::function<Result<>(std::uint32_t length)>& before_piece) const;

    // Whether every file is long enough to hold its part of these pieces.
    bool files_cover(const Bitfield& pieces) const;

private:
    std::vector<FileSegment> piece_segments(std::uint32_t piece) const;
    Result<> read_segment_into_digest(const FileSegment& segment, std::span<std::uint8_t> buffer,
                                      Sha1& digest) const;
    Result<> read(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) const;

    const InfoDictionary& info_;
    TorrentStorage& storage_;
};

}  // namespace qv::engine
