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

Result<std::string> take_identifiers(std::string_view& rest, std::string_view position) {
    const std::string_view start = rest;
    do {
        const std::string_view identifier =
            take_while(rest, [](char c) { return is_ascii_digit(c) || is_ascii_letter(c) || c == '-'; });
        if (identifier.empty()) return fail(fmt::format("empty identifier segment in {}", position));
        if (position == in_pre_release && is_numeric(identifier) && has_leading_zero(identifier)) {
            return fail(fmt::format("invalid leading zero in {}", position));
        }
    } while (take_prefix(rest, "."));
    return std::string(start.substr(0, start.size() - rest.size()));
}

std::weak_ordering compare_identifiers(std::string_view a, std::string_view b) {
    if (is_numeric(a) != is_numeric(b)) return is_numeric(b) <=> is_numeric(a);
    if (is_numeric(a) && a.size() != b.size()) return a.size() <=> b.size();
    return a <=> b;
}

std::weak_ordering compare_pre_releases(std::string_view a, std::string_view b) {
    if (a.empty() || b.empty()) return a.empty() <=> b.empty();
    const auto is_no_dot = [](char c) { return c != '.'; };
    do {
        const auto order = compare_identifiers(take_while(a, is_no_dot), take_while(b, is_no_dot));
        if (order != 0) return order;
        take_prefix(a, ".");
        take_prefix(b, ".");
    } while (!a.empty() && !b.empty());
    return a.size() <=> b.size();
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
        QV_TRY(version.build, take_identifiers(text, position));
    }
    if (!text.empty()) return unexpected(text, "after", position);
    return version;
}

std::weak_ordering SemanticVersion::operator<=>(const SemanticVersion& other) const {
    const auto order = std::tie(major, minor, patch) <=> std::tie(other.major, other.minor, other.patch);
    if (order != 0) return order;
    return compare_pre_releases(pre_release, other.pre_release);
}

}  // namespace qv
