// What is asked of a conversion, and the rates, sizes and times that follow from its source.
#pragma once

#include <cstdint>
#include <string>

#include "base/json_record.h"
#include "src/media/ffmpeg/job_arguments.h"
#include "src/media/ffmpeg/source_probe.h"

namespace qv::cast {

enum class ConvertTarget : std::uint8_t {
    hls,  // segments, for Chromecast receivers
    ts,   // one growing file, for DLNA renderers
};
constexpr auto json_names(ConvertTarget) {
    return json_enum<ConvertTarget>({{"hls", ConvertTarget::hls}, {"ts", ConvertTarget::ts}});
}

struct ConvertArgs {
    std::string path;
    ConvertTarget target = ConvertTarget::hls;
    double position = 0;
    std::uint64_t audio_index = 0;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&ConvertArgs::path>("path"),
        json_field<&ConvertArgs::target>("target"),
        json_field<&ConvertArgs::position>("position", json_may_miss),
        json_field<&ConvertArgs::audio_index>("audio_index", json_may_miss),
    };
};

struct ConversionStatus {
    std::string path;
    std::string encoder;
    ConvertTarget target = ConvertTarget::hls;
    double start = 0;  // where in the source the first run begins
    double duration = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t bitrate = 0;  // of the picture, in kbit/s
    std::string audio;          // "none", "copy", "aac" or "ac3"

    static constexpr JsonField json[] = {
        json_field<&ConversionStatus::path>("path"),
        json_field<&ConversionStatus::encoder>("encoder"),
        json_field<&ConversionStatus::target>("target"),
        json_field<&ConversionStatus::start>("start"),
        json_field<&ConversionStatus::duration>("duration"),
        json_field<&ConversionStatus::width>("width"),
        json_field<&ConversionStatus::height>("height"),
        json_field<&ConversionStatus::bitrate>("bitrate"),
        json_field<&ConversionStatus::audio>("audio"),
    };
};

// All but the program, the folder and the encoder.
struct ConversionPlan {
    media::JobSettings settings;
    ConversionStatus status;
    std::uint64_t first_segment = 0;
    std::uint64_t estimated_size = 0;
};

// Fails with "too_large" (beyond 1080p), "hdr" or "no_duration".
Result<ConversionPlan> plan_conversion(const ConvertArgs& args, const media::SourceProbe& source);

}  // namespace qv::cast
