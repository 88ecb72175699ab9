// A TCP connection to a host by its name.
//
//     QV_CO_TRY(auto stream, co_await with_timeout(10s, connect_to_host("example.org", 443)));
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/address.h"
#include "base/result.h"
#include "net/task.h"
#include "net/tcp.h"

namespace qv::net {

using AddressFilter = std::function<bool(const IpAddress& address)>;

// Tries the host's addresses one after another, in the resolver's order, and fails with the error of the
// last. Addresses that `allow` refuses are passed over; when it refuses all, that is
// ErrorKind::access_denied.
Task<Result<TcpStream>> connect_to_host(std::string host, std::uint16_t port, AddressFilter allow = nullptr);

}  // namespace qv::net
