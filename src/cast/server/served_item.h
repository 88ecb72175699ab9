// What the media server can serve, and under which name and type.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <variant>

#include "net/shared_file.h"
#include "src/cast/cache/cast_cache.h"
#include "src/cast/convert/conversions.h"

namespace qv::cast {

inline constexpr std::string_view hls_content_type = "application/x-mpegURL";

// By the text after the last ".", in any case; "application/octet-stream" when it is not known.
std::string_view media_mime_for_extension(std::string_view name);

// Stays open, so that it is served to its end even when it is deleted or moved.
struct ServedFile {
    net::SharedFile file;
};
struct ServedTorrent {
    std::string info_hash;  // in lower case
    std::uint64_t index = 0;
};
// A prepared HLS package. It is used up, and deleted, when its serving ends.
struct ServedPackage {
    std::filesystem::path folder;
};
struct ServedConversion {
    std::shared_ptr<media::ConversionJob> job;
};

struct ServedItem {
    std::variant<ServedFile, ServedTorrent, ServedPackage, ServedConversion> source;
    std::string content_type;
    std::string file_name;  // ends the address
    bool hidden = false;    // the address shows only that name's extension
    CastCache::SharedClaim claim;
};

// These two block. They fail with "no such file", also for a symbolic link; the second also with
// "not a prepared session" for a playlist that is not in a package of the cache.
Result<ServedItem> file_item(CastCache& cache, const std::filesystem::path& file, bool hidden);
Result<ServedItem> package_item(CastCache& cache, const std::filesystem::path& playlist);

ServedItem torrent_item(ServedTorrent torrent, std::string name, bool hidden);
ServedItem conversion_item(const Conversion& conversion, std::string content_type);

// The last segment of the item's address.
std::string served_name(const ServedItem& item, const std::string& id);

}  // namespace qv::cast
