// Which pieces a torrent has, which it wants, and which chunks of those have arrived.
//
// A wanted piece waits in the queue until a peer reserves it. Its chunks are marked as they are written; then
// it passes its hash check and is had, or it is broken and returns to the queue without its chunks.
// It has no lock of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/result.h"
#include "engine/torrent/formats/bitfield.h"
#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/storage/have_bitfield.h"

namespace qv::engine {

// The indices of the files to download; nothing stands for all.
using FileSelection = std::optional<std::vector<std::size_t>>;

// One bit for each file, set when it is selected and no padding.
Bitfield selected_files(const InfoDictionary& info, const FileSelection& only_files);

// Sums of piece lengths.
struct HaveNeededSelected {
    std::uint64_t have = 0;
    std::uint64_t needed = 0;  // selected and not had
    std::uint64_t selected = 0;

    bool operator==(const HaveNeededSelected&) const = default;
};

enum class ChunkMarkingResult { previously_completed, not_completed, completed };

class ChunkTracker {
public:
    // Fails unless `have` has the size that the torrent calls for.
    static Result<ChunkTracker> create(std::shared_ptr<const InfoDictionary> info, HaveBitfield have,
                                       const FileSelection& only_files);

    const InfoDictionary& info() const { return *info_; }
    const Bitfield& have() const { return have_.bits(); }
    const Bitfield& queue() const { return queue_; }
    bool is_selected(std::uint32_t piece) const { return selected_.test(piece); }
    bool has_chunk(const ChunkInfo& chunk) const { return chunk_status_.test(chunk.absolute_index); }
    std::size_t received_chunks(std::uint32_t piece) const;

    const HaveNeededSelected& totals() const { return totals_; }
    bool is_finished() const { return totals_.needed == 0; }
    // The bytes of each file that lie in had pieces.
    const std::vector<std::uint64_t>& file_progress() const { return file_progress_; }
    bool is_file_complete(std::size_t file) const {
        return file_progress_[file] == info_->files[file].length;
    }

    // Queues the pieces that are newly wanted, and returns whether there are any. Chunks stay as they are.
    bool update_selected_files(const FileSelection& only_files);

    void remove_from_queue(std::uint32_t piece) { queue_.set(piece, false); }
    ChunkMarkingResult mark_chunk_downloaded(const ChunkInfo& chunk);
    // Flushes the have-bitfield now and then, and when the selection is complete.
    void mark_piece_have(std::uint32_t piece);
    // Forgets its chunks, and queues it again if it is selected.
    void mark_piece_broken_if_not_have(std::uint32_t piece);

    // Does nothing when no piece was added since the last flush. A failure is logged and tried again later.
    void flush_have_bitfield();

private:
    ChunkTracker(std::shared_ptr<const InfoDictionary> info, HaveBitfield have);

    std::size_t first_chunk(std::uint32_t piece) const;
    void fill_chunks(std::uint32_t piece, bool received);
    void count_piece(std::uint32_t piece);

    std::shared_ptr<const InfoDictionary> info_;
    HaveBitfield have_;
    Bitfield selected_;
    Bitfield queue_;
    Bitfield chunk_status_;
    HaveNeededSelected totals_;
    std::vector<std::uint64_t> file_progress_;
    std::uint64_t unflushed_bytes_ = 0;
};

}  // namespace qv::engine
