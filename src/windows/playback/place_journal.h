// Remembers where mpv may keep the places in private films, in case the player ends before it can delete
// them.
//
//     note_places(core, places);   // before a film is opened, and as soon as its places are judged
//     note_places(core, {});       // when those of a private film are deleted
//     delete_left_places();        // what a player that crashed could not
//
// As long as there are any, a file in the first player's folder "private-places" lists them, and this process
// holds a lock on it. Like mpv, it names films by a hash. A film that any window hides as it crashes counts
// as private, unless the window that takes up its list knows better.
//
// Any thread may call any of this. A thread of its own asks the disk.
#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/clock.h"
#include "src/media/cache/cache_files.h"
#include "src/windows/playback/place_files.h"

namespace qv::windows {

// What a film had as it was opened, until that is set aside.
struct FormerPlaces {
    std::mutex mutex;  // held until it is
    std::vector<FormerPlace> places;
};

// Where mpv keeps the place in a film, or in the list or folder that it was taken from.
struct NotedPlace {
    std::string name;
    std::vector<std::filesystem::path> files;
    std::optional<bool> is_private = {};             // nothing until it is judged
    std::shared_ptr<FormerPlaces> former = nullptr;  // the film's; those who only delete need none
    bool operator==(const NotedPlace&) const = default;
};
// A film is the last one, behind the list that it was taken from and that one's folders, from the innermost
// on: a folder that holds something public is public, and a list counts as private beside a private film.
// Asks the disk, and waits a moment for it.
void judge_places(std::vector<NotedPlace>& places);

// Replaces what the same core has noted before. What is not judged yet counts by its name.
void note_places(const void* core, std::vector<NotedPlace> places);

// To be called when there is another list of what is private. If everything is now, it sets the former places
// aside.
void judge_noted_places();

// Does so once: from then on only the disk tells whether there is one. Another window may forget it, or play
// the film publicly. Asks the disk.
void set_former_places_aside(const std::vector<NotedPlace>& places);

// Whether another player that lives has a private film open whose place lies in this file. It brings back
// what it has set aside at its end.
bool is_private_elsewhere(const std::filesystem::path& file);

void delete_left_places();
// The same before mpv looks for a place, and waits for it. Meanwhile mpv also finds those that other windows
// have set aside (show_place_aside in place_files.h).
void finish_deleting_left_places(std::chrono::milliseconds patience);

// Deletes the places of films that are open now, where `filter` picks them: these have no label yet
// (forget_places in place_files.h). mpv may keep another at the film's end, which goes at once.
void forget_open_places(const media::SourceFilter& filter);

// Waits until the disk is up to date: a player that ends without a film leaves no list.
void finish_noting_places(platform::Deadline deadline);

}  // namespace qv::windows
