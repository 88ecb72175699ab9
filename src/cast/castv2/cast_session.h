// A session with one receiver: the task that holds the channel for as long as the viewer casts to it.
#pragma once

#include <cstdint>
#include <string>

#include "net/queue.h"
#include "net/task.h"
#include "src/cast/castv2/sender_protocol.h"

namespace qv::cast {

// Ends on Stop, when no sender of commands is left, when the launch fails, when somebody else takes the
// receiver, and when that closes, falls silent or takes no more. It never reconnects. All that it learns,
// failures included, goes into the status.
net::Task<> run_cast_session(std::string ip, std::uint16_t port, SharedStatus status,
                             net::Receiver<CastCommand> commands);

}  // namespace qv::cast
