#include "src/catalog/movie_db/movie_db.h"

#include <algorithm>

#include "base/text.h"
#include "base/text_parsing.h"

namespace qv::catalog {

namespace {

using namespace std::chrono_literals;

constexpr auto health_timeout = 4s;

net::HttpClientSettings built_in_proxy_settings(const home::Services& services) {
    auto settings = catalog_client_settings(services);
    settings.connect_timeout = 3s;
    settings.idle_timeout = 8s;
    return settings;
}

}  // namespace

net::HttpClientSettings catalog_client_settings(const home::Services& services) {
    return default_client_settings(services, 15s);
}

Result<std::string> check_catalog_proxy(std::string_view proxy) {
    const std::string_view base = without_trailing_slashes(trim(proxy));
    if (base.empty()) return fail("no_proxy");
    const auto url = Url::parse(base);
    if (!url) return fail("bad_proxy");
    const bool local = url->scheme() == "http" && is_one_of(url->host(), "localhost", "127.0.0.1", "[::1]");
    if (url->scheme() != "https" && !local) return fail("insecure_proxy");
    return std::string(base);
}

std::string movie_db_language(std::string_view locale) {
    if (locale.starts_with("ru")) return "ru-RU";
    if (locale.starts_with("zh")) return "zh-CN";
    return "en-US";
}

std::string movie_db_country(std::string_view locale) { return movie_db_language(locale).substr(3); }

MovieDb::MovieDb(const home::Services& services, ServiceClient catalog_client)
    : built_in_hosts_(services.catalog_proxy_hosts),
      catalog_client_(std::move(catalog_client)),
      catalog_proxy_client_(built_in_proxy_settings(services)) {}

net::Task<Result<Json>> MovieDb::get(std::string proxy, std::string path, QueryPairs query) const {
    QV_CO_TRY(const std::string base, check_catalog_proxy(proxy));
    QV_CO_TRY(Url url, url_with_query(base + "/3" + path, query));
    QV_CO_TRY(auto response, co_await catalog_client_for(base).get(std::move(url)));
    if (!is_success(response.status)) co_return fail_status(response.status);
    co_return co_await read_json_body(std::move(response));
}

net::Task<Result<Json>> MovieDb::search(std::string proxy, std::string kind, std::string text,
                                        std::string locale) const {
    return get(
        std::move(proxy), "/search/" + std::move(kind),
        {{"query", std::move(text)}, {"language", movie_db_language(locale)}, {"include_adult", "false"}});
}

net::Task<bool> MovieDb::is_ready(std::string proxy) const {
    const auto base = check_catalog_proxy(proxy);
    if (!base) co_return false;
    const auto url = Url::parse(*base + "/health");
    if (!url) co_return false;
    const auto response = co_await catalog_client_for(*base).get(*url, health_timeout);
    const bool ready = response && is_success(response->status);
    co_return ready;
}

const ServiceClient& MovieDb::catalog_client_for(std::string_view base) const {
    const auto url = Url::parse(base);
    const auto is_base = [&](const std::string& host) { return url->text() == "https://" + host + "/"; };
    return url && std::ranges::any_of(built_in_hosts_, is_base) ? catalog_proxy_client_ : catalog_client_;
}

}  // namespace qv::catalog
