// Work on the disk with the places in films, which may be silent. It is done on other threads, and each
// function waits for it for `patience` at most: then it goes on without the caller, who may serve the
// interface, and must own all that it uses.
#pragma once

#include <chrono>
#include <functional>

#include "platform/clock.h"

namespace qv::windows {

constexpr std::chrono::seconds places_disk_patience{1};
constexpr std::chrono::milliseconds places_disk_moment{200};

void ask_places_disk(const std::function<void()>& work,
                     std::chrono::milliseconds patience = places_disk_patience);

// For what must not overtake each other: one after another. False where the caller went on.
bool ask_places_disk_in_turn(std::function<void()> work, std::chrono::milliseconds patience);

// Whether it has left such work waiting for as long as a sleeping disk takes to spin up, and still does.
bool is_places_disk_silent();

// Work that the player's end must not cut short. `finish_places_work` waits for it.
class PlacesWork {
public:
    PlacesWork();
    ~PlacesWork();
    PlacesWork(const PlacesWork&) = delete;
    PlacesWork& operator=(const PlacesWork&) = delete;
};
void finish_places_work(platform::Deadline deadline);

}  // namespace qv::windows
