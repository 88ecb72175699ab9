#include "net/socks.h"

#include <array>

#include "base/bytes.h"
#include "net/connect.h"

namespace qv::net {

namespace {

constexpr char version = 5;
constexpr char without_login = 0;
constexpr char with_login = 2;

std::string_view refusal(std::uint8_t code) {
    constexpr std::array<std::string_view, 9> reasons{"",
                                                      "the proxy failed",
                                                      "the proxy does not allow this connection",
                                                      "network unreachable",
                                                      "host unreachable",
                                                      "connection refused",
                                                      "the way is too long",
                                                      "the proxy cannot connect",
                                                      "the proxy does not know this kind of address"};
    return code < reasons.size() ? reasons[code] : "the proxy refused";
}

Task<Result<>> log_in(TcpStream& stream, const std::optional<SocksProxy::Login>& login) {
    if (login && (login->name.empty() || login->name.size() > 255 || login->password.size() > 255))
        co_return fail("the proxy's login is too long or empty", ErrorKind::invalid_input);
    std::string message{version, 1, without_login};
    if (login) message = {version, 2, without_login, with_login};
    QV_CO_TRY(co_await stream.write(message));
    std::array<std::uint8_t, 2> answer;
    QV_CO_TRY(co_await read_exactly(stream, answer));
    if (answer[0] != version) co_return fail("not a SOCKS5 proxy");
    if (answer[1] == without_login) co_return Result<>();
    if (answer[1] != with_login || !login)
        co_return fail("the proxy wants another login", ErrorKind::access_denied);

    message = {1, static_cast<char>(login->name.size())};
    message += login->name;
    message += static_cast<char>(login->password.size());
    message += login->password;
    QV_CO_TRY(co_await stream.write(message));
    QV_CO_TRY(co_await read_exactly(stream, answer));
    if (answer[1] != 0) co_return fail("the proxy refused the login", ErrorKind::access_denied);
    co_return Result<>();
}

// Where the proxy itself connects from, which nobody needs: as much of it as must be read.
Task<Result<>> skip_address(TcpStream& stream, std::uint8_t kind) {
    std::array<std::uint8_t, 257> rest;
    std::size_t size = 0;
    if (kind == 1) {
        size = 4;
    } else if (kind == 4) {
        size = 16;
    } else if (kind == 3) {
        QV_CO_TRY(co_await read_exactly(stream, std::span(rest).first(1)));
        size = rest[0];
    } else {
        co_return fail("malformed answer of the proxy", ErrorKind::invalid_input);
    }
    co_return co_await read_exactly(stream, std::span(rest).first(size + 2));
}

}  // namespace

Task<Result<TcpStream>> connect_through(SocksProxy proxy, Endpoint to) {
    QV_CO_TRY(auto stream, co_await connect_to_host(proxy.host, proxy.port));
    QV_CO_TRY(co_await log_in(stream, proxy.login));

    std::string request{version, 1, 0, to.address.is_v4() ? '\1' : '\4'};
    request += ByteView(to.address.bytes()).text();
    request += static_cast<char>(to.port >> 8);
    request += static_cast<char>(to.port);
    QV_CO_TRY(co_await stream.write(request));
    std::array<std::uint8_t, 4> answer;
    QV_CO_TRY(co_await read_exactly(stream, answer));
    if (answer[0] != version) co_return fail("not a SOCKS5 proxy");
    if (answer[1] != 0) co_return fail(std::string(refusal(answer[1])));
    QV_CO_TRY(co_await skip_address(stream, answer[3]));
    co_return stream;
}

}  // namespace qv::net
