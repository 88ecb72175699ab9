#include "net/resolve.h"

#include <netdb.h>

#include <cerrno>
#include <cstring>
#include <memory>

#include "net/blocking.h"
#include "net/socket.h"

namespace qv::net {

// Enough that the dead trackers of a few torrents do not hold up everybody else.
constexpr std::size_t max_concurrent_lookups = 64;

static Result<std::vector<Endpoint>> look_up(const std::string& host, std::uint16_t port) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;  // else every address comes once for each kind of socket
    addrinfo* found = nullptr;
    const int failure = ::getaddrinfo(host.c_str(), nullptr, &hints, &found);
    if (failure != 0) {
        const std::string context = "cannot look up " + host;
        if (failure == EAI_SYSTEM) return fail(Error::from_system(errno).with_context(context));
        const bool unknown = failure == EAI_NONAME || failure == EAI_NODATA;
        return fail(Error(::gai_strerror(failure), unknown ? ErrorKind::not_found : ErrorKind::other)
                        .with_context(context));
    }
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(found, &::freeaddrinfo);
    std::vector<Endpoint> endpoints;
    for (const addrinfo* entry = found; entry != nullptr; entry = entry->ai_next) {
        if (entry->ai_family != AF_INET && entry->ai_family != AF_INET6) continue;
        SocketAddress address;
        std::memcpy(address.get(), entry->ai_addr, entry->ai_addrlen);
        Endpoint endpoint = address.endpoint();
        endpoint.port = port;
        endpoints.push_back(endpoint);
    }
    return endpoints;
}

Task<Result<std::vector<Endpoint>>> resolve(std::string host, std::uint16_t port) {
    if (const auto address = IpAddress::parse(host)) co_return std::vector(1, Endpoint(*address, port));
    if (host.find('\0') != host.npos) co_return fail("invalid host name", ErrorKind::invalid_input);
    static auto& lookups = *new Semaphore(max_concurrent_lookups);
    auto job = [host, port] { return look_up(host, port); };
    co_return co_await run_blocking(lookups, std::move(job));
}

}  // namespace qv::net
