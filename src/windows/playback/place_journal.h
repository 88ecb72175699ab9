// Remembers where mpv may keep the places in private films, in case the player ends before it can delete
// them.
//
//     note_places(core, {{"/home/ada/film.mkv", files, true}});  // before such a film is opened
//     note_places(core, {});                                      // when they are deleted
//     delete_left_places();                                       // what a player that crashed could not
//
// As long as there are any, a file in the first player's folder "private-places" lists them, and this process
// holds a lock on it. Like mpv, it names films by a hash.
//
// Any thread may call any of this. It asks the disk of the data folder.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv::windows {

struct NotedPlace {
    std::string film;  // or the list or folder that it was taken from
    std::vector<std::filesystem::path> files;
    bool is_private = false;  // else only if its name says so, now or later
};
// Replaces what the same core has noted before.
void note_places(const void* core, std::vector<NotedPlace> places);

// To be called when there is another list of what is private.
void judge_noted_places();

// Doesn't wait for the disks of those files: the list stays until they are deleted.
void delete_left_places();

}  // namespace qv::windows
