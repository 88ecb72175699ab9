// Arguments that several commands of the module "torrents" read alike.
#pragma once

#include <cmath>
#include <cstdint>

#include "base/numbers.h"
#include "base/result.h"

namespace qv::torrent {

// A whole number that is not negative.
inline Result<std::uint64_t> read_file_index(double number) {
    if (std::isfinite(number) && number >= 0 && number == std::floor(number))
        return to_integer<std::uint64_t>(number);
    return fail("bad file index " + shortest_decimal(number), ErrorKind::invalid_input);
}

}  // namespace qv::torrent
