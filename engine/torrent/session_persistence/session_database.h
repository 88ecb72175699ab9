// The content of "session.json": one record for each torrent, under the torrent's id.
//
//     {"torrents":{"4":{"info_hash":"00112233445566778899aabbccddeeff00112233","trackers":[],
//                       "output_folder":"/media/films","only_files":null,"is_paused":true}}}
//
// It is written compactly, with the keys in this order. Reading takes them in any order and skips unknown
// ones.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

struct SerializedTorrent {
    Id160 info_hash;
    std::vector<std::string> trackers;  // sorted, without repeats
    std::string output_folder;
    std::optional<std::vector<std::size_t>> only_files;  // nothing: all files
    bool is_paused = false;

    bool operator==(const SerializedTorrent&) const = default;
};

using SessionDatabase = std::map<std::size_t, SerializedTorrent>;

Result<SessionDatabase> parse_session_database(std::string_view json);

// Fails when an output folder is not valid UTF-8, which JSON cannot hold.
Result<std::string> serialize_session_database(const SessionDatabase& database);

}  // namespace qv::engine
