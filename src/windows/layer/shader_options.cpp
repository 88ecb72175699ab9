#include "src/windows/layer/shader_options.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::windows {

namespace {

constexpr double usual_radius = 0.37;

std::string scaled_entry(std::string_view entry, double scale) {
    const std::size_t sign = entry.find('=');
    const std::string_view key = entry.substr(0, sign);
    if (sign == std::string_view::npos || (key != "sun_x" && key != "sun_y" && key != "sun_r"))
        return std::string(entry);
    const auto value = parse_decimal(trim(entry.substr(sign + 1)));
    return value ? fmt::format("{}={:.6f}", key, *value * scale) : std::string(entry);
}

}  // namespace

std::string scale_sun_values(std::string_view options, double scale) {
    std::string scaled;
    bool has_radius = false;
    for (const std::string_view entry : split(options, ',')) {
        has_radius |= entry.starts_with("sun_r=");
        scaled += scaled_entry(entry, scale) + ",";
    }
    if (has_radius) {
        scaled.pop_back();
    } else {
        scaled += fmt::format("sun_r={:.6f}", usual_radius * scale);
    }
    return scaled;
}

}  // namespace qv::windows
