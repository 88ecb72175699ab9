// Numbers read from text, written as text and converted without surprises. No locale is ever asked.
#pragma once

#include <charconv>
#include <cmath>
#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

namespace qv {

// Reads a whole text as a decimal integer: digits, with one "+" allowed in front, and one "-" when T is
// signed. Nothing for anything else: "", "+", " 5", "5 ", "0x5", "1.0", or a number that T cannot hold.
//     parse_number<std::uint16_t>("+8080")  -> 8080
template <std::integral T>
std::optional<T> parse_number(std::string_view text) {
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-')) return std::nullopt;
    }
    T value{};
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, value);
    if (error != std::errc{} || stop != end) return std::nullopt;
    return value;
}

// Reads a whole text as a decimal number: a sign, digits with a point before, among or after them, an
// exponent ("-1.5e3", ".5", "5."). Too large returns an infinity, too small returns 0. "inf", "infinity" and
// "nan" in any case are numbers too, so test with std::isfinite where they would do harm. Nothing for
// anything else: white space, hexadecimal, a comma.
std::optional<double> parse_decimal(std::string_view text);

// The number without its fraction. Beyond T's range it becomes T's nearest end; NaN becomes 0.
template <std::integral T>
constexpr T to_integer(double value) {
    using Limits = std::numeric_limits<T>;
    // The first value above T's range is a power of two, so a double holds it exactly.
    constexpr T half_of_it = Limits::max() / 2 + 1;
    constexpr double above = 2.0 * static_cast<double>(half_of_it);
    if (value != value) return 0;
    if (value >= above) return Limits::max();
    if (value <= static_cast<double>(Limits::min())) return Limits::min();
    return static_cast<T>(value);
}

// The nearest whole number, halves away from zero (2.5 becomes 3, -2.5 becomes -3); ends as in to_integer.
template <std::integral T>
T round_to_integer(double value) {
    return to_integer<T>(std::round(value));
}

// The value held between two limits. When the limits are in the wrong order, `high` wins; NaN stays NaN.
template <class T>
constexpr T clamp_number(T value, std::type_identity_t<T> low, std::type_identity_t<T> high) {
    if (value < low) value = low;
    if (value > high) value = high;
    return value;
}

// The fewest digits that read back to the same number, never with an exponent: "0.1", "5", "-0", "NaN",
// "inf", "-inf". A float has its own, shorter digits: do not widen it first.
std::string shortest_decimal(double value);
std::string shortest_decimal(float value);

// The same with at least one digit after the point: "5.0".
std::string shortest_decimal_with_point(double value);
std::string shortest_decimal_with_point(float value);

// How log lines write a value that may be missing: "Some(203.0)", "Some(5)", "Some(true)" or "None".
std::string optional_text(std::optional<double> value);
std::string optional_text(std::optional<float> value);
std::string optional_text(std::optional<bool> value);
template <std::integral T>
std::string optional_text(std::optional<T> value) {
    return value ? "Some(" + std::to_string(*value) + ")" : "None";
}

}  // namespace qv
