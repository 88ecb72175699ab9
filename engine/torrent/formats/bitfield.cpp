#include "engine/torrent/formats/bitfield.h"

#include <algorithm>
#include <bit>

namespace qv::engine {

Bitfield Bitfield::from_bytes(ByteView bytes) {
    Bitfield bitfield;
    bitfield.bytes_.assign(bytes.begin(), bytes.end());
    return bitfield;
}

void Bitfield::fill(std::size_t begin, std::size_t end, bool value) {
    QV_ASSERT(end <= size());
    for (; begin < end && begin % 8 != 0; ++begin) set(begin, value);
    for (; begin + 8 <= end; begin += 8) bytes_[begin / 8] = value ? 0xff : 0;
    for (; begin < end; ++begin) set(begin, value);
}

std::size_t Bitfield::count(std::size_t begin, std::size_t end) const {
    end = std::min(end, size());
    std::size_t found = 0;
    for (; begin < end && begin % 8 != 0; ++begin) found += test(begin) ? 1 : 0;
    for (; begin + 8 <= end; begin += 8) found += static_cast<std::size_t>(std::popcount(bytes_[begin / 8]));
    for (; begin < end; ++begin) found += test(begin) ? 1 : 0;
    return found;
}

}  // namespace qv::engine
