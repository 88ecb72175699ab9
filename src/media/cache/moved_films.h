// What is kept of films that the viewer renamed or moved before he hid them.
//
//     label_with_film(file, source);                                      // for every file of a cache
//     remove_cache_files(folder, files_of_moved_films(private_media()));  // when something is hidden
//
// A cache file names the place where its film lay, and once the film has moved, no private folder does. So
// the file is also labelled with what tells the film and the folders above it on their disk, which they keep
// under new names, and with the film's size, which a copy has, too.
//
// Any thread. Asks the disks, and goes on without those that do not answer in time.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "src/media/private_media.h"

namespace qv::media {

using FileFilter = std::function<bool(const std::filesystem::path& file)>;

// To be called when a film is open: it may be moved while it plays or while something is made of it, which is
// labelled with what the film was then.
void note_open_film(std::string_view source);

// Only films on this machine have a label; some disks keep none.
void label_with_film(const std::filesystem::path& cache_file, std::string_view source);
bool is_labelled_with_film(const std::filesystem::path& cache_file);

// Whether such a film has gone from its place since, and is hidden where it lies now: for what is still being
// made of it. Where another film has its name by now, that may be what something is made of.
bool is_hidden_after_move(std::string_view source);

// Picks the files whose film has gone from its place, where another may lie by now, and is one of the hidden
// ones, or lies in a hidden folder. Those are read when the first film has gone, for 3 seconds at most. mpv's
// logs hide the former names from then on.
//
// A list or folder that has gone may have held any of them. Likewise any film may be hidden now if that was
// too short, or if only some folders are not hidden. All this holds for what has left its disk: where that is
// away, or nobody knows, everything stays.
FileFilter files_of_moved_films(PrivateMediaList hidden);

// Whether the film of a labelled file lies on a disk that is away.
bool is_on_absent_disk(const std::filesystem::path& cache_file);

// Whether a file is certain not to be there: a silent disk tells nothing.
bool has_gone(const std::filesystem::path& file);

}  // namespace qv::media
