#include "src/torrent/feed/pending_item.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "engine/torrent/formats/magnet.h"
#include "src/torrent/feed/feed_dates.h"
#include "src/torrent/feed/xml_reader.h"

namespace qv::torrent {
namespace {

enum class Match { strict, loose };

bool is_magnet(std::string_view link) { return link.starts_with("magnet:"); }
bool is_web_address(std::string_view link) {
    return link.starts_with("http://") || link.starts_with("https://");
}

std::optional<std::uint64_t> parse_count(std::string_view text) {
    return parse_number<std::uint64_t>(trim(text));
}

bool looks_like_torrent_link(std::string_view link, Match match) {
    const std::string address = ascii_lower(link);
    const std::string_view path = std::string_view(address).substr(0, address.find_first_of("?#"));
    return is_web_address(address) && (path.ends_with(".torrent") || path.contains("/download") ||
                                       (match == Match::loose && address.contains("torrent")));
}

// From 40 hexadecimal or 32 base32 digits, alone or after "urn:btih:".
std::optional<std::string> normalize_info_hash(std::string_view text) {
    constexpr std::string_view urn = "urn:btih:";
    const auto is_digit = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c); };
    std::string digits = ascii_lower(trim(text));
    if (const std::size_t found = digits.find(urn); found != std::string::npos) {
        digits.erase(0, found + urn.size());
        digits.erase(std::ranges::find_if_not(digits, is_digit), digits.end());
    }
    if (!std::ranges::all_of(digits, is_digit)) return std::nullopt;
    const auto magnet = engine::Magnet::parse("magnet:?xt=urn:btih:" + digits);
    if (!magnet || !magnet->info_hash) return std::nullopt;
    return magnet->info_hash->hex();
}

}  // namespace

void PendingItem::add_attributes(std::string_view element, std::string_view attributes) {
    if (element == "link") {
        auto href = attribute_value(attributes, "href");
        if (!href) return;
        if (attribute_value(attributes, "rel") == "enclosure") {
            add_enclosure(*std::move(href), attributes);
        } else {
            links_.push_back(*std::move(href));
        }
    } else if (element == "enclosure") {
        if (auto url = attribute_value(attributes, "url")) add_enclosure(*std::move(url), attributes);
    } else if (element == "attr") {
        const auto name = attribute_value(attributes, "name");
        const auto value = attribute_value(attributes, "value");
        if (name && value) add_torznab_attribute(ascii_lower(*name), *value);
    }
}

void PendingItem::add_enclosure(std::string url, std::string_view attributes) {
    enclosures_.push_back(
        {.url = std::move(url),
         .has_torrent_type = attribute_value(attributes, "type").value_or("").contains("bittorrent"),
         .length = parse_count(attribute_value(attributes, "length").value_or(""))});
}

void PendingItem::add_torznab_attribute(std::string_view name, const std::string& value) {
    if (name == "size" && !item_.size) item_.size = parse_count(value);
    if (name == "seeders") item_.seeders = parse_count(value);
    if (name == "peers") item_.peers = parse_count(value);
    if (name == "infohash" && !raw_info_hash_) raw_info_hash_ = value;
    if (name == "magneturl" && !item_.magnet && is_magnet(value)) item_.magnet = value;
    if (name == "year") {
        item_.year = parse_number<std::int32_t>(trim(value));
        if (item_.year <= 0) item_.year.reset();
    }
}

void PendingItem::add_text(std::string_view element, std::string_view text) {
    if (element == "title") item_.title = text;
    if (element == "link") links_.emplace_back(text);
    if (element == "comments" && is_web_address(text)) item_.comments = text;
    if (is_one_of(element, "id", "guid")) guid_ = text;
    if (is_one_of(element, "magnet", "magneturi") && is_magnet(text)) item_.magnet = text;
    if (is_one_of(element, "infohash", "info_hash")) raw_info_hash_ = text;
    if (is_one_of(element, "indexer", "jackettindexer", "prowlarrindexer")) item_.indexer = text;
    if (is_one_of(element, "size", "contentlength")) {
        if (const auto size = parse_count(text)) item_.size = size;
    }
    if (is_one_of(element, "pubdate", "published") ||
        (!item_.published && is_one_of(element, "date", "updated"))) {
        if (const auto date = parse_feed_date(text)) item_.published = date;
    }
}

void PendingItem::choose_links() {
    std::ranges::stable_partition(enclosures_, &TorrentCandidate::has_torrent_type);
    for (const auto& [url, has_torrent_type, length] : enclosures_) {
        if (is_magnet(url)) {
            if (!item_.magnet) item_.magnet = url;
        } else if (!item_.torrent_url && (has_torrent_type || looks_like_torrent_link(url, Match::loose))) {
            item_.torrent_url = url;
            if (!item_.size) item_.size = length;
        }
    }
    for (const std::string& link : links_) {
        if (!item_.magnet && is_magnet(link)) item_.magnet = link;
        if (!item_.torrent_url && looks_like_torrent_link(link, Match::strict)) item_.torrent_url = link;
    }
}

std::optional<std::string> PendingItem::choose_info_hash() const {
    auto hash = raw_info_hash_ ? normalize_info_hash(*raw_info_hash_) : std::nullopt;
    if (!hash && item_.magnet) hash = normalize_info_hash(*item_.magnet);
    // 32 characters would more likely be an MD5 sum than base32.
    if (!hash && guid_ && guid_->size() == 2 * Id160::byte_count) hash = normalize_info_hash(*guid_);
    return hash;
}

FeedItem PendingItem::finish() && {
    choose_links();
    item_.info_hash = choose_info_hash();
    if (!item_.comments && guid_ && is_web_address(*guid_)) item_.comments = guid_;
    item_.title = collapse_white_space(item_.title);
    if (item_.size == 0U) item_.size.reset();
    return std::move(item_);
}

}  // namespace qv::torrent
