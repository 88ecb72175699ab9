// What the free-form title of a release says: "[Group] Show.Name.S01-S03.2160p.HDR (2019)".
//
// Everything here takes time and space in proportion to its input.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "src/catalog/releases/release.h"

namespace qv::catalog {

struct TitleToken {
    std::string_view separator;  // what stands before the word; points into the title
    std::string word;            // letters and digits, in lower case; never empty
};
std::vector<TitleToken> tokenize_title(std::string_view title);

struct TitleFacts {
    // What the film or series may be called: the words before each year, tag or dash, and all of them.
    std::vector<TitlePrefixes> titles;
    std::vector<std::int32_t> years;
    std::int64_t quality = 0;
    std::string video_type;             // "dv", "hdr" or ""
    std::vector<std::int32_t> seasons;  // ascending, each once
};
TitleFacts read_release_title(std::string_view title);

// The form in which titles are compared: letters and digits alone, in lower case, and Latin letters for the
// Cyrillic ones that look like them.
std::string normalize_title_for_match(std::string_view title);

// Whether one of the titles has one of the normal forms.
bool matches_title(const TitlePrefixes& titles, std::span<const std::string> normal_forms);

}  // namespace qv::catalog
