// Filters for what mpv cannot do itself where it draws without a graphics card.
//
// There it ends the process when a picture has to be turned, shows HDR films far too bright, and forgets the
// viewer's brightness, contrast and so on. So filters turn films that were recorded upright, bring HDR down
// to what the display shows, and do what the viewer wishes.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

struct PictureState;

// The texts of filters, as mpv takes them; an empty one is not in use.
struct MemoryFilters {
    std::string upright;  // takes the note away that a picture has to be turned; in use from the start
    std::string turned;
    std::string toned;
    std::string adjusted;
    bool operator==(const MemoryFilters&) const = default;
};

// To be called before anything plays, and whenever one of these properties has changed.
std::span<const char* const> memory_filter_properties();
void follow_film_in_memory(const Mpv& mpv, PictureState& picture);

// Whoever replaces all filters at once must keep these. Both change what is about to go to mpv: the value of
// the property "vf", and the words of a command.
void keep_memory_filters(const PictureState& picture, std::string& filters);
void keep_memory_filters(const PictureState& picture, std::vector<std::string>& command);

}  // namespace qv::windows
