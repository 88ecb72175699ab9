#include "src/torrent/feed/feed_dates.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <string>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::torrent {
namespace {

// Fields are read in 32 bits, so that no sum of them overflows.
using Field = std::optional<std::int32_t>;

constexpr std::int64_t seconds_per_minute = 60;
constexpr std::int64_t seconds_per_hour = 3600;
constexpr std::int64_t seconds_per_day = 86400;
constexpr std::size_t iso_size = std::string_view("2024-01-02T03:04:05").size();

struct CivilTime {
    std::int64_t year, month, day, hour, minute, second;
};

// Two digits, or a sign and one.
Field date_two_digit_field(std::string_view text, std::size_t at) {
    return parse_number<std::int32_t>(text.substr(at, 2));
}

// The days-from-civil rule of the proleptic Gregorian calendar, whose years begin in March.
std::int64_t civil_to_unix_seconds(const CivilTime& time) {
    const std::int64_t year = time.year - (time.month < 3 ? 1 : 0);
    const std::int64_t era = (year >= 0 ? year : year - 399) / 400;
    const std::int64_t year_of_era = year - era * 400;
    const std::int64_t months_since_march = static_cast<std::uint8_t>(time.month + 9) % 12;
    const std::int64_t days = era * 146097 + year_of_era * 365 + year_of_era / 4 - year_of_era / 100 +
                              (153 * months_since_march + 2) / 5 + time.day - 719469;
    return days * seconds_per_day + time.hour * seconds_per_hour + time.minute * seconds_per_minute +
           time.second;
}

// Seconds east of UTC.
std::optional<std::int64_t> parse_zone_offset(std::string_view text) {
    const std::string zone = ascii_upper(text);
    if (is_one_of(zone, "Z", "UT", "GMT", "UTC")) return 0;
    if (zone == "MSK") return 3 * seconds_per_hour;
    if (zone.size() != 5 || (zone[0] != '+' && zone[0] != '-')) return std::nullopt;
    const Field hours = date_two_digit_field(zone, 1);
    const Field minutes = date_two_digit_field(zone, 3);
    if (!hours || !minutes) return std::nullopt;
    return (zone[0] == '-' ? -1 : 1) * (*hours * seconds_per_hour + *minutes * seconds_per_minute);
}

std::optional<std::int64_t> parse_iso_date(std::string_view text) {
    const Field year = parse_number<std::int32_t>(text.substr(0, 4));
    const Field month = date_two_digit_field(text, 5);
    const Field day = date_two_digit_field(text, 8);
    const Field hour = date_two_digit_field(text, 11);
    const Field minute = date_two_digit_field(text, 14);
    const Field second = date_two_digit_field(text, 17);
    std::string zone(text.substr(std::min(text.find_first_not_of("0123456789.", iso_size), text.size())));
    const bool has_zone = !zone.empty();
    std::erase(zone, ':');
    const auto offset = has_zone ? parse_zone_offset(zone) : 0;
    if (!year || !month || !day || !hour || !minute || !second || !offset) return std::nullopt;
    return civil_to_unix_seconds({*year, *month, *day, *hour, *minute, *second}) - *offset;
}

Field parse_month(std::string_view word) {
    constexpr std::array names{"jan", "feb", "mar", "apr", "may", "jun",
                               "jul", "aug", "sep", "oct", "nov", "dec"};
    for (std::size_t index = 0; index < names.size(); ++index) {
        if (starts_with_ignoring_ascii_case(word, names[index])) return static_cast<std::int32_t>(index + 1);
    }
    return std::nullopt;
}

std::optional<std::int64_t> parse_rfc822_date(std::string_view text) {
    text.remove_prefix(text.find(',') + 1);  // the day's name, if any
    const Field day = parse_number<std::int32_t>(take_word(text));
    const Field month = parse_month(take_word(text));
    Field year = parse_number<std::int32_t>(take_word(text));
    std::vector<std::int32_t> time;
    for (const auto piece : std::views::split(take_word(text), ':')) {
        const Field number = parse_number<std::int32_t>(std::string_view(piece.begin(), piece.end()));
        if (number) time.push_back(*number);
    }
    if (!day || !month || !year || time.size() < 2) return std::nullopt;
    if (*year <= 99) *year += 2000;
    time.resize(3);
    return civil_to_unix_seconds({*year, *month, *day, time[0], time[1], time[2]}) -
           parse_zone_offset(take_word(text)).value_or(0);
}

}  // namespace

std::optional<std::int64_t> parse_feed_date(std::string_view text) {
    text = trim(text);
    return text.size() >= iso_size && text[4] == '-' ? parse_iso_date(text) : parse_rfc822_date(text);
}

}  // namespace qv::torrent
