#include "src/media/private_list.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <iterator>
#include <numeric>
#include <system_error>

#include "base/text.h"
#include "platform/files.h"
#include "src/media/media_source.h"
#include "src/media/real_paths.h"
#include "src/media/wrapped_sources.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

// In bytes. A hostile list may name a path of a million folders, which would take long to see through.
constexpr std::size_t max_source_length = 64 * 1024;

bool has_entry(const std::vector<std::string>& entries) {
    return std::ranges::any_of(entries, [](const std::string& entry) { return !trim(entry).empty(); });
}

// Interfaces may spell a folder in another letter case, which most disks take for another folder. It is one
// if the disk has both.
bool is_folder_of_like_name(std::string_view path, std::string_view folder) {
    folder = folder.substr(0, folder.find_last_not_of('/') + 1);
    if (!path.starts_with('/') || path.starts_with(folder)) return false;
    const fs::path listed = folder;
    const fs::path whole = path;
    const auto depth = std::min(std::ranges::distance(listed), std::ranges::distance(whole));
    const auto end = std::next(whole.begin(), depth);
    const fs::path like = std::accumulate(whole.begin(), end, fs::path(), std::divides());
    const auto are_two = [listed](const fs::path& other) {
        std::error_code error;
        return platform::path_exists(other) && platform::path_exists(listed) &&
               !fs::equivalent(other, listed, error) && !error;
    };
    return like != listed && real_paths().ask(like, are_two).value_or(false);
}

bool lies_in(std::string_view path, std::string_view folder) {
    return path_is_under_folder(path, folder) && !is_folder_of_like_name(path, folder);
}

bool lies_in_any(std::string_view path, const std::vector<std::string>& folders) {
    return path_is_under_any_folder(path, folders) &&
           std::ranges::any_of(folders, [&](const std::string& folder) { return lies_in(path, folder); });
}

bool has_dot_segment(std::string_view path) {
    for (std::size_t start = 0; start <= path.size();) {
        const std::size_t end = std::min(path.find_first_of("/\\", start), path.size());
        const std::string_view segment = path.substr(start, end - start);
        if (segment == "." || segment == "..") return true;
        start = end + 1;
    }
    return false;
}

// "/" stands for the whole machine.
bool allows(std::string_view folder, std::string_view path) {
    const std::string_view trimmed = trim(folder);
    if (!trimmed.empty() && trimmed.find_first_not_of("/\\") == std::string_view::npos) {
        return classify_media_source(path) == MediaSourceKind::local;
    }
    return lies_in(path, folder);
}

}  // namespace

bool PrivateMediaList::has_paths() const { return has_entry(paths); }

bool PrivateMediaList::has_allowed_folders() const { return has_entry(allowed); }

bool source_matches_private_list(std::string_view source, const PrivateMediaList& list) {
    return holds_for_any_part(source, list,
                              [&](std::string_view part) { return part_is_private(part, list); });
}

bool source_is_private_in(std::string_view source, const PrivateMediaList& list) {
    return holds_for_any_part(source, list,
                              [&](std::string_view part) { return part_is_private_to_delete(part, list); });
}

bool lies_outside_allowed_folders(std::string_view path, const PrivateMediaList& list) {
    if (has_dot_segment(path) || starts_with_ignoring_ascii_case(trim(path), "file:")) return true;
    const bool allowed =
        std::ranges::any_of(list.allowed, [&](const std::string& folder) { return allows(folder, path); });
    return !allowed || lies_in_any(path, list.paths);
}

bool is_listed(std::string_view source, const PrivateMediaList& list) {
    if (list.paths.empty()) return false;
    if (lies_in_any(source, list.paths)) return true;
    const MediaSourceKind kind = classify_media_source(source);
    if (kind == MediaSourceKind::link) {
        std::vector<std::string> links;
        for (const std::string& listed : list.paths)
            if (listed.contains("://")) links.push_back(plain_link(listed));
        const std::string link = plain_link(source);
        return path_is_under_any_folder(link, links) ||
               path_is_under_any_folder(link.substr(0, link.find_first_of("?#")), links);
    }
    if (kind == MediaSourceKind::torrent) {
        const std::string_view file = streamed_torrent_file(source);
        return path_is_under_any_folder(
            file.empty() ? without_trackers(source) : "torrent:" + std::string(file), list.paths);
    }
    const auto path = path_of_source(source);
    if (!path || !path->is_absolute()) return false;
    const std::string direct = path->lexically_normal().native();
    return (direct != source && lies_in_any(direct, list.paths)) || plays_disc_with_any(direct, list.paths);
}

bool part_is_private(std::string_view source, const PrivateMediaList& list) {
    if (list.all || is_listed(source, list)) return true;
    const MediaSourceKind kind = classify_media_source(source);
    const bool has_root = !trim(list.torrent_root).empty();
    if (kind == MediaSourceKind::torrent && has_root && is_listed(list.torrent_root, list)) return true;
    if (!list.has_allowed_folders()) return false;
    switch (kind) {
        case MediaSourceKind::local: return lies_outside_allowed_folders(source, list);
        case MediaSourceKind::torrent:
            return !has_root || lies_outside_allowed_folders(list.torrent_root, list);
        case MediaSourceKind::link: return !list.links;
        case MediaSourceKind::other: return true;
    }
    return true;
}

bool part_is_private_to_delete(std::string_view source, const PrivateMediaList& list) {
    if (!part_is_private(source, list)) return false;
    const bool torrent_without_folder = !list.all && list.has_allowed_folders() &&
                                        trim(list.torrent_root).empty() &&
                                        classify_media_source(source) == MediaSourceKind::torrent;
    return !torrent_without_folder || is_listed(source, list);
}

bool holds_for_any_part(std::string_view source, const PrivateMediaList& list, const PartRule& rule) {
    if (source.size() > max_source_length) return list.all || list.names_anything();
    if (rule(source)) return true;
    const auto parts = wrapped_sources(source);
    return parts ? std::ranges::any_of(*parts, rule) : list.names_anything();
}

}  // namespace qv::media
