// Which font families a font file provides: TrueType, OpenType, and collections of them.
#pragma once

#include <string>
#include <vector>

#include "platform/open_file.h"

namespace qv::media {

// One name for each font in the file, in English where it has that, and no name twice. What cannot be read is
// left out, so a file that is no font has none.
std::vector<std::string> read_font_family_names(const platform::File& file);

}  // namespace qv::media
