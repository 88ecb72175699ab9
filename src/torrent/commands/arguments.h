// Arguments that several commands of the module "torrents" read alike.
#pragma once

#include <cmath>
#include <cstdint>
#include <string>

#include "base/json_record.h"
#include "base/numbers.h"

namespace qv::torrent {

// A whole number that is not negative.
inline Result<std::uint64_t> read_file_index(double number) {
    if (std::isfinite(number) && number >= 0 && number == std::floor(number))
        return to_integer<std::uint64_t>(number);
    return fail("bad file index " + shortest_decimal(number), ErrorKind::invalid_input);
}

// A record that does not fit fails the request, under the argument's name, and not the call.
template <class Record>
Result<Record> read_record(const Json& value, std::string name) {
    return with_context(from_json<Record>(value), std::move(name));
}

}  // namespace qv::torrent
