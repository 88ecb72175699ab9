// Which files of a torrent an add selects, and the folder that they go to.
#pragma once

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/session/add_options.h"

namespace qv::engine {

// The indices that `only_files` or `only_files_regex` name. Nothing means all files.
Result<std::optional<std::vector<std::size_t>>> select_torrent_files(const InfoDictionary& info,
                                                                     const TorrentAddOptions& options);

// The options' `output_folder` or `sub_folder`. With neither, a single file lies in the session's folder and
// several lie in a folder under it, called by the torrent's name, else by the magnet link's, else after the
// largest file.
Result<std::filesystem::path> choose_output_folder(const std::filesystem::path& session_folder,
                                                   const InfoDictionary& info,
                                                   const std::optional<std::string>& magnet_name,
                                                   const TorrentAddOptions& options);

}  // namespace qv::engine
