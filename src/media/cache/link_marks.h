// How a link is kept with what was made of it: by hashes alone, since it may hold a password or a token.
//
//     const std::string marks = link_marks("https://ada:secret@site.test/films/night.mkv?token=1");
//     const auto is_hidden = link_marks_filter(filter, {"https://site.test/films"});
//     if (is_hidden(marks)) …
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "src/media/cache/cache_files.h"

namespace qv::media {

// Whether the source is a link, or may name one inside of another address, such as "lavf://…".
bool may_name_link(std::string_view source);

// What tells a link, or those inside of another address, and the addresses above, each of which may be
// hidden.
std::string link_marks(std::string_view source);

inline constexpr std::string_view link_record = "link-marks:";
// What may be written down of a source: of links their scheme and marks, behind `link_record`, and of one
// beside a file inside of another address not even those; of a magnet link its info hash. Any other source as
// it is, and so is what this has returned before.
std::string without_secrets(std::string_view source);

// Picks the marks of links that are among `names` or lie below one of them, and those of all links if
// `filter` picks any link.
std::function<bool(std::string_view marks)> link_marks_filter(const SourceFilter& filter,
                                                              const std::vector<std::string>& names);

}  // namespace qv::media
