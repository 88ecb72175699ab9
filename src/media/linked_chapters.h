// Matroska files that show pieces of other files: their ordered chapters name the segment that each lies in
// (medium linking, RFC 9559). mpv looks for it in every Matroska file of the same folder.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

namespace qv::media {

// Fills the buffer from an offset on, and returns how many bytes there were: fewer mean the end.
using ReadAt = std::function<std::size_t(std::uint64_t offset, std::span<std::uint8_t> buffer)>;

// Reads the parts before the first frame and those that the file's table of contents lists; false for files
// of any other format. Their bytes may be hostile.
bool has_linked_chapters(const ReadAt& read_at);

}  // namespace qv::media
