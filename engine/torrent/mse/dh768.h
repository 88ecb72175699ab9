// The Diffie-Hellman key agreement of Message Stream Encryption: its 768-bit prime P, the generator 2 and
// private exponents of 160 bits. Exponentiation takes constant time.
#pragma once

#include <array>
#include <cstdint>

#include "base/result.h"

namespace qv::engine {

// A number below 2^768, big-endian with its leading zeros.
using DhNumber = std::array<std::uint8_t, 96>;

// For one handshake only.
struct DhKeyPair {
    std::array<std::uint8_t, 20> private_exponent;
    DhNumber public_value;
};

const DhNumber& dh_prime();

Result<DhKeyPair> generate_dh_keypair();

// Fails with "MSE degenerate remote DH key" unless 2 <= remote <= P - 2.
Result<DhNumber> compute_shared_secret(const DhKeyPair& ours, const DhNumber& remote);

}  // namespace qv::engine
