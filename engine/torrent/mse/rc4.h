// RC4 as Message Stream Encryption uses it. It hides the protocol from traffic shapers; it keeps no secrets.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "base/bytes.h"
#include "net/stream.h"

namespace qv::engine {

// The key stream of one direction of a connection, without its first 1,024 bytes.
class Rc4 {
public:
    explicit Rc4(ByteView key);

    // Enciphers or deciphers in place, and moves on.
    void apply(std::span<std::uint8_t> bytes);

private:
    std::array<std::uint32_t, 256> state_;  // bytes, which are faster to swap as words
    std::uint8_t i_ = 0;
    std::uint8_t j_ = 0;
};

// Deciphers what it reads from another stream, and enciphers what it writes to it.
class Rc4Stream final : public net::Stream {
public:
    Rc4Stream(std::shared_ptr<net::Stream> inner, const Rc4& encipher, const Rc4& decipher)
        : inner_(std::move(inner)), encipher_(encipher), decipher_(decipher) {}

    net::Task<Result<std::size_t>> read(std::span<std::uint8_t> first,
                                        std::span<std::uint8_t> second = std::span<std::uint8_t>()) override;
    net::Task<Result<>> write(ByteView first, ByteView second = ByteView()) override;
    net::Task<Result<>> finish() override { return inner_->finish(); }
    net::Task<> hung_up() override { return inner_->hung_up(); }

private:
    std::shared_ptr<net::Stream> inner_;
    Rc4 encipher_;
    Rc4 decipher_;
    Bytes enciphered_;
};

}  // namespace qv::engine
