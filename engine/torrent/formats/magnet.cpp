#include "engine/torrent/formats/magnet.h"

#include <cstdint>
#include <ranges>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/url.h"

namespace qv::engine {
namespace {

constexpr std::string_view v1_prefix = "urn:btih:";
constexpr std::string_view v2_prefix = "urn:btmh:";
// A short range such as "0-4000000000" must not fill the memory.
constexpr std::size_t max_selected_files = 1'000'000;

// RFC 4648, in either case.
std::optional<Id160> id_from_base32(std::string_view text) {
    constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
    constexpr unsigned bits_per_digit = 5;
    if (text.size() != Id160::bit_count / bits_per_digit) return std::nullopt;
    Id160 id;
    unsigned next_bit = 0;
    for (const char digit : ascii_upper(text)) {
        const std::size_t value = alphabet.find(digit);
        if (value == std::string_view::npos) return std::nullopt;
        for (unsigned bit = bits_per_digit; bit-- > 0;) id.set_bit(next_bit++, ((value >> bit) & 1) != 0);
    }
    return id;
}

Result<Id160> parse_info_hash(std::string_view text) {
    if (const auto id = Id160::from_hex(text)) return *id;
    if (const auto id = id_from_base32(text)) return *id;
    return fail("the info hash is neither 40 hexadecimal nor 32 base32 digits", ErrorKind::invalid_input);
}

// Adds "0,2,4-6" to the selection. An item that is no number or range is skipped.
Result<> add_selection(std::string_view list, std::optional<std::vector<std::size_t>>& selection) {
    for (const auto part : std::views::split(list, ',')) {
        const std::string_view item(part.begin(), part.end());
        const std::size_t dash = item.find('-');
        const auto first = parse_number<std::uint32_t>(item.substr(0, dash));
        const auto last =
            dash == std::string_view::npos ? first : parse_number<std::uint32_t>(item.substr(dash + 1));
        if (!first || !last || *last < *first) continue;
        if (!selection) selection.emplace();
        if (selection->size() + (*last - *first) >= max_selected_files) {
            return fail("the link selects too many files", ErrorKind::too_large);
        }
        for (std::size_t index = *first; index <= *last; ++index) selection->push_back(index);
    }
    return {};
}

}  // namespace

Result<Magnet> Magnet::parse(std::string_view text) {
    Magnet magnet{.info_hash = Id160::from_hex(text)};
    if (magnet.info_hash) return magnet;

    QV_TRY(const Url url, Url::parse(text));
    if (url.scheme() != "magnet") return fail("expected scheme magnet", ErrorKind::invalid_input);
    bool has_v2_hash = false;
    for (auto& [key, value] : url.query_pairs()) {
        if (key == "xt" && starts_with_ignoring_ascii_case(value, v1_prefix)) {
            QV_TRY(magnet.info_hash, parse_info_hash(std::string_view(value).substr(v1_prefix.size())));
        } else if (key == "xt" && starts_with_ignoring_ascii_case(value, v2_prefix)) {
            has_v2_hash = true;
        } else if (key == "dn" && !value.empty()) {
            magnet.name = std::move(value);
        } else if (key == "tr") {
            magnet.trackers.push_back(std::move(value));
        } else if (key == "so") {
            QV_TRY(add_selection(value, magnet.select_only));
        }
    }
    if (!magnet.info_hash && !has_v2_hash) return fail("the link has no info hash", ErrorKind::invalid_input);
    return magnet;
}

std::string Magnet::text() const {
    std::string link = "magnet:?";
    if (info_hash) link += "xt=" + std::string(v1_prefix) + info_hash->hex();
    if (name) link += "&dn=" + percent_encode(*name);
    for (const std::string& tracker : trackers) link += "&tr=" + percent_encode(tracker);
    if (select_only) {
        std::string_view separator = "&so=";
        for (const std::size_t index : *select_only) {
            link += std::string(std::exchange(separator, ",")) + std::to_string(index);
        }
    }
    return link;
}

}  // namespace qv::engine
