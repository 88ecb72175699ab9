// Reads one file of a torrent while it downloads. The pieces at and ahead of its position are fetched before
// all others, whether or not the file is selected.
//
//     QV_CO_TRY(auto stream, co_await torrent->open_torrent_file_stream(file_index));
//     QV_CO_TRY(stream.seek(offset));
//     QV_CO_TRY(const Bytes bytes, co_await stream.read(256 * 1024));       // verified; empty at the end
//
// One task at a time uses a stream. It stays valid while its torrent is paused and started again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/streaming/stream_set.h"
#include "net/cancel.h"
#include "net/sync.h"
#include "net/task.h"

namespace qv::engine {

// What a stream needs of its torrent. Any thread may call these.
class StreamSource {
public:
    virtual ~StreamSource() = default;

    virtual const InfoDictionary& info() const = 0;
    virtual StreamSet& streams() = 0;
    // Once it is cancelled no further piece will arrive.
    virtual net::CancelToken session_token() const = 0;

    // Fails unless the torrent is paused or live.
    virtual Result<bool> has_piece(std::uint32_t piece) const = 0;
    // Blocks on the disk.
    virtual Result<> read_file(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) = 0;
    // A stream has reached another piece, so other pieces are wanted now.
    virtual void on_stream_moved() = 0;
};

class TorrentFileStream {
public:
    enum class SeekFrom { start, current, end };

    // Use TorrentHandle::open_torrent_file_stream(). The permit is held until the stream is destroyed.
    TorrentFileStream(std::shared_ptr<StreamSource> source, std::size_t file_id,
                      net::Semaphore::Permit permit);
    TorrentFileStream(TorrentFileStream&&) = default;
    TorrentFileStream& operator=(TorrentFileStream other) noexcept;
    ~TorrentFileStream();

    std::uint64_t length() const { return file().length; }
    std::uint64_t position() const { return position_; }

    // Waits for the piece at the position, however long that takes, and returns up to `max_size` bytes of it.
    // Empty at the end of the file. It fails when the torrent stops with an error or leaves its session. A
    // read that fails or is dropped leaves the position as it was.
    net::Task<Result<Bytes>> read(std::size_t max_size);

    // Returns the new position, at once. Before the start and beyond the end is "invalid seek".
    Result<std::uint64_t> seek(std::int64_t offset, SeekFrom origin = SeekFrom::start);

private:
    const TorrentFile& file() const { return source_->info().files[file_id_]; }
    net::Task<Result<Bytes>> read_within_piece(std::size_t max_size);
    net::Task<Result<>> wait_for_piece(std::uint32_t piece);
    void move_to(std::uint64_t position);

    std::shared_ptr<StreamSource> source_;  // null once moved from
    std::size_t file_id_;
    net::Semaphore::Permit permit_;
    net::Notify wake_;
    StreamSet::StreamId stream_id_;
    std::uint64_t position_ = 0;
};

}  // namespace qv::engine
