// The files in which mpv keeps the places in films ("watch later").
//
//     files.note_folder(mpv);
//     files.find("/home/ada/film.mkv", PlaceFiles::Names::with_folders);  // where its place may lie
//
// mpv writes a place when a film is left, and deletes it as it opens the film. It could delete others itself,
// but its log would name the film, and a key that the viewer has pressed may keep the place anew after that.
//
// The name of the file is a hash. What mpv does not know, the player adds as labels (extended attributes).
// Where the disk keeps none, comments in the file stand for all but the first, which would name the film:
//
//     place-in       the film, or the list or folder that it was taken from: the viewer may hide it later
//     place-in-link  the same for a link, which may carry a password: hashes alone
//     place-before   the last place here that was not private: a private window may write its own over it.
//                    The comment "# public" says the same of the whole file
//
// While everything is private, a place from before lies beside the file, under the ending ".before". mpv
// finds a copy of it there, and the player brings it back when the film has ended.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "src/media/cache/cache_files.h"
#include "src/media/cache/moved_films.h"
#include "src/windows/mpv/mpv.h"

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

// Sets a place aside under ".before", and leaves a copy for mpv. If there is one already, that alone counts.
void set_place_aside(const std::filesystem::path& file);
// Puts the copy where mpv finds it, unless there is a place: other windows need it, too, since mpv begins a
// folder with the first film that has one.
void show_place_aside(const std::filesystem::path& file);
// The same for a place that is not private, while another window has the film open as a private one. Does
// nothing where the disk keeps labels: they outlast what that window writes.
void copy_marked_place_aside(const std::filesystem::path& file);
// Whether a place is set aside, and what mpv finds is a copy of it, a private place or none.
bool counts_aside(const std::filesystem::path& file);
// Whether mpv has written a place that no window has labelled as public. Not in this moment: one may be about
// to.
bool is_unlabelled_place(const std::filesystem::path& file);
// When the film has ended: what is set aside comes back. It goes instead if the film is hidden now, or was
// public again, since a new place counts then, or none. After a crash, or where mpv hangs in the film and the
// viewer opens it anew, `film` is empty: nobody knows it, and forget_places will judge.
void bring_place_back(const std::filesystem::path& file, const std::string& film, bool is_private);

// Everything may become private only while the film plays, when mpv has deleted its place. So the player
// reads that as it opens the film, and sets it aside then. That of a film that is hidden itself goes.
struct FormerPlace {
    std::filesystem::path file;
    std::string content;
    std::filesystem::file_time_type modified;
};
std::optional<FormerPlace> read_former_place(const std::filesystem::path& file);
void set_former_place_aside(const FormerPlace& place, const std::string& film);

// Deletes what a private window has kept. The file gets back the last place that was not private, unless the
// film is hidden now. False where the private one stays.
bool delete_private_place(const std::filesystem::path& file, const std::string& film);

// Keeps with a place what it is of: the name of its file does not tell. Does nothing where there is no place.
// Of links, which may carry a password, it keeps hashes alone.
void label_place(const std::filesystem::path& file, const std::string& film);
// Each window streams a torrent's file under a port of its own. Moves the place that was kept last in the
// file that this film is to where mpv looks for it under the film's address. Does nothing for other films.
void take_up_torrent_place(const std::string& film, const std::vector<std::filesystem::path>& files);
// Deletes the places, wherever a core of this process keeps any, that were labelled with a film which
// `filter` picks, or that `more` picks. One without a label goes if what is private now has its name.
void forget_places(const media::SourceFilter& filter, const media::FileFilter& more);

// Does the work on a thread of its own, since the disk with the places may be silent, and waits for it no
// longer than that: then it goes on without the caller, who may serve the interface.
constexpr std::chrono::seconds places_disk_patience{1};
void ask_places_disk(const std::function<void()>& work,
                     std::chrono::milliseconds patience = places_disk_patience);

class PlaceFiles {
public:
    // mpv stays with the folder that it uses first, mostly as it opens its first film. That may be the one
    // for all films or that film's own, and mpv doesn't tell. So each that it was told of before counts …
    void note_folder(const Mpv& mpv);
    // … until it has used one.
    void settle_folder(const Mpv& mpv);

    // Where mpv keeps the place in a film, or the list or folder that it was taken from: one file in each
    // folder that counts. `film` is what mpv opened, byte for byte.
    enum class Names { with_folders, without_folders };  // mpv's "ignore-path-in-watch-later-config"
    std::vector<std::filesystem::path> find(const std::string& film, Names names) const;

private:
    std::set<std::filesystem::path> folders_;
    bool is_settled_ = false;
};

}  // namespace qv::windows
