#include "src/media/cache/moved_films.h"

#include <fmt/core.h>

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/media/cache/cache_files.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using platform::FileKind;

constexpr std::string_view label_name = "film";  // "SIZE-MODIFIED PATH", or "list PATH"
constexpr std::string_view list_mark = "list";

RealPaths& disks() {
    static auto& paths = *new RealPaths(std::chrono::seconds(1));
    return paths;
}

// For folders with a great many films.
RealPaths& patient_disks() {
    static auto& paths = *new RealPaths(std::chrono::seconds(10));
    return paths;
}

std::string mark_of(const platform::FileInfo& film) {
    return fmt::format("{}-{}", film.size, modified_nanoseconds(film));
}

using Marks = std::set<std::string, std::less<>>;

void add_marks(const fs::path& folder, Marks& marks) {
    for (const platform::FolderEntry& entry : platform::readable_entries(folder)) {
        if (entry.is(FileKind::folder)) add_marks(entry.path, marks);
        if (entry.is(FileKind::file)) marks.insert(mark_of(*entry.info));
    }
}

Marks marks_of_hidden(const std::vector<std::string>& hidden) {
    Marks all;
    for (const std::string& source : hidden) {
        const auto path = path_of_source(source);
        if (!path || !path->is_absolute()) continue;
        const auto marks = std::make_shared<Marks>();  // a disk may answer when nobody waits any longer
        const auto answer = patient_disks().check(*path, [marks](const fs::path& place) {
            const auto info = platform::file_info(place);
            if (info && info->kind == FileKind::file) marks->insert(mark_of(*info));
            add_marks(place, *marks);
            return true;
        });
        if (answer)
            all.merge(*marks);
        else
            platform::log_warn("media", "a hidden folder is not searched for films that were moved there: {}",
                               answer.error().message());
    }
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

void label_with_film(const fs::path& cache_file, std::string_view source) {
    const auto path = path_of_source(source);
    if (!path || !path->is_absolute()) return;
    const auto mark = std::make_shared<std::string>();
    const auto is_there = disks().check(*path, [mark](const fs::path& film) {
        const auto info = platform::file_info(film);
        if (!info || info->kind != FileKind::file) return false;
        *mark = is_list_file(film) ? list_mark : mark_of(*info);
        return true;
    });
    if (is_there && *is_there)
        static_cast<void>(platform::set_label(cache_file, label_name, *mark + ' ' + path->native()));
}

FileFilter files_of_moved_films(std::vector<std::string> hidden) {
    // Read once the first film has gone: mostly none has.
    return [hidden = std::move(hidden), marks = std::optional<Marks>()](const fs::path& file) mutable {
        const auto label = platform::read_label(file, label_name);
        if (!label) return false;
        const std::string_view mark = std::string_view(*label).substr(0, label->find(' '));
        if (mark.size() == label->size() || !has_gone(label->substr(mark.size() + 1))) return false;
        if (!marks) marks = marks_of_hidden(hidden);
        return mark == list_mark || marks->contains(mark);
    };
}

}  // namespace qv::media
