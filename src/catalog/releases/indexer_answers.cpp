#include "src/catalog/releases/indexer_answers.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/time_text.h"
#include "src/catalog/releases/title_rules.h"
#include "src/catalog/service_client.h"
#include "src/torrent/feed/feed.h"

namespace qv::catalog {

namespace {

// Far above any real one. What is read out of a title takes many times its size.
constexpr std::size_t max_title_size = 4096;

// --- JSON indexers --------------------------------------------------------------------------------

struct IndexerRow {
    std::string title;
    std::string url;
    std::string tracker;
    std::uint64_t size = 0;
    std::int64_t seeders = 0;
    std::int64_t peers = 0;
    std::string magnet;
    std::string name;
    std::string original_name;
    std::int32_t year = 0;
    std::string video_type;
    std::int64_t quality = 0;
    std::vector<std::string> voices;
    std::vector<std::int32_t> seasons;
    std::string created;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&IndexerRow::title>("title", json_may_miss),
        json_field<&IndexerRow::url>("url", json_may_miss),
        json_field<&IndexerRow::tracker>("tracker", json_may_miss),
        json_field<&IndexerRow::size>("size", json_may_miss),
        json_field<&IndexerRow::seeders>("sid", json_may_miss),
        json_field<&IndexerRow::peers>("pir", json_may_miss),
        json_field<&IndexerRow::magnet>("magnet", json_may_miss),
        json_field<&IndexerRow::name>("name", json_may_miss),
        json_field<&IndexerRow::original_name>("originalname", json_may_miss),
        json_field<&IndexerRow::year>("relased", json_may_miss),  // as the indexers spell it
        json_field<&IndexerRow::video_type>("videotype", json_may_miss),
        json_field<&IndexerRow::quality>("quality", json_may_miss),
        json_field<&IndexerRow::voices>("voices", json_may_miss),
        json_field<&IndexerRow::seasons>("seasons", json_may_miss),
        json_field<&IndexerRow::created>("createTime", json_may_miss),
    };
};

bool is_release(const IndexerRow& row) {
    const std::size_t title_size = std::max({row.title.size(), row.name.size(), row.original_name.size()});
    return !row.magnet.empty() && title_size <= max_title_size;
}

ReleaseCandidate release_from_row(IndexerRow row) {
    ReleaseCandidate candidate{.release{.title = std::move(row.title),
                                        .tracker = std::move(row.tracker),
                                        .size = row.size,
                                        .seeders = row.seeders,
                                        .peers = row.peers,
                                        .quality = row.quality,
                                        .video_type = std::move(row.video_type),
                                        .voices = std::move(row.voices),
                                        .seasons = std::move(row.seasons),
                                        .magnet = std::move(row.magnet),
                                        .created = std::move(row.created),
                                        .url = std::move(row.url)}};
    for (const std::string* name : {&row.name, &row.original_name}) {
        if (!name->empty()) candidate.titles.push_back({*name, {name->size()}});
    }
    if (row.year > 0) candidate.years.push_back(row.year);
    return candidate;
}

// --- Torznab --------------------------------------------------------------------------------------

// Fails for <error code="100" description="…"/>.
Result<> check_error_document(std::string_view text) {
    constexpr std::string_view code_attribute = "code=";
    text = trim_start(text);
    if (text.starts_with("<?xml") && text.contains("?>")) text = trim_start(text.substr(text.find("?>") + 2));
    if (!text.starts_with("<error")) return {};

    text = text.substr(0, text.find('>'));
    if (!text.contains(code_attribute)) return fail("indexer_error");
    text.remove_prefix(text.find(code_attribute) + code_attribute.size());
    text.remove_prefix(std::min(text.find_first_not_of("\"'"), text.size()));
    const auto code = parse_number<std::uint32_t>(text.substr(0, text.find_first_not_of("0123456789")));
    const bool about_account = code >= 100u && code <= 102u;
    return fail(about_account ? "indexer_key" : "indexer_error");
}

std::string publication_time(std::int64_t unix_time) {
    return rfc3339(std::chrono::sys_seconds(std::chrono::seconds(unix_time)));
}

// The item's own link keeps its trackers, unless it is the link of another torrent.
std::string magnet_of(const torrent::FeedItem& item) {
    std::string magnet = item.magnet.value_or("");
    if (!item.info_hash || ascii_lower(magnet).contains(*item.info_hash)) return magnet;
    return "magnet:?xt=urn:btih:" + *item.info_hash;
}

std::int64_t count_of(std::optional<std::uint64_t> count) {
    return static_cast<std::int64_t>(std::min<std::uint64_t>(count.value_or(0), INT64_MAX));
}

std::optional<ReleaseCandidate> release_from_feed_item(const torrent::FeedItem& item) {
    std::string magnet = magnet_of(item);
    std::string torrent = item.torrent_url.value_or("");
    if ((magnet.empty() && torrent.empty()) || item.title.size() > max_title_size) return std::nullopt;
    TitleFacts facts = read_release_title(item.title);
    if (item.year) facts.years.push_back(*item.year);
    return ReleaseCandidate{.release{.title = item.title,
                                     .tracker = item.indexer.value_or(""),
                                     .size = item.size.value_or(0),
                                     .seeders = count_of(item.seeders),
                                     .peers = count_of(item.peers),
                                     .quality = facts.quality,
                                     .video_type = std::move(facts.video_type),
                                     .seasons = std::move(facts.seasons),
                                     .magnet = std::move(magnet),
                                     .torrent = std::move(torrent),
                                     .created = item.published ? publication_time(*item.published) : "",
                                     .url = item.comments.value_or("")},
                            .titles = std::move(facts.titles),
                            .years = std::move(facts.years)};
}

}  // namespace

Result<> check_indexer_status(int status) {
    if (is_success(status)) return {};
    if (status == 401 || status == 403) return fail("indexer_key");
    if (status == 404) return fail("indexer_not_found");
    return fail(fmt::format("indexer_http_{}", status));
}

Result<std::vector<ReleaseCandidate>> parse_json_indexer_answer(const Bytes& body) {
    auto rows = parse_json_body(body);
    if (!rows || !rows->is_array()) return fail("indexer_not_found");
    std::vector<ReleaseCandidate> candidates;
    for (Json& value : rows->array()) {
        auto row = from_json<IndexerRow>(std::move(value));
        if (row && is_release(*row)) candidates.push_back(release_from_row(*std::move(row)));
    }
    return candidates;
}

Result<std::vector<ReleaseCandidate>> parse_torznab_answer(int status, const Bytes& body) {
    const std::string text = torrent::decode_feed_body(body);
    QV_TRY(check_error_document(text));
    QV_TRY(check_indexer_status(status));
    if (std::cmp_greater(std::ranges::count(text, '<'), max_answer_values)) return fail("indexer_not_found");
    const auto feed = torrent::parse_torrent_feed(text);
    if (!feed) return fail("indexer_not_found");
    std::vector<ReleaseCandidate> candidates;
    for (const torrent::FeedItem& item : feed->items) {
        if (auto candidate = release_from_feed_item(item)) candidates.push_back(*std::move(candidate));
    }
    return candidates;
}

}  // namespace qv::catalog
