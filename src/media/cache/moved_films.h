// What is kept of films that the viewer renamed or moved before he hid them.
//
//     const FilmIdentity film = identify_film(source);                    // when a job opens it
//     label_with_film(file, film);                                        // for every file of a cache
//     remove_cache_files(folder, files_of_moved_films(private_media()));  // when something is hidden
//
// A cache file names the place where its film lay, and once the film has moved, no private folder does. So
// the file is also labelled with what tells the film and the folders above it on their disk, which they keep
// under new names, and with the film's size, which it keeps on another disk. Another film may have its name
// by the time that the file is written, so a job takes that down when it begins.
//
// A film counts as moved into a hidden place
//
//     - if its own number on the disk is found there;
//     - if its path is free, and a file of its size is found there, or the number of a folder above it;
//     - if another film has its path, and a file of its size has come to a hidden disk since it was last
//       seen. An older file is a copy, and the film was edited.
//
// The price: what was copied to a hidden disk, watched once more, and then deleted from its public place
// keeps its traces if another film has its name.
//
// Any thread. Asks the disks, and goes on without those that do not answer in time.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "src/media/private_media.h"

namespace qv::media {

using FileFilter = std::function<bool(const std::filesystem::path& file)>;

// A film as it lay on its disk once. Without a path it is none on this machine, or its disk did not answer.
struct FilmIdentity {
    std::string path;
    std::string identities;  // its own and those of the folders above it, each followed by ","
    // In bytes: a copy has the same. Or "list" for what names or holds films: a list, a folder.
    std::string size;
    std::string disk;       // as platform::disk_of has it, or empty
    std::string real_path;  // without links
    bool is_of_torrent = false;
    std::int64_t seen_ms = 0;  // since 1970, when it lay there for certain; 0 where an older version labelled
};

// The film that has this name now: for a job that opens it by that.
FilmIdentity identify_film(std::string_view source);
// Whether these are certain to be two films; one may have moved or grown in between.
bool are_two_films(const FilmIdentity& one, const FilmIdentity& other);

// To be called when mpv has opened a film, which may be moved while it plays.
void note_open_film(std::string_view source);
// The film that mpv opened under this name last, if any, else the one that has it now: for what is made of
// the film that plays.
FilmIdentity opened_film(std::string_view source);

// Some disks keep no labels.
void label_with_film(const std::filesystem::path& cache_file, const FilmIdentity& film);
// The same with `opened_film`.
void label_with_film(const std::filesystem::path& cache_file, std::string_view source);

// Whether the film has left its place since, and is hidden where it lies now: for what is still being made of
// it.
bool is_hidden_after_move(const FilmIdentity& film);

// Picks the files whose film has gone from its place, where another may lie by now, and is one of the hidden
// ones, or lies in a hidden folder. Those are read when the first film has gone, for 3 seconds at most. mpv's
// logs hide the former names from then on.
//
// A list or folder that has gone may have held any of them. Likewise any film may be hidden now if that was
// too short, or if only some folders are not hidden. All this holds for what has left its disk: where that is
// away, or nobody knows, everything stays.
FileFilter files_of_moved_films(PrivateMediaList hidden);

// Whether a file is certain not to be there: a silent disk tells nothing.
bool has_gone(const std::filesystem::path& file);

}  // namespace qv::media
