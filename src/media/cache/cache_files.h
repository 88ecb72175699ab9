// Naming, deleting and trimming the files of a cache folder.
//
// Nothing here fails: a folder that cannot be listed counts as empty, and a file that cannot be deleted
// stays.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "platform/files.h"

namespace qv::media {

// Picks the sources whose files are to be deleted.
using SourceFilter = std::function<bool(std::string_view source)>;

// A folder with all that it holds, or one source, however they are written: as a "file:" address, with "..",
// through symbolic links. Asks the disk.
SourceFilter sources_under(const std::string& folder);

// The 16 hexadecimal digits that name the files of a text.
std::string cache_file_stem(std::string_view text);

// When a source was written last, as cache files record it: since 1970, in steps of 100.
std::int64_t modified_nanoseconds(const platform::FileInfo& source);

// "<stem of the source>.<process id>-<counter>.tmp", which no other writer uses.
std::filesystem::path new_temporary_path(const std::filesystem::path& folder, std::string_view source);

// Whether it was deleted.
bool remove_cache_file(const std::filesystem::path& file);

// Returns how many were deleted.
std::size_t remove_cache_files(const std::filesystem::path& folder,
                               const std::function<bool(const std::filesystem::path&)>& should_go);

void remove_temporaries_of(const std::filesystem::path& folder, std::string_view source);
// Those that this process has not made.
void remove_foreign_temporaries(const std::filesystem::path& folder);

// Deletes the least recently written files that have the extension of `keep`, never that one itself, until
// they fit the limit. Temporary files older than ten minutes go as well.
void enforce_cache_folder_limit(const std::filesystem::path& keep, std::uint64_t max_bytes);

}  // namespace qv::media
