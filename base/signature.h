// Signatures of things that were downloaded: Ed25519 (RFC 8032).
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace qv {

// Whether `signature` (64 bytes) is the ed25519 signature of the whole message under `public_key` (32
// bytes). A key or a signature of another length, or a key that is no point of the curve, verifies
// nothing.
bool verify_ed25519(ByteView public_key, ByteView message, ByteView signature);

using Ed25519Key = std::array<std::uint8_t, 32>;

// The first of the trusted keys under which the signature verifies.
std::optional<Ed25519Key> find_ed25519_signer(std::span<const Ed25519Key> keys, ByteView message,
                                              ByteView signature);

// Reads public keys, one a line in hexadecimal. Empty lines and those that begin with "#" are skipped; a text
// without keys is an empty list.
Result<std::vector<Ed25519Key>> parse_ed25519_key_lines(std::string_view text);

// Compares secrets: takes the same time however much of one was guessed. Their lengths are no secret.
bool equals_in_constant_time(ByteView a, ByteView b);

}  // namespace qv
