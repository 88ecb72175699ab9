// Sources that show what other files hold, without naming those in their own text: a list such as an EDL, a
// cue sheet or an HLS playlist on this machine, Matroska's ordered chapters, a disc that an option chooses.
//
// Nobody reads here which files those are. It is enough to know that they may be private ones.
#pragma once

#include <filesystem>
#include <string_view>

namespace qv::media {

// By what mpv reports of a film that it has opened: its properties "path", "current-demuxer" and
// "file-format".
bool is_indirect_source(std::string_view source, std::string_view demuxer, std::string_view format);

// By the file alone: lists of every format are texts, and films are not. Blocks on the disk.
bool is_list_file(const std::filesystem::path& file);

// Whether mpv takes the file for a list, and that names links. One of over 16 MiB counts as such. Blocks on
// the disk.
bool is_list_of_links(const std::filesystem::path& file);

// A list file, or a film whose chapters mpv takes from other files (src/media/linked_chapters.h).
bool is_indirect_file(const std::filesystem::path& file);

}  // namespace qv::media
