#include "src/media/decode/stream_io.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <limits>
#include <utility>

namespace qv::media {
namespace {

constexpr int buffer_size = 65536;
constexpr std::size_t max_piece = std::size_t{1} << 20;
constexpr std::int64_t max_offset = std::numeric_limits<std::int64_t>::max();

}  // namespace

StreamIo::StreamIo(std::unique_ptr<InputStream> stream, AVIOInterruptCB interrupt)
    : stream_(std::move(stream)), interrupt_(interrupt) {}

Result<std::unique_ptr<StreamIo>> StreamIo::make(std::unique_ptr<InputStream> stream,
                                                 AVIOInterruptCB interrupt) {
    std::unique_ptr<StreamIo> io(new StreamIo(std::move(stream), interrupt));
    auto* buffer = static_cast<std::uint8_t*>(libav().av_malloc(buffer_size));
    if (!buffer) return fail("FFmpeg's buffer could not be made");
    io->context_ =
        libav().avio_alloc_context(buffer, buffer_size, /*write_flag=*/0, io.get(), read, nullptr, seek);
    if (!io->context_) {
        libav().av_freep(&buffer);
        return fail("FFmpeg's reader could not be made");
    }
    return io;
}

StreamIo::~StreamIo() {
    if (!context_) return;
    libav().av_freep(&context_->buffer);  // FFmpeg may have replaced the first one
    libav().avio_context_free(&context_);
}

// A large packet or attachment is wanted in one piece, which may take a slow disk a minute. If a part of it
// cannot be read, all of it fails: half a picture is none.
int StreamIo::read(void* opaque, std::uint8_t* buffer, int size) {
    auto& io = *static_cast<StreamIo*>(opaque);
    const auto wanted = static_cast<std::size_t>(std::min<std::int64_t>(size, max_offset - io.position_));
    std::size_t done = 0;
    for (bool is_whole = true; is_whole && done < wanted;) {
        if (io.interrupt_.callback(io.interrupt_.opaque) != 0) return AVERROR_EXIT;
        const std::size_t piece = std::min(wanted - done, max_piece);
        const auto count =
            io.stream_->read_at(static_cast<std::uint64_t>(io.position_) + done, {buffer + done, piece});
        if (!count) return AVERROR(count.error().system_code() != 0 ? count.error().system_code() : EIO);
        done += *count;
        is_whole = *count == piece;
    }
    if (done == 0) return AVERROR_EOF;
    io.position_ += static_cast<std::int64_t>(done);
    return static_cast<int>(done);
}

std::int64_t StreamIo::seek(void* opaque, std::int64_t offset, int whence) {
    auto& io = *static_cast<StreamIo*>(opaque);
    whence &= ~AVSEEK_FORCE;
    std::int64_t origin = whence == SEEK_CUR ? io.position_ : 0;
    if (whence == AVSEEK_SIZE || whence == SEEK_END) {
        const auto size = io.stream_->size();
        if (!size) return AVERROR(ENOSYS);
        origin = static_cast<std::int64_t>(std::min<std::uint64_t>(*size, max_offset));
        if (whence == AVSEEK_SIZE) return origin;
    }
    if (offset < -origin || offset > max_offset - origin) return AVERROR(EINVAL);
    io.position_ = origin + offset;
    return io.position_;
}

}  // namespace qv::media
