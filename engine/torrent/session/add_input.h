// Turns what a caller wants to add into a torrent's metadata: reads a .torrent file, downloads it first, or
// resolves a magnet link from peers. The session stays as it is.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/torrent/session/add_options.h"
#include "engine/torrent/session/session_core.h"

namespace qv::engine {

struct DecodedAddInput {
    std::shared_ptr<const InfoDictionary> info;
    Bytes torrent_bytes;
    std::vector<std::string> trackers;  // valid URLs in their normal form, each once, in order

    // From a magnet link
    std::optional<std::string> display_name;
    std::optional<std::vector<std::size_t>> select_only;
    std::vector<Endpoint> seen_peers;
    std::optional<PeerSource> peers;  // the searches that found the metadata, still running
};

// `core` and `options` must outlive the task.
net::Task<Result<DecodedAddInput>> decode_add_input(const SessionCore& core, TorrentAddInput input,
                                                    const TorrentAddOptions& options);

}  // namespace qv::engine
