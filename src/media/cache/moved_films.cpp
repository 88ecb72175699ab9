#include "src/media/cache/moved_films.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "base/numbers.h"
#include "base/text_parsing.h"
#include "net/on_pool.h"
#include "platform/clock.h"
#include "platform/disks.h"
#include "platform/file_tree.h"
#include "platform/locked.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/disk_wait.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using platform::FileKind;
using platform::FolderEntry;

constexpr std::string_view film_label = "film";  // "IDENTITIES SIZE PATH"
constexpr std::string_view disk_label = "film-disk";
constexpr std::string_view real_path_label = "film-real-path";  // where links lead to it
constexpr std::string_view seen_label = "film-seen";
constexpr std::string_view list_size = "list";
constexpr std::string_view unknown_size = "-";

RealPaths& disks() {
    static auto& paths = *new RealPaths(std::chrono::seconds(1));
    return paths;
}

// Those that mpv opened in this run, by their sources.
platform::Locked<std::map<std::string, FilmIdentity>>& opened_films() {
    static auto& films = *new platform::Locked<std::map<std::string, FilmIdentity>>;
    return films;
}

std::string identities_of(fs::path place) {
    std::string identities;
    for (; place.has_relative_path(); place = place.parent_path())
        identities += platform::identity_on_disk(place) + ',';
    return identities;
}

Result<bool> ask_whether_there(const fs::path& path) {
    return disks().ask(path, [](const fs::path& place) { return platform::path_exists(place); });
}

struct HiddenFile {
    std::uint64_t size = 0;
    std::uint64_t volume = 0;  // this and the next as in platform::FileOnDisk
    std::int64_t changed_ms = 0;
};

// What tells hidden films and folders.
class HiddenMarks {
public:
    explicit HiddenMarks(PrivateMediaList hidden)
        : hidden_(std::move(hidden.paths)), are_incomplete_(hidden.has_allowed_folders()) {}

    // Whoever asks while they are read waits for that.
    bool contain(std::string_view identity) {
        const std::scoped_lock lock(mutex_);
        if (!marks_) read();
        return std::ranges::binary_search(marks_->identities, stable_str_hash(identity));
    }
    std::vector<HiddenFile> files_of_size(std::string_view size) {
        const auto bytes = parse_number<std::uint64_t>(size);
        if (!bytes) return {};
        const std::scoped_lock lock(mutex_);
        if (!marks_) read();
        const auto files = std::ranges::equal_range(marks_->files, *bytes, {}, &HiddenFile::size);
        return {files.begin(), files.end()};
    }
    bool are_for_any_film() const { return !hidden_.empty() || are_incomplete_; }
    // Whether films may be hidden that were not read. To be asked after that.
    bool are_incomplete() const { return are_incomplete_; }

private:
    struct Marks {
        std::vector<std::uint64_t> identities;  // hashes, since a folder may hold a great many films
        std::vector<HiddenFile> files;
    };

    void read();
    static Result<Marks> read_place(const fs::path& place, platform::Deadline deadline);

    const std::vector<std::string> hidden_;
    bool are_incomplete_;
    std::mutex mutex_;
    std::optional<Marks> marks_;
};

Result<HiddenMarks::Marks> HiddenMarks::read_place(const fs::path& place, platform::Deadline deadline) {
    Marks marks;
    platform::visit_tree({place, platform::file_info(place)}, [&](const FolderEntry& entry) {
        if (entry.is(FileKind::link)) return !deadline.passed();  // what that leads to is not hidden by it
        const platform::FileOnDisk file = platform::file_on_disk(entry.path);
        marks.identities.push_back(stable_str_hash(file.identity));
        if (entry.is(FileKind::file))
            marks.files.push_back({entry.info->size, file.volume, platform::unix_ms(file.changed)});
        return !deadline.passed();
    });
    return marks;
}

