// The settings of peer connections.
#pragma once

#include <chrono>
#include <cstdint>

#include "net/timer.h"

namespace qv::engine {

// Whether connections use Message Stream Encryption.
enum class MseMode : std::uint8_t {
    disabled = 0,   // plaintext only
    preferred = 1,  // accepts both; dials encrypted, and again in plaintext when that fails
    forced = 2,     // encrypted only
};

struct PeerConnectionOptions {
    net::Clock::duration connect_timeout = std::chrono::seconds(10);
    // For each single read, unless the peer may be silent, each whole write and the whole encryption
    // handshake.
    net::Clock::duration read_write_timeout = std::chrono::seconds(10);
    net::Clock::duration keep_alive_interval = std::chrono::seconds(120);
    MseMode mse_mode = MseMode::disabled;
};

}  // namespace qv::engine
