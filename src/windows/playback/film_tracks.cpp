#include "src/windows/playback/film_tracks.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/json.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "src/media/media_source.h"

namespace qv::windows {

namespace {

std::string mark(std::string_view text) {
    return text.empty() ? "" : fmt::format("{:x}", media::stable_str_hash(lower_case(text)));
}

void add_track(FilmTracks& tracks, FilmTrack track) {
    track.place = static_cast<int>(std::ranges::count_if(tracks, [&](const FilmTrack& other) {
        return other.type == track.type && other.is_external == track.is_external &&
               other.is_forced == track.is_forced && other.language == track.language &&
               other.title == track.title;
    }));
    tracks.push_back(std::move(track));
}

// 0 where it is another one.
int likeness(const FilmTrack& wanted, const FilmTrack& track) {
    if (track.type != wanted.type || track.is_forced != wanted.is_forced) return 0;
    const bool has_source = track.is_external == wanted.is_external;
    const bool has_title = track.title == wanted.title;
    const bool has_place = has_title && track.place == wanted.place;
    if (track.language != wanted.language) {
        // Of a file that the viewer adds, mpv does not know the language.
        const bool is_untold = track.language.empty() || wanted.language.empty();
        if (!is_untold || !has_source || !has_title || track.title.empty()) return 0;
    } else if (track.language.empty() && (!has_source || !has_place)) {
        return 0;
    }
    return 1 + 4 * has_source + 2 * has_title + has_place;
}

}  // namespace

FilmTracks read_film_tracks(const std::string& track_list, std::string_view film) {
    FilmTracks tracks;
    const auto all = parse_json(lossy_utf8(track_list));
    if (!all || !all->is_array()) return tracks;
    for (const Json& track : all->array()) {
        const auto text = [&](const char* name) {
            const Json* value = track.find(name);
            return value && value->is_text() ? std::string_view(value->text()) : std::string_view();
        };
        const auto is = [&](const char* name) {
            const Json* value = track.find(name);
            return value && *value == Json(true);
        };
        const Json* number = track.find("id");
        std::string_view title = text("title");
        if (is("external")) take_prefix(title, film);
        add_track(tracks, {.type = std::string(text("type")),
                           .number = number ? write_json(*number) : "",
                           .is_external = is("external"),
                           .is_forced = is("forced"),
                           .language = mark(text("lang")),
                           .title = mark(title)});
    }
    return tracks;
}

std::string write_kept_tracks(const FilmTracks& tracks) {
    std::string text;
    for (const FilmTrack& track : tracks)
        text += fmt::format("{}{}.{}.{:d}.{:d}.{}.{}", text.empty() ? "" : "/", track.type, track.number,
                            track.is_external, track.is_forced, track.language, track.title);
    return text;
}

FilmTracks read_kept_tracks(std::string_view text) {
    FilmTracks tracks;
    for (const std::string_view track : split(text, '/')) {
        const auto parts = split(track, '.');
        if (parts.size() != 6) continue;
        add_track(tracks, {.type = std::string(parts[0]),
                           .number = std::string(parts[1]),
                           .is_external = parts[2] == "1",
                           .is_forced = parts[3] == "1",
                           .language = std::string(parts[4]),
                           .title = std::string(parts[5])});
    }
    return tracks;
}

const FilmTrack* track_of_number(const FilmTracks& tracks, std::string_view type, std::string_view number) {
    const auto track = std::ranges::find_if(
        tracks, [&](const FilmTrack& one) { return one.type == type && one.number == number; });
    return track == tracks.end() ? nullptr : &*track;
}

const FilmTrack* find_track(const FilmTrack& wanted, const FilmTracks& tracks) {
    const auto best =
        std::ranges::max_element(tracks, {}, [&](const FilmTrack& track) { return likeness(wanted, track); });
    return best != tracks.end() && likeness(wanted, *best) > 0 ? &*best : nullptr;
}

}  // namespace qv::windows
