#include "src/update/feedback/gzip.h"

#define ZLIB_CONST
#include <zlib.h>

#include <memory>
#include <utility>

namespace qv::update {

namespace {

constexpr int compression_level = 6;
constexpr int gzip_window_bits = MAX_WBITS + 16;  // the 16 asks for gzip's header and trailer
constexpr int memory_level = 8;                   // zlib's default

}  // namespace

Result<std::string> gzip(std::string_view bytes) {
    z_stream stream{};
    const int started = deflateInit2(&stream, compression_level, Z_DEFLATED, gzip_window_bits, memory_level,
                                     Z_DEFAULT_STRATEGY);
    if (started != Z_OK) return fail(zError(started));
    const std::unique_ptr<z_stream, decltype(&deflateEnd)> end_stream(&stream, deflateEnd);

    const uLong bound = deflateBound(&stream, bytes.size());
    if (!std::in_range<uInt>(bound)) return fail("too large to compress", ErrorKind::too_large);
    std::string packed(bound, '\0');
    stream.next_in = reinterpret_cast<const Bytef*>(bytes.data());
    stream.avail_in = static_cast<uInt>(bytes.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    if (const int status = deflate(&stream, Z_FINISH); status != Z_STREAM_END) return fail(zError(status));
    packed.resize(stream.total_out);
    return packed;
}

}  // namespace qv::update
