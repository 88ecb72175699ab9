#include "src/media/private_media.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <set>
#include <system_error>

#include "base/text.h"
#include "platform/clock.h"
#include "platform/interruptible.h"
#include "platform/locked.h"
#include "src/media/folder_links.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"
#include "src/media/wrapped_sources.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using SharedList = std::shared_ptr<const PrivateMediaList>;

// Links come and go, with a disk that is plugged in for instance; but a log asks thousands of times in a row.
constexpr std::chrono::seconds resolved_list_lifetime{2};

struct CurrentList {
    SharedList as_set = std::make_shared<PrivateMediaList>();
    SharedList resolved;  // `as_set` with the real paths of its folders, or null
    platform::Clock::time_point resolved_at;
    bool complete = false;  // every disk answered
};

platform::Locked<CurrentList>& the_list() {
    static auto& list = *new platform::Locked<CurrentList>;
    return list;
}

FindOtherNames& torrent_names() {
    static auto& find = *new FindOtherNames;
    return find;
}

fs::path& folder_links_file() {
    static auto& file = *new fs::path;
    return file;
}

struct NotedSources {
    std::set<std::string, std::less<>> opened;
    std::set<std::string, std::less<>> indirect;
    std::map<std::string, std::string, std::less<>> real_paths;  // also of the list's folders
};

platform::Locked<NotedSources>& noted_sources() {
    static auto& sources = *new platform::Locked<NotedSources>;
    return sources;
}

// After a few private folders on a silent disk, nothing else is asked for there, and every source counts as
// private. Where only known ones count, each would be public then. So those are asked for on their own.
RealPaths& real_paths_for_deleting() {
    static auto& paths = *new RealPaths(std::chrono::seconds(1));
    return paths;
}

Result<std::string> real_path_of_source(std::string_view source, RealPaths& disks = real_paths()) {
    const auto path = path_of_source(source);
    if (!path || path->empty()) return fail("not a file", ErrorKind::not_found);
    return disks.find(*path);
}

bool timed_out(const Result<std::string>& real) {
    return !real && real.error().kind() == ErrorKind::timed_out;
}

void note_real_path(std::string_view source, std::string real) {
    noted_sources().with([&](NotedSources& noted) {
        noted.real_paths.insert_or_assign(std::string(source), std::move(real));
    });
}

std::optional<std::string> noted_real_path(std::string_view source) {
    return noted_sources().with([&](const NotedSources& noted) {
        const auto real = noted.real_paths.find(source);
        return real == noted.real_paths.end() ? std::nullopt : std::optional(real->second);
    });
}

// Gone, or on a silent disk.
bool is_out_of_reach(const fs::path& path) {
    const auto exists = [](const fs::path& file) { return platform::path_exists(file); };
    return !real_paths().ask(path, exists).value_or(false);
}

// Whether a folder that has gone may be on a disk that is away: then the one above it has gone as well, or is
// the empty one where the disk was mounted.
bool may_be_on_absent_disk(const fs::path& folder) {
    const auto is_disk_away = [](const fs::path& place) {
        std::error_code missing;
        const bool is_empty = fs::is_empty(place.parent_path(), missing);
        return !platform::path_exists(place) && (is_empty || missing);
    };
    return real_paths().ask(folder, is_disk_away).value_or(false);
}

// Where an allowed folder that is out of reach leads, as far as any run has seen it. `found` is what its disk
// says now.
std::optional<std::string> last_real_path(const std::string& folder, const Result<std::string>& found) {
    const auto links = std::make_shared<FolderLinks>();
    const auto read = [links](const fs::path& file) {
        *links = read_folder_links(file);
        return true;
    };
    if (!folder_links_file().empty() && !real_paths().ask(folder_links_file(), read)) return std::nullopt;
    if (const auto link = links->find(folder); link != links->end()) return link->second;
    if (!found || may_be_on_absent_disk(*found)) return std::nullopt;
    return *found;
}

// False when a disk did not answer.
bool add_real_folders(PrivateMediaList& list) {
    RealPaths& disks = real_paths();
    bool complete = true;
    for (std::vector<std::string>* folders : {&list.paths, &list.allowed}) {
        for (const std::string& folder : std::vector(*folders)) {
            const auto path = path_of_source(folder);  // one that is not UTF-8 comes as a "file:" address
            if (!path || !path->is_absolute()) continue;
            const auto found = disks.find(*path);
            const std::string real = found ? *found : disks.followed_so_far(*path);
            if (real != folder) folders->push_back(real);
            if (timed_out(found)) complete = false;
            // The disk may have been pulled, with the film that a link there hides.
            auto last = noted_real_path(folder);
            if (!last && folders == &list.allowed && is_out_of_reach(*path)) {
                last = last_real_path(folder, found);
                if (!last) continue;
                note_real_path(folder, *last);
            }
            if (last && *last != real && is_out_of_reach(*path)) {
                folders->push_back(*last);
            } else if (found) {
                note_real_path(folder, real);
            }
        }
    }
    if (list.names_anything() && list.torrent_root.starts_with('/')) {
        const auto real = disks.find(list.torrent_root);
        if (real) list.torrent_root = *real;
        if (timed_out(real)) complete = false;
    }
    if (list.has_paths() && torrent_names())
        std::ranges::move(torrent_names()(list.paths), std::back_inserter(list.paths));
    return complete;
}

