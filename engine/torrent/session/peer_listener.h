// Accepts peers' connections, checks each (address lists, handshake, which torrent) and hands it to its
// torrent. A connection that is refused is closed without a byte of our handshake, and concerns no other.
#pragma once

#include <cstddef>
#include <memory>

#include "engine/torrent/session/session_core.h"
#include "engine/torrent/wire/utp_transport.h"
#include "net/tcp.h"

namespace qv::engine {

// Both run until they are dropped. With `max_pending` checks in progress, further connections wait in the
// transport's own queue.
net::Task<> run_tcp_listener(std::shared_ptr<const SessionCore> core, net::TcpListener listener,
                             std::size_t max_pending);
net::Task<> run_utp_listener(std::shared_ptr<const SessionCore> core, std::shared_ptr<UtpTransport> socket,
                             std::size_t max_pending);

}  // namespace qv::engine
