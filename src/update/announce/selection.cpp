#include "src/update/announce/selection.h"

#include <algorithm>
#include <functional>

#include "base/numbers.h"
#include "base/text.h"
#include "base/time_text.h"
#include "src/update/announce/announce_version.h"

namespace qv::update {

namespace {

constexpr std::size_t max_examined_entries = 16;
constexpr std::size_t max_id_size = 64;
constexpr double full_rollout = 100;
constexpr std::string_view player_generation = "v2";
constexpr std::string_view desktop_platform = "windows";  // the feed's word for it, on every system

bool is_valid_id(const Json* id) {
    const auto fits = [](char c) { return (c >= 'a' && c <= 'z') || is_ascii_digit(c) || c == '-'; };
    return id != nullptr && id->is_text() && !id->text().empty() && id->text().size() <= max_id_size &&
           std::ranges::all_of(id->text(), fits);
}

bool lists(const Json* list, std::string_view name) {
    return list != nullptr && list->is_array() &&
           std::ranges::find(list->array(), Json(name)) != list->array().end();
}

// True when there is no such rule, or when its text can be parsed and `holds` for the result.
template <class Parse, class Holds>
bool meets_limit(const Json* rule, Parse parse, Holds holds) {
    if (rule == nullptr) return true;
    if (!rule->is_text()) return false;
    const auto limit = parse(rule->text());
    return limit && holds(*limit);
}

bool is_in_version_range(const Json& audience, std::string_view version) {
    const SemanticVersion current = parse_announce_version(version).value_or(SemanticVersion());
    return meets_limit(audience.find("minVersion"), parse_announce_version,
                       [&](const SemanticVersion& min) { return current >= min; }) &&
           meets_limit(audience.find("maxVersion"), parse_announce_version,
                       [&](const SemanticVersion& max) { return current <= max; });
}

bool is_in_time_window(const Json& audience, std::chrono::sys_seconds now) {
    return meets_limit(audience.find("from"), parse_announce_time, [&](auto from) { return now >= from; }) &&
           meets_limit(audience.find("until"), parse_announce_time, [&](auto until) { return now < until; });
}

bool is_in_rollout(const Json& audience, double draw) {
    const Json* rule = audience.find("rollout");
    if (rule == nullptr) return true;
    const auto percent = rule->as_f64();
    return percent && *percent <= full_rollout && draw < *percent;
}

std::int64_t priority_of(const Json& item) {
    const Json* priority = item.find("priority");
    return priority == nullptr ? 0 : priority->as_i64().value_or(0);
}

std::optional<int> date_two_digit_field(std::string_view text, std::size_t position) {
    const std::string_view digits = text.substr(position, 2);
    return std::ranges::all_of(digits, is_ascii_digit) ? parse_number<int>(digits) : std::nullopt;
}

// Takes "+01:30" off the end of the text, when it is there.
std::optional<std::chrono::minutes> take_zone_offset(std::string_view& text) {
    constexpr std::size_t zone_size = std::string_view("+01:30").size();
    if (text.size() < zone_size) return std::nullopt;
    const std::string_view zone = text.substr(text.size() - zone_size);
    const auto hours = date_two_digit_field(zone, 1);
    const auto minutes = date_two_digit_field(zone, 4);
    if ((zone[0] != '+' && zone[0] != '-') || !hours || zone[3] != ':' || !minutes) return std::nullopt;
    text.remove_suffix(zone_size);
    const auto offset = std::chrono::hours(*hours) + std::chrono::minutes(*minutes);
    return zone[0] == '-' ? -offset : offset;
}

}  // namespace

Json AnnouncementView::into_json() && {
    return JsonObject{{"serial", serial},
                      {"base", std::move(base)},
                      {"entries", std::move(entries)},
                      {"devOrigin", nullptr},
                      {"refused", refused}};
}

AnnouncementView parse_announcement_entries(const VerifiedFeed& feed, std::string feed_address,
                                            const AudienceContext& context) {
    AnnouncementView view{.serial = feed.serial, .base = std::move(feed_address)};
    const JsonArray& entries = feed.entries();
    for (std::size_t index = 0; index < std::min(entries.size(), max_examined_entries); ++index) {
        if (announcement_item_matches(entries[index], context)) view.entries.push_back(entries[index]);
    }
    std::ranges::stable_sort(view.entries, std::greater(), priority_of);
    return view;
}

bool announcement_item_matches(const Json& item, const AudienceContext& context) {
    const Json* audience = item.find("for");
    if (!is_valid_id(item.find("id")) || audience == nullptr) return false;
    const Json* platforms = audience->find("platform");
    // "notIfInstalled" names either this player, which is installed, or a product that it cannot look for.
    return lists(audience->find("player"), player_generation) &&
           (platforms == nullptr || lists(platforms, desktop_platform)) &&
           is_in_version_range(*audience, context.version) && is_in_time_window(*audience, context.now) &&
           is_in_rollout(*audience, context.draw) && audience->find("notIfInstalled") == nullptr;
}

std::optional<std::chrono::sys_seconds> parse_announce_time(std::string_view text) {
    const auto offset = take_zone_offset(text);
    const auto time = offset ? parse_rfc3339(std::string(text) + 'Z') : parse_rfc3339(text);
    if (!time) return std::nullopt;
    return std::chrono::floor<std::chrono::seconds>(*time) - offset.value_or(std::chrono::minutes(0));
}

}  // namespace qv::update
