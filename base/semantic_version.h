// Versions as Semantic Versioning 2.0.0 defines them, read strictly: no "v" in front, no blanks.
//
//     QV_TRY(auto offered, SemanticVersion::parse("1.2.3-beta.1+build.5"));
//     if (offered < installed) …
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv {

struct SemanticVersion {
    // One of the parts between the dots of a pre-release. Numbers rank below texts.
    struct Identifier {
        std::string text;  // a number's digits have no leading zero
        bool is_number = false;

        std::strong_ordering operator<=>(const Identifier& other) const;
    };

    std::uint64_t major = 0;
    std::uint64_t minor = 0;
    std::uint64_t patch = 0;
    std::vector<Identifier> pre_release;
    std::string build;  // without its "+"

    // The error says where the text goes wrong: "invalid leading zero in minor version number".
    static Result<SemanticVersion> parse(std::string_view text);

    // By precedence, in which `build` takes no part.
    std::weak_ordering operator<=>(const SemanticVersion& other) const;
    bool operator==(const SemanticVersion& other) const { return (*this <=> other) == 0; }
};

}  // namespace qv
