#include "src/torrent/feed/feed_fetch.h"

#include "base/text.h"
#include "net/http_client.h"
#include "src/home/installed_version.h"

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;

Result<net::HttpClient> make_client(const std::string& proxy) {
    // The client would take this word for the environment's proxy, which may be none.
    if (proxy == net::http_system_proxy) return fail("the proxy is no address", ErrorKind::invalid_input);
    return net::HttpClient::create({.user_agent = home::user_agent(),
                                    .total_timeout = 20s,
                                    .allow_https_to_http_redirect = true,
                                    .proxy = proxy});
}

std::unexpected<Error> fail_download(const Error& error) {
    return error.kind() == ErrorKind::too_large ? fail("too_large", ErrorKind::too_large) : fail(error);
}

}  // namespace

net::Task<Result<Bytes>> fetch_feed_document(std::string url, std::string proxy, std::uint64_t limit) {
    auto address = Url::parse(trim(url));
    if (!address || !is_one_of(address->scheme(), "http", "https")) {
        co_return fail("bad_url", ErrorKind::invalid_input);
    }
    QV_CO_TRY(const net::HttpClient client, make_client(proxy));
    net::HttpRequest request(*std::move(address));
    request.body_limit = limit;
    auto response = co_await client.send(std::move(request));
    if (!response) co_return fail_download(response.error());
    if (response->status / 100 != 2) co_return fail("http_" + std::to_string(response->status));
    auto body = co_await response->body.read_all();
    if (!body) co_return fail_download(body.error());
    co_return *std::move(body);
}

}  // namespace qv::torrent
