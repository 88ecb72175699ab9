// What the text names that the viewer opened: the "source" of a film. Pure functions on UTF-8 text.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace qv::media {

enum class MediaSourceKind : std::uint8_t {
    local,    // a file of this machine or its network: a path or a "file:" address
    torrent,  // "magnet:", "torrent:", or the address at which this player streams a torrent's file
    link,     // any other address
    other,    // nothing that could be played
};
MediaSourceKind classify_media_source(std::string_view source);

// What the address at which this player streams a torrent's file, http://127.0.0.1:PORT/t/INFO_HASH/FILE,
// names: "INFO_HASH/FILE", with anything behind a further slash. Empty for any other text.
std::string_view streamed_torrent_file(std::string_view source);

// What an address begins with: "https" in "https://…", "magnet" in "magnet:…". Empty for any other text.
std::string_view address_scheme(std::string_view text);

// The source that names a file: its path, or a percent-encoded "file://" address when the path is not UTF-8
// and so cannot pass through the interface. `file` is absolute.
std::string source_of_file(const std::filesystem::path& file);

// The one name by which caches keep a source: that of source_of_file for a file with an absolute path,
// however it is addressed.
std::string cached_name(std::string_view source);

// What all links to one film have in common: no login, nor the "ytdl://" that has mpv ask yt-dlp.
std::string plain_link(std::string_view link);

// A magnet link as "torrent:INFO_HASH", by which interfaces know its torrent: the address of a tracker may
// hold a password. Any other source as it is.
std::string without_trackers(std::string_view source);

// The path that a source would be opened by: the source itself, be it relative, or what a "file:" address
// names. Nothing for torrents and for addresses with "://".
std::optional<std::filesystem::path> path_of_source(std::string_view source);

// Whether a path is the folder or lies in it. Letter case and the kind of slash make no difference. Nothing
// lies in the bare root or in an empty text.
bool path_is_under_folder(std::string_view path, std::string_view folder);
// The same for any of several folders, and much faster than asking for each.
bool path_is_under_any_folder(std::string_view path, std::span<const std::string> folders);

// Whether mpv plays the source, a folder or the index file in it, as a DVD or Blu-ray that any of the paths
// lies on.
bool plays_disc_with_any(std::string_view source, std::span<const std::string> paths);

// The number under which caches keep what belongs to a text; the same in every run. File names hold it as 16
// hexadecimal digits.
std::uint64_t stable_str_hash(std::string_view text);

}  // namespace qv::media
