#include "src/windows/rz/drive_scripts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include <fmt/core.h>

#include "base/numbers.h"
#include "base/text_parsing.h"
#include "platform/environment.h"
#include "src/windows/rz/sizing_rules.h"

namespace qv::windows {

namespace {

using platform::Edge;
using platform::Point;
using platform::Size;

constexpr std::size_t max_drive_points = 1'000'000;
constexpr double max_offset = 32767;
constexpr std::array grid_insets{-9, -3, 0, 1, 3, 5, 7, 9, 11, 13, 16, 22};

template <class T>
void read_into(T& setting, std::string_view text) {
    setting = parse_number<T>(text).value_or(setting);
}

std::uint32_t xorshift32(std::uint32_t& state) {
    state ^= state << 13U;
    state ^= state >> 17U;
    state ^= state << 5U;
    return state;
}

void add_top_band(std::vector<GridPoint>& points, int width, double scale) {
    const auto pixels = [scale](double units) { return round_to_integer<int>(units * scale); };
    const std::pair<const char*, int> columns[] = {
        {"left", pixels(30)},         {"quarter", width / 4},
        {"middle", width / 2},        {"before-buttons", width - pixels(144) - pixels(20)},
        {"min", width - pixels(120)}, {"max", width - pixels(72)},
        {"close", width - pixels(24)}};
    for (const auto& [name, x] : columns)
        for (const int y : grid_insets) points.push_back({fmt::format("top {} {}", name, y), {x, y}, y});
}

void add_edge(std::vector<GridPoint>& points, std::string_view edge, Size client) {
    for (const auto& [name, share] : {std::pair("middle", 0.5), std::pair("far", 0.85)}) {
        for (const int inset : grid_insets) {
            Point point = edge_press_point(client, edge.substr(0, 1), inset);
            if (edge == "bottom") {
                point.x = to_integer<int>(client.width * share);
            } else {
                point.y = to_integer<int>(client.height * share);
            }
            points.push_back({fmt::format("{} {} {}", edge, name, inset), point, inset});
        }
    }
}

void add_corners(std::vector<GridPoint>& points, Size client) {
    constexpr Point offsets[] = {{-6, -6}, {-3, 2},  {2, -3},  {0, 0},   {2, 2},  {5, 5},
                                 {8, 8},   {11, 11}, {14, 14}, {18, 18}, {3, 12}, {12, 3}};
    for (const std::string_view corner : {"topleft", "topright", "bottomleft", "bottomright"}) {
        for (const auto [dx, dy] : offsets) {
            const Point point{corner.ends_with("left") ? dx : client.width - 1 - dx,
                              corner.starts_with("top") ? dy : client.height - 1 - dy};
            points.push_back({fmt::format("{} {},{}", corner, dx, dy), point, std::min(dx, dy)});
        }
    }
}

}  // namespace

RzDriveSettings parse_rz_drive(std::string_view text) {
    RzDriveSettings settings;
    for (const std::string_view item : split(text, ',')) {
        const std::size_t sign = item.find('=');
        if (sign == std::string_view::npos) continue;
        const std::string_view key = item.substr(0, sign);
        const std::string_view value = item.substr(sign + 1);
        if (key == "edge") settings.edge = value;
        if (key == "ms") read_into(settings.ms, value);
        if (key == "at") settings.at = parse_decimal(value).value_or(settings.at);
        if (key == "steps") read_into(settings.steps, value);
        if (key == "dx") read_into(settings.dx, value);
        if (key == "dy") read_into(settings.dy, value);
        if (key == "jitter") read_into(settings.jitter, value);
        if (key == "reps") read_into(settings.reps, value);
        if (key == "first") settings.first_in = value == "in";
        if (key == "coalesce") settings.coalesce = value != "0";
    }
    return settings;
}

std::optional<RzDriveSettings> read_rz_drive() {
    const auto text = platform::environment_text("QVUI_RZ_DRIVE");
    return text ? std::optional(parse_rz_drive(*text)) : std::nullopt;
}

Edge edge_named(std::string_view name) {
    constexpr std::pair<std::string_view, Edge> names[] = {
        {"l", Edge::left},      {"r", Edge::right},      {"t", Edge::top},         {"b", Edge::bottom},
        {"tl", Edge::top_left}, {"tr", Edge::top_right}, {"bl", Edge::bottom_left}};
    for (const auto& [text, edge] : names)
        if (text == name) return edge;
    return Edge::bottom_right;
}

std::vector<Point> rz_drive_offsets(const RzDriveSettings& settings, Edge edge, std::uint32_t& random) {
    const auto moved = [&](int offset, int direction, int length) {
        if (direction == 0) return offset;
        const double spread = std::max(settings.jitter, 0);
        const double jitter = std::fmod(xorshift32(random), 2 * spread + 1) - spread;
        return to_integer<int>(
            std::clamp(offset + direction * std::abs(length * 1.0) + jitter, -max_offset, max_offset));
    };
    const Point outward = direction_of(edge);
    std::vector<Point> offsets;
    Point offset;
    for (std::int64_t run = 0; run < std::int64_t{2} * settings.reps && settings.steps > 0; ++run) {
        const int sign = (run % 2 == 0) == settings.first_in ? -1 : 1;
        for (int step = 0; step < settings.steps; ++step) {
            if (offsets.size() == max_drive_points) return offsets;
            offset = {moved(offset.x, sign * outward.x, settings.dx),
                      moved(offset.y, sign * outward.y, settings.dy)};
            offsets.push_back(offset);
        }
    }
    return offsets;
}

std::vector<NcStep> parse_nc_drive(std::string_view script) {
    std::vector<NcStep> steps;
    for (const std::string_view step : split(script, ';')) {
        const std::size_t end = step.find_first_of(":=");
        steps.push_back({std::string(step.substr(0, end)),
                         std::string(end == std::string_view::npos ? "" : step.substr(end + 1))});
    }
    return steps;
}

Point edge_press_point(Size client, std::string_view edge, int inset) {
    if (edge == "t") return {client.width / 2, inset};
    if (edge == "b") return {client.width / 2, client.height - inset - 1};
    return {edge == "l" ? inset : client.width - inset - 1, client.height / 2};
}

std::vector<GridPoint> grid_points(std::string_view groups, Size client, double scale) {
    if (groups.empty()) groups = "tlrbc";
    std::vector<GridPoint> points;
    if (groups.contains('t')) add_top_band(points, client.width, scale);
    for (const std::string_view edge : {"left", "right", "bottom"})
        if (groups.contains(edge.front())) add_edge(points, edge, client);
    if (groups.contains('c')) add_corners(points, client);
    return points;
}

double PointerSweep::x_after(double ms) const {
    const double phase = std::fmod(ms / period, 2);
    return x0 + (phase < 1 ? phase : 2 - phase) * (x1 - x0);
}

std::optional<PointerSweep> parse_pointer_sweep(std::string_view tag) {
    std::vector<double> numbers;
    for (const std::string_view piece : split(tag, ':'))
        if (const auto number = parse_decimal(piece)) numbers.push_back(*number);
    if (numbers.size() != 6) return std::nullopt;
    return PointerSweep{numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
}

}  // namespace qv::windows
