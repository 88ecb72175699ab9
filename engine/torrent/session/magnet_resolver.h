// Finds the info dictionary of a magnet link: asks every peer that turns up, 128 at a time and each one once,
// and keeps the first answer that matches the info hash.
#pragma once

#include <memory>
#include <vector>

#include "engine/torrent/discovery/peer_source.h"
#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/ip_ranges/ip_range_set.h"
#include "engine/torrent/peer_connection/metadata_fetch.h"
#include "net/sync.h"

namespace qv::engine {

struct ResolvedMagnet {
    std::shared_ptr<const InfoDictionary> info;
    std::vector<Endpoint> seen_peers;  // all that turned up, asked or not
    PeerSource peers;                  // those again, then whatever the searches still find
};

// Asks two peers at a time in any case, and holds one of the `permits` for each further one. Searches that
// share them take turns.
//
// Has no time limit: it fails only when the source has ended and every peer has failed. Peers that the filter
// refuses are passed over; it must outlive the task.
net::Task<Result<ResolvedMagnet>> resolve_magnet_metadata(MetadataFetch fetch, PeerSource peers,
                                                          const PeerFilter& filter, net::Semaphore permits);

}  // namespace qv::engine
