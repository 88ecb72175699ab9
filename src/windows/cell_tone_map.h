// Keeps what the previews beside the picture need to look like it: the film that is drawn as HDR, and how mpv
// maps its brightness.
#pragma once

#include <optional>
#include <string>

#include "src/windows/tone_map_request.h"

namespace qv::windows {

struct CellToneMap {
    std::string source_path;  // mpv's `path`
    std::optional<ToneMapRequest> request;
    bool operator==(const CellToneMap&) const = default;
};

// Brings `kept` up to date, with a line in the log for each change.
void follow_tone_mapping(const Mpv& mpv, const LayerTarget& target, platform::Locked<CellToneMap>& kept);

}  // namespace qv::windows
