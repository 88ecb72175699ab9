#include "engine/torrent/mse/rc4.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace qv::engine {

Rc4::Rc4(ByteView key) {
    std::iota(state_.begin(), state_.end(), 0U);
    std::uint8_t j = 0;
    for (std::size_t i = 0; i < state_.size(); ++i) {
        j = static_cast<std::uint8_t>(j + state_[i] + key[i % key.size()]);
        std::swap(state_[i], state_[j]);
    }
    std::array<std::uint8_t, 1024> discarded{};
    apply(discarded);
}

void Rc4::apply(std::span<std::uint8_t> bytes) {
    // Locals, because a store to `bytes` could alias the members.
    std::uint8_t i = i_;
    std::uint8_t j = j_;
    for (std::uint8_t& byte : bytes) {
        const std::uint32_t a = state_[++i];
        j = static_cast<std::uint8_t>(j + a);
        const std::uint32_t b = state_[j];
        state_[i] = b;
        state_[j] = a;
        byte = static_cast<std::uint8_t>(byte ^ state_[(a + b) & 0xff]);
    }
    i_ = i;
    j_ = j;
}

net::Task<Result<std::size_t>> Rc4Stream::read(std::span<std::uint8_t> first,
                                               std::span<std::uint8_t> second) {
    QV_CO_TRY(const std::size_t count, co_await inner_->read(first, second));
    const std::size_t in_first = std::min(count, first.size());
    decipher_.apply(first.first(in_first));
    decipher_.apply(second.first(count - in_first));
    co_return count;
}

net::Task<Result<>> Rc4Stream::write(ByteView first, ByteView second) {
    enciphered_.assign(first.begin(), first.end());
    enciphered_.insert(enciphered_.end(), second.begin(), second.end());
    encipher_.apply(enciphered_);
    co_return co_await inner_->write(enciphered_);
}

}  // namespace qv::engine
