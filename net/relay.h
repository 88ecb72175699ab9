// Joining two streams, as a proxy's tunnel does.
//
//     QV_CO_TRY(co_await relay(*client, server));
#pragma once

#include "base/result.h"
#include "net/stream.h"
#include "net/task.h"

namespace qv::net {

// Copies in both directions until both have ended. The end of one direction is passed on as a half-close
// while the other goes on; a failure in either ends both at once. The streams must outlive the relay.
Task<Result<>> relay(Stream& one, Stream& other);

}  // namespace qv::net
