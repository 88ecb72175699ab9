// The files in which mpv keeps the places in films ("watch later").
//
//     for (const std::string& name : place_file_names("/home/ada/film.mkv", PlaceNames::with_folders))
//         label_place(folder / name, "/home/ada/film.mkv");
//
// mpv writes a place when a film is left, and deletes it as it opens the film. It could delete others itself,
// but its log would name the film.
//
// The name of the file is a hash. What mpv does not know, the player adds as labels (extended attributes).
// Where the disk keeps none, a comment in the file stands for the second; the first would name the film:
//
//     place-in       the film, or the list or folder that it was taken from: the viewer may hide it later
//     place-in-link  the same for a link, which may carry a password: hashes alone
//     place-unnamed  the disk was full: there was room neither for the place nor for the film's name
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "src/media/cache/cache_files.h"
#include "src/media/cache/moved_films.h"

namespace qv::windows {

// Whether mpv takes a source for an address, which lies in no folder.
bool is_address(std::string_view source);

// Whether a file is named as mpv names the place in a film: by an MD5 in capitals.
bool is_place_file(const std::filesystem::path& file);
// Whether mpv's log names such a file, perhaps with a line in it: "/places/0CC1…2661:3: unparseable".
bool names_place_file(std::string_view words);
// False, with a line in the log, where it stays. One that has gone is fine.
bool delete_place(const std::filesystem::path& file);
// Where mpv has kept a place without a time, adds it.
void add_missing_time(const std::filesystem::path& file, double time);

// A place as it can be put somewhere else. `name` is that of its file.
struct SavedPlace {
    std::string name;
    std::string content;
    std::filesystem::file_time_type modified;
    bool operator==(const SavedPlace&) const = default;
};
std::optional<SavedPlace> read_place(const std::filesystem::path& file);
// How far the film had come; 0 where it does not say so.
double time_in(const SavedPlace& place);
// Both log why they fail. The second does nothing and returns false where there is one by now.
void write_place(const std::filesystem::path& folder, const SavedPlace& place);
bool restore_place(const std::filesystem::path& folder, const SavedPlace& place);

// Keeps with a place what it is of: the name of its file does not tell. Does nothing where there is no place.
// Of links, which may carry a password, it keeps hashes alone.
void label_place(const std::filesystem::path& file, const std::string& film);
// Each window streams a torrent's file under a port of its own. Moves the place that was kept last in the
// file that this film is to where mpv looks for it under the film's address. Does nothing for other films.
void take_up_torrent_place(const std::string& film, const std::filesystem::path& file);
// Deletes the places, wherever a core of this process keeps any, that were labelled with a film which
// `filter` picks, or that `more` picks. One without a label goes if what is private now has its name.
void forget_places(const media::SourceFilter& filter, const media::FileFilter& more);

// forget_places looks there, too.
void note_place_folder(const std::filesystem::path& folder);

// How mpv names the place in a film, or in the list or folder that it was taken from. `film` is what mpv
// opened, byte for byte. With "ignore-path-in-watch-later-config", which may be so for a part of the film
// alone, folders do not count.
enum class PlaceNames { with_folders, perhaps_without_folders };
std::vector<std::string> place_file_names(const std::string& film, PlaceNames names);

}  // namespace qv::windows
