#include "src/windows/playback/adverts.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"
#include "src/windows/playback/opening_errors.h"
#include "src/windows/playback/places_disk.h"

namespace qv::windows {

namespace {

std::string source_at(const Mpv& mpv, std::int64_t number) {
    return mpv.raw_text(fmt::format("playlist/{}/filename", number).c_str()).value_or("");
}

// mpv lists what an archive holds, and would follow a list in there as well.
bool is_in_archive(std::string_view source) { return source.starts_with("archive://"); }

std::optional<std::filesystem::path> file_at(std::string_view source) {
    return is_in_archive(source) ? media::file_of_source(source) : media::path_of_source(source);
}

// An empty or missing file is none: stations may lie beside it.
bool is_film(const std::string& source, const std::filesystem::path& file) {
    if (is_named_as_list(source)) return false;
    if (is_in_archive(source)) return true;
    const auto info = platform::file_info(file);
    if (!info || info->kind != platform::FileKind::file || info->size == 0) return false;
    return !media::is_list_file(file) && !media::is_list_of_links(file);
}

// Also a folder that mpv has not opened yet.
bool holds_film(const std::string& source, const std::filesystem::path& file) {
    if (!platform::is_folder(file)) return is_film(source, file);
    const auto is_one = [](const platform::FolderEntry& entry) { return is_film(entry.path, entry.path); };
    return std::ranges::any_of(platform::readable_entries(file), is_one);
}

// A film, song or photo of that folder in the playlist, or nothing.
std::filesystem::path film_of(const Mpv& mpv, const std::filesystem::path& folder) {
    std::vector<std::string> sources;
    for (std::int64_t i = mpv.integer("playlist-count") - 1; i >= 0; --i)
        sources.push_back(source_at(mpv, i));
    const auto find = [sources = std::move(sources), folder]() -> std::filesystem::path {
        for (const std::string& source : sources) {
            const auto file = file_at(source);
            if (!file || !media::path_is_under_folder(file->native(), folder.native())) continue;
            if (holds_film(source, *file)) return *file;
        }
        return {};
    };
    return platform::run_with_timeout("adverts", places_disk_patience, find).value_or("");
}

// `film` is the one that the last advert lay beside: it tells of all others there.
bool is_advert(const Mpv& mpv, const KeptPlace& places, std::int64_t number, std::filesystem::path& film) {
    const std::string source = source_at(mpv, number);
    const auto file = file_at(source);
    if (!file || !media::is_private_media(source)) return false;
    const auto names_links = [source, file] {
        return is_in_archive(source) ? is_named_as_list(source) : media::is_list_of_links(*file);
    };
    const auto answer = platform::run_with_timeout("adverts", places_disk_patience, names_links);
    if (!answer.value_or(is_named_as_list(source))) return false;
    // Where the viewer has chosen all files and folders of a folder, nobody names that.
    const auto opened = media::path_of_source(places.origin_of(number)).value_or("");
    const bool is_of_folder = media::path_is_under_folder(file->native(), opened.native());
    const std::filesystem::path folder = (is_of_folder ? opened : *file).parent_path();
    if (!media::path_is_under_folder(film.native(), folder.native())) film = film_of(mpv, folder);
    return !film.empty();
}

}  // namespace

void leave_out_adverts(const Mpv& mpv, const KeptPlace& places) {
    const std::int64_t current = mpv.integer("playlist-current-pos");
    std::filesystem::path film;
    // Also the next one: behind the last film, the window would be empty. And the one before: from there mpv
    // would come back to this film, and begin it anew.
    for (const std::int64_t number : {current + 1, current, current - 1}) {
        for (std::int64_t entry = number; is_advert(mpv, places, entry, film); entry -= number < current) {
            const int code = mpv.command({"playlist-remove", std::to_string(entry).c_str()});
            if (code >= 0) continue;
            platform::log_warn("mpv", "a list stays: {}", mpv.lib().error_text(code));
            break;
        }
    }
}

}  // namespace qv::windows
