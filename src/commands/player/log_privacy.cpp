#include "src/commands/player/log_privacy.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/text.h"
#include "base/text_parsing.h"
#include "base/url.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/external_tracks.h"
#include "src/media/private_media.h"
#include "src/windows/playback/place_files.h"

namespace qv::commands {
namespace {

constexpr std::size_t min_name_length = 4;  // shorter ones could be any word

bool names_subtitles(std::string_view text) {
    const std::string lower_text = ascii_lower(text);
    return std::ranges::any_of(media::subtitle_extensions, [&](std::string_view extension) {
        return lower_text.contains('.' + std::string(extension));
    });
}

// Whether subtitles are named after the film: "/films/subs/The Night.de.srt" after "/films/night.mkv". Those
// that lie elsewhere must begin with its name.
bool are_named_after(std::string_view film, std::string_view subtitles) {
    const std::size_t begin = film.rfind('/') + 1;
    const std::size_t end = film.rfind('.');
    if (begin == 0 || end == film.npos || end <= begin) return false;  // a folder
    const bool are_beside = subtitles.starts_with(film.substr(0, begin));
    const std::size_t from = are_beside ? begin : begin - 1;  // with the slash
    const std::string name = lower_case(film.substr(from, end - from));
    if (!are_beside && name.size() <= min_name_length) return false;
    const std::string text = lower_case(are_beside ? subtitles.substr(begin) : subtitles);
    for (std::size_t at = text.find(name); at != text.npos; at = text.find(name, at + 1)) {
        const std::string_view rest = std::string_view(text).substr(at + name.size());
        // "Night 1" is no part of "Night 10".
        const bool number_goes_on =
            is_ascii_digit(name.back()) && !rest.empty() && is_ascii_digit(rest.front());
        const bool word_goes_on =
            !rest.empty() && (is_ascii_digit(rest.front()) || is_ascii_letter(rest.front()));
        if (are_beside ? !number_goes_on : !word_goes_on) return true;
    }
    return false;
}

// Whether the text begins with the link, of which it may leave out passwords and tokens: "*" stands for a
// character, "…" for a value, or for a login in the path; then the server tells enough.
bool begins_with_link(std::string_view text, std::string_view link) {
    constexpr std::string_view any_value = "…";
    while (!link.empty()) {
        if (text.starts_with("…/")) return true;
        if (text.starts_with(any_value)) {
            text.remove_prefix(any_value.size());
            link.remove_prefix(std::min(link.find_first_of("&#"), link.size()));
        } else if (!text.empty() && (text.front() == link.front() || text.front() == '*')) {
            text.remove_prefix(1);
            link.remove_prefix(1);
        } else {
            return false;
        }
    }
    return true;
}

// Nobody knows where a path ends: "/films/night.mkv is hidden" names a film that is private by itself.
bool begins_with_private_name(std::string_view text) {
    const auto begins_with = [&](const std::string& source) {
        if (!source.contains("://")) return text.starts_with(source);
        return begins_with_link(text, source) || begins_with_link(text, without_login(source));
    };
    const std::vector<std::string> hidden = media::private_media().paths;
    if (std::ranges::any_of(hidden, [&](const std::string& source) {
            return source.size() >= min_name_length && begins_with(source);
        }))
        return true;
    const auto are_subtitles_of = [&](const std::string& film) { return are_named_after(film, text); };
    return names_subtitles(text) && (std::ranges::any_of(hidden, are_subtitles_of) ||
                                     std::ranges::any_of(media::opened_private_media(), are_subtitles_of));
}

}  // namespace

// The path of the log itself is in every log, and is no film; nor is a mere word that names no file, unless
// mpv has tried to open it. A slash makes it a path, which may have gone; but while folders are allowed,
// every text that has one seems to lie outside of them.
bool is_private_in_logs(std::string_view source, platform::Links links) {
    // Nobody knows whose place that is.
    if (windows::names_place_file(source)) return media::may_have_opened_private_media();
    if (source.starts_with(home::mpv_log_folder().native())) return false;
    if (begins_with_private_name(source)) return true;
    if (!media::may_play_private_media(source, links)) return false;
    return source.starts_with('/') || source.contains(":/") || source.starts_with("magnet:") ||
           platform::is_file(source) || media::was_noted_as_opened(source) ||
           (source.contains('/') && !media::private_media().has_allowed_folders());
}

}  // namespace qv::commands
