// How callers name a torrent: by its id in the session, or by its info hash.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <variant>

#include "base/result.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

using TorrentIdOrInfoHash = std::variant<std::size_t, Id160>;

// A text of 40 bytes is an info hash in hexadecimal, any other a decimal id.
Result<TorrentIdOrInfoHash> parse_torrent_id_or_hash(std::string_view text);

std::string torrent_reference_text(const TorrentIdOrInfoHash& reference);

}  // namespace qv::engine
