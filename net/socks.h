// Connections through a SOCKS5 proxy (RFC 1928; login by RFC 1929).
//
//     const SocksProxy proxy("proxy.example", 1080);
//     QV_CO_TRY(auto stream, co_await with_timeout(10s, connect_through(proxy, peer)));
//
// The HTTP client knows proxies by itself.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/address.h"
#include "base/result.h"
#include "net/task.h"
#include "net/tcp.h"

namespace qv::net {

struct SocksProxy {
    struct Login {
        std::string name;
        std::string password;
    };

    std::string host;  // a name or an address
    std::uint16_t port = 0;
    std::optional<Login> login{};
};

// Every address of the proxy is tried, in order. Whatever the stream carries then goes to `to`.
Task<Result<TcpStream>> connect_through(SocksProxy proxy, Endpoint to);

}  // namespace qv::net
