#include "src/plugins/gate/gate.h"

#include "base/text.h"
#include "net/on_pool.h"
#include "src/plugins/disk/lookup.h"
#include "src/plugins/gate/film_proxy.h"
#include "src/plugins/gate/picture_route.h"

namespace qv::plugins {
namespace {

constexpr int max_redirects = 5;
constexpr std::size_t max_refusal_size = 500;

net::Task<Result<net::HttpAnswer>> answer_request(std::shared_ptr<Gate> gate, std::uint16_t port,
                                                  net::IncomingRequest request) {
    if (!gate) co_return fail("the gate is closed");
    if (request.target.starts_with('/'))
        co_return co_await answer_picture_request(gate, port, std::move(request));
    co_return co_await answer_film_request(gate, std::move(request));
}

}  // namespace

Result<std::uint16_t> Gate::open_gate_listener() {
    const std::scoped_lock lock(listener_mutex_);
    if (server_) return server_->local().port;
    QV_TRY(auto listener, with_context(net::TcpListener::bind(Endpoint{IpAddress::loopback_v4()}),
                                       "the plugins' own connection could not be opened"));
    const std::uint16_t port = listener.local().port;
    connections.set_own_port(port);
    server_ = std::make_unique<net::HttpServer>(
        std::move(listener), [gate = weak_from_this(), port](net::IncomingRequest request) {
            return answer_request(gate.lock(), port, std::move(request));
        });
    return port;
}

void Gate::forget_plugin(const std::string& plugin) {
    registry.forget_plugin(plugin);
    pictures.forget_plugin(plugin);
    connections.forget_plugin(plugin);
    const std::scoped_lock lock(removals.mutex);
    ++removals.count;
}

net::Task<Result<PluginReach>> present_reach(std::shared_ptr<Gate> gate, std::string plugin) {
    auto reach = co_await net::on_pool(require_net_or_media_hosts, gate->folders, plugin);
    if (!reach) co_return fail(reach.error().message(), ErrorKind::access_denied);
    co_return reach;
}

net::Task<Result<net::HttpResponse>> get_through_gate(std::shared_ptr<Gate> gate, std::string plugin,
                                                      net::HttpRequest request) {
    for (int redirects = 0; redirects <= max_redirects; ++redirects) {
        QV_CO_TRY(const PluginReach reach, co_await present_reach(gate, plugin));
        QV_CO_TRY(const Route route, plan_route(reach, request.url));
        QV_CO_TRY(auto response, co_await gate->connections.send(plugin, route, request));
        const auto next = net::redirect_target(response);
        if (!next) co_return response;
        if (!next->same_origin(request.url)) {
            net::HttpHeaders kept;
            if (const auto range = request.headers.find("range")) kept.add("Range", std::string(*range));
            request.headers = std::move(kept);
        }
        request.url = *next;
    }
    co_return fail("too many redirects");
}

net::HttpAnswer refuse(Gate& gate, const std::string& plugin, const Error& error) {
    const std::string text(first_bytes(error.message(), max_refusal_size));
    gate.registry.record_refusal(plugin, text);
    return {.status = error.kind() == ErrorKind::access_denied ? 403 : 502,
            .headers = {{"content-type", "text/plain; charset=utf-8"}, {"x-content-type-options", "nosniff"}},
            .body = text};
}

}  // namespace qv::plugins
