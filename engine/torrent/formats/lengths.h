// How a torrent's content is cut: into pieces, which have a hash each, and these into chunks of 16 KiB, which
// peers ask each other for. Only the last piece, and the last chunk of a piece, may be shorter.
//
//     QV_TRY(const Lengths lengths, Lengths::create(total_length, piece_length));
//     for (std::uint32_t i = 0; i < lengths.chunk_count(piece); ++i) request(lengths.chunk(piece, i));
//
// A piece index that is passed in must be valid, except for is_valid_piece() and find_chunk().
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>

#include "base/result.h"

namespace qv::engine {

inline constexpr std::uint32_t chunk_size = 16384;

struct ChunkInfo {
    std::uint32_t piece_index = 0;
    std::uint32_t chunk_index = 0;     // within the piece
    std::uint32_t absolute_index = 0;  // piece_index * chunks_per_piece() + chunk_index
    std::uint32_t size = 0;
    std::uint32_t offset = 0;  // within the piece

    std::string text() const;  // for logs and errors
    friend auto operator<=>(const ChunkInfo&, const ChunkInfo&) = default;
};

class Lengths {
public:
    // Fails when either is 0, or when the pieces or chunks cannot be counted in 32 bits.
    static Result<Lengths> create(std::uint64_t total_length, std::uint32_t piece_length);

    std::uint64_t total_length() const { return total_length_; }
    std::uint32_t total_pieces() const { return total_pieces_; }
    std::uint32_t last_piece() const { return total_pieces_ - 1; }
    bool is_valid_piece(std::uint32_t piece) const { return piece < total_pieces_; }

    std::uint32_t chunks_per_piece() const { return chunks_in(piece_length_); }

    std::uint32_t piece_length(std::uint32_t piece) const {
        return piece == last_piece() ? static_cast<std::uint32_t>(total_length_ - piece_offset(piece))
                                     : piece_length_;
    }
    std::uint64_t piece_offset(std::uint32_t piece) const { return std::uint64_t{piece} * piece_length_; }
    // The piece that holds a byte of the content.
    std::uint32_t piece_at(std::uint64_t offset) const {
        return static_cast<std::uint32_t>(offset / piece_length_);
    }

    std::uint32_t chunk_count(std::uint32_t piece) const { return chunks_in(piece_length(piece)); }
    std::uint32_t total_chunks() const {
        return last_piece() * chunks_per_piece() + chunk_count(last_piece());
    }
    ChunkInfo chunk(std::uint32_t piece, std::uint32_t chunk_index) const;
    // The chunk that a peer names, or nothing unless it names exactly one whole chunk.
    std::optional<ChunkInfo> find_chunk(std::uint32_t piece, std::uint32_t offset, std::uint32_t size) const;
    // Where a chunk begins in the content.
    std::uint64_t chunk_offset(const ChunkInfo& chunk) const {
        return piece_offset(chunk.piece_index) + chunk.offset;
    }

    // The size of a bitfield with one bit for each piece.
    std::size_t bitfield_bytes() const { return (std::size_t{total_pieces_} + 7) / 8; }

private:
    Lengths(std::uint64_t total_length, std::uint32_t piece_length, std::uint32_t total_pieces)
        : total_length_(total_length), piece_length_(piece_length), total_pieces_(total_pieces) {}
    static std::uint32_t chunks_in(std::uint32_t length) { return (length - 1) / chunk_size + 1; }

    std::uint64_t total_length_;
    std::uint32_t piece_length_;
    std::uint32_t total_pieces_;
};

}  // namespace qv::engine
