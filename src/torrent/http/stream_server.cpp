#include "src/torrent/http/stream_server.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "base/url.h"
#include "net/on_pool.h"
#include "platform/connection_owner.h"
#include "src/torrent/http/file_request.h"

namespace qv::torrent {
namespace {

std::string address_prefix(std::uint16_t port) { return fmt::format("http://127.0.0.1:{}/t/", port); }

std::optional<TorrentFileRequest> parse_file_request(const net::IncomingRequest& request) {
    constexpr std::string_view scheme = "http://";
    std::string_view path = std::string_view(request.target).substr(0, request.target.find('?'));
    if (path.starts_with(scheme)) {  // the absolute form
        path.remove_prefix(scheme.size());
        take_until(path, '/');
    }
    while (path.starts_with('/')) path.remove_prefix(1);
    if (take_until(path, '/') != "t") return std::nullopt;
    const std::string_view torrent = take_until(path, '/');
    const auto index = parse_number<std::uint64_t>(take_until(path, '/'));
    if (!index) return std::nullopt;
    return TorrentFileRequest{.torrent = std::string(torrent),
                              .index = *index,
                              .name = std::string(take_until(path, '/')),
                              .range = std::optional<std::string>(request.headers.text("range")),
                              .head = request.method == "HEAD"};
}

net::HttpAnswer retired_answer() { return {.status = 503, .headers = {{"connection", "close"}}}; }

net::Task<Result<net::HttpAnswer>> handle_stream_request(std::shared_ptr<OpenTorrents> torrents,
                                                         std::shared_ptr<const std::atomic<bool>> retired,
                                                         Endpoint local, net::IncomingRequest request) {
    if (*retired) co_return retired_answer();
    QV_CO_TRY(const bool is_own, co_await net::on_pool(platform::is_own_client, request.peer, local));
    if (!is_own) co_return net::HttpAnswer{.status = 403};
    if (!is_one_of(request.method, "GET", "HEAD")) co_return net::HttpAnswer{.status = 405};
    auto file = parse_file_request(request);
    if (!file) co_return net::HttpAnswer{.status = 404};
    net::HttpAnswer answer = co_await serve_torrent_file_request(torrents, *std::move(file));
    if (*retired) co_return retired_answer();
    co_return answer;
}

}  // namespace

Result<std::unique_ptr<StreamServer>> StreamServer::start(std::shared_ptr<OpenTorrents> torrents,
                                                          std::uint16_t usual_port) {
    auto listener = net::TcpListener::bind({IpAddress::loopback_v4(), usual_port});
    if (!listener) listener = net::TcpListener::bind({IpAddress::loopback_v4()});
    if (!listener) return fail(listener.error().with_context("cannot open local stream port"));
    return std::make_unique<StreamServer>(*std::move(listener), std::move(torrents));
}

StreamServer::StreamServer(net::TcpListener listener, std::shared_ptr<OpenTorrents> torrents)
    : local_(listener.local()),
      http_(std::move(listener),
            [open = std::move(torrents), retired = retired_, local = local_](net::IncomingRequest request) {
                return handle_stream_request(open, retired, local, std::move(request));
            }) {}

void StreamServer::retire(std::unique_ptr<StreamServer> server) {
    *server->retired_ = true;
    server->http_.stop_listening();
    net::spawn(drain(std::move(server)));
}

net::Task<> StreamServer::drain(std::unique_ptr<StreamServer> server) { co_await server->http_.closed(); }

std::string stream_address(std::uint16_t port, std::string_view key, std::uint64_t index,
                           std::string_view path) {
    const std::string_view name = path.empty() ? "video" : path.substr(path.rfind('/') + 1);
    return fmt::format("{}{}/{}/{}", address_prefix(port), key, index, percent_encode(name));
}

bool is_stream_address(std::string_view address, std::uint16_t port) {
    return address.starts_with(address_prefix(port));
}

}  // namespace qv::torrent
