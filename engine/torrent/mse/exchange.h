// The handshake of Message Stream Encryption (also published as Protocol Encryption), with RC4 as the only
// method. A is the initiator, B the responder, S their shared secret and SKEY the torrent's info hash:
//
//     A -> B   Ya, PadA
//     B -> A   Yb, PadB
//     A -> B   SHA-1("req1", S), SHA-1("req2", SKEY) xor SHA-1("req3", S),
//              enciphered: VC, crypto_provide, len(PadC), PadC, len(IA), IA
//     B -> A   enciphered: VC, crypto_select, len(PadD), PadD
//
// IA is the initiator's BitTorrent handshake. Neither side reads a byte beyond the exchange, and neither has
// a time limit of its own.
#pragma once

#include <memory>
#include <span>

#include "base/result.h"
#include "engine/torrent/mse/known_skey.h"
#include "engine/torrent/wire/handshake.h"
#include "net/stream.h"

namespace qv::engine {

// Returns the enciphering stream, on which our handshake has been sent, or null when the peer has answered
// with a plaintext handshake.
net::Task<Result<std::shared_ptr<net::Stream>>> mse_initiate(std::shared_ptr<net::Stream> stream,
                                                             Handshake ours);

struct MseAccepted {
    std::shared_ptr<net::Stream> stream;  // enciphering
    Handshake handshake;
};

// `sniffed` is what has been read from the stream already, 96 bytes at most.
net::Task<Result<MseAccepted>> mse_respond(std::shared_ptr<net::Stream> stream, Bytes sniffed,
                                           std::span<const KnownSkey> known_skeys);

// Reads into the empty `sniffed` for as long as the bytes are those that open a plaintext handshake. True
// when all of Handshake::prefix has come. What was read stays in `sniffed`, also when the task is dropped.
net::Task<Result<bool>> sniff_plaintext_prefix(net::Stream& stream, Bytes& sniffed);

// Reads until `bytes` holds `size` bytes.
net::Task<Result<>> read_up_to_size(net::Stream& stream, Bytes& bytes, std::size_t size);

}  // namespace qv::engine
