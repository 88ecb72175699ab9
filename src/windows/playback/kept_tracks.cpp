#include "src/windows/playback/kept_tracks.h"

#include <fmt/core.h>

#include <cstdint>
#include <utility>
#include <vector>

#include "base/numbers.h"

namespace qv::windows {

namespace {

bool is_number(const std::string& choice) { return parse_number<std::int64_t>(choice).has_value(); }

}  // namespace

void KeptTracks::end_film() {
    for (Choice& choice : choices_) {
        const std::string now = mpv_.text(choice.option).value_or("");
        if (now == choice.number) {
            mpv_.set_property(choice.option, choice.former);
        } else {
            choice.number.clear();
            choice.former = now;
        }
    }
}

void KeptTracks::begin_film() {
    if (mpv_.flag("option-info/start/set-locally")) play_only_track();
    for (Choice& choice : choices_) {
        const std::string now = mpv_.text(choice.option).value_or("");
        const bool is_of_place = now != choice.former;
        if (!is_number(is_of_place ? now : choice.number)) continue;
        std::string tracks = tracks_of_film();
        if (is_of_place) {
            choice.number = now;
            choice.tracks = std::move(tracks);
            if (!choice.tracks.contains(fmt::format("{} {},", choice.type, now)))
                mpv_.set_property(choice.option, choice.former);
        } else if (tracks == choice.tracks) {
            mpv_.set_property(choice.option, choice.number);
        }
    }
}

// By what mpv tells whether two films have the same.
std::string KeptTracks::tracks_of_film() const {
    std::string tracks;
    for (std::int64_t i = 0, count = mpv_.integer("track-list/count"); i < count; ++i) {
        const auto text = [&](const char* name) {
            return mpv_.text(fmt::format("track-list/{}/{}", i, name).c_str()).value_or("");
        };
        tracks += fmt::format("{} {},{},{},{}\n", text("type"), text("id"), text("default"), text("external"),
                              text("lang"));
    }
    return tracks;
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
