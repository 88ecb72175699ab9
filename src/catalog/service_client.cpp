#include "src/catalog/service_client.h"

#include "base/json_size.h"
#include "base/text.h"
#include "net/on_pool.h"
#include "src/home/installed_version.h"

namespace qv::catalog {

namespace {

net::Task<Result<net::HttpClient>> create_client(net::HttpClientSettings settings) {
    co_return net::HttpClient::create(std::move(settings));
}

}  // namespace

net::HttpClientSettings default_client_settings(const home::Services& services,
                                                std::optional<std::chrono::seconds> total_timeout) {
    return {.user_agent = home::user_agent(),
            .total_timeout = total_timeout,
            .proxy = std::string(net::http_system_proxy),
            .check_certificate = services.check_certificate};
}

net::Task<Result<net::HttpResponse>> ServiceClient::send(net::HttpRequest request) const {
    QV_CO_TRY(const net::HttpClient client, co_await client_.get_or_build(create_client(settings_)));
    if (!request.body_limit) request.body_limit = max_text_body_size;
    auto response = co_await client.send(std::move(request));
    if (!response) co_return fail_without_cause(response.error());
    co_return *std::move(response);
}

net::Task<Result<net::HttpResponse>> ServiceClient::get(Url url,
                                                        std::optional<std::chrono::seconds> timeout) const {
    net::HttpRequest request(std::move(url));
    request.total_timeout = timeout;
    return send(std::move(request));
}

Result<Url> url_with_query(std::string_view address, const QueryPairs& pairs) {
    QV_TRY(Url url, Url::parse(address));
    if (!pairs.empty()) url.append_query_pairs(pairs);
    return url;
}

bool is_web_url(const Url& url) { return is_one_of(url.scheme(), "http", "https"); }

std::optional<Url> parse_web_url(std::string_view text) {
    auto url = Url::parse(text);
    if (!url || !is_web_url(*url)) return std::nullopt;
    return *std::move(url);
}

std::unexpected<Error> fail_status(int status) { return fail("http_" + std::to_string(status)); }

std::unexpected<Error> fail_without_cause(const net::HttpError& error) {
    return fail(error.text(), error.kind());
}

net::Task<Result<Bytes>> read_body(net::HttpResponse response) {
    auto body = co_await response.body.read_all();
    if (!body) co_return fail_without_cause(body.error());
    co_return *std::move(body);
}

Result<Json> parse_json_body(const Bytes& body) {
    const std::string_view text = ByteView(body).text();
    if (count_json_values(text) <= max_answer_values) {
        if (auto value = parse_json(text)) return value;
    }
    return fail(std::string(net::http_undecodable), ErrorKind::invalid_input);
}

net::Task<Result<Json>> read_json_body(net::HttpResponse response) {
    QV_CO_TRY(Bytes body, co_await read_body(std::move(response)));
    co_return co_await net::on_pool(parse_json_body, std::move(body));
}

}  // namespace qv::catalog
