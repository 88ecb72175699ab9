#include "src/plugins/gate/film_proxy.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "net/relay.h"
#include "src/plugins/gate/gate_request.h"

namespace qv::plugins {
namespace {

using net::HttpAnswer;

Error not_opened(const Error& reason) { return reason.with_context("a film was not opened"); }

std::unexpected<Error> refusal(std::string reason) {
    return fail(not_opened(Error(std::move(reason), ErrorKind::access_denied)));
}

std::string origin_with_scheme(const Url& url, std::string_view scheme) {
    return fmt::format("{}://{}:{}", scheme, url.host(), url.port_or_default().value_or(0));
}

std::string address_with_scheme(const Url& url, std::string_view scheme) {
    return fmt::format("{}{}{}{}", origin_with_scheme(url, scheme), url.path(), url.query() ? "?" : "",
                       url.query().value_or(""));
}

struct Passage {
    Url url;
    Route route;
};

// Both the reach of the film's grant and the present one must admit the request.
Result<Passage> judge(const PluginReach& granted, const PluginReach& present, Url url) {
    const std::string secure_origin = origin_with_scheme(url, "https");
    const bool is_tunnel = url.scheme() == "https";
    const bool is_pinned = present.pins.contains(secure_origin);
    if (!is_pinned && granted.pins.contains(secure_origin)) {
        return refusal(fmt::format("the certificate of {} was taken back", secure_origin));
    }
    if (is_pinned && is_tunnel) {
        return refusal(secure_origin +
                       " is reached by its accepted certificate through the player, not directly");
    }
    if (is_pinned) {
        QV_TRY(url, Url::parse(address_with_scheme(url, "https")));
    }

    auto route = plan_route(present, url);
    if (!route) return fail(not_opened(route.error()));
    const auto earlier = plan_route(granted, url);
    if (!earlier || (is_pinned && !earlier->pins)) {
        return fail(fmt::format("a film has to be opened again: {}:{} was added to the plugin since",
                                route->host, route->port),
                    ErrorKind::access_denied);
    }
    route->allows_public = route->allows_public && earlier->allows_public;
    std::erase_if(route->addresses, [&](const IpAddress& address) { return !earlier->allows(address); });
    return Passage{std::move(url), *std::move(route)};
}

net::Task<> run_tunnel(std::unique_ptr<net::Stream> client, net::TcpStream server) {
    // mpv drops its connection at every seek, and learns of any other end by itself.
    static_cast<void>(co_await net::relay(*client, server));
}

net::Task<Result<HttpAnswer>> open_tunnel(std::shared_ptr<Gate> gate, Route route) {
    QV_CO_TRY(auto server, co_await gate->connections.connect(std::move(route)));
    net::HttpTunnel tunnel;
    tunnel.run = [server = std::move(server)](std::unique_ptr<net::Stream> client) mutable {
        return run_tunnel(std::move(client), std::move(server));
    };
    HttpAnswer answer;
    answer.body = std::move(tunnel);
    co_return answer;
}

// Hands a response's body on in pieces that fit the server's buffer.
struct BodyRelay {
    net::HttpBody body;
    Bytes piece;
    std::size_t used = 0;

    net::Task<Result<std::size_t>> operator()(std::span<std::uint8_t> buffer) {
        if (used == piece.size()) {
            QV_CO_TRY(piece, co_await body.read());
            used = 0;
        }
        const std::size_t count = std::min(buffer.size(), piece.size() - used);
        std::ranges::copy(std::span(piece).subspan(used, count), buffer.begin());
        used += count;
        co_return count;
    }
};

HttpAnswer answer_of(net::HttpResponse response, bool is_head, const PluginReach& granted) {
    HttpAnswer answer{.status = response.status, .headers = end_to_end_headers(response.headers)};
    answer.headers.remove("date");  // the server adds its own
    const auto next = net::redirect_target(response);
    if (next && next->scheme() == "https") {
        const bool is_pinned = granted.pins.contains(origin_with_scheme(*next, "https"));
        answer.headers.remove("location");
        answer.headers.add("location", is_pinned ? address_with_scheme(*next, "http") : next->text());
    }
    if (!is_head) {
        answer.body = net::HttpStream{BodyRelay{std::move(response.body)}, response.length};
    } else if (const auto length = response.headers.text("content-length")) {
        answer.headers.add("content-length", std::string(*length));
    }
    return answer;
}

net::Task<Result<HttpAnswer>> pass_on(std::shared_ptr<Gate> gate, std::shared_ptr<const FilmGrant> grant,
                                      Passage passage, net::IncomingRequest incoming) {
    if (incoming.method == "CONNECT") co_return co_await open_tunnel(gate, passage.route);
    net::HttpRequest request(passage.url);
    request.method = incoming.method;
    request.headers = end_to_end_headers(incoming.headers);
    QV_CO_TRY(auto response,
              co_await gate->connections.send(grant->plugin, passage.route, std::move(request)));
    co_return answer_of(std::move(response), incoming.method == "HEAD", grant->reach);
}

// FFmpeg always asks without the password first, so this is no refusal.
HttpAnswer password_needed() {
    return {.status = 407, .headers = {{"proxy-authenticate", "Basic realm=\"film\""}}};
}
HttpAnswer wrong_method() { return {.status = 405, .headers = {{"allow", "GET, HEAD, CONNECT"}}}; }

}  // namespace

net::Task<HttpAnswer> answer_film_request(std::shared_ptr<Gate> gate, net::IncomingRequest request) {
    const auto password = read_film_password(request.headers.text("proxy-authorization").value_or(""));
    const auto grant = gate->registry.find_film(password.value_or(""));
    if (!grant) co_return password_needed();
    if (!is_one_of(request.method, "GET", "HEAD", "CONNECT")) co_return wrong_method();
    const auto url = read_proxy_target(request.method, request.target);
    if (!url) co_return refuse(*gate, grant->plugin, refusal("only http and https addresses").error());

    const auto present = co_await present_reach(gate, grant->plugin);
    if (!present) co_return refuse(*gate, grant->plugin, not_opened(present.error()));
    const auto passage = judge(grant->reach, *present, *url);
    if (!passage) co_return refuse(*gate, grant->plugin, passage.error());
    auto answer = co_await pass_on(gate, grant, *passage, std::move(request));
    if (!answer) co_return refuse(*gate, grant->plugin, not_opened(answer.error()));
    co_return *std::move(answer);
}

}  // namespace qv::plugins
