#include "src/windows/playback/kept_tracks.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "base/text_parsing.h"
#include "src/windows/playback/own_observers.h"

namespace qv::windows {

namespace {

constexpr std::string_view tracks_key = "tracks=";

bool is_number(const std::string& choice) { return parse_number<std::int64_t>(choice).has_value(); }

}  // namespace

void KeptTracks::observe() const {
    mpv_.lib().mpv_observe_property(mpv_.handle(), track_list_observer, "track-list", MPV_FORMAT_STRING);
}

void KeptTracks::note_tracks(const mpv_event_property& list) {
    if (list.format != MPV_FORMAT_STRING || !has_begun_) return;
    FilmTracks tracks = read_film_tracks(*static_cast<char**>(list.data), film_);
    if (tracks.empty() || tracks == tracks_) return;  // the film has ended, or another of its tracks plays
    tracks_ = std::move(tracks);
    keep_tracks();
}

void KeptTracks::choose(Choice& choice, const std::string& value, const FilmTrack* track) const {
    choice.track = track ? std::optional(*track) : std::nullopt;
    choice.folder = folder_;
    choice.general = is_number(value) ? choice.usual() : value;
}

void KeptTracks::end_film() {
    const bool has_begun = std::exchange(has_begun_, false);
    for (Choice& choice : choices_) {
        const std::string now = mpv_.text(choice.option).value_or("auto");
        if (!choice.viewers) {
            choice.viewers = now;
            choice.general = choice.usual();
        }
        // mpv forgets a track that it cannot play, as where the sound output is busy.
        const bool has_failed = now == "auto" && is_number(choice.untouched);
        if (has_begun && now != choice.untouched && !has_failed)
            choose(choice, now, track_of_number(tracks_, choice.type, now));
        if (now != choice.general) mpv_.set_property(choice.option, choice.general);
    }
    mpv_.set_property(tracks_option, "");
}

void KeptTracks::take_up_place() {
    const std::string kept = mpv_.text(tracks_option).value_or("");
    std::string_view tracks = kept;
    place_tracks_ = take_prefix(tracks, tracks_key) ? read_kept_tracks(tracks) : FilmTracks();
    for (Choice& choice : choices_) {
        const std::string now = mpv_.text(choice.option).value_or("auto");
        choice.is_openers = mpv_.flag(fmt::format("option-info/{}/set-locally", choice.option).c_str());
        choice.own = choice.is_openers || now != choice.general ? now : "";
    }
}

void KeptTracks::begin_film() {
    film_ = mpv_.text("filename/no-ext").value_or("");
    std::error_code error;  // where the current folder has gone
    folder_ = std::filesystem::absolute(mpv_.raw_text("path").value_or(""), error).parent_path();
    tracks_ = read_film_tracks(mpv_.text("track-list").value_or(""), film_);
    has_begun_ = true;
    for (Choice& choice : choices_) {
        if (!choice.is_openers) take_up_choice(choice);
        const std::string value = value_for_film(choice);
        mpv_.set_property(choice.option, value);
        choice.untouched = choice.is_openers ? choice.general : value;
    }
    keep_tracks();
    if (mpv_.flag("option-info/start/set-locally")) play_only_track();
}

// What the viewer chose on another evening counts as if it were now.
void KeptTracks::take_up_choice(Choice& choice) const {
    if (choice.own.empty()) return;
    if (is_number(choice.own)) {
        const FilmTrack* track = track_of_number(place_tracks_, choice.type, choice.own);
        choose(choice, choice.own, track ? track : track_of_number(tracks_, choice.type, choice.own));
        choice.own.clear();
        return;
    }
    // Songs would be refused without sound, and photos without a picture. And mpv also keeps "no" for a film
    // that has no subtitles, where mpv.conf names a number.
    const bool has_any = std::ranges::count(tracks_, choice.type, &FilmTrack::type) > 0;
    const bool is_off_for_film = !choice.is_subtitle() || (!has_any && is_number(*choice.viewers));
    if (choice.own != "no" || !is_off_for_film) choose(choice, choice.own, nullptr);
}

std::string KeptTracks::value_for_film(Choice& choice) const {
    std::string value = choice.own;
    const bool has_number = is_number(*choice.viewers);
    if (value.empty()) {
        const FilmTrack* track = choice.track ? find_track(*choice.track, tracks_) : nullptr;
        if (track) return track->number;
        // The next episode may have it, but not if it was known by its place alone, or behind another film.
        const bool has_name = choice.track && !(choice.track->language + choice.track->title).empty();
        const bool is_other_film = choice.folder != folder_ && std::ranges::any_of(tracks_, [&](auto& one) {
                                       return one.type == choice.type && !one.language.empty();
                                   });
        if (!has_name || is_other_film) choice.track.reset();
        value = has_number && choice.general != "no" ? *choice.viewers : choice.general;
    } else if (value == "auto" && has_number && !choice.is_subtitle()) {  // by "reset-on-next-file"
        value = *choice.viewers;
    }
    const bool is_missing = is_number(value) && !track_of_number(tracks_, choice.type, value);
    return is_missing ? choice.general : value;
}

void KeptTracks::keep_tracks() const {
    const std::string kept = std::string(tracks_key) + write_kept_tracks(tracks_);
    mpv_.command_later({"set", tracks_option, kept.c_str()});
}

void KeptTracks::play_only_track() const {
    std::vector<const char*> choices_off;
    for (std::int64_t i = mpv_.integer("track-list/count") - 1; i >= 0; --i) {
        const std::string track = fmt::format("track-list/{}/", i);
        const auto type = mpv_.text((track + "type").c_str());
        if (type == "sub" || mpv_.flag((track + "albumart").c_str())) continue;
        const char* choice = type == "audio" ? "file-local-options/aid" : "file-local-options/vid";
        if (mpv_.text(choice) != "no") return;
        choices_off.push_back(choice);
    }
    for (const char* choice : choices_off) mpv_.command({"set", choice, "auto"});
}

}  // namespace qv::windows
