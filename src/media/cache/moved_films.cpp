#include "src/media/cache/moved_films.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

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

// What tells hidden films and folders: the identity and the size of each.
class HiddenMarks {
public:
    explicit HiddenMarks(PrivateMediaList hidden)
        : hidden_(std::move(hidden.paths)), are_incomplete_(hidden.has_allowed_folders()) {}

    // Whoever asks while they are read waits for that.
    bool contain(std::string_view mark) {
        const std::scoped_lock lock(mutex_);
        if (!marks_) read();
        return std::ranges::binary_search(*marks_, stable_str_hash(mark));
    }
    // Whether a file of that size is hidden on any other disk.
    bool contain_size_elsewhere(const std::string& size, const std::string& disk) {
        std::unique_lock lock(mutex_);
        if (!marks_) read();
        const std::set<std::string> disks = disks_;
        lock.unlock();
        return std::ranges::any_of(
            disks, [&](const std::string& other) { return other != disk && contain(size + ' ' + other); });
    }
    // Whether films may be hidden that were not read. To be asked after that.
    bool are_incomplete() const { return are_incomplete_; }

private:
    using Marks = std::vector<std::uint64_t>;  // hashes, since a folder may hold a great many films

    void read();
    struct Found {
        std::string disk;
        Marks marks;
    };
    static Result<Found> read_place(const fs::path& place, platform::Deadline deadline);

    const std::vector<std::string> hidden_;
    bool are_incomplete_;
    std::mutex mutex_;
    std::optional<Marks> marks_;
    std::set<std::string> disks_;  // with hidden places
};

Result<HiddenMarks::Found> HiddenMarks::read_place(const fs::path& place, platform::Deadline deadline) {
    const std::string disk = platform::disk_of(place);
    Marks marks;
    platform::visit_tree({place, platform::file_info(place)}, [&](const FolderEntry& entry) {
        if (!entry.is(FileKind::link))  // what that leads to is not hidden by it
            marks.push_back(stable_str_hash(platform::identity_on_disk(entry.path)));
        if (entry.is(FileKind::file)) {
            const std::string size = std::to_string(entry.info->size);
            for (const std::string& mark : {size, size + ' ' + disk}) marks.push_back(stable_str_hash(mark));
        }
        return !deadline.passed();
    });
    return Found{disk, std::move(marks)};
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
        marks_->insert(marks_->end(), found->marks.begin(), found->marks.end());
        disks_.insert(found->disk);
    }
    are_incomplete_ |= deadline.passed();
    std::ranges::sort(*marks_);
}

// That of a cache file, by its label; without a path where there is none.
FilmIdentity film_of(const fs::path& cache_file) {
    const std::string label = platform::read_label(cache_file, film_label).value_or("");
    const std::size_t size = label.find(' ') + 1;
    const std::size_t path = label.find(' ', size) + 1;
    if (path <= size) return {};
    return {.path = label.substr(path),
            .identities = label.substr(0, size - 1),
            .size = label.substr(size, path - 1 - size),
            .disk = platform::read_label(cache_file, disk_label).value_or(""),
            .real_path = platform::read_label(cache_file, real_path_label).value_or("")};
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

bool has_another_its_name(const FilmIdentity& film) {
    const auto is_another = [own = std::string(own_identity(film))](const fs::path& place) {
        const std::string now = platform::identity_on_disk(place);
        return !now.empty() && now != own;
    };
    return disks().ask(film.path, is_another).value_or(false);
}

bool is_hidden_now(const FilmIdentity& film, HiddenMarks& marks) {
    const auto contain = [&](std::string_view mark) { return !mark.empty() && marks.contain(mark); };
    if (!has_gone(film.path)) {
        if (!has_another_its_name(film)) return false;
        if (contain(own_identity(film))) return true;
        // On another disk it has another number. That may be a copy of an older version, or its own disk
        // away.
        const FilmIdentity now = identify_film(film.path);
        return film.disk == now.disk && film.size != now.size &&
               marks.contain_size_elsewhere(film.size, film.disk);
    }
    if (std::ranges::any_of(split(film.identities, ','), contain)) return true;
    const bool may_be_hidden = film.size == list_size || contain(film.size) ||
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
}

void label_with_film(const fs::path& cache_file, std::string_view source) {
    label_with_film(cache_file, opened_film(source));
}

bool is_labelled_with_film(const fs::path& cache_file) { return !film_of(cache_file).path.empty(); }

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
