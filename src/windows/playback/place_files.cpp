#include "src/windows/playback/place_files.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <stop_token>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/digest.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/file_tree.h"
#include "platform/files.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/random.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/cache/link_marks.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"
#include "src/windows/playback/places_disk.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view place_label = "place-in";
constexpr std::string_view link_label = "place-in-link";
constexpr std::string_view unnamed_label = "place-unnamed";
constexpr std::uint64_t max_place_size = 1 << 20;

// What a relative path begins at for mpv.
fs::path current_folder() {
    if (auto folder = platform::environment_bytes("PWD")) return *std::move(folder);
    std::error_code error;
    return fs::current_path(error);
}

// As mpv 0.35 has it.
std::string file_name(std::string_view film) { return ascii_upper(hex(md5(film))); }

// Those that mpv was told of, in every core of this process.
platform::Locked<std::set<fs::path>>& place_folders() {
    static auto& folders = *new platform::Locked<std::set<fs::path>>;
    return folders;
}

std::string text_of(const fs::path& file) { return platform::read_file(file, max_place_size).value_or(""); }

Result<> add_line(const fs::path& file, const std::string& line) {
    std::error_code unknown;  // mpv may compare it with that of the film
    const auto modified = fs::last_write_time(file, unknown);
    const Result<> added = platform::append_to_file(file, line);
    if (!unknown) fs::last_write_time(file, modified, unknown);
    return added;
}

void add_comment(const fs::path& file, const std::string& line) {
    const std::string place = text_of(file);
    if (!place.empty() && !place.contains(line)) static_cast<void>(add_line(file, line));
}

bool finish_writing(const fs::path& file, const SavedPlace& place, const Result<>& written) {
    std::error_code unknown;  // mpv may compare it with that of the film
    if (written) fs::last_write_time(file, place.modified, unknown);
    if (!written)
        platform::log_line("[quorvane mpv] the place in a film is lost: {}", written.error().message());
    return written.has_value();
}

// These hashes name nothing, and so may stand in a comment where the disk keeps no labels.
constexpr std::string_view link_comment = "# place-in-link: ";

void label_with_link(const fs::path& file, const std::string& marks) {
    if (!platform::set_label(file, link_label, marks))
        add_comment(file, fmt::format("{}{}\n", link_comment, marks));
}

std::optional<std::string> read_link_marks(const fs::path& file) {
    if (auto label = platform::read_label(file, link_label)) return *std::move(label);
    const std::string place = text_of(file);
    for (const std::string_view line : split(place, '\n'))
        if (line.starts_with(link_comment)) return std::string(line.substr(link_comment.size()));
    return std::nullopt;
}

bool has_time(const fs::path& file) {
    const std::string place = text_of(file);
    return place.starts_with("start=") || place.contains("\nstart=");
}

// Whether mpv has written a name into the place, as it can be told to, that `filter` picks.
bool tells_of(const fs::path& file, const media::SourceFilter& filter) {
    constexpr std::string_view comment = "# ";
    const std::string place = text_of(file);
    return std::ranges::any_of(split(place, '\n'), [&](std::string_view line) {
        if (!line.starts_with(comment)) return false;
        const std::string_view name = line.substr(comment.size());
        return (name.starts_with('/') || is_address(name)) && filter(name);
    });
}

bool is_left_by_full_disk(const fs::path& file) {
    return platform::read_label(file, unnamed_label) && text_of(file).empty();
}

// Deletes those of hidden films among the places that bear no label: mpv has kept them without this player,
// or a copy or the disk has lost it. What is hidden tells how mpv names its place. One that was named without
// its folders stays: a film that is not hidden may bear the same name.
void forget_unlabelled_places(std::vector<fs::path> places, const media::SourceFilter& filter) {
    constexpr std::chrono::seconds longest_search{10};                  // in each folder
    static auto& searched = *new platform::Locked<std::set<fs::path>>;  // now; on a silent disk for long
    std::erase_if(places, [&](const fs::path& file) { return tells_of(file, filter) && delete_place(file); });
    if (places.empty()) return;
    std::multimap<std::string, fs::path> by_name;
    for (const fs::path& file : places) by_name.emplace(file.filename(), file);
    const auto forget = [by_name](const fs::path& hidden) {
        for (const fs::path& name : {hidden, hidden / ""}) {
            const auto [begin, end] = by_name.equal_range(file_name(name.native()));
            for (const auto& [_, file] : std::ranges::subrange(begin, end))
                if (media::is_known_as_private(hidden.native())) delete_place(file);  // still
        }
    };
    for (const fs::path top : media::private_names()) {
        if (is_address(top.native())) forget(top);
        if (!top.is_absolute() || !searched.with([&](auto& all) { return all.insert(top).second; })) continue;
        const auto search = [top, forget, deadline = platform::Deadline(longest_search)] {
            platform::visit_tree({top, platform::file_info(top)}, [&](const platform::FolderEntry& hidden) {
                forget(hidden.path);
                return !deadline.passed();
            });
            searched.with([&](auto& all) { all.erase(top); });
        };
        ask_places_disk(search);
    }
}

}  // namespace

