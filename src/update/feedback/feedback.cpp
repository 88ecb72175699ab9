#include "src/update/feedback/feedback.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "base/text.h"
#include "net/http_client.h"
#include "net/on_pool.h"
#include "net/timer.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "src/home/installed_version.h"
#include "src/update/feedback/gzip.h"

namespace qv::update {

struct Feedback::State {
    const home::Services services;
    std::atomic<platform::AgeClock::time_point> mirror_preferred_until{};
};

namespace {

using namespace std::chrono_literals;
using net::Task;
using platform::AgeClock;
using platform::log_line;
using SharedState = std::shared_ptr<Feedback::State>;

constexpr AttemptTimeouts first_attempt_timeouts{.total = 20s, .connect = 3s};
constexpr std::chrono::milliseconds send_budget = 45s;
constexpr std::chrono::milliseconds min_second_timeout = 5s;
constexpr std::chrono::milliseconds max_second_connect_timeout = 10s;
constexpr auto mirror_preference = 30min;

constexpr std::uint64_t max_answer_size = 1 << 20;
constexpr std::size_t logged_answer_characters = 80;

constexpr int created = 201;
constexpr int content_too_large = 413;
constexpr int too_many_requests = 429;

constexpr const char* unreachable = "unreachable";
constexpr const char* unconfirmed = "unconfirmed";

struct PackedReport {
    std::size_t plain_size;
    std::string bytes;
};

std::size_t whole_kib(std::size_t size) { return (size + 1023) / 1024; }

// In the order in which they are tried.
std::vector<std::string> intake_origins(const Feedback::State& state) {
    std::vector origins{state.services.site_origin, state.services.mirror_origin};
    if (AgeClock::now() < state.mirror_preferred_until.load()) std::ranges::reverse(origins);
    std::erase(origins, "");
    return origins;
}

Result<net::HttpClient> create_client(const home::Services& services, AttemptTimeouts timeouts) {
    return net::HttpClient::create({.user_agent = home::user_agent(),
                                    .connect_timeout = timeouts.connect,
                                    .total_timeout = timeouts.total,
                                    .proxy = std::string(net::http_system_proxy),
                                    .check_certificate = services.check_certificate});
}

Result<net::HttpRequest> intake_request(const std::string& origin, std::string packed) {
    QV_TRY(Url url, Url::parse(origin + "/api/feedback"));
    net::HttpRequest request(std::move(url));
    request.method = "POST";
    request.headers.add("content-type", "application/json");
    request.headers.add("content-encoding", "gzip");
    request.body = std::move(packed);
    request.body_limit = max_answer_size;
    return request;
}

Result<Sent> read_receipt(const net::HttpResult<Bytes>& body) {
    if (!body) return fail(body.error());
    return read_json<Sent>(ByteView(*body).text());
}

// A proxy's error page must neither break the log's lines nor command a terminal.
std::string without_controls(std::string_view text) {
    std::string safe;
    while (!text.empty()) {
        const char32_t character = take_character(text);
        const bool is_control = character < 0x20 || (character >= 0x7F && character < 0xA0);
        append_character(safe, is_control ? U' ' : character);
    }
    return safe;
}

Result<Sent> judge_answer(int status, const net::HttpResult<Bytes>& body) {
    if (status == created) {
        const auto sent = read_receipt(body);
        if (!sent) log_line("[feedback] sent, but the answer was unreadable: {}", sent.error().message());
        log_line("[feedback] sent");
        return sent.value_or(Sent());
    }
    const std::string text = body ? without_controls(ByteView(*body).text()) : "";
    log_line("[feedback] refused: {} {}", status, first_characters(text, logged_answer_characters));
    if (status == content_too_large) return fail("too_large");
    return fail(status == too_many_requests ? "too_many" : "refused");
}

Task<Result<Sent>> post_feedback_gzip(SharedState state, PackedReport report, std::string origin,
                                      AttemptTimeouts timeouts) {
    log_line("[feedback] sending: {} KiB, {} KiB packed", whole_kib(report.plain_size),
             whole_kib(report.bytes.size()));
    const auto client = create_client(state->services, timeouts);
    if (!client) {
        log_line("[feedback] not sent: no client: {}", client.error().message());
        co_return fail(client.error());
    }
    QV_CO_TRY(auto request, intake_request(origin, std::move(report.bytes)));
    auto response = co_await client->send(std::move(request));
    if (!response) {
        const char* kind = response.error().connected ? unconfirmed : unreachable;
        log_line("[feedback] not sent ({}): {}", kind, response.error().message());
        co_return fail(kind);
    }
    const auto body = co_await response->body.read_all();
    auto sent = judge_answer(response->status, body);
    if (sent) {
        const bool by_mirror = origin == state->services.mirror_origin;
        state->mirror_preferred_until =
            by_mirror ? AgeClock::now() + mirror_preference : AgeClock::time_point();
    }
    co_return sent;
}

Task<Result<Sent>> deliver(SharedState state, std::string report) {
    const auto start = net::now();
    const auto origins = intake_origins(*state);
    if (origins.empty()) co_return fail("this build has no feedback address");

    const std::size_t plain_size = report.size();
    auto bytes = co_await net::on_pool(gzip, std::move(report));
    if (!bytes) {
        log_line("[feedback] not sent: could not pack it: {}", bytes.error().message());
        co_return fail(bytes.error());
    }
    const PackedReport packed{plain_size, *std::move(bytes)};

    auto first = co_await post_feedback_gzip(state, packed, origins.front(), first_attempt_timeouts);
    if (first || origins.size() == 1 || !is_one_of(first.error().text(), unreachable, unconfirmed))
        co_return first;

    log_line("[feedback] trying the intake's other address");
    const auto timeouts =
        second_attempt_timeouts(std::chrono::floor<std::chrono::milliseconds>(net::now() - start));
    auto second = co_await post_feedback_gzip(state, packed, origins.back(), timeouts);
    if (!second && first.error().text() == unconfirmed) co_return first;
    co_return second;
}

Task<Result<Sent>> deliver_without_throwing(SharedState state, std::string report) {
    try {
        co_return co_await deliver(std::move(state), std::move(report));
    } catch (const std::exception& exception) {
        log_line("[feedback] not sent: internal error: {}", exception.what());
    }
    co_return fail("internal error");
}

}  // namespace

Feedback::Feedback(const home::Services& services) : state_(new State{.services = services}) {}

Task<Result<Sent>> Feedback::send_feedback(std::string report) const {
    return deliver_without_throwing(state_, std::move(report));
}

AttemptTimeouts second_attempt_timeouts(std::chrono::milliseconds elapsed) {
    const auto total = std::max(send_budget - elapsed, min_second_timeout);
    return {.total = total, .connect = std::min(total, max_second_connect_timeout)};
}

}  // namespace qv::update
