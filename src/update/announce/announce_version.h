// The versions that announcements name: the precedence of Semantic Versioning 2.0.0, but read more leniently
// than base/semantic_version.h does. Leading zeros pass, and a pre-release identifier is any text, also "".
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace qv::update {

struct AnnounceVersion {
    // In this order, because numbers rank below texts.
    using Identifier = std::variant<std::uint64_t, std::string>;

    std::array<std::uint64_t, 3> core{};  // major, minor, patch
    std::vector<Identifier> pre_release;
};

// "2.1.0", "2.1.0-beta.3" and "2.1.0+build.7" are versions; "v2.1.0", "2.1" and "2.1.0.4" are not.
std::optional<AnnounceVersion> parse_announce_version(std::string_view text);

std::strong_ordering compare_semver(const AnnounceVersion& a, const AnnounceVersion& b);

}  // namespace qv::update
