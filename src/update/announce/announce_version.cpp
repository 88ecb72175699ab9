#include "src/update/announce/announce_version.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::update {

namespace {

std::optional<std::uint64_t> read_number(std::string_view text) {
    return std::ranges::all_of(text, is_ascii_digit) ? parse_number<std::uint64_t>(text) : std::nullopt;
}

SemanticVersion::Identifier read_identifier(std::string_view text) {
    if (const auto number = read_number(text)) return {.text = std::to_string(*number), .is_number = true};
    return {.text = std::string(text)};
}

}  // namespace

std::optional<SemanticVersion> parse_announce_version(std::string_view text) {
    text = text.substr(0, text.find('+'));
    const bool is_pre_release = text.contains('-');
    std::string_view core = take_until(text, '-');
    const auto major = read_number(take_until(core, '.'));
    const auto minor = read_number(take_until(core, '.'));
    const auto patch = read_number(core);
    if (!major || !minor || !patch) return std::nullopt;

    SemanticVersion version{*major, *minor, *patch};
    if (is_pre_release) {
        for (const std::string_view part : split(text, '.'))
            version.pre_release.push_back(read_identifier(part));
    }
    return version;
}

}  // namespace qv::update
