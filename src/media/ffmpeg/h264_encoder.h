// The H.264 encoders that a conversion can use, and which of them works on this machine.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "platform/locked.h"
#include "src/media/ffmpeg/ffmpeg_child.h"

namespace qv::media {

// In the order in which they are tried.
enum class H264Encoder : std::uint8_t { nvenc, qsv, amf, x264 };

// As ffmpeg names it: "h264_nvenc" … "libx264".
std::string encoder_name(H264Encoder encoder);

// "-c:v", the name, and the options for a variable bit rate around `kbps` with forced key frames as IDR
// frames.
FfmpegArguments hardware_encoder_args(H264Encoder encoder, std::uint32_t kbps, const std::string& level);

// Remembers the encoder that has passed. Any thread.
class EncoderProbe {
public:
    // The first encoder that ffmpeg lists and that encodes two frames. Blocks for up to 15 s for each.
    std::optional<H264Encoder> probe_h264_encoder(const std::filesystem::path& ffmpeg,
                                                  std::span<const H264Encoder> excluded = {});

    // After it has failed at real work.
    void forget(H264Encoder encoder);

private:
    platform::Locked<std::optional<H264Encoder>> verdict_;
};

}  // namespace qv::media
