// Magnet links (BEP 9, with the file selection of BEP 53).
//
//     QV_TRY(const Magnet magnet, Magnet::parse("magnet:?xt=urn:btih:…&dn=Film&tr=udp%3A%2F%2Fhost%3A6969"));
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "engine/primitives/id160.h"

namespace qv::engine {

struct Magnet {
    // Also reads a bare info hash of 40 hexadecimal digits. Unknown parameters are ignored.
    static Result<Magnet> parse(std::string_view text);
    // A link that reads back the same, except that an empty selection cannot be written.
    std::string text() const;

    std::optional<Id160> info_hash;                       // nothing when the link has only a version 2 hash
    std::optional<std::string> name;                      // "dn"
    std::vector<std::string> trackers;                    // "tr", decoded, in order
    std::optional<std::vector<std::size_t>> select_only;  // "so": file indices

    friend bool operator==(const Magnet&, const Magnet&) = default;
};

}  // namespace qv::engine
