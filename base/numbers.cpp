#include "base/numbers.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/text.h"

namespace qv {

namespace {

// The digits come from the shortest scientific form, "d.ddde±xx"; only the point is set anew, since the
// library's plain form shows more digits than needed for large numbers.
template <std::floating_point T>
std::string shortest(T value, bool with_point) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
    std::array<char, 40> buffer;
    const auto written =
        std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, std::chars_format::scientific);
    std::string_view text(buffer.data(), written.ptr);

    std::string result;
    if (text.starts_with('-')) {
        result = "-";
        text.remove_prefix(1);
    }
    const std::size_t mark = text.find('e');
    const int exponent = parse_number<int>(text.substr(mark + 1)).value();
    std::string digits(text.substr(0, 1));
    if (mark > 2) digits += text.substr(2, mark - 2);

    if (exponent < 0) {
        result += "0.";
        result.append(static_cast<std::size_t>(-exponent - 1), '0');
        return result += digits;
    }
    const std::size_t whole = static_cast<std::size_t>(exponent) + 1;
    if (digits.size() <= whole) {
        result += digits;
        result.append(whole - digits.size(), '0');
        return with_point ? result += ".0" : result;
    }
    return result.append(digits, 0, whole).append(".").append(digits, whole);
}

// Whether a well-formed number that no double can hold is too large for it, not too small.
bool is_huge(std::string_view text) {
    const std::size_t mark = text.find_first_of("eE");
    const std::string_view digits = text.substr(0, mark);
    std::int64_t exponent = 0;
    if (mark != std::string_view::npos) {
        const std::string_view written = text.substr(mark + 1);
        constexpr std::int64_t beyond = INT64_MAX / 2;
        exponent = parse_number<std::int64_t>(written).value_or(written.starts_with('-') ? -beyond : beyond);
    }
    const auto point = static_cast<std::int64_t>(std::min(digits.find('.'), digits.size()));
    const auto first = static_cast<std::int64_t>(digits.find_first_not_of("0."));
    return exponent > first - point;
}

template <class T>
std::string optional_number(const std::optional<T>& value) {
    return value ? "Some(" + shortest_decimal_with_point(*value) + ")" : "None";
}

}  // namespace

std::optional<double> parse_decimal(std::string_view text) {
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    const double sign = negative ? -1.0 : 1.0;
    if (equals_ignoring_ascii_case(text, "inf") || equals_ignoring_ascii_case(text, "infinity"))
        return sign * std::numeric_limits<double>::infinity();
    if (equals_ignoring_ascii_case(text, "nan")) return std::numeric_limits<double>::quiet_NaN();
    if (text.find_first_not_of("0123456789.eE+-") != std::string_view::npos || text.starts_with('-'))
        return std::nullopt;

    double value = 0;
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, value);
    if (error == std::errc::invalid_argument || stop != end) return std::nullopt;
    if (error == std::errc::result_out_of_range)
        value = is_huge(text) ? std::numeric_limits<double>::infinity() : 0.0;
    return sign * value;
}

std::string shortest_decimal(double value) { return shortest(value, false); }
std::string shortest_decimal(float value) { return shortest(value, false); }
std::string shortest_decimal_with_point(double value) { return shortest(value, true); }
std::string shortest_decimal_with_point(float value) { return shortest(value, true); }

std::string optional_text(std::optional<double> value) { return optional_number(value); }
std::string optional_text(std::optional<float> value) { return optional_number(value); }
std::string optional_text(std::optional<bool> value) {
    return !value ? "None" : *value ? "Some(true)" : "Some(false)";
}

}  // namespace qv
