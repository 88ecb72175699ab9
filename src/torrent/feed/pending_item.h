// An item of a feed while it is read: what its child elements say, and which of their many ways to name a
// torrent wins. Element names come without their prefix, in lower case.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "src/torrent/feed/feed.h"

namespace qv::torrent {

class PendingItem {
public:
    void add_attributes(std::string_view element, std::string_view attributes);
    // The text is trimmed and not empty.
    void add_text(std::string_view element, std::string_view text);

    FeedItem finish() &&;

private:
    struct TorrentCandidate {
        std::string url;
        bool has_torrent_type = false;
        std::optional<std::uint64_t> length;
    };

    void add_enclosure(std::string url, std::string_view attributes);
    void add_torznab_attribute(std::string_view name, const std::string& value);
    void choose_links();
    std::optional<std::string> choose_info_hash() const;

    FeedItem item_;
    std::optional<std::string> guid_;
    std::optional<std::string> raw_info_hash_;
    std::vector<std::string> links_;
    std::vector<TorrentCandidate> enclosures_;
};

}  // namespace qv::torrent
