// Keeps what the previews beside the picture need to look like it: the film that is drawn as HDR, and how mpv
// maps its brightness.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "src/windows/tonemap/tone_map_request.h"
#include "src/windows/tonemap/tone_map_table.h"

namespace qv::windows {

// A table that is built once, when it is first asked for.
class CellToneTable {
public:
    explicit CellToneTable(ToneMapParams params) : params_(std::move(params)) {}

    // Whoever comes while it is being built waits for it.
    const ToneMapTable& get();

private:
    ToneMapParams params_;
    std::once_flag once_;
    ToneMapTable table_;
};

struct CellToneMapState {
    std::string source_path;  // mpv's `path`
    std::optional<CellToneMapRequest> request;
    // Nothing when the player cannot map as mpv does; such previews stay as they are.
    std::shared_ptr<CellToneTable> table;
};

// What is to be kept now; nothing while that is still `before`. Each change leaves a line in the log, and a
// thread of its own builds the table.
std::optional<CellToneMapState> follow_tone_mapping(const Mpv& mpv, const LayerTarget& target,
                                                    const CellToneMapState& before);

}  // namespace qv::windows
