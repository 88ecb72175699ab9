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

#include "net/on_pool.h"
#include "platform/clock.h"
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
using namespace std::chrono_literals;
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

// The date is as coarse as on a FAT disk, to which the film may be moved.
std::string mark_of(const platform::FileInfo& film) {
    constexpr std::int64_t coarsest = 2'000'000'000;
    return fmt::format("{}-{}-{}", film.inode, film.size, modified_nanoseconds(film) / coarsest);
}

Result<bool> ask_whether_there(const fs::path& path) {
    return disks().check(path, [](const fs::path& place) { return platform::path_exists(place); });
}

// Whoever moves a film to another disk changes its number there. But where its folder is still to be seen,
// its disk has not just been unplugged.
std::string_view without_inode(std::string_view mark) { return mark.substr(mark.find('-') + 1); }

// What hidden films are labelled with: once as a whole, and once without the number.
class HiddenMarks {
public:
    explicit HiddenMarks(std::vector<std::string> hidden) : hidden_(std::move(hidden)) {}

    // Whoever asks while they are read waits for that.
    bool contain(std::string_view mark) {
        const std::scoped_lock lock(mutex_);
        if (!marks_) read();
        return std::ranges::binary_search(*marks_, stable_str_hash(mark));
    }

private:
    using Marks = std::vector<std::uint64_t>;  // hashes, since a folder may hold a great many films

    void read();
    static Result<Marks> read_place(const fs::path& place, platform::Deadline deadline);

    const std::vector<std::string> hidden_;
    std::mutex mutex_;
    std::optional<Marks> marks_;
};

Result<HiddenMarks::Marks> HiddenMarks::read_place(const fs::path& place, platform::Deadline deadline) {
    Marks marks;
    platform::visit_tree({place, platform::file_info(place)}, [&](const FolderEntry& entry) {
        if (!entry.is(FileKind::file)) return !deadline.passed();
        const std::string mark = mark_of(*entry.info);
        for (const std::string_view each : {std::string_view(mark), without_inode(mark)})
            marks.push_back(stable_str_hash(each));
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
        if (found) marks_->insert(marks_->end(), found->begin(), found->end());
    }
    if (deadline.passed())
        platform::log_warn("media",
                           "a hidden folder takes long to read: what was made of films that were moved "
                           "there may stay");
    std::ranges::sort(*marks_);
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
    const auto marks = std::make_shared<HiddenMarks>(std::move(hidden));
    const auto is_hidden_now = [marks](const std::string& film, std::string_view mark) {
        if (!has_gone(film)) return false;
        const auto folder_is_there = [&] {
            return ask_whether_there(fs::path(film).parent_path()).value_or(false);
        };
        const bool is_hidden = mark == list_mark || marks->contain(mark) ||
                               (marks->contain(without_inode(mark)) && folder_is_there());
        if (is_hidden) home::hide_in_mpv_logs(film);
        return is_hidden;
    };
    // The logs may name some of which nothing is kept.
    for (const auto& [film, mark] : known_marks().get()) is_hidden_now(film, mark);
    return [is_hidden_now](const fs::path& file) {
        const std::string label = platform::read_label(file, label_name).value_or("");
        const std::size_t blank = label.find(' ');
        return blank != label.npos && is_hidden_now(label.substr(blank + 1), label.substr(0, blank));
    };
}

}  // namespace qv::media
