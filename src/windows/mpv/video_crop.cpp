#include "src/windows/mpv/video_crop.h"

#include <fmt/core.h>

#include <array>
#include <cstdint>
#include <cstdio>
#include <optional>

#include "base/numbers.h"

namespace qv::windows {

namespace {

constexpr std::string_view label = "@video-crop";

// Cuts off what stands before `mark`, or everything.
std::optional<std::uint16_t> take_number(std::string_view& text, char mark) {
    const std::size_t end = std::min(text.find(mark), text.size());
    const auto number = parse_number<std::uint16_t>(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
    return number;
}

// Empty for the whole film; nothing for a text that is no crop.
std::optional<std::string> filter_of(std::string_view crop) {
    if (crop.empty()) return "";
    const auto width = take_number(crop, 'x');
    const auto height = take_number(crop, '+');
    if (!width || !height) return std::nullopt;
    int x = 0;
    int y = 0;
    std::string place;  // without one the filter takes the middle
    if (!crop.empty()) {
        const auto left = take_number(crop, '+');
        const auto top = take_number(crop, '+');
        if (!left || !top || !crop.empty()) return std::nullopt;
        x = *left;
        y = *top;
        place = fmt::format(":x={}:y={}", x, y);
    }
    if (*width == 0 || *height == 0) return "";
    const std::string fits = fmt::format("lte({},iw)*lte({},ih)", x + *width, y + *height);
    return fmt::format("{0}:lavfi=[crop=w='if({1},{2},iw)':h='if({1},{3},ih)'{4}]", label, fits, *width,
                       *height, place);
}

void have_frames_copied(const LibMpv& lib, mpv_handle* core) {
    char* decoder = nullptr;
    if (lib.mpv_get_property(core, "hwdec", MPV_FORMAT_STRING, &decoder) < 0 || !decoder) return;
    const std::string chosen = decoder;
    lib.mpv_free(decoder);
    // mpv always takes this one.
    if (chosen != "no" && !chosen.contains("copy")) lib.mpv_set_property_string(core, "hwdec", "auto-copy");
}

}  // namespace

bool has_video_crop(const LibMpv& lib, mpv_handle* core) {
    char* crop = nullptr;
    const int code =
        lib.mpv_get_property(core, std::string(video_crop_option).c_str(), MPV_FORMAT_STRING, &crop);
    if (code >= 0) lib.mpv_free(crop);
    return code != MPV_ERROR_PROPERTY_NOT_FOUND;
}

int crop_with_filter(const LibMpv& lib, mpv_handle* core, std::string_view crop) {
    const auto filter = filter_of(crop);
    if (!filter) return MPV_ERROR_PROPERTY_FORMAT;
    if (!filter->empty()) have_frames_copied(lib, core);
    // Adding a label that is there already replaces its filter.
    const std::string text = filter->empty() ? std::string(label) : *filter;
    const char* command[] = {"vf", filter->empty() ? "remove" : "add", text.c_str(), nullptr};
    return lib.mpv_command(core, command);
}

std::string crop_in_filters(std::string_view filters) {
    const std::size_t at = filters.find(label);
    const std::size_t begin = filters.find("crop=w=", std::min(at, filters.size()));
    if (begin == std::string_view::npos) return "";
    std::array<int, 4> numbers{};
    auto& [width, height, x, y] = numbers;
    const int count = std::sscanf(
        std::string(filters.substr(begin)).c_str(),
        "crop=w='if(lte(%*d,iw)*lte(%*d,ih),%d,iw)':h='if(lte(%*d,iw)*lte(%*d,ih),%d,ih)':x=%d:y=%d", &width,
        &height, &x, &y);
    if (count == 4) return fmt::format("{}x{}+{}+{}", width, height, x, y);
    return count == 2 ? fmt::format("{}x{}", width, height) : "";
}

bool is_crop_filter(std::string_view filter) { return filter.starts_with(label); }

}  // namespace qv::windows
