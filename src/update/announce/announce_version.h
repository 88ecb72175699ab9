// The versions that announcements name. They rank as all others do, but are read more leniently: leading
// zeros pass, and a pre-release identifier is any text, also "". Digits that do not fit 64 bits count as a
// text.
#pragma once

#include <optional>
#include <string_view>

#include "base/semantic_version.h"

namespace qv::update {

// "2.1.0", "2.1.0-beta.3" and "2.1.0+build.7" are versions; "v2.1.0", "2.1" and "2.1.0.4" are not.
std::optional<SemanticVersion> parse_announce_version(std::string_view text);

}  // namespace qv::update
