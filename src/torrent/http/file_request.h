// Answers a GET or HEAD request for a file of a torrent while it downloads, for the local stream server and
// for the server that casts.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "net/http_server.h"
#include "src/torrent/state/open_torrents.h"

namespace qv::torrent {

struct TorrentFileRequest {
    std::string torrent;  // its key
    std::uint64_t index = 0;
    std::string name;                  // as in the address; only its extension counts
    std::optional<std::string> range;  // the Range header
    bool head = false;
};

// Selects the file and resumes the torrent. The answer is that of net/media_answer.h; its body waits for each
// piece, and the place where it is read decides which pieces are fetched first. A failure is logged and
// answered with 503.
net::Task<net::HttpAnswer> serve_torrent_file_request(std::shared_ptr<OpenTorrents> torrents,
                                                      TorrentFileRequest request);

std::string_view torrent_stream_mime_type(std::string_view name);

}  // namespace qv::torrent
