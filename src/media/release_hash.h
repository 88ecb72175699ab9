// The fingerprint by which the OpenSubtitles service knows a film file.
#pragma once

#include <cstdint>
#include <filesystem>

#include "base/result.h"

namespace qv::media {

struct ReleaseHash {
    std::uint64_t hash = 0;
    std::uint64_t size = 0;  // of the file in bytes
    bool operator==(const ReleaseHash&) const = default;
};

// Reads the first and the last 64 KiB, whatever the file's size. Files shorter than both together have none.
Result<ReleaseHash> release_file_hash(const std::filesystem::path& file);

}  // namespace qv::media
