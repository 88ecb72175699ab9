// Where the folders lead that the viewer allows, kept for later runs: such a folder may be a link on a disk
// that is silent or away then. All windows of a player share the file.
//
// Any thread. Waits for the file's disk.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>

namespace qv::media {

// Each folder with its real path.
using FolderLinks = std::map<std::string, std::string>;

FolderLinks read_folder_links(const std::filesystem::path& file);

// Notes what this window allows; "" stands for a real path that it does not know. What it allowed before and
// does no longer goes, as does all that is hidden. What other windows allow stays. Does nothing and returns
// false when `is_current` is false by then.
bool keep_folder_links(const std::filesystem::path& file, const FolderLinks& allowed,
                       const std::function<bool(const std::string& path)>& is_hidden,
                       const std::function<bool()>& is_current);

}  // namespace qv::media