// With "" for the real path of one that no run has seen yet.
FolderLinks links_of_folders(const std::vector<std::string>& allowed) {
    FolderLinks links;
    for (const std::string& folder : allowed)
        if (const auto path = path_of_source(folder); path && path->is_absolute())
            links.emplace(folder, noted_real_path(folder).value_or(""));
    return links;
}

// Whether one of them may be a link that nobody could follow yet, since its disk has been silent or away. Any
// film may lie in that.
bool may_hold_any_film(const std::vector<std::string>& allowed) {
    return std::ranges::any_of(links_of_folders(allowed),
                               [](const auto& link) { return link.second.empty(); });
}

// Asks no disk where the folders are those of the last time, or none.
void keep_links_of_folders(const CurrentList& current) {
    if (folder_links_file().empty()) return;
    using Folders = std::pair<PrivateMediaList, FolderLinks>;  // hidden and allowed ones
    static auto& kept = *new platform::Locked<std::optional<Folders>>(Folders());
    const PrivateMediaList hidden{.paths = current.resolved->paths, .all = current.resolved->all};
    const Folders folders(hidden, links_of_folders(current.as_set->allowed));
    if (folders == kept.get()) return;
    kept.set(std::nullopt);  // the disk may answer too late
    const auto keep = [current, allowed = folders.second](const fs::path& file) {
        const auto is_hidden = [&](const std::string& path) { return is_listed(path, *current.resolved); };
        const auto is_current = [&] { return the_list().get().as_set == current.as_set; };
        return keep_folder_links(file, allowed, is_hidden, is_current);
    };
    if (real_paths().ask(folder_links_file(), keep).value_or(false)) kept.set(folders);
}

// The disk is asked without the lock.
CurrentList resolved_list(platform::Links links) {
    const CurrentList current = the_list().get();
    // A silent disk may answer at any moment, and then the source's real path must find the folder's.
    const bool will_do = current.complete || links == platform::Links::keep;
    if (current.resolved && will_do && platform::Clock::now() - current.resolved_at < resolved_list_lifetime)
        return current;
    const auto resolved = std::make_shared<PrivateMediaList>(*current.as_set);
    const bool complete = add_real_folders(*resolved);
    const CurrentList renewed{current.as_set, resolved, platform::Clock::now(), complete};
    the_list().with([&](CurrentList& latest) {
        if (latest.as_set == current.as_set) latest = renewed;
    });
    keep_links_of_folders(renewed);
    return renewed;
}

// Asks about the files that the source and its parts name. `if_silent` answers for a disk that does not.
bool holds_for_any_file(std::string_view source, const PrivateMediaList& list, bool (*rule)(const fs::path&),
                        bool if_silent) {
    return holds_for_any_part(source, list, [&](std::string_view part) {
        const auto real = real_path_of_source(part);
        return real && real_paths().ask(*real, rule).value_or(if_silent);
    });
}

PrivateMediaList without_allowed_folders(PrivateMediaList list) {
    list.allowed.clear();
    return list;
}

// A file is private by its name where `paths` has that; for allowed folders it counts where it really lies.
// `if_silent` answers for a source whose disk does not.
bool is_private_on_disk(std::string_view source, const PrivateMediaList& list, RealPaths& disks,
                        const auto& if_silent) {
    if (source_matches_private_list(source, without_allowed_folders(list))) return true;
    if (!list.names_anything()) return false;
    return holds_for_any_part(source, list, [&](std::string_view part) {
        const auto real = real_path_of_source(part, disks);
        return timed_out(real) ? if_silent(part) : part_is_private(real ? *real : part, list);
    });
}

}  // namespace

void set_private_media(PrivateMediaList list) {
    const bool allows_folders = list.has_allowed_folders() || private_media().has_allowed_folders();
    the_list().set({.as_set = std::make_shared<PrivateMediaList>(std::move(list))});
    if (!allows_folders || folder_links_file().empty()) return;
    // Perhaps nobody asks for the list before their disks fall silent or the window closes.
    platform::run_with_timeout("allowed-folders", std::chrono::milliseconds(200),
                               [] { return resolved_list(platform::Links::follow).complete; });
}

void set_torrent_names(FindOtherNames find) { torrent_names() = std::move(find); }

void set_folder_links_file(fs::path file) { folder_links_file() = std::move(file); }

PrivateMediaList private_media() { return *the_list().get().as_set; }

std::vector<std::string> private_names() { return resolved_list(platform::Links::follow).resolved->paths; }

std::optional<fs::path> file_of_source(std::string_view source) {
    if (auto path = path_of_source(source)) return path;
    if (const auto parts = wrapped_sources(source); parts && !parts->empty())
        return file_of_source(parts->front());
    const std::string_view name = streamed_torrent_file(source);
    if (!torrent_names() || name.empty()) return std::nullopt;
    const std::string_view file = name.substr(0, name.find('/', name.find('/') + 1));
    const auto files = torrent_names()({"torrent:" + std::string(file)});
    return files.empty() ? std::nullopt : std::optional<fs::path>(files.front());
}

