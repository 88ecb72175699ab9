#include "src/catalog/oembed.h"

#include "base/json_members.h"
#include "base/text.h"

namespace qv::catalog {

namespace {

net::HttpClientSettings oembed_settings(const home::Services& services) {
    auto settings = default_client_settings(services, std::chrono::seconds(8));
    settings.user_agent = "Quorvane";
    return settings;
}

}  // namespace

Oembed::Oembed(const home::Services& services) : services_(services), client_(oembed_settings(services)) {}

net::Task<std::optional<std::string>> Oembed::lookup_oembed_title(std::string link) const {
    const auto endpoint = endpoint_for(link);
    if (!endpoint) co_return std::nullopt;
    const auto answer = co_await describe(*endpoint, std::move(link));
    if (!answer) co_return std::nullopt;
    std::string title(trim(text_member(*answer, "title").value_or("")));
    if (title.empty()) co_return std::nullopt;
    co_return title;
}

std::optional<std::string> Oembed::endpoint_for(std::string_view link) const {
    const auto url = parse_web_url(link);
    if (!url) return std::nullopt;
    std::string_view host = url->host();
    if (host.starts_with("www.")) host.remove_prefix(4);
    const std::string& youtube = services_.youtube_domain;
    if (is_one_of(host, youtube, "m." + youtube, "music." + youtube, services_.youtube_short_host)) {
        return services_.youtube_origin + "/oembed";
    }
    if (is_one_of(host, services_.vimeo_domain, "player." + services_.vimeo_domain)) {
        return services_.vimeo_origin + "/api/oembed.json";
    }
    return std::nullopt;
}

net::Task<Result<Json>> Oembed::describe(std::string endpoint, std::string link) const {
    const QueryPairs query{{"url", std::move(link)}, {"format", "json"}};
    QV_CO_TRY(Url url, url_with_query(endpoint, query));
    QV_CO_TRY(auto response, co_await client_.get(std::move(url)));
    if (is_error_status(response.status)) co_return fail_status(response.status);
    co_return co_await read_json_body(std::move(response));
}

}  // namespace qv::catalog
