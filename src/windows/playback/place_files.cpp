#include "src/windows/playback/place_files.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstdint>
#include <map>
#include <stop_token>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/digest.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "base/url.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/file_tree.h"
#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "platform/open_file.h"
#include "platform/random.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"
#include "src/media/wrapped_sources.h"

namespace qv::windows {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view place_label = "place-in";
constexpr std::string_view link_label = "place-in-link";
constexpr std::string_view public_place_label = "place-before";
// A comment to mpv, in place of the last one on a disk that keeps no labels. mpv writes a private place anew,
// without it.
constexpr const char* public_mark = "# public\n";
constexpr const char* aside_ending = ".before";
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

// Under which mpv does not find it.
fs::path aside_of(const fs::path& file) { return fs::path(file).concat(aside_ending); }

std::string read_place(const fs::path& file) {
    return platform::read_file(file, max_place_size).value_or("");
}

Result<> add_line(const fs::path& file, const std::string& line) {
    std::error_code unknown;  // mpv may compare it with that of the film
    const auto modified = fs::last_write_time(file, unknown);
    const Result<> added = platform::append_to_file(file, line);
    if (!unknown) fs::last_write_time(file, modified, unknown);
    return added;
}

void add_comment(const fs::path& file, const std::string& line) {
    const std::string place = read_place(file);
    if (!place.empty() && !place.contains(line)) static_cast<void>(add_line(file, line));
}

// For delete_private_place.
void label_with_itself(const fs::path& file) {
    if (!platform::set_label(file, public_place_label, read_place(file))) add_comment(file, public_mark);
}

// The last one in this file that was not private.
std::optional<std::string> read_public_place(const fs::path& file) {
    if (auto label = platform::read_label(file, public_place_label)) return *std::move(label);
    std::string place = read_place(file);
    return place.contains(public_mark) ? std::optional(std::move(place)) : std::nullopt;
}

// These hashes name nothing, and so may stand in a comment where the disk keeps no labels.
constexpr std::string_view link_comment = "# place-in-link: ";

void label_with_link(const fs::path& file, const std::string& marks) {
    if (!platform::set_label(file, link_label, marks))
        add_comment(file, fmt::format("{}{}\n", link_comment, marks));
}

std::optional<std::string> read_link_marks(const fs::path& file) {
    if (auto label = platform::read_label(file, link_label)) return *std::move(label);
    const std::string place = read_place(file);
    for (const std::string_view line : split(place, '\n'))
        if (line.starts_with(link_comment)) return std::string(line.substr(link_comment.size()));
    return std::nullopt;
}

Result<> write_aside(const FormerPlace& place) {
    const fs::path aside = aside_of(place.file);
    QV_TRY(platform::replace_file(aside, place.content, {.durable = false}));
    std::error_code unknown;  // mpv may compare it with that of the film
    fs::last_write_time(aside, place.modified, unknown);
    return {};
}

// Whether mpv finds there what show_place_aside has copied, and nothing newer.
bool shows_place_aside(const fs::path& file) {
    const fs::path aside = aside_of(file);
    std::error_code missing;
    const bool is_as_old = fs::last_write_time(file, missing) == fs::last_write_time(aside, missing);
    return !missing && is_as_old && read_place(file) == read_place(aside);
}

// Keeps its labels.
Result<> write_place(const fs::path& file, const std::string& place) {
    QV_TRY(auto opened, platform::File::open(file, platform::OpenFor::writing));
    QV_TRY(opened.write_at(0, place));
    return opened.resize(place.size());
}

bool has_time(const fs::path& file) {
    const std::string place = read_place(file);
    return place.starts_with("start=") || place.contains("\nstart=");
}

// By itself, not since everything is private.
bool is_hidden(const std::string& film) {
    const auto filter = media::forgotten_source_filter(media::private_media());
    return filter && filter(film);
}

// Itself, or inside of an address such as "lavf://…".
bool may_name_link(std::string_view source) {
    const auto parts = media::wrapped_sources(source);
    const auto is_link = [](std::string_view part) {
        return media::classify_media_source(part) == media::MediaSourceKind::link;
    };
    return !parts || (parts->empty() ? is_link(source) : std::ranges::any_of(*parts, is_link));
}

void take_up_last_place(const std::string& film, const fs::path& file) {
    std::error_code missing;  // counts as the oldest
    for (const platform::FolderEntry& entry : platform::readable_entries(file.parent_path())) {
        if (entry.path == file || !is_place_file(entry.path.stem())) continue;
        const auto other = platform::read_label(entry.path, place_label);
        if (!other || media::streamed_torrent_file(*other) != media::streamed_torrent_file(film)) continue;
        const bool is_newer = fs::last_write_time(entry.path, missing) > fs::last_write_time(file, missing);
        if (!is_newer || !platform::rename_path(entry.path, file)) delete_place(entry.path);
    }
}

std::string link_mark(std::string_view text) { return fmt::format("{:016x}", media::stable_str_hash(text)); }

// What tells it and the addresses above it, each of which may be hidden, and names none. A password must not
// be told by its hash.
std::string link_marks(std::string_view link) {
    const std::string text = lower_case(without_login(link));
    std::string marks;
    for (std::size_t end = text.find("://") + 2; end != text.npos;) {
        end = text.find('/', end + 1);
        marks += link_mark(std::string_view(text).substr(0, end)) + ' ';
    }
    return marks;
}

std::vector<std::string> marks_of_hidden_links() {
    std::vector<std::string> marks;
    for (const std::string& source : media::private_media().paths) {
        if (media::classify_media_source(source) != media::MediaSourceKind::link) continue;
        const std::string link = lower_case(without_login(source));
        marks.push_back(link_mark(std::string_view(link).substr(0, link.find_last_not_of('/') + 1)));
    }
    return marks;
}

// Whether mpv has written a name into the place, as it can be told to, that `filter` picks.
bool tells_of(const fs::path& file, const media::SourceFilter& filter) {
    constexpr std::string_view comment = "# ";
    const std::string place = read_place(file);
    return std::ranges::any_of(split(place, '\n'), [&](std::string_view line) {
        if (!line.starts_with(comment)) return false;
        const std::string_view name = line.substr(comment.size());
        return (name.starts_with('/') || is_address(name)) && filter(name);
    });
}

// mpv leaves an empty file on a full disk, which has no room for the labels of a film either.
bool is_left_by_full_disk(const fs::path& file) {
    return platform::read_label(file, public_place_label) == "" && !platform::read_label(file, link_label) &&
           !media::is_labelled_with_film(file) && read_place(file).empty();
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
    for (const fs::path& file : places) by_name.emplace(file.stem(), file);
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

bool counts_aside(const fs::path& file) {
    return platform::path_exists(aside_of(file)) && !read_public_place(file);
}

bool is_unlabelled_place(const fs::path& file) {
    constexpr std::chrono::seconds moment{1};
    std::error_code missing;
    const auto modified = fs::last_write_time(file, missing);
    return !missing && modified + moment < fs::file_time_type::clock::now() && !read_public_place(file);
}

void set_place_aside(const fs::path& file) {
    if (counts_aside(file)) {
        delete_place(file);
    } else {
        static_cast<void>(platform::rename_path(file, aside_of(file)));
    }
    show_place_aside(file);
}

void copy_marked_place_aside(const fs::path& file) {
    std::string place = read_place(file);
    const std::size_t mark = place.find(public_mark);
    if (mark == place.npos) return;
    place.resize(mark);  // else this would look like a place that show_place_aside has copied
    std::error_code gone;
    const auto modified = fs::last_write_time(file, gone);
    static_cast<void>(write_aside({.file = file, .content = std::move(place), .modified = modified}));
}

void show_place_aside(const fs::path& file) {
    const fs::path aside = aside_of(file);
    std::error_code unknown;  // mpv may compare it with that of the film
    const auto modified = fs::last_write_time(aside, unknown);
    const auto place = platform::read_file(aside, max_place_size);
    // Another window may have brought it back by now.
    if (place && platform::create_file(file, *place)) fs::last_write_time(file, modified, unknown);
}

std::optional<FormerPlace> read_former_place(const fs::path& file) {
    const fs::path source = counts_aside(file) ? aside_of(file) : file;
    std::error_code gone;
    const auto modified = fs::last_write_time(source, gone);
    if (gone) return std::nullopt;
    return FormerPlace{.file = file, .content = read_place(source), .modified = modified};
}

void set_former_place_aside(const FormerPlace& place, const std::string& film) {
    const fs::path aside = aside_of(place.file);
    if (is_hidden(film)) {
        delete_place(aside);
        return;
    }
    if (platform::path_exists(aside)) return;
    if (const Result<> kept = write_aside(place); !kept) {
        platform::log_line("[quorvane mpv] the place in a film is lost: {}", kept.error().message());
        return;
    }
    label_place(aside, film);
}

void bring_place_back(const fs::path& file, const std::string& film, bool is_private) {
    const fs::path aside = aside_of(file);
    if (!platform::path_exists(aside)) return;
    if (!film.empty() && (!is_private || is_hidden(film))) {
        if (shows_place_aside(file)) delete_place(file);
        delete_place(aside);
    } else if (!counts_aside(file)) {
        delete_place(aside);
    } else if (const Result<> back = platform::rename_path(aside, file); !back) {
        platform::log_line("[quorvane mpv] the place in a film is lost: {}", back.error().message());
    } else {
        label_with_itself(file);
    }
}

bool delete_private_place(const fs::path& file, const std::string& film) {
    const auto former = read_public_place(file);
    if (!former || (!film.empty() && is_hidden(film))) return delete_place(file);
    std::error_code unknown;  // mpv may compare it with that of the film
    const auto modified = fs::last_write_time(file, unknown);
    const Result<> restored = write_place(file, *former);
    if (!restored) {
        platform::log_line("[quorvane mpv] the place in a film is lost: {}", restored.error().message());
        return delete_place(file);
    }
    fs::last_write_time(file, modified, unknown);
    return true;
}

void label_place(const fs::path& file, const std::string& film) {
    if (!platform::path_exists(file)) return;
    if (is_address(film) && media::classify_media_source(film) == media::MediaSourceKind::link)
        label_with_link(file, link_marks(film));
    if (!may_name_link(film) && platform::set_label(file, place_label, film))
        media::label_with_film(file, film);
    label_with_itself(file);
}

void take_up_torrent_place(const std::string& film, const std::vector<fs::path>& files) {
    if (media::streamed_torrent_file(film).empty()) return;
    ask_places_disk([film, files] {
        for (const fs::path& file : files) take_up_last_place(film, file);
    });
}

void forget_places(const media::SourceFilter& filter, const media::FileFilter& more) {
    media::PrivateMediaList named = media::private_media();
    const bool misses_allowed_folder = std::ranges::any_of(
        std::exchange(named.allowed, {}), [](const std::string& folder) { return media::has_gone(folder); });
    const auto is_named = media::forgotten_source_filter(std::move(named));
    // What lies on an absent disk may lie in an allowed folder that is a link there.
    const auto may_be_allowed = [=](const fs::path& file, const std::string& film) {
        return misses_allowed_folder && media::is_on_absent_disk(file) && !(is_named && is_named(film));
    };
    const auto forget = [filter, more, may_be_allowed, folders = place_folders().get(),
                         links = marks_of_hidden_links()] {
        std::vector<fs::path> unlabelled;
        const bool hides_all_links = filter("http://link");  // as where only some folders are allowed
        for (const fs::path& folder : folders)
            for (const platform::FolderEntry& entry : platform::readable_entries(folder)) {
                if (!is_place_file(entry.path.stem())) continue;
                if (is_left_by_full_disk(entry.path) && delete_place(entry.path)) continue;
                const auto marks = read_link_marks(entry.path);
                const auto is_marked = [&](const std::string& link) { return marks->contains(link); };
                if (marks && (hides_all_links || std::ranges::any_of(links, is_marked)))
                    delete_place(entry.path);
                const auto film = platform::read_label(entry.path, place_label);
                if (!film && !marks) unlabelled.push_back(entry.path);
                if (!film) continue;
                if (!filter(*film) || may_be_allowed(entry.path, *film)) {
                    if (!more(entry.path)) continue;
                    home::hide_in_mpv_logs(*film);  // nothing else knows an archive or a stream by this name
                }
                delete_place(entry.path);
            }
        forget_unlabelled_places(std::move(unlabelled), filter);
    };
    ask_places_disk(forget, std::chrono::seconds(3));
}

void ask_places_disk(const std::function<void()>& work, std::chrono::milliseconds patience) {
    platform::run_with_timeout("kept-place", patience, [work] {
        work();
        return true;
    });
}

void add_missing_time(const fs::path& file, double time) {
    if (!platform::path_exists(file) || has_time(file)) return;
    const Result<> added = add_line(file, fmt::format("start={:f}\n", time));
    if (!added) platform::log_line("[quorvane mpv] the place in a film is lost: {}", added.error().message());
}

void PlaceFiles::note_folder(const Mpv& mpv) {
    if (is_settled_) return;
    const std::string folder = mpv.raw_text("watch-later-directory").value_or("");
    std::error_code gone;
    if (auto expanded = mpv.expand_path(folder.empty() ? "~~home/watch_later" : folder))
        folders_.insert(fs::absolute(*expanded, gone));
    place_folders().with([this](auto& all) { all.insert(folders_.begin(), folders_.end()); });
}

void PlaceFiles::settle_folder(const Mpv& mpv) {
    note_folder(mpv);
    if (std::exchange(is_settled_, true)) return;
    // mpv deletes this from the one that it uses. A folder that cannot be written to goes on counting. It is
    // no film's name, nor that of another window, which may look for its own folder at the same moment.
    const std::string probe = fmt::format("probe://{:x}", platform::random_number<std::uint64_t>());
    const auto file_in = [&](const fs::path& folder) { return folder / file_name(probe); };
    if (folders_.size() > 1)
        for (const fs::path& folder : folders_) static_cast<void>(platform::create_file(file_in(folder), ""));
    const char* command[] = {"delete-watch-later-config", probe.c_str(), nullptr};
    mpv.lib().mpv_command(mpv.handle(), command);
    std::erase_if(folders_,
                  [&](const fs::path& folder) { return platform::remove_file(file_in(folder)).has_value(); });
}

std::vector<fs::path> PlaceFiles::find(const std::string& film, Names names) const {
    std::string name = film;
    if (!is_address(film))
        name = names == Names::with_folders ? (current_folder() / film).native()
                                            : film.substr(film.rfind('/') + 1);
    std::vector<fs::path> files;
    for (const fs::path& folder : folders_) files.push_back(folder / file_name(name));
    return files;
}

}  // namespace qv::windows
