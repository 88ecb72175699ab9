// Finds the metainfo of what the viewer wants to open.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/address.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/session/torrent_module.h"

namespace qv::torrent {

enum class SourceKind { magnet, address, file };

struct ResolvedSource {
    SourceKind kind = SourceKind::file;
    TorrentDocument document;
    bool is_kept = false;               // it came from the kept copy
    std::vector<Endpoint> peers;        // that the link's trackers named
    std::vector<std::string> trackers;  // of the link; the document may lack them
};

// A text with "://" is the address of a .torrent file, and any other but a magnet link is its path. A link is
// looked up among the kept copies, else asked of peers. Fails with "resolve_timeout" when they take too long.
net::Task<Result<ResolvedSource>> resolve_source(std::string source, RunningSession running,
                                                 std::string proxy, std::filesystem::path default_dir);

}  // namespace qv::torrent
