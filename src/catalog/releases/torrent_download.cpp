#include "src/catalog/releases/torrent_download.h"

#include "base/text.h"
#include "net/on_pool.h"
#include "src/catalog/releases/indexer_answers.h"
#include "src/torrent/dirs/kept_metainfo.h"

namespace qv::catalog {

namespace {

constexpr int max_requests = 5;

net::HttpClientSettings download_settings(const home::Services& services) {
    auto settings = default_client_settings(services, std::chrono::seconds(45));
    settings.max_redirects = 0;  // the client could not follow one to "magnet:"
    return settings;
}

}  // namespace

TorrentDownloader::TorrentDownloader(const home::Services& services, std::filesystem::path torrents_folder)
    : client_(download_settings(services)), torrents_folder_(std::move(torrents_folder)) {}

net::Task<Result<FetchedTorrent>> TorrentDownloader::fetch_catalog_torrent(std::string address) const {
    Result<Url> url = Url::parse(trim(address));
    for (int count = 0; count < max_requests && url && is_web_url(*url); ++count) {
        net::HttpRequest request(*url);
        request.body_limit = torrent::max_torrent_file_size;
        auto response = co_await client_.send(std::move(request));
        if (!response) co_return fail("indexer_unreachable");
        const bool redirect = response->status >= 300 && response->status < 400;
        if (!redirect) co_return co_await store_catalog_torrent(*std::move(response));

        const auto location = response->headers.text("location");
        if (!location) break;
        if (location->starts_with("magnet:")) co_return FetchedTorrent{.magnet = std::string(*location)};
        url = url->join(*location);
    }
    co_return fail("bad_url");
}

net::Task<Result<FetchedTorrent>> TorrentDownloader::store_catalog_torrent(net::HttpResponse response) const {
    QV_CO_TRY(check_indexer_status(response.status));
    auto body = co_await read_body(std::move(response));
    if (!body)
        co_return fail(body.error().kind() == ErrorKind::too_large ? "too_large" : "indexer_unreachable");
    QV_CO_TRY(auto kept,
              co_await net::on_pool(torrent::parse_downloaded_torrent, torrents_folder_, *std::move(body)));
    co_return FetchedTorrent{.info_hash = std::move(kept.info_hash), .name = std::move(kept.name)};
}

}  // namespace qv::catalog
