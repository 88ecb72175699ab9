// Downloads a torrent's info dictionary from one peer (BEP 9), which is how a magnet link becomes a torrent.
#pragma once

#include <memory>
#include <string>

#include "base/address.h"
#include "base/result.h"
#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/peer_connection/options.h"
#include "engine/torrent/peer_connection/stream_connector.h"

namespace qv::engine {

struct MetadataFetch {
    Id160 info_hash;
    Id160 our_peer_id;
    std::string client_name;  // ours
    PeerConnectionOptions options;
    std::shared_ptr<StreamConnector> connector;
};

// The bencoded dictionary, whose SHA-1 is the info hash; parse_info_dictionary() reads it. Since every peer
// would send the same bytes, what that refuses is no reason to ask another one.
//
// Nothing is retried; a failure has the context "error reading metainfo from <peer>". Dropping the task
// closes the connection.
net::Task<Result<Bytes>> fetch_metadata_from_peer(MetadataFetch fetch, Endpoint peer);

}  // namespace qv::engine
