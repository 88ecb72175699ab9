// Host names to addresses, by the system's rules (its hosts file included).
//
//     QV_CO_TRY(const auto endpoints, co_await resolve("tracker.example", 6969));
//     for (const Endpoint& endpoint : endpoints) …
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/result.h"
#include "net/task.h"

namespace qv::net {

// All addresses of a host in the order in which they should be tried, each with the port. An address in
// text form is returned as it is. Fails with ErrorKind::not_found when there is no such host. Each look-up
// blocks a thread, so only so many run at a time in the whole program; the others wait.
Task<Result<std::vector<Endpoint>>> resolve(std::string host, std::uint16_t port);

}  // namespace qv::net
