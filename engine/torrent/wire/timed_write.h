// Writing to a peer that may have stopped reading.
#pragma once

#include <string_view>

#include "engine/torrent/formats/engine_error.h"
#include "net/stream.h"
#include "net/timer.h"

namespace qv::engine {

// Writes all bytes. The timeout applies to each stretch of about one block, so a slow peer is judged alike
// however many messages leave together. Fails with "timeout <operation>", or with `failure` over the cause.
net::Task<Result<>> write_with_timeout(net::Stream& stream, ByteView bytes, net::Clock::duration timeout,
                                       std::string_view operation, EngineError failure = EngineError::write);

}  // namespace qv::engine