void HiddenMarks::read() {
    constexpr std::chrono::seconds longest{3};
    const platform::Deadline deadline = longest;
    marks_.emplace();
    for (const std::string& source : hidden_) {
        const auto path = path_of_source(source);
        if (!path || !path->is_absolute() || !ask_whether_there(*path).value_or(false)) continue;
        // Longer than the deadline only where the disk falls silent meanwhile.
        const auto found = net::block_on(
            answer_in_time(net::on_pool(read_place, *path, deadline), wanted_until_closing, longest + 1s));
        if (!found) continue;
        marks_->identities.insert(marks_->identities.end(), found->identities.begin(),
                                  found->identities.end());
        marks_->files.insert(marks_->files.end(), found->files.begin(), found->files.end());
    }
    are_incomplete_ |= deadline.passed();
    std::ranges::sort(marks_->identities);
    std::ranges::sort(marks_->files, {}, &HiddenFile::size);
}

// That of a cache file, by its label; without a path where there is none.
FilmIdentity film_of(const fs::path& cache_file) {
    const auto read = [&](std::string_view name) {
        return platform::read_label(cache_file, name).value_or("");
    };
    const std::string label = read(film_label);
    const std::size_t size = label.find(' ') + 1;
    const std::size_t path = label.find(' ', size) + 1;
    if (path <= size) return {};
    const auto seen_ms = parse_number<std::int64_t>(read(seen_label)).value_or(0);
    return {.path = label.substr(path),
            .identities = label.substr(0, size - 1),
            .size = label.substr(size, path - 1 - size),
            .disk = read(disk_label),
            .real_path = read(real_path_label),
            .seen_ms = seen_ms > platform::unix_ms() ? 0 : seen_ms};  // the clock was ahead
}

// Whether a film has gone from a disk that is there, and not just a link to it. Where the disk has no number
// of its own, or an older version has not said where links led, the film's folder must be there as well.
bool has_left_its_disk(const FilmIdentity& film) {
    const bool is_disk_enough = platform::has_own_number(film.disk) && !film.real_path.empty();
    const auto disk_is_there = [disk = film.disk, is_disk_enough](const fs::path& place) {
        return (is_disk_enough || platform::path_exists(place.parent_path())) &&
               (disk.empty() || platform::disk_of(place) == disk);
    };
    const std::string& path = film.real_path.empty() ? film.path : film.real_path;
    return has_gone(path) && disks().ask(path, disk_is_there).value_or(false);
}

std::string_view own_identity(const FilmIdentity& film) {
    return std::string_view(film.identities).substr(0, film.identities.find(','));
}

// The volume where another film has its name now.
std::optional<std::uint64_t> volume_of_namesake(const FilmIdentity& film) {
    const auto now = std::make_shared<platform::FileOnDisk>();  // the disk may answer too late
    const auto is_another = [now, own = std::string(own_identity(film))](const fs::path& place) {
        *now = platform::file_on_disk(place);
        return !now->identity.empty() && now->identity != own;
    };
    if (!disks().ask(film.path, is_another).value_or(false)) return std::nullopt;
    return now->volume;
}

bool is_hidden_now(const FilmIdentity& film, HiddenMarks& marks) {
    const auto contain = [&](std::string_view mark) { return !mark.empty() && marks.contain(mark); };
    if (!has_gone(film.path)) {
        const auto volume = volume_of_namesake(film);
        if (!volume) return false;
        if (contain(own_identity(film))) return true;
        // On another disk it has another number. What lay there while the film was still seen here is a copy
        // of it. Or its own disk is away.
        const FilmIdentity namesake = identify_film(film.path);
        const auto may_have_moved = [&](const HiddenFile& file) {
            return file.volume != *volume && file.changed_ms >= film.seen_ms;
        };
        return film.disk == namesake.disk && film.size != namesake.size &&
               std::ranges::any_of(marks.files_of_size(film.size), may_have_moved);
    }
    if (std::ranges::any_of(split(film.identities, ','), contain)) return true;
    const bool may_be_hidden = (film.size == list_size && marks.are_for_any_film()) ||
                               !marks.files_of_size(film.size).empty() ||
                               (marks.are_incomplete() && platform::has_own_number(film.disk));
    return may_be_hidden && has_left_its_disk(film);
}

}  // namespace