bool is_address(std::string_view source) {
    const std::string_view scheme = media::address_scheme(source);
    return !scheme.empty() && source.substr(scheme.size()).starts_with("://");
}

bool is_place_file(const fs::path& file) {
    const std::string name = file.filename().native();
    return parse_hex<16>(name) && ascii_upper(name) == name;
}

bool names_place_file(std::string_view words) {
    return std::ranges::any_of(split(words, '/'),
                               [](std::string_view part) { return is_place_file(take_until(part, ':')); });
}

bool delete_place(const fs::path& file) {
    const Result<> removed = platform::remove_file(file);
    if (removed || !platform::path_exists(file, platform::Links::keep)) return true;
    platform::log_line("[quorvane mpv] the place in a private film stays: {}", removed.error().message());
    return false;
}

void label_place(const fs::path& file, const std::string& film) {
    if (!platform::path_exists(file)) return;
    if (is_address(film) && media::classify_media_source(film) == media::MediaSourceKind::link)
        label_with_link(file, media::link_marks(film));
    if (media::may_name_link(film)) return;
    if (platform::set_label(file, place_label, film)) {
        media::label_with_film(file, film);
    } else {
        static_cast<void>(platform::set_label(file, unnamed_label, ""));
    }
}

void take_up_torrent_place(const std::string& film, const fs::path& file) {
    const auto streamed = media::streamed_torrent_file(film);
    if (streamed.empty()) return;
    std::error_code missing;  // counts as the oldest
    for (const platform::FolderEntry& entry : platform::readable_entries(file.parent_path())) {
        if (entry.path == file || !is_place_file(entry.path)) continue;
        const auto other = platform::read_label(entry.path, place_label);
        if (!other || media::streamed_torrent_file(*other) != streamed) continue;
        const bool is_newer = fs::last_write_time(entry.path, missing) > fs::last_write_time(file, missing);
        if (!is_newer || !platform::rename_path(entry.path, file)) delete_place(entry.path);
    }
}

void forget_places(const media::SourceFilter& filter, const media::FileFilter& more) {
    const auto forget = [filter, more, unfinished = std::make_shared<PlacesWork>(),
                         folders = place_folders().get(), hidden = media::private_media().paths] {
        std::vector<fs::path> unlabelled;
        const auto is_hidden_link = media::link_marks_filter(filter, hidden);
        for (const fs::path& folder : folders)
            for (const platform::FolderEntry& entry : platform::readable_entries(folder)) {
                if (!is_place_file(entry.path)) continue;
                if (is_left_by_full_disk(entry.path) && delete_place(entry.path)) continue;
                const auto marks = read_link_marks(entry.path);
                if (marks && is_hidden_link(*marks)) delete_place(entry.path);
                const auto film = platform::read_label(entry.path, place_label);
                if (!film && !marks) unlabelled.push_back(entry.path);
                if (!film) continue;
                if (!filter(*film)) {
                    if (!more(entry.path)) continue;
                    home::hide_in_mpv_logs(*film);  // nothing else knows an archive or a stream by this name
                }
                delete_place(entry.path);
            }
        forget_unlabelled_places(std::move(unlabelled), filter);
    };
    ask_places_disk(forget, std::chrono::seconds(3));
}

void add_missing_time(const fs::path& file, double time) {
    if (!platform::path_exists(file) || has_time(file)) return;
    const Result<> added = add_line(file, fmt::format("start={:f}\n", time));
    if (!added) platform::log_line("[quorvane mpv] the place in a film is lost: {}", added.error().message());
}

void note_place_folder(const fs::path& folder) {
    place_folders().with([&](auto& all) { all.insert(folder); });
}

std::vector<std::string> place_file_names(const std::string& film, PlaceNames names) {
    if (is_address(film)) return {file_name(film)};
    std::vector<std::string> files{file_name((current_folder() / film).native())};
    if (names == PlaceNames::perhaps_without_folders)
        files.push_back(file_name(std::string_view(film).substr(film.rfind('/') + 1)));
    return files;
}

std::optional<SavedPlace> read_place(const fs::path& file) {
    std::error_code unknown;
    const auto modified = fs::last_write_time(file, unknown);
    auto content = platform::read_file(file, max_place_size);
    if (unknown || !content) return std::nullopt;
    return SavedPlace{.name = file.filename(), .content = *std::move(content), .modified = modified};
}

double time_in(const SavedPlace& place) {
    double time = 0;
    for (std::string_view line : split(place.content, '\n'))  // the last one wins in mpv
        if (take_prefix(line, "start=")) time = parse_decimal(line).value_or(time);
    return time;
}

void write_place(const fs::path& folder, const SavedPlace& place) {
    const Result<> made = platform::create_folders(folder);
    const Result<> written =
        made ? platform::replace_file(folder / place.name, place.content, {.durable = false}) : made;
    finish_writing(folder / place.name, place, written);
}

bool restore_place(const fs::path& folder, const SavedPlace& place) {
    const Result<> written = platform::create_file(folder / place.name, place.content);
    if (!written && written.error().kind() == ErrorKind::already_exists) return false;
    return finish_writing(folder / place.name, place, written);
}

}  // namespace qv::windows
