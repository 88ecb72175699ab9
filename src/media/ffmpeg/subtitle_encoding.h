// Subtitle files in other encodings than UTF-8.
#pragma once

#include <filesystem>

#include "src/media/ffmpeg/ffmpeg_child.h"

namespace qv::media {

// What must stand before the file's "-i": ffmpeg takes subtitles for UTF-8 and leaves out each that is not.
// None for UTF-8, and for what is no plain text. Reads the file.
FfmpegArguments subtitle_encoding_arguments(const std::filesystem::path& file);

}  // namespace qv::media
