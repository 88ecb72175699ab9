#include "base/time_text.h"

#include <gtest/gtest.h>

using namespace qv;
using namespace std::chrono_literals;
using Clock = std::chrono::system_clock::time_point;

TEST(TimeText, WritesAndReadsDates) {
    const std::pair<std::string_view, std::chrono::nanoseconds> cases[] = {
        {"1970-01-01T00:00:00Z", 0s},
        {"2024-02-29T23:59:59.500Z", 1709251199500ms},
        {"2024-02-29T23:59:59.000001Z", 1709251199000001us},
        {"2024-02-29T23:59:59.123456789Z", 1709251199123456789ns},
        {"1969-12-31T23:59:59.999Z", -1ms},
    };
    for (const auto& [text, time] : cases) {
        EXPECT_EQ(rfc3339(Clock(time)), text);
        EXPECT_EQ(parse_rfc3339(text), Clock(time)) << text;
    }
    for (Clock time : {Clock::min(), Clock::max()}) EXPECT_EQ(parse_rfc3339(rfc3339(time)), time);
}

TEST(TimeText, ReadsOtherFormsOfADate) {
    const Clock time(1709251199s);
    for (std::string_view text :
         {"2024-03-01T05:29:59+05:30", "2024-02-29t13:59:59-10:00", "2024-02-29 23:59:59z",
          "2024-02-29T23:59:59.0000000009Z", "2024-02-29T23:59:59-00:00"})
        EXPECT_EQ(parse_rfc3339(text), time) << text;
    EXPECT_EQ(parse_rfc3339("2016-12-31T23:59:60Z"), parse_rfc3339("2017-01-01T00:00:00Z"));
    EXPECT_EQ(parse_rfc3339("9999-12-31T23:59:59Z"), Clock::max());
    EXPECT_EQ(parse_rfc3339("0001-01-01T00:00:00Z"), Clock::min());

    for (std::string_view text :
         {"", "2023-02-29T00:00:00Z", "2024-13-01T00:00:00Z", "2024-01-01T24:00:00Z", "2024-01-01T00:60:00Z",
          "2024-01-01T00:00:61Z", "2024-01-01T00:00:00", "2024-01-01T00:00:00.Z", "2024-01-01T00:00:00+0100",
          "2024-01-01T00:00:00Zx", "2024-1-01T00:00:00Z", "2024-01-01", "+024-01-01T00:00:00Z"})
        EXPECT_EQ(parse_rfc3339(text), std::nullopt) << text;
}

TEST(TimeText, WritesTimesOfDayAndSpans) {
    EXPECT_EQ(utc_time_of_day(Clock(24h + 7h + 5min + 9s + 42ms + 999us)), "07:05:09.042");
    EXPECT_EQ(utc_time_of_day(Clock(-1ms)), "00:00:00.000");

    const std::pair<std::chrono::nanoseconds, std::string_view> cases[] = {
        {10s, "10s"},       {1500ms, "1.5s"},
        {250ms, "250ms"},   {1050us, "1.05ms"},
        {1200ns, "1.2µs"},  {7ns, "7ns"},
        {0s, "0ns"},        {90min, "5400s"},
        {-1500ms, "-1.5s"}, {std::chrono::nanoseconds::min(), "-9223372036.854775808s"},
    };
    for (const auto& [span, text] : cases) EXPECT_EQ(duration_text(span), text);
}
