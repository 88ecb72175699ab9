#include "src/catalog/releases/indexer.h"

#include <algorithm>

#include "base/text.h"
#include "base/text_parsing.h"
#include "net/on_pool.h"
#include "src/catalog/releases/indexer_answers.h"

namespace qv::catalog {

namespace {

using Candidates = Result<std::vector<ReleaseCandidate>>;

// Such a server asks many trackers in its turn.
constexpr std::chrono::seconds torznab_timeout(45);

bool is_api_key(const QueryPairs::value_type& pair) {
    return equals_ignoring_ascii_case(pair.first, "apikey");
}

Result<IndexerTarget> torznab_target(Url url, std::string_view key) {
    QueryPairs pairs = url.query_pairs();
    std::erase_if(pairs, [&](const auto& pair) {
        return is_one_of(ascii_lower(pair.first), "q", "t") || (!key.empty() && is_api_key(pair));
    });
    if (!key.empty()) pairs.emplace_back("apikey", key);

    const std::string path(without_trailing_slashes(url.path()));
    if (!ends_with_ignoring_ascii_case(path, "/api")) {
        // "/." keeps a path that begins with "//" from being read as a host.
        auto endpoint = url.join("/." + path + "/api");
        if (!endpoint) return fail("bad_indexer");
        url = *std::move(endpoint);
    }
    url.set_query_pairs(pairs);
    return IndexerTarget{IndexerTarget::Kind::torznab, url.text()};
}

net::Task<Candidates> query_torznab(ServiceClient client, Url url) {
    auto response = co_await client.get(std::move(url), torznab_timeout);
    if (!response) co_return fail("indexer_unreachable");
    const int status = response->status;
    auto body = co_await read_body(*std::move(response));
    if (!body) co_return fail("indexer_unreachable");
    co_return co_await net::on_pool(parse_torznab_answer, status, *std::move(body));
}

net::Task<Candidates> query_json_indexer(ServiceClient client, Url url) {
    auto response = co_await client.get(std::move(url));
    if (!response) co_return fail("indexer_unreachable");
    QV_CO_TRY(check_indexer_status(response->status));
    auto body = co_await read_body(*std::move(response));
    if (!body) co_return fail("indexer_not_found");
    co_return co_await net::on_pool(parse_json_indexer_answer, *std::move(body));
}

}  // namespace

Result<IndexerTarget> indexer_target(std::string_view base, std::string_view key) {
    base = trim(base);
    key = trim(key);
    if (base.empty()) return fail("no_indexer");
    auto url = parse_web_url(base);
    if (!url) return fail("bad_indexer");
    const std::string path = ascii_lower(without_trailing_slashes(url->path()));
    if (std::ranges::any_of(url->query_pairs(), is_api_key) || !key.empty() || path.contains("torznab") ||
        path.ends_with("/api")) {
        return torznab_target(*std::move(url), key);
    }
    return IndexerTarget{IndexerTarget::Kind::json, std::string(without_trailing_slashes(base))};
}

net::Task<Candidates> query_indexer(ServiceClient client, IndexerTarget target, std::string text) {
    const bool torznab = target.kind == IndexerTarget::Kind::torznab;
    const QueryPairs torznab_query{{"t", "search"}, {"q", text}};
    const QueryPairs json_query{{"search", text}, {"apikey", "null"}};
    auto url = torznab ? url_with_query(target.address, torznab_query)
                       : url_with_query(target.address + "/api/v1.0/torrents", json_query);
    if (!url) co_return fail("bad_indexer");
    if (torznab) co_return co_await query_torznab(std::move(client), *std::move(url));
    co_return co_await query_json_indexer(std::move(client), *std::move(url));
}

}  // namespace qv::catalog
