// When people speak, as subtitles tell it. One pass reads SubRip, WebVTT and SSA/ASS alike.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv::media {

// Seconds, as written: unsorted, and not necessarily finite or in order.
struct SubtitleCue {
    double start = 0;
    double end = 0;
    bool operator==(const SubtitleCue&) const = default;
};

// The cues that carry speech. The content is UTF-8, or UTF-16 with a byte-order mark; only malformed UTF-16
// fails.
Result<std::vector<SubtitleCue>> parse_subtitle_cues(std::string_view content);

// The same for a file of at most 16 MiB. A link is not fetched and has no cues.
Result<std::vector<SubtitleCue>> read_subtitle_cues(const std::filesystem::path& file);

// "00:01:02,500", "0:01:02.50" and "01:02.500" are 62.5.
std::optional<double> parse_cue_time(std::string_view text);

// Whether nothing is left of a cue but markup, descriptions in brackets, song or punctuation.
bool is_non_dialogue_text(std::string_view text);

// What follows so many commas; empty when there are fewer.
std::string_view after_commas(std::string_view fields, int count);

}  // namespace qv::media
