// The HTTP answers for each kind of served item.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "net/http_server.h"
#include "src/cast/server/served_item.h"

namespace qv::cast {

// For what is converted while it is played: no seeking by bytes.
inline constexpr std::string_view dlna_converted_features =
    "DLNA.ORG_OP=00;DLNA.ORG_CI=1;DLNA.ORG_FLAGS=01700000000000000000000000000000";

struct ItemRequest {
    std::string name;  // what follows the item's id in the path, decoded
    std::optional<std::string> range;
    bool head = false;
};

// Answers for a file of a torrent while it downloads. src/app/ connects it to the torrents.
using TorrentAnswerer = std::function<net::Task<net::HttpAnswer>(ServedTorrent torrent, ItemRequest request)>;

// A file or a torrent answers to any name; a package and an HLS conversion only to those of their own files.
net::Task<net::HttpAnswer> answer_from_item(ServedItem item, ItemRequest request, TorrentAnswerer torrents);

// 404 unless the path is a plain file and no link.
net::Task<net::HttpAnswer> answer_from_path(std::filesystem::path path, std::string content_type,
                                            ItemRequest request);

}  // namespace qv::cast
