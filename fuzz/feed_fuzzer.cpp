// The input is the body of a feed. Cutting it off loses items at the end, and changes none.
#include <algorithm>

#include "base/text.h"
#include "fuzz/fuzz_target.h"
#include "src/torrent/feed/feed.h"

namespace qv::fuzz {

void run(std::string_view input) {
    const std::string text = torrent::decode_feed_body(input);
    QV_ASSERT(is_valid_utf8(text));
    const auto whole = torrent::parse_torrent_feed(text);
    const auto half = torrent::parse_torrent_feed(first_bytes(text, text.size() / 2));
    if (!half) return;
    QV_ASSERT(whole && std::ranges::mismatch(half->items, whole->items).in1 == half->items.end());
    for (const torrent::FeedItem& item : whole->items) {
        QV_ASSERT(is_valid_utf8(item.title) && (!item.info_hash || item.info_hash->size() == 40));
    }
}

}  // namespace qv::fuzz
