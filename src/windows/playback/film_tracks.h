// A film's tracks, and what tells one of them from the others: mpv's numbers change with each file of
// subtitles beside the film, and from episode to episode.
//
//     const auto tracks = read_film_tracks(mpv.text("track-list").value_or(""), "Episode 2");
//     if (const FilmTrack* same = find_track(of_episode_1, tracks)) mpv.set_property("sid", same->number);
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv::windows {

struct FilmTrack {
    std::string type;    // "audio", "video" or "sub"
    std::string number;  // mpv's, among those of its type
    bool is_external = false;
    bool is_forced = false;
    // Hashes, or empty where it has none: they are kept on the disk, and a file's title is its name.
    std::string language;
    std::string title;
    int place = 0;  // among those that differ in nothing else
    bool operator==(const FilmTrack&) const = default;
};
using FilmTracks = std::vector<FilmTrack>;

// From mpv's "track-list". `film` is the name of the film's file without its ending, with which those of its
// subtitles begin.
FilmTracks read_film_tracks(const std::string& track_list, std::string_view film);

// As a text of small letters, digits, "." and "/".
std::string write_kept_tracks(const FilmTracks& tracks);
// Leaves out what is none of such a text.
FilmTracks read_kept_tracks(std::string_view text);

const FilmTrack* track_of_number(const FilmTracks& tracks, std::string_view type, std::string_view number);

// The one that is most like the track of another film, or of another evening. None of another language.
const FilmTrack* find_track(const FilmTrack& wanted, const FilmTracks& tracks);

}  // namespace qv::windows
