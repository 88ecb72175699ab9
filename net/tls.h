// TLS, version 1.2 or 1.3, as a client over any stream.
//
//     QV_CO_TRY(auto tls, TlsClient::create());
//     QV_CO_TRY(auto plain, co_await TcpStream::connect(endpoint));
//     auto below = std::make_unique<TcpStream>(std::move(plain));
//     QV_CO_TRY(auto stream, co_await with_timeout(6s, tls.connect(std::move(below), "example.org")));
//
// A TlsClient holds the trusted certificates, so make one and keep it. It never changes and may be shared by
// any threads.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "net/stream.h"
#include "net/task.h"

struct ssl_st;

namespace qv::net {

struct TlsSettings {
    // Judges the server by its own certificate (DER), in place of the usual check of issuer, dates and name.
    // That the server holds the certificate's key is always checked. The error becomes the connection's.
    // Called on a worker thread: it must not block.
    std::function<Result<>(ByteView certificate)> check{};

    // ALPN (RFC 7301): what to speak inside, the preferred first: {"h2", "http/1.1"}.
    std::vector<std::string> protocols{};

    // The signature schemes to announce, the preferred first, by their names in RFC 8446, 4.2.3:
    // {"ecdsa_secp256r1_sha256", "ed25519"}. None leaves the choice to OpenSSL.
    std::vector<std::string> signature_schemes{};
};

// A connection over TLS. When the stream below ends without TLS saying so, that is the end here too.
class TlsStream final : public Stream {
public:
    ~TlsStream() override;

    Task<Result<std::size_t>> read(std::span<std::uint8_t> first,
                                   std::span<std::uint8_t> second = std::span<std::uint8_t>()) override;
    Task<Result<>> write(ByteView first, ByteView second = ByteView()) override;
    Task<Result<>> finish() override;
    Task<> hung_up() override;

private:
    friend class TlsClient;
    struct State;
    explicit TlsStream(std::unique_ptr<State> state);
    static Task<Result<std::unique_ptr<TlsStream>>> handshake(std::unique_ptr<Stream> below,
                                                              std::shared_ptr<ssl_st> tls);

    std::unique_ptr<State> state_;
};

class TlsClient {
public:
    // Fails when OpenSSL refuses the settings.
    static Result<TlsClient> create(TlsSettings settings = {});

    // `server` is the host's name or its address in text form; the certificate must be made out to it. A
    // name is also sent, so that the server can choose the certificate; an address never is.
    Task<Result<std::unique_ptr<TlsStream>>> connect(std::unique_ptr<Stream> below, std::string server) const;

private:
    struct Context;
    explicit TlsClient(std::shared_ptr<Context> context) : context_(std::move(context)) {}

    std::shared_ptr<Context> context_;
};

}  // namespace qv::net
