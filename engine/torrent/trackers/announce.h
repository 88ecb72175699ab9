// What a client tells a tracker and what it learns in return, over HTTP (BEP 3) and UDP (BEP 15) alike.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "base/address.h"
#include "base/error.h"
#include "base/text.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

// The numbers are those of BEP 15.
enum class AnnounceEvent : std::uint32_t { none = 0, completed = 1, started = 2, stopped = 3 };

inline constexpr std::string_view tracker_log_target = "tavex::trackers";

// How many peers each announce asks for.
inline constexpr std::uint32_t wanted_peer_count = 200;

// How long a "stopped" is waited for, also after the session has ended.
inline constexpr std::chrono::seconds stop_announce_timeout{1};

struct AnnounceRequest {
    Id160 info_hash;
    Id160 peer_id;
    std::uint16_t port = 0;
    AnnounceEvent event = AnnounceEvent::none;
    std::uint64_t uploaded = 0;
    std::uint64_t downloaded = 0;
    std::uint64_t left = 0;
    std::uint32_t key = 0;  // lets the tracker recognise the client after its address has changed
};

struct AnnounceResponse {
    std::chrono::seconds interval{};      // as the tracker gave it: it may be 0, or years
    std::vector<Endpoint> peers;          // none of them has port 0
    std::chrono::seconds min_interval{};  // never longer; 0 over UDP, and where there is none
};

// The error, an `access_denied`, for a tracker's own explanation, which may be any bytes.
inline Error tracker_refusal(std::string_view reason) {
    constexpr std::size_t max_reason_size = 200;
    return Error("tracker refused: " + qv::quoted(first_bytes(reason, max_reason_size)),
                 ErrorKind::access_denied);
}

}  // namespace qv::engine
