// The failures of peers and live torrents that have a fixed text. They travel as ordinary Errors:
//
//     return fail(EngineError::chunk_tracker_empty);     // "chunk tracker empty, torrent was paused"
//     return fail(EngineError::read, socket_error);      // "error reading: Connection reset by peer …"
//     if (is_engine_error(error, EngineError::disconnect)) …
#pragma once

#include <cstdint>
#include <string_view>

#include "base/result.h"

namespace qv::engine {

enum class EngineError : std::uint8_t {
    // Connecting
    socks_connect,
    tcp_connect,
    utp_connect,
    connect,  // both TCP and uTP failed
    connect_disabled,
    wrong_info_hash,
    connecting_to_ourselves,
    mse_forced,
    write_handshake,
    read_handshake,
    peer_disconnected_reading_handshake,
    deserialize_handshake,
    // A running connection
    write,
    read,
    peer_disconnected,
    deserialize,
    read_chunk,
    disconnect,
    disconnect_with_source,
    // A live torrent
    torrent_is_not_live,
    peer_task_dead,
    chunk_tracker_empty,
    bug_peer_not_found,
    bug_invalid_peer_state,
    fs_file_is_none,
    session_destroyed,
};

using qv::fail;
std::unexpected<Error> fail(EngineError error);
std::unexpected<Error> fail(EngineError error, const Error& cause);

// "timeout reading", with ErrorKind::timed_out.
std::unexpected<Error> fail_timeout(std::string_view operation);

// Whether net::with_timeout() has run out, as opposed to the operation under it reporting a failure, which
// may be a timeout of the system's.
bool is_deadline(const Error& error);

// Whether `which` is the error or one of its causes.
bool is_engine_error(const Error& error, EngineError which);

}  // namespace qv::engine
