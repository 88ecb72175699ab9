// Background tasks that nobody joins, and whose failure must not go unseen.
//
//     spawn_named("torrent", "[3]peer_adder", token, add_peers(torrent));
//     -> [torrent] ERROR [3]peer_adder finished with error: …
#pragma once

#include <string>

#include "base/result.h"
#include "net/cancel.h"
#include "net/runtime.h"
#include "net/task.h"

namespace qv::net {

// Runs the task until it ends or the token is cancelled. Logs its failure as an error and its cancellation
// at debug level, both under `log_target`. The handle may be dropped; `co_await handle.ended()` waits until
// all that the task owned is released, such as the port of a listener. Any thread may call this.
JoinHandle<> spawn_named(std::string log_target, std::string name, CancelToken token, Task<Result<>> task);
JoinHandle<> spawn_named(std::string log_target, std::string name, CancelToken token, Task<> task);

}  // namespace qv::net
