// Torrent feeds: RSS 2.0, RSS 1.0, Atom, and the Torznab answers of indexers.
//
//     QV_TRY(const FeedPage page, parse_torrent_feed(decode_feed_body(bytes)));
//
// Both take time in proportion to their input, which for a large feed is work for the blocking pool.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/json_record.h"
#include "base/result.h"

namespace qv::torrent {

struct FeedItem {
    std::string title;                     // with single blanks between its words
    std::optional<std::string> info_hash;  // 40 lower-case hexadecimal digits
    std::optional<std::string> magnet;
    std::optional<std::string> torrent_url;
    std::optional<std::uint64_t> size;      // in bytes; never 0
    std::optional<std::int64_t> published;  // in seconds since 1970

    // From indexers, for the catalogue; not part of the JSON form.
    std::optional<std::uint64_t> seeders;
    std::optional<std::uint64_t> peers;
    std::optional<std::string> comments;  // the http or https address of the item's page
    std::optional<std::string> indexer;
    std::optional<std::int32_t> year;

    bool operator==(const FeedItem&) const = default;
    static constexpr JsonField json[] = {
        json_field<&FeedItem::title>("title"),   json_field<&FeedItem::info_hash>("info_hash"),
        json_field<&FeedItem::magnet>("magnet"), json_field<&FeedItem::torrent_url>("torrent_url"),
        json_field<&FeedItem::size>("size"),     json_field<&FeedItem::published>("published"),
    };
};

struct FeedPage {
    std::optional<std::string> title;
    std::vector<FeedItem> items;

    static constexpr JsonField json[] = {
        json_field<&FeedPage::title>("title"),
        json_field<&FeedPage::items>("items"),
    };
};

// Valid UTF-8 is taken as that; other bytes are read in the encoding that the XML declaration names.
std::string decode_feed_body(ByteView body);

// Fails with "not_feed" unless the first element is a feed's. After that, a document that breaks off or is
// malformed yields the items that were complete.
Result<FeedPage> parse_torrent_feed(std::string_view text);

}  // namespace qv::torrent
