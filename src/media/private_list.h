// A list of what is private, and whether it names a source.
//
// These rules go by the texts alone, and ask a disk only whether folders that differ in letter case are two.
// Where a file really lies, and which list holds, is in src/media/private_media.h. Any thread.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace qv::media {

// Letter case tells folders and films apart where the disk has both.
struct PrivateMediaList {
    std::vector<std::string> paths;  // sources and folders that are always private
    bool all = false;                // everything is private
    // As soon as one of these folders is not blank, everything outside of them is private.
    std::vector<std::string> allowed;
    bool links = false;        // … except links
    std::string torrent_root;  // where torrents are kept; they count as lying there

    bool has_paths() const;  // that are not blank
    bool has_allowed_folders() const;
    // Whether it depends on where a file lies that it is private.
    bool names_anything() const { return has_paths() || has_allowed_folders(); }
    bool operator==(const PrivateMediaList&) const = default;
};

// Whether the source is private. Sees through "..", "//", "file:" and wrappers such as "lavf://"
// (src/media/wrapped_sources.h), not through links. Wrappers nested too deeply to see through, and endless
// texts, are private as soon as the list names anything.
bool source_matches_private_list(std::string_view source, const PrivateMediaList& list);

// The rule for deleting what is already kept. While folders are allowed and nobody knows where torrents are,
// nothing new is remembered of them, yet only those that `paths` names lose what they have.
bool source_is_private_in(std::string_view source, const PrivateMediaList& list);

// --- The steps of these rules ---------------------------------------------------------------------

// Whether a rule holds for the source or for any that it wraps; for what nobody can see through, whether the
// list names anything.
using PartRule = std::function<bool(std::string_view part)>;
bool holds_for_any_part(std::string_view source, const PrivateMediaList& list, const PartRule& rule);

// The two rules for one such part.
bool part_is_private(std::string_view part, const PrivateMediaList& list);
bool part_is_private_to_delete(std::string_view part, const PrivateMediaList& list);

// Whether `paths` names the part, as it is written, as interfaces know it, or without its detours ("..",
// "//", "file:"), or the same link (plain_link); or anything on the disc that it plays.
bool is_listed(std::string_view part, const PrivateMediaList& list);

// While folders are allowed: whether a path lies outside of them, or inside in a private one. A path with "."
// or "..", and every "file:" address, counts as outside.
bool lies_outside_allowed_folders(std::string_view path, const PrivateMediaList& list);

}  // namespace qv::media
