#include "engine/torrent/wire/timed_write.h"

#include <algorithm>

#include "net/race.h"

namespace qv::engine {

net::Task<Result<>> write_with_timeout(net::Stream& stream, ByteView bytes, net::Clock::duration timeout,
                                       std::string_view operation, EngineError failure) {
    constexpr std::size_t max_stretch = 16500;
    while (!bytes.empty()) {
        const ByteView stretch = bytes.first(std::min(bytes.size(), max_stretch));
        const auto written = co_await net::with_timeout(timeout, stream.write(stretch));
        if (!written)
            co_return is_deadline(written.error()) ? fail_timeout(operation) : fail(failure, written.error());
        bytes = bytes.subspan(stretch.size());
    }
    co_return Result<>();
}

}  // namespace qv::engine
