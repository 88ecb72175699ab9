#include "src/cast/server/media_server.h"

#include <fmt/core.h>

#include <mutex>
#include <utility>

#include "base/signature.h"
#include "base/text.h"
#include "base/url.h"
#include "net/runtime.h"
#include "platform/random.h"
#include "src/cast/discovery/local_networks.h"

namespace qv::cast {

using net::HttpAnswer;
using net::IncomingRequest;
using net::Task;

namespace {

constexpr std::string_view captions_name = "captions.srt";

struct Current {
    ServedItem item;
    std::string id;
    std::string origin;  // "http://10.0.0.2:40123"
    CastCache::SharedClaim captions;
    std::uint64_t fetches = 0;

    std::string path_prefix() const { return "/c/" + id + "/"; }
    bool is_at(std::string_view url) const { return url.contains(path_prefix()); }
    std::string captions_url() const { return origin + path_prefix() + std::string(captions_name); }
};

bool starts_with_secret(std::string_view text, std::string_view secret) {
    return equals_in_constant_time(text.substr(0, secret.size()), secret);
}

enum class Ending : std::uint8_t { replaced, stopped };

void release(Current ended, Ending ending) {
    const auto* conversion = std::get_if<ServedConversion>(&ended.item.source);
    const auto job = conversion != nullptr && ending == Ending::stopped ? conversion->job : nullptr;
    if (job) job->cancel();
    net::spawn_blocking([ended = std::move(ended), job] {
        if (job) job->stop_conversion_job();
        if (std::holds_alternative<ServedPackage>(ended.item.source)) ended.item.claim->discard();
        if (ended.captions) ended.captions->discard();
    });
}

Task<HttpAnswer> answer_from_current(Current current, IncomingRequest incoming, TorrentAnswerer torrents) {
    const std::string_view path = std::string_view(incoming.target).substr(0, incoming.target.find('?'));
    ItemRequest request{.name = percent_decode(path.substr(current.path_prefix().size())),
                        .head = incoming.method == "HEAD"};
    if (const auto range = incoming.headers.text("range")) request.range = *range;
    if (current.captions && request.name == captions_name) {
        co_return co_await answer_from_path(current.captions->path(), "text/srt", std::move(request));
    }
    const bool announces_captions = current.captions && incoming.headers.text("getcaptionInfo.sec") == "1";
    HttpAnswer answer = co_await answer_from_item(current.item, std::move(request), std::move(torrents));
    if (announces_captions) answer.headers.add("CaptionInfo.sec", current.captions_url());
    co_return answer;
}

// Chromecast receivers fetch HLS from a web page.
void add_common_headers(HttpAnswer& answer) {
    answer.headers.add("access-control-allow-origin", "*");
    answer.headers.add("access-control-expose-headers", "content-length, content-range, accept-ranges");
    if (answer.status == 503) answer.headers.add("retry-after", "1");
}

}  // namespace

struct MediaServer::State {
    TorrentAnswerer torrents;
    std::mutex mutex;
    std::unique_ptr<net::HttpServer> http;
    std::optional<Current> current;

    // Counts the request when it is for the current item.
    std::optional<Current> item_for(std::string_view target) {
        const std::scoped_lock lock(mutex);
        if (!current || !starts_with_secret(target, current->path_prefix())) return std::nullopt;
        ++current->fetches;
        return current;
    }

    static Task<Result<HttpAnswer>> media_request_service(std::shared_ptr<State> state,
                                                          IncomingRequest request) {
        HttpAnswer answer{.status = 404};
        if (request.method == "OPTIONS") {
            answer.status = 204;
            answer.headers = {{"access-control-allow-methods", "GET, HEAD"},
                              {"access-control-allow-headers", "range"}};
        } else if (!is_one_of(request.method, "GET", "HEAD")) {
            answer.status = 405;
            answer.headers = {{"allow", "GET, HEAD, OPTIONS"}};
        } else if (auto item = state->item_for(request.target)) {
            answer = co_await answer_from_current(*std::move(item), std::move(request), state->torrents);
        }
        add_common_headers(answer);
        co_return answer;
    }
};

MediaServer::MediaServer(TorrentAnswerer torrents) : state_(std::make_shared<State>()) {
    state_->torrents = std::move(torrents);
}

MediaServer::~MediaServer() { stop_active_serving(); }

Result<ServedAddress> MediaServer::serve_to_device(const LoadTicket& ticket, const IpAddress& device,
                                                   ServedItem item) {
    const auto address = local_address_toward(device, local_networks());
    std::unique_lock lock(state_->mutex);
    // Under the lock: whoever supersedes all loads and then stops the server finds this item, or prevents it.
    QV_TRY(ticket.check());
    if (!address) return fail("no usable network interface");
    if (!state_->http || state_->http->local().address != *address) {
        QV_TRY(auto listener,
               with_context(net::TcpListener::bind({*address}), "cannot bind " + address->text()));
        state_->http = std::make_unique<net::HttpServer>(
            std::move(listener), std::bind_front(State::media_request_service, state_));
    }
    Current next{std::move(item), platform::random_token(), "http://" + state_->http->local().text()};
    ServedAddress served{next.id, next.origin + next.path_prefix() + served_name(next.item, next.id)};
    auto replaced = std::exchange(state_->current, std::move(next));
    lock.unlock();
    if (replaced) release(*std::move(replaced), Ending::replaced);
    return served;
}

void MediaServer::stop(const std::optional<std::string>& only_id) {
    std::unique_lock lock(state_->mutex);
    if (!state_->current || (only_id && state_->current->id != *only_id)) return;
    Current stopped = *std::exchange(state_->current, std::nullopt);
    state_->http.reset();
    lock.unlock();
    release(std::move(stopped), Ending::stopped);
}

std::uint64_t MediaServer::fetches() const {
    const std::scoped_lock lock(state_->mutex);
    return state_->current ? state_->current->fetches : 0;
}

void MediaServer::set_announced_type(std::string_view url, std::string content_type) {
    const std::scoped_lock lock(state_->mutex);
    if (!state_->current || !state_->current->is_at(url)) return;
    ServedItem& item = state_->current->item;
    if (std::holds_alternative<ServedTorrent>(item.source)) item.content_type = std::move(content_type);
}

std::optional<std::string> MediaServer::attach_captions(std::string_view url, CastCache::SharedClaim file) {
    const std::scoped_lock lock(state_->mutex);
    if (!state_->current || !state_->current->is_at(url)) return std::nullopt;
    if (auto older = std::exchange(state_->current->captions, std::move(file))) {
        net::spawn_blocking([older = std::move(older)] { older->discard(); });
    }
    return state_->current->captions_url();
}

}  // namespace qv::cast
