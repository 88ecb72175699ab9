#include "engine/torrent/wire/read_buf.h"

#include <fmt/core.h>

#include <algorithm>

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/wire/codec.h"
#include "net/race.h"

namespace qv::engine {
namespace {

constexpr std::size_t bitfield_header_size = 5;  // the length prefix and the id

// One read from the stream; 0 is its end.
net::Task<Result<std::size_t>> read_once(net::Stream& stream, std::span<std::uint8_t> first,
                                         std::span<std::uint8_t> second, net::Clock::duration timeout,
                                         EngineError failure) {
    const auto count = co_await net::with_timeout(timeout, stream.read(first, second));
    if (count) co_return count;
    co_return is_deadline(count.error()) ? fail_timeout("reading") : fail(failure, count.error());
}

}  // namespace

net::Task<Result<Handshake>> ReadBuf::read_handshake(net::Stream& stream, net::Clock::duration timeout) {
    const auto deadline = net::time_after(timeout);
    for (std::size_t count = 1; len_ < Handshake::size && count > 0; len_ += count) {
        const auto rest = std::span(*ring_).subspan(len_);
        QV_CO_TRY(count, co_await read_once(stream, rest, std::span<std::uint8_t>(), deadline - net::now(),
                                            EngineError::read_handshake));
    }
    if (len_ == 0) co_return fail(EngineError::peer_disconnected_reading_handshake);
    const auto handshake = Handshake::decode(unread_first());
    if (!handshake) co_return fail(EngineError::deserialize_handshake, handshake.error());
    consume(Handshake::size);
    co_return handshake;
}

net::Task<Result<Message>> ReadBuf::read_message(net::Stream& stream, net::Clock::duration timeout) {
    large_bitfield_ = Bytes();
    for (;;) {
        auto step = decode_message(unread_first(), unread_second());
        if (!step) co_return fail(EngineError::deserialize, step.error());
        if (auto* decoded = std::get_if<Decoded>(&*step)) {
            consume(decoded->size);
            co_return std::move(decoded->message);
        }
        if (const auto* need = std::get_if<NeedMore>(&*step)) {
            const std::size_t size = len_ + need->bytes;
            if (need->is_bitfield && size > capacity && size - bitfield_header_size <= max_bitfield_bytes_) {
                co_return co_await read_large_bitfield(stream, size - bitfield_header_size, timeout);
            }
            QV_CO_TRY(co_await fill(stream, need->bytes, timeout));
        } else {
            make_contiguous();
        }
    }
}

ByteView ReadBuf::unread_first() const {
    return std::span(*ring_).subspan(start_, std::min(len_, capacity - start_));
}

ByteView ReadBuf::unread_second() const { return std::span(*ring_).first(len_ - unread_first().size()); }

void ReadBuf::consume(std::size_t bytes) {
    len_ -= bytes;
    start_ = (start_ + bytes) % capacity;
}

void ReadBuf::make_contiguous() {
    std::ranges::rotate(*ring_, ring_->begin() + start_);
    start_ = 0;
}

// Reads until at least `needed` more bytes are in the ring.
net::Task<Result<>> ReadBuf::fill(net::Stream& stream, std::size_t needed, net::Clock::duration timeout) {
    while (needed > 0) {
        if (len_ == capacity) {
            co_return fail(fmt::format("read buffer is full. need_additional_bytes={}",
                                       std::min<std::size_t>(needed, 65535)),
                           ErrorKind::too_large);
        }
        const std::size_t end = (start_ + len_) % capacity;
        const std::size_t free = capacity - len_;
        const auto first = std::span(*ring_).subspan(end, std::min(free, capacity - end));
        const auto second = std::span(*ring_).first(free - first.size());
        QV_CO_TRY(const std::size_t count,
                  co_await read_once(stream, first, second, timeout, EngineError::read));
        if (count == 0) co_return fail(EngineError::peer_disconnected);
        len_ += count;
        needed -= std::min(needed, count);
    }
    co_return Result<>();
}

// Passes a bitfield of `size` bytes through the ring, which begins with its header.
net::Task<Result<Message>> ReadBuf::read_large_bitfield(net::Stream& stream, std::size_t size,
                                                        net::Clock::duration timeout) {
    consume(bitfield_header_size);
    while (large_bitfield_.size() < size) {
        if (len_ == 0) QV_CO_TRY(co_await fill(stream, 1, timeout));
        const ByteView unread = unread_first();
        const auto part = unread.first(std::min(unread.size(), size - large_bitfield_.size()));
        large_bitfield_.insert(large_bitfield_.end(), part.begin(), part.end());
        consume(part.size());
    }
    co_return Message(message::Bitfield{large_bitfield_});
}

}  // namespace qv::engine
