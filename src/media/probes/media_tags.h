// What a container's header says of its film or song. Nothing is decoded.
//
// Whatever cannot be opened or does not say it answers nothing. All but the title are read from local files
// alone. Each call blocks, for as long as the disk does; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "src/media/color/rgb_image.h"
#include "src/media/probes/probe_limits.h"

namespace qv::media {

std::optional<std::string> read_container_title(const std::string& source, const ProbeLimits& limits = {});

// The size at which the first video stream is shown: stretched by its aspect ratio, and turned.
// Nothing for a file whose disk is silent for ten seconds.
std::optional<ImageSize> read_picture_shape(const std::filesystem::path& film);

struct TrackNumber {
    std::uint32_t disc = 1;
    std::uint32_t track = 0;
    bool operator==(const TrackNumber&) const = default;
};
std::optional<TrackNumber> read_track_number(const std::filesystem::path& song,
                                             const ProbeLimits& limits = {});

// In seconds. Probes the streams only where the header does not say it.
std::optional<double> read_duration(const std::filesystem::path& file, const ProbeLimits& limits = {});

// False when the text begins with a URL scheme of two or more characters; a drive letter is none.
bool lacks_url_scheme(std::string_view text);

}  // namespace qv::media
