#include "src/windows/playback/adverts.h"

#include <fmt/core.h>

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"
#include "src/windows/playback/places_disk.h"

namespace qv::windows {

namespace {

std::string source_at(const Mpv& mpv, std::int64_t number) {
    return mpv.raw_text(fmt::format("playlist/{}/filename", number).c_str()).value_or("");
}

// Whether the playlist has a film, song or photo of that folder, whose disk has just answered.
bool has_films_of(const Mpv& mpv, const std::string& folder) {
    for (std::int64_t i = mpv.integer("playlist-count") - 1; i >= 0; --i) {
        const std::string source = source_at(mpv, i);
        if (!media::path_is_under_folder(source, folder)) continue;
        const auto file = media::path_of_source(source);
        if (file && !media::is_list_file(*file)) return true;
    }
    return false;
}

bool is_advert(const Mpv& mpv, const KeptPlace& places, std::int64_t number) {
    const std::string source = source_at(mpv, number);
    const auto file = media::path_of_source(source);
    if (!file || !media::is_private_media(source)) return false;
    const auto names_links = [file] { return media::is_list_of_links(*file); };
    if (!platform::run_with_timeout("adverts", places_disk_patience, names_links).value_or(false))
        return false;
    // Where the viewer has chosen all files of a folder, nobody names that.
    const std::string opened = places.origin_of(number);
    const bool is_of_folder = media::path_is_under_folder(source, opened);
    return has_films_of(mpv, is_of_folder ? opened : std::filesystem::path(source).parent_path().native());
}

}  // namespace

void leave_out_adverts(const Mpv& mpv, const KeptPlace& places) {
    const std::int64_t current = mpv.integer("playlist-current-pos");
    // Also the next one: behind the last film, the window would be empty.
    for (const std::int64_t number : {current, current + 1}) {
        while (is_advert(mpv, places, number)) {
            const std::string entry = fmt::format("{}", number);
            const char* command[] = {"playlist-remove", entry.c_str(), nullptr};
            const int code = mpv.lib().mpv_command(mpv.handle(), command);
            if (code >= 0) continue;
            platform::log_warn("mpv", "a list stays: {}", mpv.lib().error_text(code));
            break;
        }
    }
}

}  // namespace qv::windows
