// A film on this machine that is stored as an HLS playlist (RFC 8216) with its segments.
#pragma once

#include <filesystem>
#include <memory>

#include "src/media/decode/input_stream.h"

namespace qv::media {

// As open_file_stream, but a playlist may open the plain files in and below its own folder. It never gets the
// network, a file that is private while the playlist is not, or anything while it is still being written.
Result<std::unique_ptr<InputStream>> open_file_or_playlist(const std::filesystem::path& path);

}  // namespace qv::media
