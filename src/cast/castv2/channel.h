// The TLS connection to a receiver's CASTV2 port, and the frames on it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/address.h"
#include "base/json.h"
#include "net/queue.h"
#include "net/stream.h"
#include "src/cast/castv2/cast_message.h"

namespace qv::cast {

inline constexpr std::uint16_t castv2_port = 8009;

// Connects and shakes hands, within 6 s each. Receivers have self-signed certificates, so any is taken whose
// key the peer holds. Fails with "unreachable" (a timeout), "unreachable: …" or "tls: …".
net::Task<Result<std::shared_ptr<net::Stream>>> open_cast_tls(Endpoint receiver);

// Puts each message into the queue until the stream ends, a frame is oversized or undecodable, or nobody
// receives any more. Needs a task of its own, because it is not cancel-safe.
net::Task<> read_cast_frames(std::shared_ptr<net::Stream> stream, net::Sender<CastMessage> frames);

// The views must stay valid until it has ended. Fails with "send: …".
net::Task<Result<>> write_cast_message(net::Stream& stream, std::string_view name_space,
                                       std::string_view destination, JsonObject payload);

// Whether a receiver answers there: asks for its status on a channel of its own, and changes nothing. Returns
// a text such as "volume=attenuation apps=1".
net::Task<Result<std::string>> probe_cast_receiver(Endpoint receiver);

}  // namespace qv::cast
