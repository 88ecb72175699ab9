// An HTTP client for one outside service.
//
//     QV_CO_TRY(auto response, co_await client.get(url));
//     if (!is_success(response.status)) co_return fail_status(response.status);
//     QV_CO_TRY(const Json answer, co_await read_json_body(std::move(response)));
//
// It costs nothing before its first request. A failure is the HTTP client's short sentence and kind without
// the cause, so that interfaces can compare it. Any thread; copies share their connections.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "net/http_client.h"
#include "net/once_cell.h"
#include "src/home/services.h"

namespace qv::catalog {

// Far above any real answer; keeps an endless one from exhausting the memory.
inline constexpr std::uint64_t max_text_body_size = std::uint64_t{32} << 20;
// JSON values or XML tags, which take many times their text once they are read. An indexer's answer of
// 10,000 releases has about 400,000.
inline constexpr std::size_t max_answer_values = 1'000'000;

// The player's user agent, the system's proxy, and the services' rule for certificates.
net::HttpClientSettings default_client_settings(const home::Services& services,
                                                std::optional<std::chrono::seconds> total_timeout);

class ServiceClient {
public:
    explicit ServiceClient(net::HttpClientSettings settings) : settings_(std::move(settings)) {}

    // The body is limited to max_text_body_size unless the request names a limit.
    net::Task<Result<net::HttpResponse>> send(net::HttpRequest request) const;
    // `timeout` replaces the client's total timeout.
    net::Task<Result<net::HttpResponse>> get(
        Url url, std::optional<std::chrono::seconds> timeout = std::nullopt) const;

private:
    net::HttpClientSettings settings_;
    net::OnceCell<net::HttpClient> client_;
};

// The address with the pairs behind its query.
Result<Url> url_with_query(std::string_view address, const QueryPairs& pairs);

// Nothing unless the text is an absolute http or https address.
std::optional<Url> parse_web_url(std::string_view text);
bool is_web_url(const Url& url);

constexpr bool is_success(int status) { return status >= 200 && status < 300; }
constexpr bool is_error_status(int status) { return status >= 400 && status < 600; }
// "http_404"
std::unexpected<Error> fail_status(int status);
std::unexpected<Error> fail_without_cause(const net::HttpError& error);

net::Task<Result<Bytes>> read_body(net::HttpResponse response);
// What is no JSON, or has more than max_answer_values, fails with net::http_undecodable
// and ErrorKind::invalid_input.
Result<Json> parse_json_body(const Bytes& body);
// Reads the body, and parses it on the blocking pool.
net::Task<Result<Json>> read_json_body(net::HttpResponse response);

}  // namespace qv::catalog
