// A torrent's film has two names: "torrent:INFO_HASH/FILE", by which interfaces know the address at which the
// player streams it, and its path on the disk.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv::torrent {

// The other names of the torrents and files that `names` names, or that lie in a folder among them. Asks no
// session. A disk has half a second to answer; while it is silent, its folders are those that it had before.
// Any thread.
std::vector<std::string> other_names_of_torrents(const std::filesystem::path& default_dir,
                                                 const std::vector<std::string>& names);

}  // namespace qv::torrent
