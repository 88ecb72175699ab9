// What trackers answer, over HTTP and over UDP.
#include "engine/primitives/compact_address.h"
#include "engine/torrent/trackers/http_tracker.h"
#include "engine/torrent/trackers/udp_tracker_packets.h"
#include "fuzz/fuzz_target.h"

void qv::fuzz::run(std::string_view input) {
    using namespace qv::engine;
    for (const auto& response :
         {parse_http_announce_response(input), udp_tracker::parse_announce_response(input, false),
          udp_tracker::parse_announce_response(input, true)}) {
        if (!response) {
            QV_ASSERT(!response.error().message().contains('\n'));
            continue;
        }
        QV_ASSERT(response->peers.size() <= input.size() / qv::compact_v4_size);
        for (const qv::Endpoint& peer : response->peers) QV_ASSERT(peer.port != 0);
    }
    if (udp_tracker::parse_connect_response(input))
        QV_ASSERT(udp_tracker::transaction_id_of(input).has_value());
}
