// Whether an outside service may hear of a film. The searches for covers and for subtitles ask here first.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace qv::catalog {

// True for what is private or may lead to such a film (src/media/private_media.h), for a torrent that lies in
// a private folder, and for one whose folder is unknown while any folder is private or allowed.
// `torrents_folder` is the default folder of src/torrent/dirs/roots.h. Blocks on the disk.
bool may_be_private(std::string_view source, const std::filesystem::path& torrents_folder);

// What tells later whether the film has become private: its source and, for a torrent, the folder in which it
// lies by now. Blocks on the disk.
std::vector<std::string> sources_of_film(std::string source, const std::filesystem::path& torrents_folder);

}  // namespace qv::catalog
