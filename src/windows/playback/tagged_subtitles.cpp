#include "src/windows/playback/tagged_subtitles.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

#include "base/text.h"
#include "platform/interruptible.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::milliseconds disk_patience{200};

enum class Owner { film, film_unknown_to_mpv, another_film, nobody };

// By the names of the film and of the subtitles, without their endings.
Owner owner_of(std::string_view subtitles, std::string_view film) {
    const std::string name = ascii_lower(subtitles);
    const std::string film_name = ascii_lower(film);
    if (name == film_name) return Owner::film;
    if (!name.starts_with(film_name + "."))
        return name.contains(film_name) ? Owner::another_film : Owner::nobody;
    const std::string_view tag = std::string_view(name).substr(film_name.size() + 1);
    const std::string_view language = tag.substr(0, tag.find_first_of("- "));
    const std::string_view rest = tag.substr(language.size());
    const std::string_view region = rest.substr(0, rest.find(' '));
    const std::string_view number = rest.substr(region.size());
    const bool is_tag = (language.size() == 2 || language.size() == 3) &&
                        std::ranges::all_of(language, is_ascii_letter) && region.size() <= 5 &&
                        (number.empty() || (number.starts_with(" (") && number.ends_with(')')));
    if (!is_tag) return Owner::another_film;
    return rest.empty() ? Owner::film : Owner::film_unknown_to_mpv;
}

bool has_tagged_subtitles(const fs::path& film) {
    constexpr int max_others = 200;  // all of whose subtitles mpv would open first
    bool has_tagged = false;
    int others = 0;
    std::error_code error;
    for (fs::directory_iterator entry(film.parent_path(), error), end; !error && entry != end;
         entry.increment(error)) {
        const fs::path& file = entry->path();
        const Owner owner = owner_of(file.stem().native(), film.stem().native());
        has_tagged |= file.extension() == ".srt" && owner == Owner::film_unknown_to_mpv;
        if (owner == Owner::another_film && ++others > max_others) return false;
    }
    return has_tagged;
}

// mpv's log would name their subtitles.
bool lies_beside_hidden_films(const fs::path& film) {
    const auto is_beside = [&](const fs::path& hidden) { return hidden.parent_path() == film.parent_path(); };
    return std::ranges::any_of(media::private_media().paths, is_beside);
}

}  // namespace

void find_tagged_subtitles(const Mpv& mpv) {
    const auto film = media::path_of_source(mpv.raw_text("path").value_or(""));
    if (!film || !film->is_absolute() || mpv.text("sub-auto") != "exact" || lies_beside_hidden_films(*film))
        return;
    const auto look = [film = *film] { return has_tagged_subtitles(film); };
    if (platform::run_with_timeout("subtitles", disk_patience, look).value_or(false))
        mpv.set_property("file-local-options/sub-auto", "fuzzy");
}

void leave_out_other_films_subtitles(const Mpv& mpv) {
    if (!mpv.flag("option-info/sub-auto/set-locally") || mpv.text("sub-auto") != "fuzzy") return;
    const fs::path film = mpv.raw_text("path").value_or("");
    const std::string chosen = mpv.raw_text("sub-files").value_or("");
    for (std::int64_t i = mpv.integer("track-list/count") - 1; i >= 0; --i) {
        const std::string track = fmt::format("track-list/{}/", i);
        const fs::path file = mpv.raw_text((track + "external-filename").c_str()).value_or("");
        if (mpv.text((track + "type").c_str()) != "sub" || chosen.contains(file.native()) ||
            owner_of(file.stem().native(), film.stem().native()) != Owner::another_film)
            continue;
        const std::string id = std::to_string(mpv.integer((track + "id").c_str()));
        const char* command[] = {"sub-remove", id.c_str(), nullptr};
        mpv.lib().mpv_command(mpv.handle(), command);
    }
}

}  // namespace qv::windows
