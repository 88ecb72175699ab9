// A torrent's have-bitfield (which pieces are verified and stored) and how it is kept between runs, so that a
// torrent resumes after a spot check instead of hashing all its data.
//
// A ".bitv" file holds the bytes of the bitfield and nothing else. It only ever lags behind the content, even
// on the disk itself: after a crash or a power cut the latest pieces have to be found there again.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "base/result.h"
#include "engine/primitives/id160.h"
#include "engine/torrent/formats/bitfield.h"
#include "net/queue.h"
#include "net/sync.h"
#include "net/task.h"

namespace qv::engine {

// Waits until the content of these pieces lies on the disk itself.
using SyncPieces = std::function<Result<>(const Bitfield& pieces)>;

// For the flusher.
struct BitfieldCopy {
    Bitfield bits;
    SyncPieces sync_content;  // may be empty
};

class HaveBitfield {
public:
    // In memory only.
    explicit HaveBitfield(Bitfield bits) : bits_(std::move(bits)) {}
    // Backed by the task that receives copies of the bits; it gets a last one when this is destroyed.
    HaveBitfield(Bitfield bits, net::Sender<BitfieldCopy> flusher)
        : bits_(std::move(bits)), flusher_(std::move(flusher)) {}

    HaveBitfield(HaveBitfield&& other) noexcept
        : bits_(std::move(other.bits_)),
          sync_content_(std::move(other.sync_content_)),
          flusher_(std::exchange(other.flusher_, std::nullopt)) {}
    HaveBitfield& operator=(HaveBitfield other) noexcept {
        std::swap(bits_, other.bits_);
        std::swap(sync_content_, other.sync_content_);
        std::swap(flusher_, other.flusher_);
        return *this;
    }
    ~HaveBitfield();

    const Bitfield& bits() const { return bits_; }
    void set(std::size_t piece) { bits_.set(piece); }
    // Called on the flusher's thread with the pieces that the file does not have yet, before it gets them.
    // While it fails the file stays as it is.
    void set_sync(SyncPieces sync_content) { sync_content_ = std::move(sync_content); }

    // Has the bits written soon; never waits for the disk.
    Result<> flush() const;

private:
    Bitfield bits_;
    SyncPieces sync_content_;
    std::optional<net::Sender<BitfieldCopy>> flusher_;
};

// Reads a ".bitv" file and starts the task that rewrites it in place at each flush; ErrorKind::not_found when
// there is none. The task runs under no token: it ends after the bitfield's last copy. The file stays open,
// so a late copy never reaches another file that has taken its path. A file that cannot be written is
// deleted.
net::Task<Result<HaveBitfield>> spawn_bitfield_flusher(std::filesystem::path path,
                                                       net::Semaphore disk_permits);

// Keeps the have-bitfields of a session's torrents. It outlives the tasks that it returns. `disk_permits` are
// those of the torrent's disk, since each flush waits for its content.
class BitfieldFactory {
public:
    virtual ~BitfieldFactory() = default;

    // Nothing when none is stored.
    virtual net::Task<Result<std::optional<HaveBitfield>>> load_bitfield(Id160 info_hash,
                                                                         net::Semaphore disk_permits) = 0;
    virtual net::Task<Result<>> clear_bitfield(Id160 info_hash) = 0;
    // Keeps the result of a full check.
    virtual net::Task<Result<HaveBitfield>> store_initial_bitfield(Id160 info_hash, Bitfield bits,
                                                                   net::Semaphore disk_permits) = 0;
};

// Keeps nothing: every torrent begins with a full check.
class InMemoryBitfieldFactory final : public BitfieldFactory {
public:
    net::Task<Result<std::optional<HaveBitfield>>> load_bitfield(Id160 info_hash,
                                                                 net::Semaphore disk_permits) override;
    net::Task<Result<>> clear_bitfield(Id160 info_hash) override;
    net::Task<Result<HaveBitfield>> store_initial_bitfield(Id160 info_hash, Bitfield bits,
                                                           net::Semaphore disk_permits) override;
};

}  // namespace qv::engine
