// Zstandard (RFC 8878) in memory, and the deltas that are made with it.
#pragma once

#include <cstddef>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::installer {

// Nothing larger is packed or unpacked.
inline constexpr std::size_t max_archive_bytes = std::size_t{1} << 30;

// Zstandard's levels.
enum class Compression { fast = 1, best = 19 };

Result<std::string> compress(ByteView data, Compression level);
Result<std::string> decompress(ByteView frame);

// A delta is the SHA-256 of `target`, then `target` compressed with `base` as its prefix. Both are
// uncompressed archives: between compressed ones a delta would save next to nothing.
Result<std::string> make_delta(ByteView base, ByteView target, Compression level);
// Fails unless the result is what the delta was made for, as it does with another base.
Result<std::string> apply_delta(ByteView base, ByteView delta);

}  // namespace qv::installer
