#include "engine/torrent/chunk_tracker/chunk_tracker.h"

#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/storage/file_ops.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

// The most that a crash makes the torrent download again.
constexpr std::uint64_t flush_every_bytes = std::uint64_t{16} * 1024 * 1024;

Bitfield compute_selected_pieces(const InfoDictionary& info, const FileSelection& only_files) {
    const Bitfield files = selected_files(info, only_files);
    Bitfield pieces(info.lengths.total_pieces());
    for (std::size_t i = 0; i < info.files.size(); ++i) {
        if (files.test(i)) pieces.fill(info.files[i].first_piece, info.files[i].end_piece, true);
    }
    return pieces;
}

}  // namespace

Bitfield selected_files(const InfoDictionary& info, const FileSelection& only_files) {
    Bitfield files(info.files.size());
    const auto select = [&](std::size_t index) {
        if (index < info.files.size() && !info.files[index].attributes.padding) files.set(index);
    };
    if (only_files) {
        for (const std::size_t index : *only_files) select(index);
    } else {
        for (std::size_t index = 0; index < info.files.size(); ++index) select(index);
    }
    return files;
}

Result<ChunkTracker> ChunkTracker::create(std::shared_ptr<const InfoDictionary> info, HaveBitfield have,
                                          const FileSelection& only_files) {
    if (const std::size_t expected = info->lengths.bitfield_bytes() * 8; have.bits().size() != expected) {
        const Error mismatch(fmt::format("have_pieces.len() != selected_pieces.len(), {} != {}",
                                         have.bits().size(), expected));
        return fail(mismatch.with_context("error computing needed pieces"));
    }
    ChunkTracker tracker(std::move(info), std::move(have));
    tracker.update_selected_files(only_files);
    return tracker;
}

ChunkTracker::ChunkTracker(std::shared_ptr<const InfoDictionary> info, HaveBitfield have)
    : info_(std::move(info)),
      have_(std::move(have)),
      queue_(info_->lengths.total_pieces()),
      chunk_status_(info_->lengths.total_chunks()),
      file_progress_(info_->files.size()) {
    for (std::uint32_t piece = 0; piece < info_->lengths.total_pieces(); ++piece) {
        if (have_.bits().test(piece)) count_piece(piece);
    }
}

std::size_t ChunkTracker::received_chunks(std::uint32_t piece) const {
    return chunk_status_.count(first_chunk(piece), first_chunk(piece) + info_->lengths.chunk_count(piece));
}

bool ChunkTracker::update_selected_files(const FileSelection& only_files) {
    const Bitfield before = std::exchange(selected_, compute_selected_pieces(*info_, only_files));
    bool gained = false;
    totals_.needed = totals_.selected = 0;
    for (std::uint32_t piece = 0; piece < info_->lengths.total_pieces(); ++piece) {
        if (!selected_.test(piece)) {
            remove_from_queue(piece);
            continue;
        }
        totals_.selected += info_->lengths.piece_length(piece);
        if (have().test(piece)) continue;
        totals_.needed += info_->lengths.piece_length(piece);
        if (before.test(piece)) continue;
        queue_.set(piece);
        gained = true;
    }
    return gained;
}

ChunkMarkingResult ChunkTracker::mark_chunk_downloaded(const ChunkInfo& chunk) {
    const auto is_complete = [&] {
        return received_chunks(chunk.piece_index) == info_->lengths.chunk_count(chunk.piece_index);
    };
    if (has_chunk(chunk) && is_complete()) return ChunkMarkingResult::previously_completed;
    chunk_status_.set(chunk.absolute_index);
    return is_complete() ? ChunkMarkingResult::completed : ChunkMarkingResult::not_completed;
}

void ChunkTracker::mark_piece_have(std::uint32_t piece) {
    if (have().test(piece)) return;
    have_.set(piece);
    remove_from_queue(piece);
    count_piece(piece);
    const std::uint32_t length = info_->lengths.piece_length(piece);
    if (is_selected(piece)) totals_.needed -= length;
    unflushed_bytes_ += length;
    if (unflushed_bytes_ >= flush_every_bytes || (is_selected(piece) && is_finished())) flush_have_bitfield();
}

void ChunkTracker::mark_piece_broken_if_not_have(std::uint32_t piece) {
    if (have().test(piece)) return;
    platform::log_debug(chunk_tracker_log_target, "marking piece={} as broken", piece);
    queue_.set(piece, is_selected(piece));
    fill_chunks(piece, false);
}

void ChunkTracker::flush_have_bitfield() {
    if (unflushed_bytes_ == 0) return;
    if (const auto flushed = have_.flush(); !flushed) {
        platform::log_warn(chunk_tracker_log_target, "error flushing bitfield: {} info_hash={}",
                           flushed.error().message(), info_->info_hash.hex());
        return;
    }
    unflushed_bytes_ = 0;
}

std::size_t ChunkTracker::first_chunk(std::uint32_t piece) const {
    return std::size_t{piece} * info_->lengths.chunks_per_piece();
}

void ChunkTracker::fill_chunks(std::uint32_t piece, bool received) {
    chunk_status_.fill(first_chunk(piece), first_chunk(piece) + info_->lengths.chunk_count(piece), received);
}

void ChunkTracker::count_piece(std::uint32_t piece) {
    const std::uint32_t length = info_->lengths.piece_length(piece);
    fill_chunks(piece, true);
    totals_.have += length;
    for (const FileSegment& part : file_segments(info_->files, info_->lengths.piece_offset(piece), length)) {
        file_progress_[part.file] += part.length;
    }
}

}  // namespace qv::engine
