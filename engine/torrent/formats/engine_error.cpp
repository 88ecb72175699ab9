#include "engine/torrent/formats/engine_error.h"

#include <string>
#include <utility>

namespace qv::engine {
namespace {

std::string_view text_of(EngineError error) {
    switch (error) {
        case EngineError::socks_connect: return "error connecting through proxy";
        case EngineError::tcp_connect: return "error connecting over TCP";
        case EngineError::utp_connect: return "error connecting over uTP";
        case EngineError::connect: return "error connecting";
        case EngineError::connect_disabled: return "can't connect, all connection methods disabled";
        case EngineError::wrong_info_hash: return "wrong info hash";
        case EngineError::connecting_to_ourselves: return "connecting to ourselves";
        case EngineError::mse_forced: return "MSE is forced, but the peer did not complete the MSE handshake";
        case EngineError::write_handshake: return "error writing handshake";
        case EngineError::read_handshake: return "error reading handshake";
        case EngineError::peer_disconnected_reading_handshake:
            return "peer disconnected while reading handshake";
        case EngineError::deserialize_handshake: return "error deserializing handshake";
        case EngineError::write: return "error writing";
        case EngineError::read: return "error reading";
        case EngineError::peer_disconnected: return "peer disconnected";
        case EngineError::deserialize: return "error deserializing message";
        case EngineError::read_chunk: return "error reading chunk";
        case EngineError::disconnect: return "disconnect requested";
        case EngineError::disconnect_with_source: return "disconnecting peer, reason";
        case EngineError::torrent_is_not_live: return "torrent is not live";
        case EngineError::peer_task_dead: return "peer task is dead";
        case EngineError::chunk_tracker_empty: return "chunk tracker empty, torrent was paused";
        case EngineError::bug_peer_not_found: return "bug: peer not found";
        case EngineError::bug_invalid_peer_state: return "bug: invalid peer state";
        case EngineError::fs_file_is_none: return "file is None, torrent was probably paused";
        case EngineError::session_destroyed: return "session is dead";
    }
    std::unreachable();
}

}  // namespace

std::unexpected<Error> fail(EngineError error) { return fail(std::string(text_of(error))); }

std::unexpected<Error> fail(EngineError error, const Error& cause) {
    return fail(cause.with_context(std::string(text_of(error))));
}

std::unexpected<Error> fail_timeout(std::string_view operation) {
    return fail("timeout " + std::string(operation), ErrorKind::timed_out);
}

bool is_deadline(const Error& error) {
    return error.kind() == ErrorKind::timed_out && error.cause() == nullptr && error.system_code() == 0;
}

bool is_engine_error(const Error& error, EngineError which) {
    for (const Error* link = &error; link != nullptr; link = link->cause()) {
        if (link->text() == text_of(which)) return true;
    }
    return false;
}

}  // namespace qv::engine
