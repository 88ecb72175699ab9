#include "src/update/announce/announce_version.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace qv::update {

namespace {

AnnounceVersion::Identifier read_identifier(std::string_view text) {
    if (std::ranges::all_of(text, is_ascii_digit)) {
        if (const auto number = parse_number<std::uint64_t>(text)) return *number;
    }
    return std::string(text);
}

std::vector<AnnounceVersion::Identifier> read_identifiers(std::string_view text) {
    std::vector<AnnounceVersion::Identifier> identifiers;
    while (true) {
        const std::size_t dot = text.find('.');
        identifiers.push_back(read_identifier(text.substr(0, dot)));
        if (dot == std::string_view::npos) return identifiers;
        text.remove_prefix(dot + 1);
    }
}

}  // namespace

std::optional<AnnounceVersion> parse_announce_version(std::string_view text) {
    text = text.substr(0, text.find('+'));
    const std::size_t dash = text.find('-');

    AnnounceVersion version;
    const auto core = read_identifiers(text.substr(0, dash));
    if (core.size() != version.core.size()) return std::nullopt;
    for (std::size_t index = 0; index < core.size(); ++index) {
        const auto* number = std::get_if<std::uint64_t>(&core[index]);
        if (number == nullptr) return std::nullopt;
        version.core[index] = *number;
    }
    if (dash != std::string_view::npos) version.pre_release = read_identifiers(text.substr(dash + 1));
    return version;
}

std::strong_ordering compare_semver(const AnnounceVersion& a, const AnnounceVersion& b) {
    if (a.core != b.core) return a.core <=> b.core;
    if (a.pre_release.empty() || b.pre_release.empty())
        return a.pre_release.empty() <=> b.pre_release.empty();
    return a.pre_release <=> b.pre_release;
}

}  // namespace qv::update
