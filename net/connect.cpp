#include "net/connect.h"

#include "net/resolve.h"

namespace qv::net {

Task<Result<TcpStream>> connect_to_host(std::string host, std::uint16_t port, AddressFilter allow) {
    QV_CO_TRY(const auto endpoints, co_await resolve(host, port));
    if (endpoints.empty()) co_return fail("the host has no address", ErrorKind::not_found);
    Error failure("the host's address is not allowed", ErrorKind::access_denied);
    for (const Endpoint& endpoint : endpoints) {
        if (allow && !allow(endpoint.address)) continue;
        auto stream = co_await TcpStream::connect(endpoint);
        if (stream) co_return stream;
        failure = stream.error();
    }
    co_return fail(std::move(failure));
}

}  // namespace qv::net
