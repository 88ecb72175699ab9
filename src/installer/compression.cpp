#include "src/installer/compression.h"

#include <zstd.h>

#include <algorithm>
#include <bit>
#include <memory>

#include "base/digest.h"

namespace qv::installer {

namespace {

// A window holds the prefix and the data.
constexpr int min_window_log = 10;
constexpr int max_window_log = std::countr_zero(2 * max_archive_bytes);

Result<std::size_t> checked(std::size_t outcome) {
    if (ZSTD_isError(outcome)) return fail(ZSTD_getErrorName(outcome), ErrorKind::invalid_input);
    return outcome;
}

Result<std::string> compress_after(ByteView prefix, ByteView data, Compression level) {
    if (data.size() > max_archive_bytes) return fail("too large for a package", ErrorKind::too_large);
    const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(), ZSTD_freeCCtx);
    if (!context) return fail("out of memory");
    const auto set = [&](ZSTD_cParameter parameter, int value) {
        return checked(ZSTD_CCtx_setParameter(context.get(), parameter, value));
    };
    QV_TRY(set(ZSTD_c_compressionLevel, static_cast<int>(level)));
    QV_TRY(set(ZSTD_c_checksumFlag, 1));
    if (!prefix.empty()) {
        const auto window_log = static_cast<int>(std::bit_width(prefix.size() + data.size()));
        QV_TRY(set(ZSTD_c_windowLog, std::clamp(window_log, min_window_log, max_window_log)));
        QV_TRY(set(ZSTD_c_enableLongDistanceMatching, 1));
        QV_TRY(checked(ZSTD_CCtx_refPrefix(context.get(), prefix.data(), prefix.size())));
    }
    std::string frame(ZSTD_compressBound(data.size()), '\0');
    QV_TRY(const auto size,
           checked(ZSTD_compress2(context.get(), frame.data(), frame.size(), data.data(), data.size())));
    frame.resize(size);
    return frame;
}

Result<std::string> decompress_after(ByteView prefix, ByteView frame) {
    // The values for "unknown" and "no frame" are too large as well.
    const auto size = ZSTD_getFrameContentSize(frame.data(), frame.size());
    // A block takes at least four bytes, so a few bytes cannot claim a gigabyte of memory.
    if (size > max_archive_bytes || size / ZSTD_BLOCKSIZE_MAX > frame.size() / 4) {
        return fail("not compressed data of a known and sound size", ErrorKind::invalid_input);
    }
    const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(), ZSTD_freeDCtx);
    if (!context) return fail("out of memory");
    QV_TRY(checked(ZSTD_DCtx_refPrefix(context.get(), prefix.data(), prefix.size())));
    std::string data(size, '\0');
    QV_TRY(checked(ZSTD_decompressDCtx(context.get(), data.data(), data.size(), frame.data(), frame.size())));
    return data;
}

}  // namespace

Result<std::string> compress(ByteView data, Compression level) { return compress_after({}, data, level); }

Result<std::string> decompress(ByteView frame) { return decompress_after({}, frame); }

Result<std::string> make_delta(ByteView base, ByteView target, Compression level) {
    QV_TRY(const auto frame, compress_after(base, target, level));
    return std::string(ByteView(sha256(target)).text()) + frame;
}

Result<std::string> apply_delta(ByteView base, ByteView delta) {
    constexpr std::size_t digest_size = sizeof(Sha256Sum);
    if (delta.size() < digest_size) return fail("the delta is cut off", ErrorKind::invalid_input);
    QV_TRY(auto target,
           with_context(decompress_after(base, delta.subspan(digest_size)), "the delta does not fit"));
    if (!std::ranges::equal(sha256(target), delta.first(digest_size))) {
        return fail("the delta does not yield what it was made for", ErrorKind::invalid_input);
    }
    return target;
}

}  // namespace qv::installer
