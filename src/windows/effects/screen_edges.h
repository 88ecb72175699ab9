// Whether the sides of a display are outer edges of the desktop: no panel lies there, and no other display
// near.
#pragma once

#include <span>

#include "base/json_record.h"
#include "platform/displays.h"

namespace qv::windows {

struct ScreenEdges {
    bool left = false;
    bool right = false;
    bool operator==(const ScreenEdges&) const = default;

    static constexpr JsonField json[] = {
        json_field<&ScreenEdges::left>("left"),
        json_field<&ScreenEdges::right>("right"),
    };
};

ScreenEdges screen_edges(const platform::Display& display, std::span<const platform::Display> all);

}  // namespace qv::windows
