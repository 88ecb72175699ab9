// An element's place as the script gives it, and how the host cuts, rounds and fades it.
#pragma once

#include <optional>
#include <vector>

#include "base/json_record.h"
#include "base/result.h"
#include "host/window.h"

namespace qv::host {

// In pixels of the window.
struct Placement {
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;
    std::optional<Place> clip;
    std::optional<std::vector<double>> radii;  // of what the clip leaves, clockwise from the upper left
    std::optional<double> opacity;

    Place place() const { return {x, y, width, height}; }
    // Fails, in words for the script, when no window could show it.
    Result<> check() const;

    static constexpr JsonField json[] = {
        json_field<&Placement::x>("x"),
        json_field<&Placement::y>("y"),
        json_field<&Placement::width>("width"),
        json_field<&Placement::height>("height"),
        json_field<&Placement::clip>("clip"),
        json_field<&Placement::radii>("radii"),
        json_field<&Placement::opacity>("opacity"),
    };
};

// From the next commit on the visual is seen only as placed; not at all without a placement.
void apply_placement(platform::Visual& element, const std::optional<Placement>& placement);

}  // namespace qv::host
