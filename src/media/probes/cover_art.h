// The picture to show for a song.
#pragma once

#include <filesystem>

#include "base/bytes.h"

namespace qv::media {

// The cover embedded in a local file, else the likeliest picture beside it: one of the same name, one called
// "cover", "folder" or the like, or the only one. As stored, at most 16 MiB; empty when there is none.
// Blocks.
Bytes read_cover_art(const std::filesystem::path& song);

}  // namespace qv::media
