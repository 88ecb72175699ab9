// Addresses by which mpv and FFmpeg open other sources, local files among them.
//
//     wrapped_sources("slice://0-9@edl:///a.mkv,0,5;/b.mkv")  ->  "/a.mkv", "/b.mkv"
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv::media {

// The innermost sources that stand inside of one; none for a plain path or link. Judged by the text alone: a
// file that lists others is not read. Nothing when that cannot tell: wrappers are nested too deeply, there
// are over a thousand sources, or the address is itself a file's content ("memory://…").
std::optional<std::vector<std::string>> wrapped_sources(std::string_view source);

}  // namespace qv::media
