// What is kept of films that the viewer renamed or moved before he hid them.
//
//     label_with_film(file, source);                                         // for every file of a cache
//     remove_cache_files(folder, files_of_moved_films(hidden_entries(...)));  // when something is hidden
//
// A cache file names the place where its film lay, and once the film has moved, no private folder does. So
// the file is also labelled with the film's size and date: a film keeps those under its new name.
//
// Any thread. Asks the disks, and goes on without those that do not answer in time.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"

namespace qv::media {

using FileFilter = std::function<bool(const std::filesystem::path& file)>;

// Only films on this machine have a label; some disks keep none.
void label_with_film(const std::filesystem::path& cache_file, std::string_view source);

// The files and folders among the hidden sources, with all that lies in them. What is hidden by the name of a
// link comes under its real one, too.
std::vector<platform::FolderEntry> hidden_entries(const std::vector<std::string>& hidden);

// Picks the files whose film has gone from its place and is one of the hidden ones now. A list of films that
// has gone may have named any of them.
FileFilter files_of_moved_films(const std::vector<platform::FolderEntry>& hidden);

}  // namespace qv::media
