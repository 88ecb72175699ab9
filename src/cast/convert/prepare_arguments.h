// The ffmpeg arguments of each kind of preparation. None of them encodes the picture. Subtitles that are not
// in the film itself are files of copy_plain_subtitles.
#pragma once

#include <filesystem>
#include <string>

#include "src/cast/convert/prepare_requests.h"
#include "src/media/ffmpeg/capabilities.h"
#include "src/media/ffmpeg/ffmpeg_child.h"

namespace qv::cast {

using media::FfmpegArguments;

// The request if this ffmpeg can write it, else the nearest in an M4A file.
SoundOut choose_prepare_codecs(SoundOut requested, const media::FfmpegCapabilities& capabilities);

// These two lack their last argument, the file to write. The first fails with "no sound copy in .EXT" or
// "no CODEC sound copy in .EXT".
Result<FfmpegArguments> copy_arguments(const PrepareArgs& args);
FfmpegArguments tracks_arguments(const TracksArgs& args);

// Writes "index.m3u8" and segments of 4 s, with stereo AAC. ffmpeg must run in the folder.
FfmpegArguments cast_hls_arguments(const PrepareArgs& args, const FfmpegArguments& picture_options,
                                   const std::filesystem::path& folder);

// Writes "video.m3u8", "aN.m3u8" and "sN.vtt" into the folder in which ffmpeg runs.
FfmpegArguments airplay_hls_arguments(const std::string& source, const HlsPlan& plan);

}  // namespace qv::cast
