// Turns films that were recorded upright where mpv draws without a graphics card.
//
// mpv ends the process when a picture that has to be turned is drawn into memory. So filters turn it before,
// and take the note away that it has to be turned.
#pragma once

#include <string>
#include <vector>

#include "src/windows/mpv.h"
#include "src/windows/picture_state.h"

namespace qv::windows {

// To be called before anything plays, and whenever `video-params` has changed.
void keep_upright(const Mpv& mpv, PictureState& picture);

// Whoever replaces all filters at once must keep these. Both change what is about to go to mpv: the value of
// the property "vf", and the words of a command.
void keep_upright_filters(const PictureState& picture, std::string& filters);
void keep_upright_filters(const PictureState& picture, std::vector<std::string>& command);

}  // namespace qv::windows
