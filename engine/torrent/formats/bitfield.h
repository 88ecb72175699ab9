// One bit for each piece or chunk, laid out as on the wire and in ".bitv" files (BEP 3): bit i is the mask
// 0x80 >> (i % 8) of byte i / 8. Its size is always a whole number of bytes.
//
//     Bitfield have(lengths.total_pieces());
//     have.set(piece);
//     const bool complete = have.all(0, lengths.total_pieces());
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/assert.h"
#include "base/bytes.h"

namespace qv::engine {

class Bitfield {
public:
    Bitfield() = default;
    // At least so many bits, all clear.
    explicit Bitfield(std::size_t bits) : bytes_((bits + 7) / 8) {}
    static Bitfield from_bytes(ByteView bytes);

    std::size_t size() const { return bytes_.size() * 8; }
    bool empty() const { return bytes_.empty(); }
    const Bytes& bytes() const { return bytes_; }

    // False beyond the end.
    bool test(std::size_t bit) const { return bit < size() && (bytes_[bit / 8] & mask(bit)) != 0; }
    void set(std::size_t bit, bool value = true) {
        QV_ASSERT(bit < size());
        std::uint8_t& byte = bytes_[bit / 8];
        byte = static_cast<std::uint8_t>(value ? byte | mask(bit) : byte & ~mask(bit));
    }

    // Ranges are [begin, end). For count() and all(), bits beyond the size are clear.
    void fill(std::size_t begin, std::size_t end, bool value);
    std::size_t count(std::size_t begin, std::size_t end) const;
    bool all(std::size_t begin, std::size_t end) const { return count(begin, end) == end - begin; }

    friend bool operator==(const Bitfield&, const Bitfield&) = default;

private:
    static std::uint8_t mask(std::size_t bit) { return static_cast<std::uint8_t>(0x80 >> (bit % 8)); }

    Bytes bytes_;
};

}  // namespace qv::engine
