#include "src/media/cache/moved_films.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <memory>
#include <set>
#include <utility>

#include "platform/file_tree.h"
#include "platform/log.h"
#include "src/media/cache/cache_files.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using platform::FileKind;
using platform::FolderEntry;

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

std::vector<FolderEntry> hidden_entries(const std::vector<std::string>& hidden) {
    std::vector<FolderEntry> all;
    for (const std::string& source : hidden) {
        const auto path = path_of_source(source);
        if (!path || !path->is_absolute()) continue;
        const auto found = std::make_shared<std::vector<FolderEntry>>();  // a disk may answer too late
        const auto answer = patient_disks().check(*path, [found](const fs::path& place) {
            std::set<fs::path> names{place};
            if (auto real = platform::canonical_path(place)) names.insert(*std::move(real));
            for (const fs::path& name : names)
                platform::visit_tree({name, platform::file_info(name)},
                                     [&](const FolderEntry& entry) { found->push_back(entry); });
            return true;
        });
        if (answer)
            std::ranges::move(*found, std::back_inserter(all));
        else
            platform::log_warn("media", "what was made of hidden films before may stay: {}",
                               answer.error().message());
    }
    return all;
}

FileFilter files_of_moved_films(const std::vector<FolderEntry>& hidden) {
    std::set<std::string, std::less<>> marks;
    for (const FolderEntry& entry : hidden)
        if (entry.is(FileKind::file)) marks.insert(mark_of(*entry.info));
    return [marks = std::move(marks)](const fs::path& file) {
        const auto label = platform::read_label(file, label_name);
        if (!label) return false;
        const std::string_view mark = std::string_view(*label).substr(0, label->find(' '));
        return (mark == list_mark || marks.contains(mark)) && mark.size() < label->size() &&
               has_gone(label->substr(mark.size() + 1));
    };
}

}  // namespace qv::media
