#include "base/time_text.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"

namespace qv {

using namespace std::chrono;

namespace {

using Clock = system_clock::time_point;
static_assert(std::is_same_v<Clock::duration, nanoseconds>);

// A point in time as whole seconds and the nanoseconds after them. The library's floor() would leave the
// clock's range at its very beginning.
struct Split {
    sys_seconds second;
    long fraction;
};
Split split(Clock time) {
    constexpr long in_a_second = 1'000'000'000;
    long second = time.time_since_epoch().count() / in_a_second;
    long fraction = time.time_since_epoch().count() % in_a_second;
    if (fraction < 0) --second, fraction += in_a_second;
    return {sys_seconds(seconds(second)), fraction};
}

// Takes exactly `count` digits off the text.
std::optional<int> take_digits(std::string_view& text, std::size_t count) {
    const std::string_view digits = text.substr(0, count);
    if (digits.size() < count || digits.find_first_not_of("0123456789") != std::string_view::npos)
        return std::nullopt;
    text.remove_prefix(count);
    return parse_number<int>(digits);
}

bool take_any_of(std::string_view& text, std::string_view characters) {
    if (text.empty() || characters.find(text.front()) == std::string_view::npos) return false;
    text.remove_prefix(1);
    return true;
}

// Takes "07:05" off the text.
std::optional<minutes> take_hours_and_minutes(std::string_view& text) {
    const auto hour = take_digits(text, 2);
    if (!hour || *hour > 23 || !take_any_of(text, ":")) return std::nullopt;
    const auto minute = take_digits(text, 2);
    if (!minute || *minute > 59) return std::nullopt;
    return hours(*hour) + minutes(*minute);
}

std::optional<sys_days> take_date(std::string_view& text) {
    const auto written_year = take_digits(text, 4);
    if (!written_year || !take_any_of(text, "-")) return std::nullopt;
    const auto written_month = take_digits(text, 2);
    if (!written_month || !take_any_of(text, "-")) return std::nullopt;
    const auto written_day = take_digits(text, 2);
    if (!written_day) return std::nullopt;
    const year_month_day date(year(*written_year), month(static_cast<unsigned>(*written_month)),
                              day(static_cast<unsigned>(*written_day)));
    if (!date.ok()) return std::nullopt;
    return sys_days(date);
}

// Takes ".25" off the text, when it is there.
std::optional<nanoseconds> take_fraction(std::string_view& text) {
    if (!take_any_of(text, ".")) return nanoseconds(0);
    const std::size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
    if (count == 0) return std::nullopt;
    std::string digits(text.substr(0, std::min<std::size_t>(count, 9)));
    digits.resize(9, '0');
    text.remove_prefix(count);
    return nanoseconds(*parse_number<int>(digits));
}

}  // namespace

std::string rfc3339(sys_seconds time) {
    const auto day = floor<days>(time);
    const year_month_day date(day);
    const hh_mm_ss clock(time - day);
    return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}Z", int(date.year()), unsigned(date.month()),
                       unsigned(date.day()), clock.hours().count(), clock.minutes().count(),
                       clock.seconds().count());
}

std::string rfc3339(Clock time) {
    const auto [second, fraction] = split(time);
    std::string text = rfc3339(second);
    text.pop_back();
    if (fraction % 1'000'000 == 0) {
        if (fraction != 0) text += fmt::format(".{:03}", fraction / 1'000'000);
    } else if (fraction % 1'000 == 0) {
        text += fmt::format(".{:06}", fraction / 1'000);
    } else {
        text += fmt::format(".{:09}", fraction);
    }
    return text += 'Z';
}

std::optional<Clock> parse_rfc3339(std::string_view text) {
    const auto date = take_date(text);
    if (!date || !take_any_of(text, "Tt ")) return std::nullopt;
    const auto clock = take_hours_and_minutes(text);
    if (!clock || !take_any_of(text, ":")) return std::nullopt;
    const auto second = take_digits(text, 2);
    if (!second || *second > 60) return std::nullopt;  // 60: a leap second
    const auto fraction = take_fraction(text);
    if (!fraction) return std::nullopt;

    minutes offset(0);
    if (!take_any_of(text, "Zz")) {
        const bool west = text.starts_with('-');
        if (!take_any_of(text, "+-")) return std::nullopt;
        const auto written = take_hours_and_minutes(text);
        if (!written) return std::nullopt;
        offset = west ? -*written : *written;
    }
    if (!text.empty()) return std::nullopt;

    const sys_seconds time = *date + *clock + seconds(*second) - offset;
    if (time <= ceil<seconds>(Clock::min())) return Clock::min();
    if (time >= floor<seconds>(Clock::max())) return Clock::max();
    return time + *fraction;
}

std::string utc_time_of_day(Clock time) {
    const auto [second, fraction] = split(std::max(time, Clock()));
    const hh_mm_ss clock(second - floor<days>(second));
    return fmt::format("{:02}:{:02}:{:02}.{:03}", clock.hours().count(), clock.minutes().count(),
                       clock.seconds().count(), fraction / 1'000'000);
}

std::string duration_text(nanoseconds duration) {
    const bool negative = duration.count() < 0;
    const auto count = negative ? 0 - static_cast<std::uint64_t>(duration.count())
                                : static_cast<std::uint64_t>(duration.count());
    std::uint64_t unit = 1;
    std::string_view name = "ns";
    int digits = 0;
    if (count >= 1'000'000'000) {
        unit = 1'000'000'000, name = "s", digits = 9;
    } else if (count >= 1'000'000) {
        unit = 1'000'000, name = "ms", digits = 6;
    } else if (count >= 1'000) {
        unit = 1'000, name = "µs", digits = 3;
    }
    std::string text = fmt::format("{}{}", negative ? "-" : "", count / unit);
    if (count % unit != 0) {
        text += fmt::format(".{:0{}}", count % unit, digits);
        text.erase(text.find_last_not_of('0') + 1);
    }
    return text.append(name);
}

}  // namespace qv
