#include "base/semantic_version.h"

#include <fmt/core.h>

#include <algorithm>
#include <tuple>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"

namespace qv {
namespace {

constexpr std::string_view in_major = "major version number";
constexpr std::string_view in_minor = "minor version number";
constexpr std::string_view in_patch = "patch version number";
constexpr std::string_view in_pre_release = "pre-release identifier";
constexpr std::string_view in_build = "build metadata";

std::string_view take_while(std::string_view& rest, bool (*fits)(char)) {
    const std::string_view taken(rest.begin(), std::ranges::find_if_not(rest, fits));
    rest.remove_prefix(taken.size());
    return taken;
}

bool is_numeric(std::string_view text) { return std::ranges::all_of(text, is_ascii_digit); }
bool has_leading_zero(std::string_view digits) { return digits.size() > 1 && digits.starts_with('0'); }

// `relation` says how the first character of `rest` stands to the position.
std::unexpected<Error> unexpected(std::string_view rest, std::string_view relation,
                                  std::string_view position) {
    if (rest.empty()) return fail(fmt::format("unexpected end of input while parsing {}", position));
    return fail(
        fmt::format("unexpected character '{}' {} {}", first_characters(rest, 1), relation, position));
}

Result<std::uint64_t> take_number(std::string_view& rest, std::string_view position) {
    const std::string_view digits = take_while(rest, is_ascii_digit);
    if (digits.empty()) return unexpected(rest, "while parsing", position);
    if (has_leading_zero(digits)) return fail(fmt::format("invalid leading zero in {}", position));
    const auto number = parse_number<std::uint64_t>(digits);
    if (!number) return fail(fmt::format("value of {} exceeds {}", position, UINT64_MAX));
    return *number;
}

Result<std::vector<SemanticVersion::Identifier>> take_identifiers(std::string_view& rest,
                                                                  std::string_view position) {
    std::vector<SemanticVersion::Identifier> identifiers;
    do {
        const std::string_view identifier =
            take_while(rest, [](char c) { return is_ascii_digit(c) || is_ascii_letter(c) || c == '-'; });
        if (identifier.empty()) return fail(fmt::format("empty identifier segment in {}", position));
        if (position == in_pre_release && is_numeric(identifier) && has_leading_zero(identifier)) {
            return fail(fmt::format("invalid leading zero in {}", position));
        }
        identifiers.push_back({std::string(identifier), is_numeric(identifier)});
    } while (take_prefix(rest, "."));
    return identifiers;
}

}  // namespace

Result<SemanticVersion> SemanticVersion::parse(std::string_view text) {
    if (text.empty()) return fail("empty string, expected a semver version");
    SemanticVersion version;
    QV_TRY(version.major, take_number(text, in_major));
    if (!take_prefix(text, ".")) return unexpected(text, "after", in_major);
    QV_TRY(version.minor, take_number(text, in_minor));
    if (!take_prefix(text, ".")) return unexpected(text, "after", in_minor);
    QV_TRY(version.patch, take_number(text, in_patch));
    std::string_view position = in_patch;
    if (take_prefix(text, "-")) {
        position = in_pre_release;
        QV_TRY(version.pre_release, take_identifiers(text, position));
    }
    if (take_prefix(text, "+")) {
        position = in_build;
        version.build = text;  // anything after it is an error
        QV_TRY(take_identifiers(text, position));
    }
    if (!text.empty()) return unexpected(text, "after", position);
    return version;
}

std::strong_ordering SemanticVersion::Identifier::operator<=>(const Identifier& other) const {
    if (is_number != other.is_number) return other.is_number <=> is_number;
    if (is_number && text.size() != other.text.size()) return text.size() <=> other.text.size();
    return text <=> other.text;
}

std::weak_ordering SemanticVersion::operator<=>(const SemanticVersion& other) const {
    const auto order = std::tie(major, minor, patch) <=> std::tie(other.major, other.minor, other.patch);
    if (order != 0) return order;
    if (pre_release.empty() || other.pre_release.empty())
        return pre_release.empty() <=> other.pre_release.empty();
    return pre_release <=> other.pre_release;
}

}  // namespace qv
