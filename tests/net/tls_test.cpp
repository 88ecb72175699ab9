#include "net/tls.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include "net/runtime.h"
#include "net/tcp.h"
#include "platform/files.h"
#include "tests/net/tls_server.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

Task<Result<std::unique_ptr<TlsStream>>> handshake(TlsClient client, std::uint16_t port, std::string name) {
    QV_CO_TRY(auto plain, co_await TcpStream::connect(Endpoint(IpAddress::loopback_v4(), port)));
    auto below = std::make_unique<TcpStream>(std::move(plain));
    co_return co_await client.connect(std::move(below), std::move(name));
}

// "ok" or why not.
Task<std::string> try_handshake(TlsClient client, std::uint16_t port, std::string name) {
    auto stream = co_await with_timeout(5s, handshake(std::move(client), port, std::move(name)));
    if (!stream) co_return stream.error().message();
    EXPECT_OK(co_await (*stream)->write("hello"));
    std::array<std::uint8_t, 2> answer;
    const auto read = co_await read_exactly(**stream, answer);
    co_return read ? std::string(ByteView(answer).text()) : read.error().message();
}

TEST(Tls, TrustsWhatTheSystemTrustsAndNothingElse) {
    TlsServer tls("DNS:player.test,IP:127.0.0.1");
    TlsServer old("DNS:player.test", TlsServer::Dates::expired);
    const auto serve = [](TlsServer& as) {
        return [&as](RawPeer& peer, int) {
            auto connection = as.accept(peer);
            if (connection.read(5) == "hello") connection.write("ok");
        };
    };
    RawServer server(serve(tls)), old_server(serve(old)), mute([](RawPeer&peer, int) { peer.read_bytes(5); });
    const auto stranger = TlsClient::create().value();
    EXPECT_THAT(block_on(try_handshake(stranger, server.port(), "player.test")),
                HasSubstr("self-signed certificate"));

    const test::TemporaryFolder folder;
    ASSERT_TRUE(platform::replace_file(folder / "trusted.pem", tls.pem() + old.pem()));
    ::setenv("SSL_CERT_FILE", (folder / "trusted.pem").c_str(), 1);
    const auto client = TlsClient::create().value();
    ::unsetenv("SSL_CERT_FILE");
    EXPECT_EQ(block_on(try_handshake(client, server.port(), "player.test")), "ok");
    EXPECT_EQ(block_on(try_handshake(client, server.port(), "127.0.0.1")), "ok");
    EXPECT_THAT(block_on(try_handshake(client, server.port(), "other.test")), HasSubstr("hostname mismatch"));
    EXPECT_THAT(block_on(try_handshake(client, server.port(), "127.0.0.2")),
                HasSubstr("IP address mismatch"));
    EXPECT_THAT(block_on(try_handshake(client, old_server.port(), "player.test")), HasSubstr("has expired"));
    EXPECT_THAT(block_on(try_handshake(client, mute.port(), "player.test")), HasSubstr("ended"));
}

TEST(Tls, AnOwnCheckReplacesAllOthers) {
    TlsServer tls("DNS:other", TlsServer::Dates::expired);
    RawServer server([&](RawPeer& peer, int) {
        auto connection = tls.accept(peer);
        if (connection.read(5) == "hello") connection.write("ok");
    });
    for (const std::string& accepted : {tls.digest(), std::string("none")}) {
        TlsSettings settings;
        settings.check = [accepted](ByteView certificate) -> Result<> {
            if (hex(sha256(certificate)) != accepted) return fail("not the one the viewer accepted");
            return {};
        };
        settings.protocols = {"http/1.1"};
        EXPECT_EQ(block_on(try_handshake(TlsClient::create(settings).value(), server.port(), "127.0.0.1")),
                  accepted == "none" ? "not the one the viewer accepted" : "ok");
        EXPECT_EQ(tls.offered, "\x08http/1.1");
    }
}

TEST(Tls, AnnouncesTheChosenSignatureSchemes) {
    TlsServer tls("DNS:other");  // its key is on P-256
    RawServer server([&](RawPeer& peer, int) {
        auto connection = tls.accept(peer);
        if (connection.read(5) == "hello") connection.write("ok");
    });
    const auto client_with = [](std::vector<std::string> schemes) {
        return TlsClient::create(
            {.check = [](ByteView) { return Result<>(); }, .signature_schemes = std::move(schemes)});
    };
    const auto outcome = [&](std::vector<std::string> schemes) {
        return block_on(try_handshake(client_with(std::move(schemes)).value(), server.port(), "127.0.0.1"));
    };
    EXPECT_EQ(outcome({"ed25519", "rsa_pss_rsae_sha512", "rsa_pkcs1_sha256", "ecdsa_secp256r1_sha256"}),
              "ok");
    EXPECT_THAT(outcome({"ed25519"}), HasSubstr("handshake failure"));
    EXPECT_FALSE(client_with({"rot13"}));
}

constexpr std::size_t much = 3'000'000;

Task<std::size_t> count_bytes(std::shared_ptr<TlsStream> stream) {
    std::array<std::uint8_t, 1000> first;
    std::array<std::uint8_t, 50'000> second;
    std::size_t sum = 0;
    for (;;) {
        const auto count = co_await stream->read(first, second);
        EXPECT_TRUE(count);
        if (count.value_or(0) == 0) co_return sum;
        sum += *count;
    }
}
Task<> send_much(std::shared_ptr<TlsStream> stream) {
    const std::string text(much - 5, 'x');
    EXPECT_TRUE(co_await stream->write("begin", text));
    EXPECT_TRUE(co_await stream->finish());
}
Task<> exchange_much(TlsClient client, std::uint16_t port) {
    auto connected = co_await handshake(std::move(client), port, "127.0.0.1");
    if (!connected) {
        ADD_FAILURE() << connected.error().message();
        co_return;
    }
    const std::shared_ptr<TlsStream> stream = *std::move(connected);
    // Two tasks of two threads, each with its own direction.
    auto counting = spawn(count_bytes(stream));
    auto sending = spawn(send_much(stream));
    EXPECT_TRUE(co_await with_timeout(20s, sending.result()));
    EXPECT_EQ((co_await with_timeout(20s, counting.result()))->value(), much);
}

// The server reads nothing before it has sent everything, so a client whose full socket kept it from reading
// would wait for ever. In the middle it asks for new keys.
TEST(Tls, AWaitingWriteDoesNotHoldUpReading) {
    TlsServer tls("IP:127.0.0.1");
    RawServer server([&](RawPeer& peer, int) {
        auto connection = tls.accept(peer);
        const std::string half(much / 2, 'y');
        EXPECT_TRUE(connection.write(half));
        EXPECT_EQ(SSL_key_update(connection.raw(), SSL_KEY_UPDATE_REQUESTED), 1);
        EXPECT_TRUE(connection.write(half));
        EXPECT_EQ(connection.read(much).substr(0, 6), "beginx");
        EXPECT_EQ(connection.read(1), "");
        connection.finish();
    });
    TlsSettings settings;
    settings.check = [](ByteView) { return Result<>(); };
    block_on(exchange_much(TlsClient::create(settings).value(), server.port()));
}

}  // namespace
}  // namespace qv::net
