#include "engine/torrent/storage/file_ops.h"

#include <algorithm>
#include <array>

#include "base/assert.h"
#include "base/text.h"
#include "engine/torrent/formats/log_targets.h"
#include "platform/log.h"
#include "platform/open_file.h"

namespace qv::engine {
namespace {

// Small enough to stay in the processor's cache between the read and the digest.
using HashBuffer = std::array<std::uint8_t, std::size_t{64} * 1024>;

std::string quoted_name(const TorrentFile& file) { return qv::quoted(file.relative_path.native()); }

}  // namespace

std::vector<FileSegment> file_segments(std::span<const TorrentFile> files, std::uint64_t offset,
                                       std::uint32_t length) {
    const auto ends_before = [&](const TorrentFile& file) { return file.offset + file.length <= offset; };
    auto index = static_cast<std::size_t>(std::ranges::partition_point(files, ends_before) - files.begin());
    std::vector<FileSegment> segments;
    for (std::uint32_t done = 0; done < length; ++index) {
        QV_ASSERT(index < files.size());
        const std::uint64_t file_offset = offset + done - files[index].offset;
        const auto count = static_cast<std::uint32_t>(
            std::min<std::uint64_t>(length - done, files[index].length - file_offset));
        if (count > 0) segments.push_back({index, file_offset, count, done});
        done += count;
    }
    return segments;
}

Result<> sync_pieces(const InfoDictionary& info, const std::filesystem::path& output_folder,
                     const Bitfield& pieces) {
    for (const TorrentFile& file : info.files) {
        if (file.attributes.padding || pieces.count(file.first_piece, file.end_piece) == 0) continue;
        const auto path = output_folder / file.relative_path;
        const auto opened = platform::File::open(path, platform::OpenFor::reading);
        const Result<> synced = opened ? opened->flush() : fail(opened.error());
        if (!synced && synced.error().kind() != ErrorKind::not_found) {
            return with_context(synced, "error syncing " + qv::quoted(path.native()));
        }
    }
    return {};
}

Result<> FileOps::write_chunk(const ChunkInfo& chunk, ByteView block) const {
    for (const FileSegment& part :
         file_segments(info_.files, info_.lengths.chunk_offset(chunk), chunk.size)) {
        const TorrentFile& file = info_.files[part.file];
        if (file.attributes.padding) continue;
        platform::log_trace(storage_log_target, "piece={}, begin={}, file={}, writing {} bytes at {}",
                            chunk.piece_index, chunk.offset, part.file, part.length, part.file_offset);
        const auto written =
            storage_.pwrite_all(part.file, part.file_offset, block.subspan(part.range_offset, part.length));
        if (!written) {
            return fail(written.error().with_context(
                fmt::format("error writing to file {} ({})", part.file, quoted_name(file))));
        }
    }
    return {};
}

Result<> FileOps::read_chunk(const ChunkInfo& chunk, std::span<std::uint8_t> block) const {
    if (block.size() < chunk.size) return fail("read_chunk(): not enough capacity in the provided buffer");
    for (const FileSegment& part :
         file_segments(info_.files, info_.lengths.chunk_offset(chunk), chunk.size)) {
        const auto result = read(part.file, part.file_offset, block.subspan(part.range_offset, part.length));
        if (!result) {
            return fail(result.error().with_context(
                fmt::format("error reading {} bytes, file_id: {}", part.length, part.file)));
        }
    }
    return {};
}

Result<bool> FileOps::compare_hash(std::uint32_t piece) const {
    HashBuffer buffer;
    Sha1 digest;
    for (const FileSegment& part : piece_segments(piece)) {
        if (const auto result = read_segment_into_digest(part, buffer, digest); !result) {
            return fail(result.error().with_context(fmt::format("error reading {} bytes, file_id: {} ({})",
                                                                part.length, part.file,
                                                                quoted_name(info_.files[part.file]))));
        }
    }
    if (digest.finish() == info_.piece_hashes[piece]) return true;
    platform::log_warn(storage_log_target,
                       "the piece={} hash does not match piece_length={} absolute_offset={}", piece,
                       info_.lengths.piece_length(piece), info_.lengths.piece_offset(piece));
    return false;
}

Result<Bitfield> FileOps::initial_check(const std::function<Result<>(std::uint32_t)>& before_piece) const {
    Bitfield have(info_.lengths.total_pieces());
    Bitfield broken_files(info_.files.size());
    HashBuffer buffer;
    for (std::uint32_t piece = 0; piece < info_.lengths.total_pieces(); ++piece) {
        QV_TRY(before_piece(info_.lengths.piece_length(piece)));
        Sha1 digest;
        const bool readable = std::ranges::all_of(piece_segments(piece), [&](const FileSegment& part) {
            if (broken_files.test(part.file)) return false;
            const auto result = read_segment_into_digest(part, buffer, digest);
            if (result) return true;
            platform::log_debug(storage_log_target, "error reading from file {} ({}) at {}: {}", part.file,
                                quoted_name(info_.files[part.file]), part.file_offset,
                                result.error().message());
            broken_files.set(part.file);
            return false;
        });
        if (readable && digest.finish() == info_.piece_hashes[piece]) have.set(piece);
    }
    return have;
}

bool FileOps::files_cover(const Bitfield& pieces) const {
    for (std::size_t index = 0; index < info_.files.size(); ++index) {
        const TorrentFile& file = info_.files[index];
        std::uint32_t end_piece = file.end_piece;
        while (end_piece > file.first_piece && !pieces.test(end_piece - 1)) --end_piece;
        if (end_piece == file.first_piece) continue;
        const std::uint64_t length =
            std::min(info_.lengths.piece_offset(end_piece) - file.offset, file.length);
        std::array<std::uint8_t, 1> last_byte;
        if (!read(index, length - 1, last_byte)) return false;
    }
    return true;
}

std::vector<FileSegment> FileOps::piece_segments(std::uint32_t piece) const {
    return file_segments(info_.files, info_.lengths.piece_offset(piece), info_.lengths.piece_length(piece));
}

Result<> FileOps::read_segment_into_digest(const FileSegment& segment, std::span<std::uint8_t> buffer,
                                           Sha1& digest) const {
    for (std::size_t done = 0; done < segment.length; done += buffer.size()) {
        const auto block = buffer.first(std::min(buffer.size(), segment.length - done));
        if (const auto result = read(segment.file, segment.file_offset + done, block); !result) {
            return fail(result.error().with_context(
                fmt::format("failed reading chunk of size {}, read so far {}", block.size(), done)));
        }
        digest.update(block);
    }
    return {};
}

Result<> FileOps::read(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) const {
    if (!info_.files[file].attributes.padding) return storage_.pread_exact(file, offset, buffer);
    std::ranges::fill(buffer, 0);
    return {};
}

}  // namespace qv::engine
