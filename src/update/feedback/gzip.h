// Compression into the gzip format (RFC 1952).
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace qv::update {

// At level 6. Takes its time for a large input: not for the runtime's workers.
Result<std::string> gzip(std::string_view bytes);

}  // namespace qv::update