bool is_private_media(std::string_view source, platform::Links links) {
    const SharedList list = resolved_list(links).resolved;
    if (links == platform::Links::keep) return source_matches_private_list(source, *list);
    return is_private_on_disk(source, *list, real_paths(), [](std::string_view) { return true; });
}

bool knows_private_folders() {
    const CurrentList list = resolved_list(platform::Links::follow);
    return list.complete && !may_hold_any_film(list.as_set->allowed);
}

bool is_private_by_name(std::string_view source) {
    return source_matches_private_list(source, without_allowed_folders(private_media()));
}

bool is_known_as_private(std::string_view source, UnseenFolders unseen) {
    if (is_private_by_name(source)) return true;
    const CurrentList current = resolved_list(platform::Links::follow);
    PrivateMediaList list = *current.resolved;
    if (unseen == UnseenFolders::hold_any_film && may_hold_any_film(current.as_set->allowed))
        list.allowed.emplace_back("/");
    RealPaths& disks = real_paths_for_deleting();
    const auto lay_in_private_folder = [&](std::string_view part) {
        const auto last = noted_real_path(part);
        return part_is_private(last ? *last : disks.followed_so_far(part), list);
    };
    return is_private_on_disk(source, list, disks, lay_in_private_folder) ||
           (was_noted_as_indirect(lossy_utf8(source)) && list.names_anything());
}

void note_opened_source(std::string source) {
    noted_sources().with([&](NotedSources& noted) { noted.opened.insert(std::move(source)); });
}

void note_indirect_source(std::string source) {
    noted_sources().with([&](NotedSources& noted) { noted.indirect.insert(std::move(source)); });
}

void note_where_source_lies(std::string_view source) {
    const auto note = [](std::string_view part) {
        if (auto real = real_path_of_source(part, real_paths_for_deleting()))
            note_real_path(part, *std::move(real));
        return false;  // go on with the next part
    };
    holds_for_any_part(source, {}, note);
}

bool was_noted_as_opened(std::string_view source) {
    return noted_sources().with([&](const NotedSources& noted) { return noted.opened.contains(source); });
}

std::vector<std::string> opened_private_media() {
    std::vector<std::string> sources;
    const auto is_private = [](std::string_view name) {
        return is_private_media(name, platform::Links::keep);
    };
    for (const std::string& source : noted_sources().get().opened)
        if (is_private(source) || is_private(noted_real_path(source).value_or(source)))
            sources.push_back(source);
    return sources;
}

bool was_noted_as_indirect(std::string_view source) {
    return noted_sources().with([&](const NotedSources& noted) { return noted.indirect.contains(source); });
}

bool may_have_opened_private_media() {
    const SharedList list = the_list().get().as_set;
    return (list->all || list->names_anything()) &&
           noted_sources().with([](const NotedSources& noted) { return !noted.opened.empty(); });
}

bool may_play_private_media(std::string_view source, platform::Links links) {
    if (is_private_media(source, links)) return true;
    const SharedList list = the_list().get().as_set;
    if (was_noted_as_indirect(source)) return list->names_anything();
    // A log names many texts that are no lists: subtitles, settings, scripts.
    return links == platform::Links::follow && was_noted_as_opened(source) &&
           may_lead_to_private_media(source, *list);
}

bool may_list_private_media(std::string_view source, const PrivateMediaList& list, SilentFile silent) {
    return list.names_anything() &&
           holds_for_any_file(source, list, is_list_file, silent == SilentFile::is_list);
}

bool may_lead_to_private_media(std::string_view source, const PrivateMediaList& list) {
    return list.names_anything() && holds_for_any_file(source, list, is_indirect_file, true);
}

std::function<bool(std::string_view)> private_source_filter(PrivateMediaList list) {
    const std::vector<std::string> allowed = list.allowed;
    add_real_folders(list);
    if (may_hold_any_film(allowed)) list.allowed.emplace_back("/");
    const PrivateMediaList named = without_allowed_folders(list);
    return [list = std::move(list), named](std::string_view source) {
        return holds_for_any_part(source, list, [&](std::string_view part) {
            if (part_is_private_to_delete(part, named)) return true;
            const auto real = real_path_of_source(part, real_paths_for_deleting());
            if (timed_out(real)) {  // it may lie in an allowed folder
                const auto last = noted_real_path(part);
                return last && part_is_private_to_delete(*last, named);
            }
            return part_is_private_to_delete(real ? *real : part, list);
        });
    };
}

std::function<bool(std::string_view)> forgotten_source_filter(PrivateMediaList list, platform::Links links) {
    if (!list.names_anything()) return nullptr;
    list.all = false;
    if (links == platform::Links::keep)
        return [list](std::string_view source) { return source_is_private_in(source, list); };
    return [is_private = private_source_filter(list), list](std::string_view source) {
        return is_private(source) || may_list_private_media(source, list, SilentFile::is_no_list);
    };
}

}  // namespace qv::media
