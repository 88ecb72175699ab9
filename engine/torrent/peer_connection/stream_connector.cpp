#include "engine/torrent/peer_connection/stream_connector.h"

#include <fmt/core.h>

#include <chrono>
#include <coroutine>
#include <utility>

#include "base/url.h"
#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "net/race.h"
#include "net/sync.h"
#include "net/tcp.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

using net::Task;
using SharedStream = std::shared_ptr<net::Stream>;

constexpr std::string_view log_target = stream_connect_log_target;
constexpr auto utp_hold = std::chrono::seconds(1);

struct Method {
    std::string_view name;
    std::string_view connected;
    EngineError failure;
};
constexpr std::array<Method, connection_kind_count> methods{{
    {"tcp", "connected over TCP", EngineError::tcp_connect},
    {"uTP", "connected over uTP", EngineError::utp_connect},
    {"socks", "connected through SOCKS5", EngineError::socks_connect},
}};

const Method& method_of(ConnectionKind kind) { return methods[std::to_underlying(kind)]; }

Task<Result<SharedStream>> share(Task<Result<net::TcpStream>> connecting) {
    QV_CO_TRY(net::TcpStream stream, co_await std::move(connecting));
    stream.detect_loss();
    co_return std::make_shared<net::TcpStream>(std::move(stream));
}

Task<Result<SharedStream>> dial(const StreamConnector::Options& options, ConnectionKind kind, Endpoint peer) {
    switch (kind) {
        case ConnectionKind::tcp: return share(net::TcpStream::connect(peer, options.bind_device));
        case ConnectionKind::utp: return options.utp->connect(peer);
        case ConnectionKind::socks: return share(net::connect_through(*options.proxy, peer));
    }
    std::unreachable();
}

}  // namespace

std::string_view connection_kind_text(ConnectionKind kind) { return method_of(kind).name; }

Result<net::SocksProxy> parse_socks_proxy_url(std::string_view text) {
    QV_TRY(const Url url, with_context(Url::parse(text), "invalid proxy URL"));
    if (url.scheme() != "socks5")
        return fail("proxy URL should have socks5 scheme", ErrorKind::invalid_input);
    if (url.host().empty()) return fail("missing host", ErrorKind::invalid_input);
    if (!url.port()) return fail("missing port", ErrorKind::invalid_input);
    net::SocksProxy proxy;
    proxy.host = url.address() ? url.address()->text() : std::string(url.host());
    proxy.port = *url.port();
    if (!url.password().empty()) proxy.login = {percent_decode(url.user()), percent_decode(url.password())};
    return proxy;
}

// What the two sides of a race between TCP and uTP know of each other.
struct StreamConnector::DirectAttempts {
    std::optional<Error> tcp_error;
    std::optional<Error> utp_error;
    net::Notify failed;
};

Task<Result<PeerStream>> StreamConnector::connect_peer_stream(Endpoint peer, net::Clock::duration timeout) {
    if (peer.port == 0)
        co_return fail("invalid peer address (port 0): " + peer.text(), ErrorKind::invalid_input);
    if (peer.address.is_v6() && options_.ipv4_only) {
        co_return fail("ipv6 disabled, skipping connection to " + peer.text(), ErrorKind::unsupported);
    }
    auto connected = co_await net::with_timeout(timeout, connect(peer));
    if (!connected && is_deadline(connected.error())) co_return fail_timeout("connecting");
    co_return connected;
}

Task<Result<PeerStream>> StreamConnector::connect(Endpoint peer) {
    if (!options_.proxy && !options_.tcp_enabled && !options_.utp)
        co_return fail(EngineError::connect_disabled);
    if (!options_.proxy && options_.tcp_enabled && options_.utp) {
        DirectAttempts attempts;
        auto first = co_await net::race(race_attempt(ConnectionKind::tcp, peer, attempts),
                                        race_attempt(ConnectionKind::utp, peer, attempts));
        co_return std::visit([](auto& outcome) { return std::move(outcome); }, first);
    }
    const auto direct = options_.tcp_enabled ? ConnectionKind::tcp : ConnectionKind::utp;
    const auto kind = options_.proxy ? ConnectionKind::socks : direct;
    auto connected = co_await attempt(kind, peer);
    if (!connected) co_return fail(method_of(kind).failure, connected.error());
    co_return connected;
}

Task<Result<PeerStream>> StreamConnector::attempt(ConnectionKind kind, Endpoint peer) {
    ConnectionStats& counters = stats_[std::to_underlying(kind)][peer.address.is_v6() ? 1 : 0];
    ++counters.attempts;
    auto stream = co_await dial(options_, kind, peer);
    if (!stream) {
        ++counters.errors;
        co_return fail(stream.error());
    }
    ++counters.successes;
    platform::log_debug(log_target, "{} addr={}", method_of(kind).connected, peer.text());
    co_return PeerStream{*std::move(stream), kind};
}

// Ends when it has connected, or when it is the second to fail.
Task<Result<PeerStream>> StreamConnector::race_attempt(ConnectionKind kind, Endpoint peer,
                                                       DirectAttempts& attempts) {
    if (kind == ConnectionKind::utp && !attempts.tcp_error) {
        co_await net::race(attempts.failed.wait(), net::sleep_for(utp_hold));
    }
    auto connected = co_await attempt(kind, peer);
    if (connected) co_return connected;

    (kind == ConnectionKind::tcp ? attempts.tcp_error : attempts.utp_error) = connected.error();
    attempts.failed.notify_all();
    if (!attempts.tcp_error || !attempts.utp_error) co_await std::suspend_always();
    co_return fail(EngineError::connect, Error(fmt::format("TCP={} uTP={}", attempts.tcp_error->message(),
                                                           attempts.utp_error->message())));
}

}  // namespace qv::engine
