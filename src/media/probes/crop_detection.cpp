#include "src/media/probes/crop_detection.h"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "platform/log.h"
#include "src/media/decode/frame_source.h"

namespace qv::media {
namespace {

constexpr std::size_t max_positions = 16;
constexpr int min_frame_side = 16;
constexpr std::size_t min_measured_frames = 3;
constexpr std::size_t frames_to_outvote_one = 5;
constexpr double min_remaining_share = 0.3;

struct Borders {
    int top, bottom, left, right;
};

// The luma plane of a frame, sampled on a grid of about 480 by 270.
class LumaPlane {
public:
    static Result<LumaPlane> of(const AVFrame& frame) {
        constexpr auto unreadable =
            AV_PIX_FMT_FLAG_BE | AV_PIX_FMT_FLAG_HWACCEL | AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_BITSTREAM;
        const AVPixFmtDescriptor* format =
            libav().av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
        if (format && (format->flags & unreadable) == 0) {
            const AVComponentDescriptor& luma = format->comp[0];
            if (luma.plane == 0 && luma.offset == 0 && (luma.step == 1 || luma.step == 2)) {
                return LumaPlane(frame, luma);
            }
        }
        return fail(fmt::format("unsupported pixel format {}", format ? format->name : "none"));
    }

    bool row_has_content(int y) const {
        return has_content(0, frame_.width, frame_.width / 480, [&](int x) { return is_bright(x, y); });
    }
    bool column_has_content(int x, int top, int end) const {
        return has_content(top, end, frame_.height / 270, [&](int y) { return is_bright(x, y); });
    }

private:
    LumaPlane(const AVFrame& frame, const AVComponentDescriptor& luma) : frame_(frame), luma_(luma) {}

    // More than 2 % of the samples are bright.
    template <class IsBright>
    static bool has_content(int begin, int end, int step, IsBright is_bright) {
        int samples = 0;
        int bright = 0;
        for (int at = begin; at < end; at += std::max(step, 1), ++samples) bright += is_bright(at) ? 1 : 0;
        return bright * 50 > samples;
    }

    bool is_bright(int x, int y) const {
        const std::uint8_t* sample =
            frame_.data[0] + std::ptrdiff_t{y} * frame_.linesize[0] + std::ptrdiff_t{x} * luma_.step;
        const bool two_bytes = luma_.step == 2 && luma_.depth + luma_.shift > 8;
        const int value = two_bytes ? sample[0] | sample[1] << 8 : sample[0];
        const int black = frame_.color_range == AVCOL_RANGE_JPEG ? 16 : 32;
        return value >> (luma_.shift + std::max(luma_.depth - 8, 0)) > black;
    }

    const AVFrame& frame_;
    const AVComponentDescriptor& luma_;
};

// How many lines from an edge have no content, up to the middle.
template <class HasContent>
int border_depth(int side, HasContent has_content) {
    int depth = 0;
    while (depth < side / 2 && !has_content(depth)) ++depth;
    return depth;
}

// Nothing for a frame that is too dark to tell.
std::optional<Borders> measure_borders(const LumaPlane& luma, int width, int height) {
    if (width < min_frame_side || height < min_frame_side) return std::nullopt;
    const int top = border_depth(height, [&](int y) { return luma.row_has_content(y); });
    if (top == height / 2) return std::nullopt;
    const int bottom = border_depth(height, [&](int y) { return luma.row_has_content(height - 1 - y); });
    const auto column_has_content = [&](int x) { return luma.column_has_content(x, top, height - bottom); };
    const int left = border_depth(width, column_has_content);
    if (left == width / 2) return std::nullopt;
    return Borders{top, bottom, left,
                   border_depth(width, [&](int x) { return column_has_content(width - 1 - x); })};
}

// The thinnest border seen, but one bright scene or subtitle among many frames is outvoted.
int agreed_border(const std::vector<Borders>& measured, int Borders::*edge, int side) {
    std::vector<int> depths;
    for (const Borders& borders : measured) depths.push_back(borders.*edge);
    std::ranges::sort(depths);
    const int depth = depths[depths.size() < frames_to_outvote_one ? 0 : 1];
    return depth < std::max(4.0, std::ceil(side * 0.01)) ? 0 : (depth + 1) & ~1;
}

std::optional<CropRect> combine(const std::vector<Borders>& measured, int width, int height) {
    if (measured.size() < min_measured_frames) return std::nullopt;
    CropRect crop{agreed_border(measured, &Borders::left, width),
                  agreed_border(measured, &Borders::top, height)};
    crop.width = width - crop.x - agreed_border(measured, &Borders::right, width);
    crop.height = height - crop.y - agreed_border(measured, &Borders::bottom, height);
    const bool whole = crop.width == width && crop.height == height;
    const bool implausible = width * min_remaining_share > static_cast<double>(crop.width) ||
                             height * min_remaining_share > static_cast<double>(crop.height);
    return whole || implausible ? std::nullopt : std::optional(crop);
}

std::vector<double> default_positions(double duration) {
    constexpr int count = 8;
    if (duration <= 1) return {0};
    std::vector<double> positions(count);
    for (int k = 0; double& position : positions) position = duration * (0.1 + k++ * 0.8 / (count - 1));
    return positions;
}

Result<std::optional<CropRect>> measure_crop(MediaInput input, std::span<const double> positions) {
    QV_TRY(auto video, FrameSource::open(std::move(input), thumbnail_box));
    const std::vector<double> spread = default_positions(video.input().duration());
    if (positions.empty()) positions = spread;

    std::vector<Borders> measured;
    int width = 0;
    int height = 0;
    for (const double position : positions.first(std::min(positions.size(), max_positions))) {
        if (!video.go_to_keyframe(position)) continue;
        QV_TRY(const auto luma, LumaPlane::of(video.frame()));
        width = video.frame().width;
        height = video.frame().height;
        if (const auto borders = measure_borders(luma, width, height)) measured.push_back(*borders);
    }
    if (width == 0) return fail("no frame decoded");
    const auto crop = combine(measured, width, height);
    platform::log_line("[crop] {} frames measured, {}x{} -> {}", measured.size(), width, height,
                       crop_text(crop));
    return crop;
}

}  // namespace

Result<std::optional<CropRect>> detect_crop(const std::string& source, std::span<const double> positions,
                                            const ProbeLimits& limits) {
    return with_probe_limits(source, limits, [&](const auto& guard) -> Result<std::optional<CropRect>> {
        QV_TRY(auto input, open_media_input(source, guard));
        return measure_crop(std::move(input), positions);
    });
}

std::string crop_text(const std::optional<CropRect>& crop) {
    if (!crop) return "None";
    return fmt::format("Some(Rect {{ x: {}, y: {}, w: {}, h: {} }})", crop->x, crop->y, crop->width,
                       crop->height);
}

}  // namespace qv::media
