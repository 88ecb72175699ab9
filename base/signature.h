// Signatures of things that were downloaded: Ed25519 (RFC 8032).
#pragma once

#include "base/bytes.h"

namespace qv {

// Whether `signature` (64 bytes) is the ed25519 signature of the whole message under `public_key` (32
// bytes). A key or a signature of another length, or a key that is no point of the curve, verifies
// nothing.
bool verify_ed25519(ByteView public_key, ByteView message, ByteView signature);

}  // namespace qv
