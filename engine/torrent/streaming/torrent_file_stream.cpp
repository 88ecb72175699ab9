#include "engine/torrent/streaming/torrent_file_stream.h"

#include <algorithm>

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "net/race.h"
#include "net/runtime.h"
#include "platform/log.h"

namespace qv::engine {

TorrentFileStream::TorrentFileStream(std::shared_ptr<StreamSource> source, std::size_t file_id,
                                     net::Semaphore::Permit permit)
    : source_(std::move(source)),
      file_id_(file_id),
      permit_(std::move(permit)),
      stream_id_(source_->streams().add({file_id, file().offset, file().offset + file().length}, wake_)) {
    platform::log_debug(streaming_log_target, "started stream stream_id={} file_id={}", stream_id_, file_id_);
}

TorrentFileStream& TorrentFileStream::operator=(TorrentFileStream other) noexcept {
    std::swap(source_, other.source_);
    std::swap(file_id_, other.file_id_);
    std::swap(permit_, other.permit_);
    std::swap(wake_, other.wake_);
    std::swap(stream_id_, other.stream_id_);
    std::swap(position_, other.position_);
    return *this;
}

TorrentFileStream::~TorrentFileStream() {
    if (!source_) return;
    platform::log_debug(streaming_log_target, "dropping stream stream_id={}", stream_id_);
    source_->streams().remove(stream_id_);
}

net::Task<Result<Bytes>> TorrentFileStream::read(std::size_t max_size) {
    if (position_ == length()) {
        platform::log_debug(streaming_log_target, "stream completed, EOF stream_id={} file_id={}", stream_id_,
                            file_id_);
        co_return Bytes();
    }
    auto bytes = co_await read_within_piece(max_size);
    if (bytes) {
        move_to(position_ + bytes->size());
    } else {
        platform::log_debug(streaming_log_target, "stream error {}", bytes.error().message());
    }
    co_return bytes;
}

net::Task<Result<Bytes>> TorrentFileStream::read_within_piece(std::size_t max_size) {
    const Lengths& lengths = source_->info().lengths;
    const std::uint64_t offset = file().offset + position_;
    const std::uint32_t piece = lengths.piece_at(offset);
    QV_CO_TRY(co_await wait_for_piece(piece));

    const std::uint64_t rest_of_piece = lengths.piece_offset(piece) + lengths.piece_length(piece) - offset;
    const std::size_t size = std::min({std::uint64_t{max_size}, rest_of_piece, length() - position_});
    // No disk permit: the stream's own one bounds these reads, and a viewer never queues behind downloads.
    auto job = net::spawn_blocking([source = source_, file_id = file_id_, at = position_, size] {
        Result<Bytes> bytes = Bytes(size);
        if (const auto read = source->read_file(file_id, at, *bytes); !read) bytes = fail(read.error());
        return bytes;
    });
    QV_CO_TRY(auto bytes, co_await job);
    co_return bytes;
}

net::Task<Result<>> TorrentFileStream::wait_for_piece(std::uint32_t piece) {
    const net::CancelToken session = source_->session_token();
    for (;;) {
        auto woken = wake_.wait();
        QV_CO_TRY(const bool present, source_->has_piece(piece));
        if (present) co_return Result<>();
        if (session.is_cancelled()) co_return fail(EngineError::session_destroyed);
        platform::log_debug(streaming_log_target,
                            "poll pending, not have stream_id={} file_id={} piece_id={}", stream_id_,
                            file_id_, piece);
        co_await net::race(std::move(woken), session.cancelled());
    }
}

Result<std::uint64_t> TorrentFileStream::seek(std::int64_t offset, SeekFrom origin) {
    std::uint64_t base = 0;
    if (origin == SeekFrom::current) base = position_;
    if (origin == SeekFrom::end) base = length();
    std::uint64_t target = 0;
    if (__builtin_add_overflow(base, offset, &target) || target > length()) {
        return fail("invalid seek", ErrorKind::invalid_input);
    }
    move_to(target);
    platform::log_debug(streaming_log_target, "seek stream_id={} position={}", stream_id_, target);
    return target;
}

void TorrentFileStream::move_to(std::uint64_t position) {
    const Lengths& lengths = source_->info().lengths;
    const auto window_at = [&](std::uint64_t at) {
        return stream_window_pieces({file_id_, file().offset + at, file().offset + length()}, lengths);
    };
    const bool window_changed = window_at(position) != window_at(position_);
    position_ = position;
    source_->streams().move(stream_id_, file().offset + position);
    if (window_changed) source_->on_stream_moved();
}

}  // namespace qv::engine
