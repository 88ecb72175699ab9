// The receive buffer of one peer connection: a ring of 32 KiB in which messages are decoded in place.
//
//     QV_CO_TRY(const Handshake theirs, co_await buffer.read_handshake(stream, 10s));
//     for (;;) {
//         QV_CO_TRY(const Message message, co_await buffer.read_message(stream, 10s));
//
// The timeout of a message applies to each read from the stream, not to the whole.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/result.h"
#include "engine/torrent/wire/handshake.h"
#include "engine/torrent/wire/messages.h"
#include "net/stream.h"
#include "net/timer.h"

namespace qv::engine {

class ReadBuf {
public:
    // Also the size limit of a message, with its length prefix.
    static constexpr std::size_t capacity = 32768;

    // Lets bitfields of up to so many bytes in, although they do not fit into the ring.
    void allow_bitfield_of(std::size_t bytes) { max_bitfield_bytes_ = bytes; }

    // For an empty buffer. The timeout is for the whole handshake; what follows it stays for read_message().
    net::Task<Result<Handshake>> read_handshake(net::Stream& stream, net::Clock::duration timeout);

    // The message points into this buffer until the next call.
    net::Task<Result<Message>> read_message(net::Stream& stream, net::Clock::duration timeout);

private:
    using Ring = std::array<std::uint8_t, capacity>;

    ByteView unread_first() const;
    ByteView unread_second() const;
    void consume(std::size_t bytes);
    void make_contiguous();
    net::Task<Result<>> fill(net::Stream& stream, std::size_t needed, net::Clock::duration timeout);
    net::Task<Result<Message>> read_large_bitfield(net::Stream& stream, std::size_t size,
                                                   net::Clock::duration timeout);

    std::unique_ptr<Ring> ring_ = std::make_unique_for_overwrite<Ring>();
    std::size_t start_ = 0;  // of the unread bytes
    std::size_t len_ = 0;
    std::size_t max_bitfield_bytes_ = 0;
    Bytes large_bitfield_;
};

}  // namespace qv::engine
