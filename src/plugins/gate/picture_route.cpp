#include "src/plugins/gate/picture_route.h"

#include <fmt/core.h>

#include <utility>

#include "net/race.h"
#include "src/plugins/gate/gate_request.h"

namespace qv::plugins {
namespace {

using net::HttpAnswer;

constexpr std::chrono::seconds picture_timeout{20};
constexpr std::uint64_t max_picture_size = 8 << 20;

net::Task<Result<PictureCache::Picture>> find_picture(std::shared_ptr<Gate> gate, std::string plugin,
                                                      std::string address) {
    const std::uint64_t began = gate->pictures.generation(plugin);
    const auto url = parse_address(address);
    if (!url) co_return fail(url.error().message(), ErrorKind::access_denied);
    QV_CO_TRY(const PluginReach reach, co_await present_reach(gate, plugin));
    QV_CO_TRY(plan_route(reach, *url));
    if (auto cached = gate->pictures.find(plugin, url->text())) co_return cached;

    net::HttpRequest request(*url);
    request.body_limit = max_picture_size;
    QV_CO_TRY(auto response, co_await get_through_gate(gate, plugin, std::move(request)));
    if (response.status != 200) co_return fail(fmt::format("the server answered {}", response.status));
    QV_CO_TRY(const Bytes bytes, co_await response.body.read_all());
    const auto picture = std::make_shared<const std::string>(ByteView(bytes).text());
    if (!picture_type_of(*picture)) co_return fail("it is no PNG, JPEG, WebP or GIF picture");
    gate->pictures.keep(plugin, url->text(), picture, began);
    co_return picture;
}

HttpAnswer bare(int status) { return {.status = status}; }

HttpAnswer answer_of(const std::string& picture) {
    return {.headers = {{"content-type", std::string(picture_type_of(picture).value_or(""))},
                        {"x-content-type-options", "nosniff"}},
            .body = picture};
}

}  // namespace

net::Task<HttpAnswer> answer_picture_request(std::shared_ptr<Gate> gate, std::uint16_t port,
                                             net::IncomingRequest request) {
    if (request.method != "GET") co_return bare(405);
    // A web page whose name was made to lead here names itself.
    if (request.headers.find("host") != fmt::format("127.0.0.1:{}", port)) co_return bare(403);
    const auto target = read_picture_target(request.target);
    if (!target) co_return bare(404);
    const auto plugin = gate->registry.plugin_of_picture_token(target->token);
    if (!plugin) co_return bare(404);

    const auto picture =
        co_await net::with_timeout(picture_timeout, find_picture(gate, *plugin, target->address));
    if (!picture) co_return refuse(*gate, *plugin, picture.error().with_context("a picture was not shown"));
    co_return answer_of(**picture);
}

}  // namespace qv::plugins
