#include "engine/torrent/formats/lengths.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/assert.h"

namespace qv::engine {

// 8 TiB. A torrent keeps a bit for each chunk, and a few kilobytes of metainfo can claim any number of them.
constexpr std::uint32_t max_chunks = std::uint32_t{1} << 29;

std::string ChunkInfo::text() const {
    return fmt::format(
        "ChunkInfo {{ piece_index: {}, chunk_index: {}, absolute_index: {}, size: {}, offset: {} }}",
        piece_index, chunk_index, absolute_index, size, offset);
}

Result<Lengths> Lengths::create(std::uint64_t total_length, std::uint32_t piece_length) {
    if (total_length == 0) return fail("the torrent has no content", ErrorKind::invalid_input);
    if (piece_length == 0) return fail("the piece length is 0", ErrorKind::invalid_input);
    const std::uint64_t pieces = (total_length - 1) / piece_length + 1;
    if (pieces > max_chunks / chunks_in(piece_length)) {
        return fail("the torrent is too large", ErrorKind::too_large);
    }
    return Lengths(total_length, piece_length, static_cast<std::uint32_t>(pieces));
}

ChunkInfo Lengths::chunk(std::uint32_t piece, std::uint32_t chunk_index) const {
    QV_ASSERT(is_valid_piece(piece) && chunk_index < chunk_count(piece));
    const std::uint32_t offset = chunk_index * chunk_size;
    return {.piece_index = piece,
            .chunk_index = chunk_index,
            .absolute_index = piece * chunks_per_piece() + chunk_index,
            .size = std::min(chunk_size, piece_length(piece) - offset),
            .offset = offset};
}

std::optional<ChunkInfo> Lengths::find_chunk(std::uint32_t piece, std::uint32_t offset,
                                             std::uint32_t size) const {
    if (!is_valid_piece(piece) || offset % chunk_size != 0 || offset >= piece_length(piece))
        return std::nullopt;
    const ChunkInfo found = chunk(piece, offset / chunk_size);
    if (found.size != size) return std::nullopt;
    return found;
}

}  // namespace qv::engine
