// A byte stream, whatever carries it: TCP, TLS over another stream, a tunnel.
//
//     std::array<std::uint8_t, 4096> buffer;
//     QV_CO_TRY(const auto count, co_await stream->read(buffer));
//     if (count == 0) co_return fail("connection closed", ErrorKind::closed);
//
// One task may read while another writes, each with its std::shared_ptr<Stream>; two must not do the same at
// once. Buffers belong to the caller and must stay until the operation has ended, which they do by themselves
// in a `co_await`. Destroying a stream closes it. An operation that is cancelled half-way may have sent a
// part: then close the stream as well.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "base/bytes.h"
#include "base/result.h"
#include "net/task.h"

namespace qv::net {

class Stream {
public:
    virtual ~Stream() = default;

    // Waits until something is there and returns the number of bytes read, as many as there are and fit; 0 is
    // the end. What does not fit into `first` goes on in `second`.
    virtual Task<Result<std::size_t>> read(std::span<std::uint8_t> first,
                                           std::span<std::uint8_t> second = std::span<std::uint8_t>()) = 0;

    // Sends everything, first the one, then the other.
    virtual Task<Result<>> write(ByteView first, ByteView second = ByteView()) = 0;

    // Half-close: nothing more will be sent. Reading goes on.
    virtual Task<Result<>> finish() = 0;

    // Waits until the other end has gone or has finished sending. It takes no data and may wait beside a
    // read: for those who work for a client and want to stop when it leaves.
    virtual Task<> hung_up() = 0;

protected:
    Stream() = default;
    Stream(Stream&&) = default;
    Stream& operator=(Stream&&) = default;
};

// Fills the whole buffer. Fails with ErrorKind::unexpected_end when the stream ends before. Not cancel-safe:
// when it loses a race or times out, what it has read so far is lost.
Task<Result<>> read_exactly(Stream& stream, std::span<std::uint8_t> buffer);

}  // namespace qv::net
