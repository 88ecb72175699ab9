#include "src/media/ffmpeg/h264_encoder.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <utility>

#include "src/media/ffmpeg/capabilities.h"

namespace qv::media {

namespace {

constexpr std::chrono::seconds probe_timeout{15};

bool encodes(const std::filesystem::path& ffmpeg, H264Encoder encoder) {
    FfmpegArguments arguments{"-hide_banner", "-loglevel", "error", "-nostdin"};
    append(arguments, {"-f", "lavfi", "-i", "color=c=black:s=320x240:r=25:d=0.4"});
    append(arguments, {"-frames:v", "2", "-pix_fmt", "nv12"});
    append(arguments, hardware_encoder_args(encoder, 1000, "4.1"));
    append(arguments, {"-f", "null", "-"});
    const auto started = platform::start_program({.program = ffmpeg, .arguments = std::move(arguments)});
    return started && started->process.wait_before(probe_timeout) == 0;
}

}  // namespace

std::string encoder_name(H264Encoder encoder) {
    constexpr std::array names{"h264_nvenc", "h264_qsv", "h264_amf", "libx264"};
    return names.at(std::to_underlying(encoder));
}

FfmpegArguments hardware_encoder_args(H264Encoder encoder, std::uint32_t kbps, const std::string& level) {
    FfmpegArguments arguments{"-c:v", encoder_name(encoder)};
    if (encoder == H264Encoder::nvenc) append(arguments, {"-rc", "vbr", "-forced-idr", "1"});
    if (encoder == H264Encoder::qsv) append(arguments, {"-forced_idr", "1"});
    if (encoder == H264Encoder::amf) append(arguments, {"-rc", "vbr_peak"});
    if (encoder == H264Encoder::x264) append(arguments, {"-preset", "veryfast"});
    // Quick Sync has no names for levels: 4.1 is 41.
    std::string level_value = level;
    if (encoder == H264Encoder::qsv) std::erase(level_value, '.');
    append(arguments, {"-profile:v", "high", "-level:v", level_value, "-b:v", fmt::format("{}k", kbps)});
    append(arguments,
           {"-maxrate", fmt::format("{}k", kbps * 3 / 2), "-bufsize", fmt::format("{}k", kbps * 2)});
    if (encoder == H264Encoder::x264) append(arguments, {"-sc_threshold", "0"});
    return arguments;
}

std::optional<H264Encoder> EncoderProbe::probe_h264_encoder(const std::filesystem::path& ffmpeg,
                                                            std::span<const H264Encoder> excluded) {
    const auto is_allowed = [&](H264Encoder encoder) { return std::ranges::count(excluded, encoder) == 0; };
    if (const auto known = verdict_.get(); known && is_allowed(*known)) return known;

    const auto listed = list_ffmpeg_capabilities(ffmpeg, "-encoders");
    for (const auto encoder : {H264Encoder::nvenc, H264Encoder::qsv, H264Encoder::amf, H264Encoder::x264}) {
        if (is_allowed(encoder) && std::ranges::count(listed, encoder_name(encoder)) > 0 &&
            encodes(ffmpeg, encoder)) {
            verdict_.set(encoder);
            return encoder;
        }
    }
    return std::nullopt;
}

void EncoderProbe::forget(H264Encoder encoder) {
    verdict_.with([&](auto& verdict) {
        if (verdict == encoder) verdict.reset();
    });
}

}  // namespace qv::media
