// The grammars of the test drives (docs/switches.md), and the points that they visit.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/geometry.h"
#include "platform/window.h"

namespace qv::windows {

// QVUI_RZ_DRIVE, such as "edge=all,ms=8,first=in".
struct RzDriveSettings {
    std::string edge = "br";  // or "all"
    std::uint64_t ms = 16;    // for each point
    double at = 3;            // seconds until it starts
    int steps = 45;           // of one run, outward or inward
    int dx = 8;
    int dy = 5;
    int jitter = 0;
    int reps = 2;
    bool first_in = false;
    bool coalesce = true;  // points that are late are skipped
    bool operator==(const RzDriveSettings&) const = default;
};
RzDriveSettings parse_rz_drive(std::string_view text);
// Nothing while the variable is not set.
std::optional<RzDriveSettings> read_rz_drive();

// "l", "r", "t", "b", "tl", "tr" or "bl"; anything else is the lower right corner.
platform::Edge edge_named(std::string_view name);

// How far the edge is from its start at each point of the drive. `random` is the state of the jitter.
std::vector<platform::Point> rz_drive_offsets(const RzDriveSettings& settings, platform::Edge edge,
                                              std::uint32_t& random);

// One step of QVUI_NC_DRIVE, such as "at:1;press:r,3,40;rect".
struct NcStep {
    std::string name;
    std::string argument;
    bool operator==(const NcStep&) const = default;
};
std::vector<NcStep> parse_nc_drive(std::string_view script);

// In the middle of the edge "t", "b" or "l", else of the right one, and `inset` inside. In the client area.
platform::Point edge_press_point(platform::Size client, std::string_view edge, int inset);

struct GridPoint {
    std::string label;
    platform::Point position;
    int inset = 0;
};
// For the letters in `groups`: the edges "t", "l", "r" and "b", and "c" for the corners.
std::vector<GridPoint> grid_points(std::string_view groups, platform::Size client, double scale);

// The tag of a sweep: "x0:x1:y:period:duration:interval", in units of 1/96 inch, ms, ms and µs.
struct PointerSweep {
    double x0 = 0;
    double x1 = 0;
    double y = 0;
    double period = 0;
    double duration = 0;
    double interval = 0;

    // From x0 to x1 in one period, and back in the next.
    double x_after(double ms) const;
};
std::optional<PointerSweep> parse_pointer_sweep(std::string_view tag);

}  // namespace qv::windows
