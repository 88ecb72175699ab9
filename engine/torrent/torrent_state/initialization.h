// Finding out which pieces are on the disk already: from the stored have-bitfield if it passes a spot check,
// with what else seems to be there, else by hashing everything.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/result.h"
#include "engine/torrent/chunk_tracker/chunk_tracker.h"
#include "engine/torrent/torrent_state/torrent_shared.h"
#include "net/task.h"

namespace qv::engine {

// How a running check and its torrent reach each other.
struct CheckProgress {
    std::atomic<std::uint64_t> checked_bytes = 0;
    std::atomic<bool> pause_requested = false;  // stops a full check before its next piece
    std::atomic<bool> abandoned = false;        // the torrent is gone: its stored bitfield is left alone, too
};

struct TorrentCheck {
    std::shared_ptr<const TorrentShared> shared;
    std::shared_ptr<TorrentStorage> storage;
    std::shared_ptr<CheckProgress> progress;
    FileSelection only_files;
    bool discard_stored_bitfield = false;
};

// Waits for its turn among the session's checks, checks, and gives the selected files their lengths. A check
// that was stopped fails with "initial check paused" and ErrorKind::cancelled.
net::Task<Result<ChunkTracker>> initialize_torrent(TorrentCheck check);

}  // namespace qv::engine
