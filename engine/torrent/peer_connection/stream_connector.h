// Opens outgoing connections to peers. A session has one connector, which all its tasks share.
//
// With a SOCKS5 proxy every connection goes through it. Otherwise TCP and uTP race, with uTP held back for a
// second or until TCP has failed, and the first to connect wins.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/address.h"
#include "base/result.h"
#include "engine/torrent/wire/utp_transport.h"
#include "net/socks.h"
#include "net/stream.h"
#include "net/timer.h"

namespace qv::engine {

enum class ConnectionKind : std::uint8_t { tcp, utp, socks };
inline constexpr std::size_t connection_kind_count = 3;

// "tcp", "uTP" or "socks".
std::string_view connection_kind_text(ConnectionKind kind);

struct PeerStream {
    std::shared_ptr<net::Stream> stream;
    ConnectionKind kind = ConnectionKind::tcp;
};

// An attempt that is abandoned counts as neither a success nor an error.
struct ConnectionStats {
    std::atomic<std::uint64_t> attempts = 0;
    std::atomic<std::uint64_t> successes = 0;
    std::atomic<std::uint64_t> errors = 0;
};

// Reads "socks5://[user:password@]host:port". The error never repeats the text.
Result<net::SocksProxy> parse_socks_proxy_url(std::string_view text);

class StreamConnector {
public:
    struct Options {
        std::optional<net::SocksProxy> proxy;
        std::string bind_device;            // the network interface of TCP connections; empty for any
        std::shared_ptr<UtpTransport> utp;  // null turns uTP off
        bool tcp_enabled = true;
        bool ipv4_only = false;
    };

    explicit StreamConnector(Options options) : options_(std::move(options)) {}

    // The timeout covers all methods together. The connector must outlive the task.
    net::Task<Result<PeerStream>> connect_peer_stream(Endpoint peer, net::Clock::duration timeout);

    const ConnectionStats& stats(ConnectionKind kind, bool ipv6) const {
        return stats_[static_cast<std::size_t>(kind)][ipv6 ? 1 : 0];
    }

private:
    struct DirectAttempts;

    net::Task<Result<PeerStream>> connect(Endpoint peer);
    net::Task<Result<PeerStream>> attempt(ConnectionKind kind, Endpoint peer);
    net::Task<Result<PeerStream>> race_attempt(ConnectionKind kind, Endpoint peer, DirectAttempts& attempts);

    const Options options_;
    std::array<std::array<ConnectionStats, 2>, connection_kind_count> stats_;
};

}  // namespace qv::engine
