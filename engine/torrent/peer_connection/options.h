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
    // For each single read and each whole write, and for the whole encryption handshake.
    net::Clock::duration read_write_timeout = std::chrono::seconds(10);
    // For a read while the peer owes us nothing and nobody else needs its place
    // (PeerConnectionHandler::may_be_silent), if it is longer. Clients send a keep-alive every two minutes at
    // the latest, and serve only those who are there when a place or a piece becomes free.
    net::Clock::duration idle_read_timeout = std::chrono::seconds(130);
    net::Clock::duration keep_alive_interval = std::chrono::seconds(120);
    MseMode mse_mode = MseMode::disabled;
};

}  // namespace qv::engine
