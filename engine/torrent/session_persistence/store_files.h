// The files of a session folder: "session.json", and a ".torrent" and a ".bitv" file named by each info hash.
#pragma once

#include <filesystem>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

inline constexpr std::string_view store_log_target = "tavex::session_persistence::json";

std::filesystem::path session_file_path(const std::filesystem::path& folder);
std::filesystem::path torrent_file_path(const std::filesystem::path& folder, const Id160& info_hash);
std::filesystem::path bitfield_file_path(const std::filesystem::path& folder, const Id160& info_hash);

// Writes "<path>.tmp" to the disk and renames it, so that a crash or a power cut leaves the old content or
// the new. Only the user can read it, since tracker URLs hold passkeys. Blocks.
Result<> write_store_file(const std::filesystem::path& path, ByteView content);

}  // namespace qv::engine
