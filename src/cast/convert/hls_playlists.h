// The HLS playlists (RFC 8216) that ffmpeg does not write.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "src/cast/convert/prepare_requests.h"

namespace qv::cast {

// Lists every segment of a conversion, before any of them exists.
std::string conversion_playlist(std::uint64_t segment_count, double duration);

// `bandwidth` is the peak bit rate of picture and sound together.
std::string write_hls_master_playlist(const HlsPlan& plan, std::uint64_t bandwidth);

// Adds "master.m3u8" and the playlists of the subtitles to what airplay_hls_arguments has made.
Result<> write_hls_playlists(const std::filesystem::path& folder, const HlsPlan& plan);

}  // namespace qv::cast
