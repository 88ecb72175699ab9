// Who is at the other end of a TCP connection within this machine. A port on 127.0.0.1 is open to every user.
#pragma once

#include "base/address.h"

namespace qv::platform {

// Whether the IPv4 connection from `client` to `server` is open at the client's end, and a program of this
// user or of the administrator is there. Takes some 20 µs, but tens of milliseconds where the client has left
// or the kernel answers no such questions.
bool is_own_client(const Endpoint& client, const Endpoint& server);

}  // namespace qv::platform
