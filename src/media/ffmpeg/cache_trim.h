// Keeping a folder of ffmpeg's outputs within a budget. It blocks and never fails: what cannot be read
// or deleted is passed over.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

namespace qv::media {

// Deletes files of the folder and of its ".private", least recently written first, until the rest fits the
// budget. Files in use stay and count. Hidden files, and ".part" files of the last hour, stay and do not
// count.
void trim_cache_folder(const std::filesystem::path& folder, std::uint64_t byte_budget,
                       const std::function<bool(const std::filesystem::path&)>& is_in_use);

}  // namespace qv::media
