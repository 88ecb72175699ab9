// An InputStream as FFmpeg's I/O context. For media_input.cpp.
#pragma once

#include <cstdint>
#include <memory>

#include "src/media/decode/input_stream.h"
#include "src/media/decode/libav.h"

namespace qv::media {

class StreamIo {
public:
    // `interrupt` is asked before each read, of 1 MiB at most.
    static Result<std::unique_ptr<StreamIo>> make(std::unique_ptr<InputStream> stream,
                                                  AVIOInterruptCB interrupt);
    ~StreamIo();
    StreamIo(const StreamIo&) = delete;
    StreamIo& operator=(const StreamIo&) = delete;

    AVIOContext* context() const { return context_; }
    InputStream& stream() const { return *stream_; }

private:
    StreamIo(std::unique_ptr<InputStream> stream, AVIOInterruptCB interrupt);
    static int read(void* opaque, std::uint8_t* buffer, int size);
    static std::int64_t seek(void* opaque, std::int64_t offset, int whence);

    std::unique_ptr<InputStream> stream_;
    AVIOInterruptCB interrupt_;
    AVIOContext* context_ = nullptr;
    std::int64_t position_ = 0;
};

}  // namespace qv::media
