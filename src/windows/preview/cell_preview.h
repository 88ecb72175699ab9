// Shows a thumbnail's cell as HDR in the element "preview", with the tone mapping of the film that plays.
#pragma once

#include <vector>

#include "base/result.h"
#include "src/media/thumbs/storyboard.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/preview/preview_layer.h"

namespace qv::windows {

struct CellRequest {
    media::Storyboard::Request thumbnail;
    double position = 0;
    PreviewTicket ticket;
    std::vector<double> crop;  // x, y, width and height in fractions of the cell; the rest of 0, 0, 1, 1
};

// Returns the cell's time, also when a newer request has superseded it. Blocks; any thread.
Result<double> show_thumb_cell(PlayerState& player, PreviewLayer& layer, media::Storyboard& storyboard,
                               CellRequest request);

}  // namespace qv::windows
