// Filters for what mpv cannot do itself where it draws without a graphics card.
//
// There it ends the process when a picture has to be turned, and shows HDR films far too bright. So filters
// turn films that were recorded upright, and bring HDR down to what the display shows.
#pragma once

#include <string>
#include <vector>

#include "src/windows/mpv.h"

namespace qv::windows {

struct PictureState;

// The texts of filters, as mpv takes them; an empty one is not in use.
struct MemoryFilters {
    std::string upright;  // takes the note away that a picture has to be turned; in use from the start
    std::string turned;
    std::string toned;
    bool operator==(const MemoryFilters&) const = default;
};

// To be called before anything plays, and whenever `video-params` has changed.
void follow_film_in_memory(const Mpv& mpv, PictureState& picture);

// Whoever replaces all filters at once must keep these. Both change what is about to go to mpv: the value of
// the property "vf", and the words of a command.
void keep_memory_filters(const PictureState& picture, std::string& filters);
void keep_memory_filters(const PictureState& picture, std::vector<std::string>& command);

}  // namespace qv::windows
