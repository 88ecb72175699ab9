#include "src/plugins/gate/plugin_fetch.h"

#include <fmt/core.h>

#include <algorithm>
#include <map>
#include <utility>

#include "base/text.h"
#include "net/race.h"
#include "src/plugins/disk/lookup.h"
#include "src/plugins/gate/gate.h"

namespace qv::plugins {
namespace {

constexpr int max_redirects = 10;
constexpr std::uint64_t max_body_size = 4 << 20;
constexpr std::chrono::seconds fetch_timeout{30};

struct FetchOptions {
    std::optional<std::string> method;
    std::optional<std::map<std::string, std::string>> headers;
    std::optional<std::string> body;

    static constexpr JsonField json[] = {json_field<&FetchOptions::method>("method"),
                                         json_field<&FetchOptions::headers>("headers"),
                                         json_field<&FetchOptions::body>("body")};
};

Result<net::HttpRequest> read_request(const std::string& address, Json given) {
    QV_TRY(const Url url, parse_address(address));
    QV_TRY(auto options, with_context(from_json<FetchOptions>(std::move(given)), "options"));
    net::HttpRequest request(url.without_fragment());
    request.method = ascii_upper(options.method.value_or("GET"));
    if (is_one_of(request.method, "CONNECT", "TRACE")) return fail("no request may be a " + request.method);
    if (options.headers) {
        for (const auto& [name, value] : *options.headers) request.headers.add(name, value);
    }
    request.headers = end_to_end_headers(request.headers);
    request.headers.remove("cookie");
    request.body = std::move(options.body).value_or("");
    request.body_limit = max_body_size;
    return request;
}

struct Judgement {
    Route route;
    host::CookieOwner owner;
};

Result<Judgement> judge(const Gate& gate, const PluginCopy& copy, const Url& url) {
    QV_TRY(const State state, read_plugins_state(gate.folders));
    QV_TRY(const Record record, refuse_replaced_plugin_call(copy, state.plugins, Permission::net));
    PluginReach reach = plugin_reach(record);
    reach.media_hosts.clear();
    QV_TRY(Route route, plan_route(reach, url));
    return Judgement{std::move(route), {copy.id, record.vault}};
}

bool is_installed(const Gate& gate, const host::CookieOwner& owner) {
    const auto state = read_plugins_state(gate.folders);
    const Record* record = state ? find_record(state->plugins, owner.id) : nullptr;
    return record != nullptr && record->vault == owner.installation;
}

Result<net::HttpResponse> send_once(Gate& gate, const PluginCopy& copy, net::HttpRequest request,
                                    net::Clock::time_point deadline) {
    QV_TRY(const Judgement judgement, judge(gate, copy, request.url));
    const host::CookieOwner& owner = judgement.owner;
    QV_TRY(const auto cookies, gate.partitions->cookies_for(owner, request.url));
    std::string line;
    for (const host::Cookie& cookie : cookies) {
        line += fmt::format("{}{}={}", line.empty() ? "" : "; ", cookie.name, cookie.value);
    }
    if (!line.empty()) request.headers.add("Cookie", line);

    QV_TRY(auto response,
           net::block_on(net::with_deadline(
               deadline, gate.connections.send(copy.id, judgement.route, std::move(request)))));
    std::vector<std::string> set_cookie;
    for (const auto& [name, value] : response.headers) {
        if (equals_ignoring_ascii_case(name, "set-cookie")) set_cookie.push_back(value);
    }
    QV_TRY(gate.partitions->keep(owner, response.url, set_cookie, [&] { return is_installed(gate, owner); }));
    return response;
}

// As browsers do (the Fetch standard, "HTTP-redirect fetch").
void redirect(net::HttpRequest& request, int status, const Url& next) {
    const bool becomes_get =
        status == 303 ? request.method != "HEAD" : status < 303 && request.method == "POST";
    if (becomes_get) {
        request.method = "GET";
        request.body.clear();
        request.headers.remove("content-type");
    }
    if (!next.same_origin(request.url)) request.headers.remove("authorization");
    request.url = next.without_fragment();
}

// Names in lower case, repeated ones joined. Cookies are the player's to keep.
Json headers_of(const net::HttpResponse& response) {
    std::map<std::string, std::string> headers;
    for (const auto& [name, value] : response.headers) {
        const auto [entry, is_new] = headers.try_emplace(ascii_lower(name), value);
        if (!is_new) entry->second += ", " + value;
    }
    headers.erase("set-cookie");
    return to_json(headers);
}

net::Task<Result<Json>> answer_of(net::HttpResponse response) {
    QV_CO_TRY(const Bytes body, co_await response.body.read_all());
    JsonObject answer;
    answer.append("status", response.status);
    answer.append("url", response.url.text());
    answer.append("headers", headers_of(response));
    answer.append("text", lossy_utf8(ByteView(body).text()));
    co_return Json(std::move(answer));
}

}  // namespace

Result<Json> plugin_fetch(Gate& gate, const host::Caller& caller, const std::string& address, Json options) {
    const auto deadline = net::time_after(fetch_timeout);
    QV_TRY(const PluginCopy copy, PluginCopy::of(caller));
    QV_TRY(net::HttpRequest request, read_request(address, std::move(options)));
    for (int redirects = 0; redirects <= max_redirects; ++redirects) {
        QV_TRY(auto response, send_once(gate, copy, request, deadline));
        const auto next = net::redirect_target(response);
        if (!next) return net::block_on(net::with_deadline(deadline, answer_of(std::move(response))));
        redirect(request, response.status, *next);
    }
    return fail("too many redirects");
}

}  // namespace qv::plugins
