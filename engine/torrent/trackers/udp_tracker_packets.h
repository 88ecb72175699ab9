// The datagrams of the UDP tracker protocol (BEP 15).
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/torrent/trackers/announce.h"

namespace qv::engine::udp_tracker {

Bytes encode_connect(std::uint32_t transaction_id);
// `url_data` is the path and query of the tracker's URL (BEP 41), where private trackers have a passkey.
Bytes encode_announce(std::uint64_t connection_id, std::uint32_t transaction_id,
                      const AnnounceRequest& request, std::string_view url_data);

// Nothing for a datagram that is too short to be a response.
std::optional<std::uint32_t> transaction_id_of(ByteView response);

// Both fail with the tracker's message when the datagram is an error response. The first returns the
// connection id. Peers are of the family over which the tracker was asked.
Result<std::uint64_t> parse_connect_response(ByteView response);
Result<AnnounceResponse> parse_announce_response(ByteView response, bool over_ipv6);

}  // namespace qv::engine::udp_tracker
