#include "src/windows/playback/kept_tracks.h"

#include <fmt/core.h>

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/numbers.h"
#include "base/text.h"

namespace qv::windows {

namespace {

bool is_number(const std::string& choice) { return parse_number<std::int64_t>(choice).has_value(); }

}  // namespace

void KeptTracks::end_film() {
    const bool has_begun = std::exchange(has_begun_, false);
    for (Choice& choice : choices_) {
        const std::string now = mpv_.text(choice.option).value_or("auto");
        if (!choice.viewers) {
            choice.viewers = now;
            choice.general = is_number(now) ? "auto" : now;
        }
        if (has_begun && is_number(now)) {
            choice.last = now;
            choice.tracks = tracks_until(now, choice);
            choice.general = *choice.viewers == "no" ? "no" : "auto";
        } else if (has_begun && !choice.is_off_for_film) {
            if (now == "no") choice.last.clear();
            choice.general = now;
        }
        choice.is_off_for_film = false;
        if (now != choice.general) mpv_.set_property(choice.option, choice.general);
    }
}

void KeptTracks::take_up_place() {
    for (Choice& choice : choices_) {
        const std::string now = mpv_.text(choice.option).value_or("auto");
        const bool is_openers = mpv_.flag(fmt::format("option-info/{}/set-locally", choice.option).c_str());
        choice.own = is_openers || now != choice.general ? now : "";
    }
}

void KeptTracks::begin_film() {
    tracks_ = mpv_.text("track-list").value_or("");
    has_begun_ = true;
    for (Choice& choice : choices_) begin_film(choice);
    if (mpv_.flag("option-info/start/set-locally")) play_only_track();
}

void KeptTracks::begin_film(Choice& choice) const {
    const bool is_subtitle = choice.type == std::string_view("sub");
    // Songs would be refused without sound, and photos without a picture. And mpv also keeps "no" for a film
    // that has no subtitles, where mpv.conf names a number.
    choice.is_off_for_film = choice.own == "no" && (!is_subtitle || !tracks_.contains("\"sub\""));
    std::string number = choice.own;
    if (number == "auto" && !is_subtitle) {  // by "reset-on-next-file"
        number = *choice.viewers;
    } else if (number.empty()) {
        const std::string tracks = tracks_until(choice.last, choice);
        if (!tracks.empty() && tracks == choice.tracks) {
            number = choice.last;
        } else if (choice.general != "no") {
            number = *choice.viewers;
        }
    }
    choice.last.clear();
    if (!is_number(number)) return;
    const bool is_there = !tracks_until(number, choice).empty();
    mpv_.set_property(choice.option, is_there ? number : choice.general);
}

// Those of its type, by what mpv tells whether two films have the same. Empty if the last one is missing, as
// with subtitles that the viewer had added.
std::string KeptTracks::tracks_until(const std::string& number, const Choice& choice) const {
    const auto all = parse_json(lossy_utf8(tracks_));
    if (!all || !all->is_array() || number.empty()) return "";
    std::string tracks;
    for (const Json& track : all->array()) {
        const auto text = [&](const char* name) {
            const Json* value = track.find(name);
            return value ? write_json(*value) : "";
        };
        if (text("type") != write_json(Json(choice.type))) continue;
        tracks += fmt::format("{} {}\n", text("external"), text("lang"));
        if (text("id") == number) return tracks;
    }
    return "";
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
    for (const char* choice : choices_off) {
        const char* command[] = {"set", choice, "auto", nullptr};
        mpv_.lib().mpv_command(mpv_.handle(), command);
    }
}

}  // namespace qv::windows
