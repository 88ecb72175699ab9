#include "src/media/release_hash.h"

#include "platform/open_file.h"

namespace qv::media {

namespace {

constexpr std::size_t block = 64 * 1024;

// The sum of the block's 64-bit words, least significant byte first.
Result<std::uint64_t> sum_block(const platform::File& file, std::uint64_t at) {
    Bytes bytes(block);
    file.forget_cached(at, block);  // interfaces also ask for the hash to learn whether a film can be read
    QV_TRY(const std::size_t count, file.read_at(at, bytes));
    if (count < block) return fail("the file ended early");
    std::uint64_t sum = 0;
    for (std::size_t i = 0; i < block; ++i) sum += std::uint64_t{bytes[i]} << (8 * (i % 8));
    return sum;
}

}  // namespace

Result<ReleaseHash> release_file_hash(const std::filesystem::path& path) {
    QV_TRY(const auto file, platform::File::open(path, platform::OpenFor::reading));
    QV_TRY(const auto info, file.info());
    if (info.size < 2 * block) return fail("file shorter than 128 KiB", ErrorKind::invalid_input);
    QV_TRY(const std::uint64_t first, sum_block(file, 0));
    QV_TRY(const std::uint64_t last, sum_block(file, info.size - block));
    return ReleaseHash{info.size + first + last, info.size};
}

}  // namespace qv::media
