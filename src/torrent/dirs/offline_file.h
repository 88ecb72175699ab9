// Finds a torrent's file on the disk without a session, from the kept metainfo alone.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

namespace qv::torrent {

// The path, when the file has its length and lacks no more than a sixty-fourth of its bytes. Otherwise a line
// in the log says why not. Blocks; any thread.
std::optional<std::string> find_offline_torrent_file(const std::filesystem::path& default_dir,
                                                     const std::string& info_hash, std::uint64_t index);

}  // namespace qv::torrent
