// uTP (BEP 29) on a UDP socket: reliable streams that yield to other traffic.
//
//     const auto utp = make_utp_socket(std::move(udp), session_token.child());
//     QV_CO_TRY(const auto stream, co_await with_timeout(10s, utp->connect(peer)));
//
// The streams behave as those of TCP do, and fail with the same system errors. A write ends once its bytes
// are buffered; they are still delivered for a while after the stream was destroyed. Any thread.
#pragma once

#include <memory>

#include "engine/torrent/wire/utp_transport.h"
#include "net/cancel.h"
#include "net/udp.h"

namespace qv::engine {

// The socket is served until the token is cancelled. Then it closes, and everything on it fails with
// ErrorKind::closed.
std::shared_ptr<UtpTransport> make_utp_socket(net::UdpSocket socket, const net::CancelToken& cancel);

}  // namespace qv::engine
