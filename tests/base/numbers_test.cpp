#include "base/numbers.h"

#include <cstdint>

#include <gtest/gtest.h>

using namespace qv;

TEST(Numbers, ReadsWholeNumbersStrictly) {
    EXPECT_EQ(parse_number<std::uint8_t>("+255"), 255);
    EXPECT_EQ(parse_number<int>("007"), 7);
    EXPECT_EQ(parse_number<std::int64_t>("-9223372036854775808"), INT64_MIN);
    EXPECT_EQ(parse_number<std::uint64_t>("18446744073709551615"), UINT64_MAX);
    for (std::string_view text :
         {"", "+", "-", "++1", "+-1", "-+1", " 1", "1 ", "1.0", "0x1", "1e3", "2147483648"})
        EXPECT_EQ(parse_number<int>(text), std::nullopt) << text;
    for (std::string_view text : {"256", "-1", "-0"})
        EXPECT_EQ(parse_number<std::uint8_t>(text), std::nullopt) << text;
}

TEST(Numbers, ReadsDecimals) {
    const double infinity = std::numeric_limits<double>::infinity();
    const std::pair<std::string_view, double> cases[] = {
        {"1", 1},
        {"+1.5", 1.5},
        {"-.5", -0.5},
        {"5.", 5},
        {"1e3", 1000},
        {"1E-2", 0.01},
        {"1e+2", 100},
        {"0.1", 0.1},
        {"inf", infinity},
        {"-INFINITY", -infinity},
        {"1e999", infinity},
        {"-1e99999999999999999999", -infinity},
        {"1e-999", 0},
        {"0e999", 0},
        {"0.0001e-99999999999999999999", 0},
        {"4.9e-324", 4.9e-324},
    };
    for (const auto& [text, value] : cases) EXPECT_EQ(parse_decimal(text), value) << text;
    EXPECT_TRUE(std::isnan(parse_decimal("NaN").value()));
    EXPECT_EQ(parse_decimal("1" + std::string(400, '0')), infinity);
    EXPECT_EQ(parse_decimal("0." + std::string(400, '0') + "1"), 0);
    for (std::string_view text :
         {"", "+", ".", "1,5", " 1", "1 ", "1e", "e5", "0x10", "1.2.3", "--1", "+-1", "nan(1)", "in", "1f"})
        EXPECT_EQ(parse_decimal(text), std::nullopt) << text;
}

TEST(Numbers, ConvertsWithoutSurprises) {
    EXPECT_EQ(to_integer<int>(-1.9), -1);
    EXPECT_EQ(to_integer<std::uint8_t>(255.9), 255);
    EXPECT_EQ(to_integer<std::uint8_t>(-0.9), 0);
    EXPECT_EQ(to_integer<std::int64_t>(9223372036854775808.0), INT64_MAX);
    EXPECT_EQ(to_integer<std::int64_t>(9223372036854774784.0), 9223372036854774784);
    EXPECT_EQ(to_integer<std::uint64_t>(1e300), UINT64_MAX);
    EXPECT_EQ(to_integer<int>(-INFINITY), INT32_MIN);
    EXPECT_EQ(to_integer<int>(NAN), 0);
    EXPECT_EQ(round_to_integer<int>(2.5), 3);
    EXPECT_EQ(round_to_integer<int>(-2.5), -3);
    EXPECT_EQ(round_to_integer<int>(0.49999999999999994), 0);

    EXPECT_EQ(clamp_number(7, 1, 5), 5);
    EXPECT_EQ(clamp_number(0.5, 1, 5), 1);
    EXPECT_EQ(clamp_number(7, 9, 5), 5);
    EXPECT_TRUE(std::isnan(clamp_number(std::nan(""), 0, 1)));
}

TEST(Numbers, WritesTheFewestDigits) {
    const std::pair<double, std::string_view> cases[] = {
        {0, "0"},
        {-0.0, "-0"},
        {5, "5"},
        {1200, "1200"},
        {0.1, "0.1"},
        {-12.25, "-12.25"},
        {1e23, "100000000000000000000000"},
        {9007199254740993, "9007199254740992"},
        {1.5e-7, "0.00000015"},
        {NAN, "NaN"},
        {-INFINITY, "-inf"},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(shortest_decimal(value), text);
    EXPECT_EQ(shortest_decimal(0.1f), "0.1");
    EXPECT_EQ(shortest_decimal_with_point(203.0), "203.0");
    EXPECT_EQ(shortest_decimal_with_point(1e20), "100000000000000000000.0");
    EXPECT_EQ(shortest_decimal_with_point(0.25), "0.25");
    EXPECT_EQ(shortest_decimal_with_point(INFINITY), "inf");

    EXPECT_EQ(optional_text(std::optional(203.0f)), "Some(203.0)");
    EXPECT_EQ(optional_text(std::optional(7)), "Some(7)");
    EXPECT_EQ(optional_text(std::optional(false)), "Some(false)");
    EXPECT_EQ(optional_text(std::optional<double>()), "None");
}
