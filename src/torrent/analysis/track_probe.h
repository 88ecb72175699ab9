// Which tracks a torrent's file has, read through the stream server while it downloads.
#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/result.h"

namespace qv::torrent {

// Returns {"video": {"codec", "width", "height", "hdr"} or null, "audio": [TRACK], "subtitles": [TRACK]},
// where a track is {"codec", "channels", "language", "title", "default", "forced", "sdh", "commentary"}.
//
// Fails with "not a torrent stream" for any address but one of the stream server on this port, with "timeout"
// after a minute, else with "unreadable: …". Blocks; any thread.
Result<Json> probe_stream_tracks(const std::string& address, std::uint16_t stream_port);

}  // namespace qv::torrent
