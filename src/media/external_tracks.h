// Folders beside a film that hold its subtitles and further sound tracks.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"

namespace qv::media {

// Of subtitles, in small letters.
inline constexpr std::string_view subtitle_extensions[] = {"srt", "ass", "ssa", "sub",  "idx",  "sup",
                                                           "pgs", "vtt", "smi", "sbv",  "scc",  "lrc",
                                                           "mks", "rt",  "utf", "utf8", "utf-8"};

// Paths from the film's folder on, such as "Subs/English". A folder may be in both lists.
struct ExternalTrackDirs {
    std::vector<std::string> subs;
    std::vector<std::string> audio;
    bool operator==(const ExternalTrackDirs&) const = default;

    static constexpr JsonField json[] = {
        json_field<&ExternalTrackDirs::subs>("subs"),
        json_field<&ExternalTrackDirs::audio>("audio"),
    };
};

// Looks three folders deep and at no more than 4,000 entries, since a film may lie at the top of a whole
// disk. What cannot be read counts as empty.
ExternalTrackDirs find_external_tracks(const std::filesystem::path& film);

}  // namespace qv::media
