#include "host/cookie.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::host {
namespace {

constexpr std::size_t max_cookie_size = 4096;
constexpr std::int64_t max_age_seconds = std::int64_t{1} << 40;  // keeps the sum from overflowing

// The number that a token begins with, when it has that many digits.
std::optional<int> leading_number(std::string_view token, std::size_t min_digits, std::size_t max_digits) {
    const std::string_view digits = token.substr(0, token.find_first_not_of("0123456789"));
    if (digits.size() < min_digits || digits.size() > max_digits) return std::nullopt;
    return parse_number<int>(digits);
}

std::optional<std::chrono::seconds> time_of(std::string_view token) {
    int seconds = 0;
    for (const int limit : {24, 60, 60}) {
        const auto field = leading_number(take_until(token, ':'), 1, 2);
        if (!field || *field >= limit) return std::nullopt;
        seconds = seconds * 60 + *field;
    }
    return std::chrono::seconds(seconds);
}

std::optional<int> month_of(std::string_view token) {
    static constexpr std::array<std::string_view, 12> names{"jan", "feb", "mar", "apr", "may", "jun",
                                                            "jul", "aug", "sep", "oct", "nov", "dec"};
    const auto found = std::ranges::find(names, ascii_lower(token.substr(0, 3)));
    if (found == names.end()) return std::nullopt;
    return static_cast<int>(found - names.begin()) + 1;
}

// Section 5.1.1: the fields are recognised by their form, in any order.
std::optional<std::int64_t> parse_cookie_date(std::string_view text) {
    std::string spaced(text);
    std::ranges::replace_if(
        spaced, [](char c) { return !is_ascii_letter(c) && !is_ascii_digit(c) && c != ':'; }, ' ');
    std::optional<std::chrono::seconds> time;
    std::optional<int> day, month, year;
    for (std::string_view rest = spaced; !rest.empty();) {
        const std::string_view token = take_until(rest, ' ');
        if (!time && (time = time_of(token))) continue;
        if (!day && (day = leading_number(token, 1, 2))) continue;
        if (!month && (month = month_of(token))) continue;
        if (!year) year = leading_number(token, 2, 4);
    }
    if (!time || !day || !month || !year) return std::nullopt;
    if (*year < 100) *year += *year < 70 ? 2000 : 1900;
    const auto date = std::chrono::year(*year) / *month / *day;
    if (!date.ok() || *year < 1601) return std::nullopt;
    return std::chrono::milliseconds((std::chrono::sys_days(date) + *time).time_since_epoch()).count();
}

// Section 5.1.3.
bool domain_matches(const Url& url, const std::string& domain) {
    return url.host() == domain || (!url.address() && url.host().ends_with("." + domain));
}

// Section 5.1.4.
std::string default_path(const Url& url) {
    const std::string_view folder = url.path().substr(0, url.path().rfind('/'));
    return std::string(folder.empty() ? "/" : folder);
}

bool path_matches(std::string_view path, std::string_view cookie_path) {
    return path.starts_with(cookie_path) && (path.size() == cookie_path.size() ||
                                             cookie_path.ends_with('/') || path[cookie_path.size()] == '/');
}

bool is_control(char c) { return (static_cast<unsigned char>(c) < 0x20 && c != '\t') || c == 0x7f; }

}  // namespace

bool Cookie::is_sent_to(const Url& url) const {
    return (host_only ? url.host() == domain : domain_matches(url, domain)) &&
           path_matches(url.path(), path) && (!secure || url.scheme() == "https");
}

std::optional<Cookie> parse_set_cookie(std::string_view header, const Url& url, std::int64_t now) {
    if (header.size() > max_cookie_size || !is_valid_utf8(header) ||
        std::ranges::any_of(header, is_control)) {
        return std::nullopt;
    }
    std::string_view pair = take_until(header, ';');
    if (!pair.contains('=')) return std::nullopt;
    Cookie cookie{
        .name = std::string(trim(take_until(pair, '='))), .path = default_path(url), .created = now};
    cookie.value = trim(pair);
    if (cookie.name.empty()) return std::nullopt;

    std::optional<std::int64_t> max_age;
    while (!header.empty()) {
        std::string_view value = take_until(header, ';');
        const std::string attribute = ascii_lower(trim(take_until(value, '=')));
        value = trim(value);
        if (attribute == "secure") {
            cookie.secure = true;
        } else if (attribute == "path") {
            cookie.path = value.starts_with('/') ? std::string(value) : default_path(url);
        } else if (attribute == "domain" && !value.empty()) {
            cookie.domain = ascii_lower(value.substr(value.starts_with('.') ? 1 : 0));
            cookie.host_only = false;
        } else if (attribute == "expires") {
            if (const auto date = parse_cookie_date(value)) cookie.expires = date;
        } else if (attribute == "max-age") {
            if (const auto seconds = parse_number<std::int64_t>(value)) max_age = seconds;
        }
    }
    if (max_age) cookie.expires = now + std::clamp<std::int64_t>(*max_age, 0, max_age_seconds) * 1000;
    if (cookie.path.size() > max_cookie_size) return std::nullopt;  // the address's own may be that long
    if (cookie.host_only) {
        cookie.domain = url.host();
        return cookie;
    }
    const std::size_t dot = cookie.domain.find('.');
    const bool has_two_labels = dot != std::string::npos && dot + 1 < cookie.domain.size();
    if (!has_two_labels || !domain_matches(url, cookie.domain)) return std::nullopt;
    return cookie;
}

}  // namespace qv::host
