// Whether ffmpeg can put a film's picture and sound as they are into another file. Where it cannot, it may do
// so all the same and call that a success.
#pragma once

#include <cstdint>
#include <filesystem>

#include "base/result.h"
#include "src/media/ffmpeg/ffmpeg_child.h"

namespace qv::cast {

enum class Container : std::uint8_t { mp4, mpeg_ts };

// What ffmpeg has to be told.
struct PictureCopy {
    media::FfmpegArguments input_options;
    media::FfmpegArguments output_options;
    bool fits_hls = true;  // else the film would be seen on its side, or with what was cut away
};

// Fails with "MPEG-TS cannot hold CODEC" or "the film does not say when its frames are shown". A film that
// cannot be read is left to ffmpeg, which says why. Blocks.
Result<PictureCopy> look_at_picture(const std::filesystem::path& film, Container container);

// Whether this one of the film's sound tracks is AAC. Blocks.
Result<bool> is_aac_track(const std::filesystem::path& film, std::int64_t index);

}  // namespace qv::cast
