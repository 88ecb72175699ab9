// Requests to the movie database (version 3 of its API). They go through a proxy that holds the service's
// key; the player has none. The interface names the proxy with each call.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "src/catalog/service_client.h"

namespace qv::catalog {

// The proxy's base address: the text without white space around it and without slashes at its end. Fails with
// "no_proxy", "bad_proxy", or "insecure_proxy" for anything but https and http on this machine.
Result<std::string> check_catalog_proxy(std::string_view proxy);

// What the service calls the language and the country of the interface's locale: "ru-RU" and "RU".
std::string movie_db_language(std::string_view locale);
std::string movie_db_country(std::string_view locale);

// Keeps no answers. Any thread; outlives its tasks.
class MovieDb {
public:
    // `catalog_client` serves every proxy but the maker's own, which are given up on sooner.
    MovieDb(const home::Services& services, ServiceClient catalog_client);

    // `path` is the service's, "/search/multi". Fails as check_catalog_proxy and ServiceClient do, or with
    // "http_404" and its like.
    net::Task<Result<Json>> get(std::string proxy, std::string path, QueryPairs query) const;

    // A search for titles of one kind, or of "multi".
    net::Task<Result<Json>> search(std::string proxy, std::string kind, std::string text,
                                   std::string locale) const;

    // Whether the proxy's health endpoint answers.
    net::Task<bool> is_ready(std::string proxy) const;

private:
    const ServiceClient& catalog_client_for(std::string_view base) const;

    std::vector<std::string> built_in_hosts_;
    ServiceClient catalog_client_;
    ServiceClient catalog_proxy_client_;
};

// Of the client for proxies, indexers and the configuration document.
net::HttpClientSettings catalog_client_settings(const home::Services& services);

}  // namespace qv::catalog
