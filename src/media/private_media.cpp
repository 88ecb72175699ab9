#include "src/media/private_media.h"

#include <algorithm>

#include "base/text.h"
#include "platform/locked.h"
#include "src/media/media_source.h"

namespace qv::media {
namespace {

platform::Locked<PrivateMediaList>& the_list() {
    static auto& list = *new platform::Locked<PrivateMediaList>;
    return list;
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
    return path_is_under_folder(path, folder);
}

}  // namespace

bool PrivateMediaList::has_allowed_folders() const {
    return std::ranges::any_of(allowed, [](const std::string& folder) { return !trim(folder).empty(); });
}

void set_private_media(PrivateMediaList list) { the_list().set(std::move(list)); }

PrivateMediaList private_media() { return the_list().get(); }

bool is_private_media(std::string_view source) {
    return the_list().with(
        [&](const PrivateMediaList& list) { return source_matches_private_list(source, list); });
}

bool lies_outside_allowed_folders(std::string_view path, const PrivateMediaList& list) {
    if (has_dot_segment(path) || starts_with_ignoring_ascii_case(trim(path), "file:")) return true;
    const bool allowed =
        std::ranges::any_of(list.allowed, [&](const std::string& folder) { return allows(folder, path); });
    return !allowed || path_is_under_any_folder(path, list.paths);
}

bool source_matches_private_list(std::string_view source, const PrivateMediaList& list) {
    if (list.all || path_is_under_any_folder(source, list.paths)) return true;
    if (!list.has_allowed_folders()) return false;
    switch (classify_media_source(source)) {
        case MediaSourceKind::local: return lies_outside_allowed_folders(source, list);
        case MediaSourceKind::torrent:
            return trim(list.torrent_root).empty() || lies_outside_allowed_folders(list.torrent_root, list);
        case MediaSourceKind::link: return !list.links;
        case MediaSourceKind::other: return true;
    }
    return true;
}

bool source_is_private_in(std::string_view source, const PrivateMediaList& list) {
    if (!source_matches_private_list(source, list)) return false;
    const bool torrent_without_folder = !list.all && list.has_allowed_folders() &&
                                        trim(list.torrent_root).empty() &&
                                        classify_media_source(source) == MediaSourceKind::torrent;
    return !torrent_without_folder || path_is_under_any_folder(source, list.paths);
}

}  // namespace qv::media
