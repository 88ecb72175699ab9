// Whether ffmpeg can put a film's picture as it is into another file. Where it cannot, it may do so all the
// same and call that a success.
#pragma once

#include <cstdint>
#include <filesystem>

#include "base/result.h"
#include "src/media/ffmpeg/ffmpeg_child.h"

namespace qv::cast {

enum class Container : std::uint8_t { mp4, mpeg_ts };

// What ffmpeg has to be told before "-i" and the film. Fails with "MPEG-TS cannot hold CODEC" or "the film
// does not say when its frames are shown". A film that cannot be read is left to ffmpeg, which says why.
// Blocks.
Result<media::FfmpegArguments> picture_copy_options(const std::filesystem::path& film, Container container);

}  // namespace qv::cast
