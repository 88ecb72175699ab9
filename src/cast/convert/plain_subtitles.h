// Subtitle files as receivers show them. Televisions print most markup as it stands, and in an MP4 file each
// line ends the one before.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "src/cast/cache/cast_cache.h"
#include "src/media/ffmpeg/ffmpeg_child.h"

namespace qv::cast {

// SubRip without markup but <i> and <b>, and without drawings. No two cues overlap: each holds all lines that
// are to be seen in its time, later ones above the earlier, as in the window. Empty when there are no cues.
// Fails when too many long lines overlap.
Result<std::string> plain_subrip(std::string_view subrip);

// Whether a source is a file on this machine, and none that holds a film or its tracks.
bool is_subtitle_file(std::string_view source);

struct SubtitleFile {
    std::filesystem::path path;
    std::int64_t index = 0;      // among its subtitle streams
    std::filesystem::path film;  // some formats count its frames; may be empty
};

// Runs ffmpeg with these arguments to its end.
using RunFfmpeg = std::function<Result<>(const media::FfmpegArguments& arguments)>;

// Writes a text file's subtitles to the cache, as plain_subrip makes them, in UTF-8. Whoever has the copy
// discards it. Blocks.
Result<CastCache::SharedClaim> copy_plain_subtitles(CastCache& cache, const SubtitleFile& subtitles,
                                                    const RunFfmpeg& run_ffmpeg);

}  // namespace qv::cast
