#include "net/stream.h"

namespace qv::net {

Task<Result<>> read_exactly(Stream& stream, std::span<std::uint8_t> buffer) {
    while (!buffer.empty()) {
        QV_CO_TRY(const std::size_t count, co_await stream.read(buffer));
        if (count == 0) co_return fail("the connection ended too early", ErrorKind::unexpected_end);
        buffer = buffer.subspan(count);
    }
    co_return Result<>();
}

}  // namespace qv::net