bool has_gone(const fs::path& file) {
    return disks()
        .ask(file,
             [](const fs::path& place) {
                 const auto info = platform::file_info(place);
                 return !info && info.error().kind() == ErrorKind::not_found;
             })
        .value_or(false);
}

FilmIdentity identify_film(std::string_view source) {
    const auto path = file_of_source(source);
    if (!path || !path->is_absolute()) return {};
    const auto film = std::make_shared<FilmIdentity>();
    constexpr auto rounding = 100ms;  // by which disks tell times too early
    film->seen_ms = platform::unix_ms(std::chrono::system_clock::now() - rounding);
    const auto is_film = disks().ask(*path, [film](const fs::path& place) {  // may answer too late
        const auto info = platform::file_info(place);
        if (!info || info->kind == FileKind::other) return false;
        const bool is_folder = info->kind == FileKind::folder;
        film->path = place;
        film->identities = identities_of(place);
        film->disk = platform::disk_of(place);
        film->real_path = platform::canonical_path(place).value_or(place);
        film->size = is_folder && !platform::has_own_number(film->disk) ? unknown_size
                     : is_folder || is_list_file(place)                 ? list_size
                                                                        : std::to_string(info->size);
        return true;
    });
    if (!is_film.value_or(false)) return {};
    film->is_of_torrent = classify_media_source(source) == MediaSourceKind::torrent;
    return *film;
}

bool are_two_films(const FilmIdentity& one, const FilmIdentity& other) {
    const std::string_view identity = own_identity(one);
    return !identity.empty() && !own_identity(other).empty() && identity != own_identity(other);
}

void note_open_film(std::string_view source) {
    FilmIdentity film = identify_film(source);
    if (film.path.empty()) return;
    opened_films().with([&](auto& films) { films.insert_or_assign(std::string(source), std::move(film)); });
}

FilmIdentity opened_film(std::string_view source) {
    const FilmIdentity now = identify_film(source);
    return opened_films().with([&](const auto& films) {
        const auto opened = films.find(std::string(source));
        if (opened == films.end()) return now;
        return now.path.empty() || are_two_films(opened->second, now) ? opened->second : now;
    });
}

void label_with_film(const fs::path& cache_file, const FilmIdentity& identified) {
    // It may have grown since.
    const FilmIdentity now = identify_film(identified.path);
    const FilmIdentity& film = now.path.empty() || are_two_films(identified, now) ? identified : now;
    const std::string label = fmt::format("{} {} {}", film.identities, film.size, film.path);
    if (film.path.empty() || !platform::set_label(cache_file, film_label, label)) return;
    // The player may move a torrent with its film, and both are still there then.
    static_cast<void>(platform::set_label(cache_file, disk_label, identified.is_of_torrent ? "" : film.disk));
    static_cast<void>(platform::set_label(cache_file, real_path_label, film.real_path));
    static_cast<void>(platform::set_label(cache_file, seen_label, std::to_string(film.seen_ms)));
}

void label_with_film(const fs::path& cache_file, std::string_view source) {
    label_with_film(cache_file, opened_film(source));
}

bool is_hidden_after_move(const FilmIdentity& film) {
    HiddenMarks marks(private_media());
    return !film.path.empty() && is_hidden_now(film, marks);
}

FileFilter files_of_moved_films(PrivateMediaList hidden) {
    const auto marks = std::make_shared<HiddenMarks>(std::move(hidden));
    // The logs may name some of which nothing is kept.
    for (const auto& [source, film] : opened_films().get())
        if (is_hidden_now(film, *marks))
            for (const std::string& name : {source, film.path}) home::hide_in_mpv_logs(name);
    return [marks](const fs::path& file) {
        const FilmIdentity film = film_of(file);
        if (film.path.empty() || !is_hidden_now(film, *marks)) return false;
        home::hide_in_mpv_logs(film.path);
        return true;
    };
}

}  // namespace qv::media
