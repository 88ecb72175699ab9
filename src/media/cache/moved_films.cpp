#include "src/media/cache/moved_films.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "net/on_pool.h"
#include "platform/file_tree.h"
#include "platform/locked.h"
#include "platform/log.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/cache/cache_files.h"
#include "src/media/disk_wait.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using platform::FileKind;
using platform::FolderEntry;

constexpr std::string_view label_name = "film";  // "INODE-SIZE-MODIFIED PATH", or "list PATH"
constexpr std::string_view list_mark = "list";

RealPaths& disks() {
    static auto& paths = *new RealPaths(std::chrono::seconds(1));
    return paths;
}

// Of the films of this run, by their paths.
platform::Locked<std::map<std::string, std::string>>& known_marks() {
    static auto& marks = *new platform::Locked<std::map<std::string, std::string>>;
    return marks;
}

std::string mark_of(const platform::FileInfo& film) {
    return fmt::format("{}-{}-{}", film.inode, film.size, modified_nanoseconds(film));
}

Result<bool> ask_whether_there(const fs::path& path) {
    return disks().check(path, [](const fs::path& place) { return platform::path_exists(place); });
}

// Whoever moves a film to another disk changes its number there. But where its folder is still to be seen,
// its disk has not just been unplugged.
std::string_view without_inode(std::string_view mark) { return mark.substr(mark.find('-') + 1); }

// With and without the number. As hashes: a folder may hold a great many films.
using Marks = std::vector<std::uint64_t>;

Result<Marks> marks_in(const fs::path& place) {
    Marks marks;
    platform::visit_tree({place, platform::file_info(place)}, [&](const FolderEntry& entry) {
        if (!entry.is(FileKind::file)) return;
        const std::string mark = mark_of(*entry.info);
        for (const std::string_view each : {std::string_view(mark), without_inode(mark)})
            marks.push_back(stable_str_hash(each));
    });
    return marks;
}

Marks marks_of_hidden(const std::vector<std::string>& hidden) {
    Marks all;
    for (const std::string& source : hidden) {
        const auto path = path_of_source(source);
        if (!path || !path->is_absolute()) continue;
        // A silent disk is left out soon; a large folder may take longer.
        const auto exists = ask_whether_there(*path);
        if (exists && !*exists) continue;
        const auto found =
            exists ? net::block_on(answer_in_time(net::on_pool(marks_in, *path), wanted_until_closing))
                   : fail(exists.error());
        if (found)
            all.insert(all.end(), found->begin(), found->end());
        else
            platform::log_warn("media", "what was made of hidden films under former names may stay: {}",
                               found.error().message());
    }
    std::ranges::sort(all);
    return all;
}

bool has_gone(const fs::path& film) {
    return disks()
        .check(film,
               [](const fs::path& place) {
                   const auto info = platform::file_info(place);
                   return !info && info.error().kind() == ErrorKind::not_found;
               })
        .value_or(false);
}

}  // namespace

void note_open_film(std::string_view source) {
    const auto path = path_of_source(source);
    if (!path || !path->is_absolute()) return;
    const auto mark = std::make_shared<std::string>();  // the disk may answer too late
    const auto is_film = disks().check(*path, [mark](const fs::path& film) {
        const auto info = platform::file_info(film);
        if (!info || info->kind != FileKind::file) return false;
        *mark = is_list_file(film) ? list_mark : mark_of(*info);
        return true;
    });
    if (is_film.value_or(false))
        known_marks().with([&](auto& marks) { marks.insert_or_assign(path->native(), *mark); });
}

void label_with_film(const fs::path& cache_file, std::string_view source) {
    note_open_film(source);
    const std::string path = path_of_source(source).value_or("");
    const std::string mark = known_marks().with([&](const auto& marks) {
        const auto known = marks.find(path);
        return known == marks.end() ? "" : known->second;
    });
    if (!mark.empty()) static_cast<void>(platform::set_label(cache_file, label_name, mark + ' ' + path));
}

FileFilter files_of_moved_films(std::vector<std::string> hidden) {
    return [hidden = std::move(hidden), marks = std::optional<Marks>()](const fs::path& file) mutable {
        const auto label = platform::read_label(file, label_name);
        if (!label) return false;
        const std::string_view mark = std::string_view(*label).substr(0, label->find(' '));
        if (mark.size() == label->size()) return false;
        const std::string film = label->substr(mark.size() + 1);
        if (!has_gone(film)) return false;
        if (!marks) marks = marks_of_hidden(hidden);
        const auto is_hidden = [&](std::string_view each) {
            return std::ranges::binary_search(*marks, stable_str_hash(each));
        };
        const bool is_found = mark == list_mark || is_hidden(mark) ||
                              (is_hidden(without_inode(mark)) &&
                               ask_whether_there(fs::path(film).parent_path()).value_or(false));
        if (!is_found) return false;
        home::hide_in_mpv_logs(film);
        return true;
    };
}

}  // namespace qv::media
