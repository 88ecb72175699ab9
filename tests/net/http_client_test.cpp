#include "net/http_client.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <cstdlib>
#include <ctime>
#include <future>
#include <thread>

#include "base/digest.h"
#include "net/http_server.h"
#include "net/runtime.h"
#include "platform/files.h"
#include "tests/net/raw_peer.h"
#include "tests/net/tls_server.h"
#include "tests/support/fresh_process.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

using namespace qv;
using namespace qv::net;
using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

HttpClient make_client(HttpClientSettings settings = {}) {
    return HttpClient::create(std::move(settings)).value();
}

HttpRequest request_to(std::string_view url) { return HttpRequest(Url::parse(url).value()); }

// What came of a request, in one line: "200 hello", or the error's text, kind and stage.
std::string describe(const HttpError& error) {
    return fmt::format("{}{}{}", error.text(), error.connected ? "" : ", not connected",
                       error.kind() == ErrorKind::timed_out        ? ", timed out"
                       : error.kind() == ErrorKind::too_large      ? ", too large"
                       : error.kind() == ErrorKind::unexpected_end ? ", cut off"
                       : error.kind() == ErrorKind::access_denied  ? ", refused"
                                                                   : "");
}
Task<std::string> fetch_task(HttpClient client, HttpRequest request) {
    auto response = co_await client.send(std::move(request));
    if (!response) co_return describe(response.error());
    auto body = co_await response->body.read_all();
    if (!body) co_return fmt::format("{}, {}", response->status, describe(body.error()));
    co_return fmt::format("{} {}", response->status, ByteView(*body).text());
}
std::string fetch(const HttpClient& client, HttpRequest request) {
    return block_on(fetch_task(client, std::move(request)));
}
std::string fetch(const HttpClient& client, std::string_view url) { return fetch(client, request_to(url)); }

std::string ok(std::string_view body) {
    return fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n{}", body.size(), body);
}

TEST(HttpClient, SendsWhatWasAskedForAndNoMore) {
    RawServer server([](RawPeer& peer, int) {
        std::string head = peer.read_head();
        if (head.starts_with("POST")) head += peer.read_bytes(3);
        peer.send(ok(head));
    });
    auto client = make_client({.user_agent = "Quorvane/2"});
    EXPECT_EQ(fetch(client, server.url("/a/../%2e?q='%20x#part")),
              fmt::format("200 GET /?q=%27%20x HTTP/1.1\r\nHost: 127.0.0.1:{}\r\nUser-Agent: Quorvane/2\r\n"
                          "Accept: */*\r\n\r\n",
                          server.port()));

    auto request = request_to(server.url("/"));
    request.method = "POST";
    request.headers = {{"User-Agent", "other"}, {"X-Empty", ""}, {"Accept", "text/xml"}};
    request.body = std::string("a\0b", 3);
    std::string seen = fetch(make_client(), std::move(request));
    EXPECT_THAT(seen, HasSubstr("User-Agent: other\r\nX-Empty:\r\nAccept: text/xml\r\n"));
    EXPECT_THAT(seen, HasSubstr("Content-Length: 3\r\n"));
    EXPECT_THAT(seen, Not(HasSubstr("Content-Type")));
    EXPECT_THAT(seen, EndsWith(std::string("\r\n\r\na\0b", 7)));

    request = request_to(server.url("/"));
    request.headers = {{"X", "a\r\nInjected: b"}};
    EXPECT_EQ(fetch(client, std::move(request)), "error sending request, not connected");
}

TEST(HttpClient, ReadsBodiesUpToTheirLimit) {
    struct Case {
        std::string answer;
        std::string outcome;
    };
    const std::string head = "HTTP/1.1 200 OK\r\n";
    const auto many_lines = [](std::size_t bytes) {
        std::string lines;
        while (lines.size() < bytes) lines += "a: b\r\n";
        return lines;
    };
    const Case cases[] = {
        {head + "Content-Length: 5\r\n\r\nhello", "200 hello"},
        {head + "Content-Length: 6\r\n\r\nhello", "200, request or response body error, too large"},
        {head + "Transfer-Encoding: chunked\r\n\r\n2\r\nhe\r\n3\r\nllo\r\n0\r\nX: y\r\n\r\n", "200 hello"},
        {head + "Transfer-Encoding: chunked\r\n\r\n2\r\nhe\r\n4\r\nllo!\r\n0\r\n\r\n",
         "200, request or response body error, too large"},
        {head + "\r\nhello", "200 hello"},
        {head + "\r\nhello!", "200, request or response body error, too large"},
        {head + "Content-Length: 4\r\n\r\nhel", "200, request or response body error, cut off"},
        {head + "Transfer-Encoding: chunked\r\n\r\n5\r\nhel", "200, request or response body error, cut off"},
        {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 404 No\r\nContent-Length: 0\r\n\r\n", "404 "},
        {"", "error sending request, cut off"},
        {head, "error sending request, cut off"},
        {head + "Content-Type: text/plain\r\n", "error sending request, cut off"},
        {head + many_lines(1'000'000) + "\r\nhello", "error sending request, too large"},
        {head + "Transfer-Encoding: chunked\r\n\r\n0\r\n" + many_lines(20'000) + "\r\n",
         "200, request or response body error, too large"},
        {head + "Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n", "error sending request"},
        {head + "Transfer-Encoding: chunked\r\nTransfer-Encoding: gzip\r\n\r\n0\r\n\r\n",
         "error sending request"},
        // libcurl and we must agree on where a head begins and ends.
        {head + "Transfer-Encoding: gzip, chunked\r\nHTTP/1.1 200 a: b\r\n\r\n0\r\n\r\n",
         "error sending request"},
        {head + "HTTP/1.1 100 a: b\r\n\r\nhello", "200 hello"},
        {"SSH-2.0 hello\r\n", "error sending request"},
    };
    RawServer server([&](RawPeer& peer, int number) {
        peer.read_head();
        peer.send(cases[number].answer);
    });
    auto client = make_client();
    for (const Case& c : cases) {
        auto request = request_to(server.url("/"));
        request.headers = {{"Connection", "close"}};
        request.body_limit = 5;
        EXPECT_EQ(fetch(client, std::move(request)), c.outcome) << c.answer.substr(0, 100);
    }
}

TEST(HttpClient, FollowsRedirectsByTheRule) {
    RawServer other([](RawPeer& peer, int) { peer.send(ok("other " + peer.read_head())); });
    // "/307/x" answers 307 with the location "x", "/n/3" leads on to "/n/2".
    RawServer server([&](RawPeer& peer, int) {
        while (true) {
            std::string head = peer.read_head();
            if (head.empty()) return;
            std::string body = head.starts_with("POST") ? peer.read_bytes(4) : "";
            std::string path = head.substr(head.find(' ') + 1);
            path = path.substr(0, path.find(' '));
            std::string location;
            int status = 302;
            if (path.starts_with("/n/") && path != "/n/0") {
                location = fmt::format("{}", std::stoi(path.substr(3)) - 1);
            } else if (path.starts_with("/3")) {
                status = std::stoi(path.substr(1, 3));
                location = path == "/302/other" ? other.url("/") : path.substr(5);
            }
            if (location.empty()) {
                peer.send(ok(head.substr(0, head.find(" HTTP")) + body));
            } else {
                peer.send(fmt::format("HTTP/1.1 {} x\r\nLocation: {}\r\nContent-Length: 0\r\n\r\n", status,
                                      location));
            }
        }
    });

    auto client = make_client();
    EXPECT_EQ(fetch(client, server.url("/n/10")), "200 GET /n/0");
    EXPECT_EQ(fetch(client, server.url("/n/11")), "error following redirect");
    EXPECT_EQ(fetch(client, server.url("/302/ftp://h/")), "error following redirect");
    EXPECT_EQ(fetch(client, server.url("/304/x")), "304 ");
    EXPECT_EQ(fetch(make_client({.max_redirects = 0}), server.url("/n/1")), "302 ");

    auto posted = [&](std::string_view path) {
        auto request = request_to(server.url(path));
        request.method = "POST";
        request.body = "data";
        request.headers = {{"Authorization", "key"}, {"Content-Type", "x/y"}, {"X-Kept", "1"}};
        return fetch(client, std::move(request));
    };
    EXPECT_EQ(posted("/303//end"), "200 GET /end");
    EXPECT_EQ(posted("/307//end"), "200 POST /enddata");
    std::string elsewhere = posted("/302/other");
    EXPECT_THAT(elsewhere, HasSubstr("other GET / "));
    EXPECT_THAT(elsewhere, HasSubstr("X-Kept: 1"));
    EXPECT_THAT(elsewhere, Not(HasSubstr("Authorization")));
    EXPECT_THAT(elsewhere, Not(HasSubstr("Content-Type")));
    EXPECT_THAT(elsewhere, Not(HasSubstr("Referer")));

    auto judge = [](RedirectStep step) {
        return make_client({.judge_redirect = [step](const Url& next, std::span<const Url> earlier) {
            return next.path() == "/n/1" && earlier.size() == 2 ? step : RedirectStep::follow;
        }});
    };
    EXPECT_EQ(fetch(judge(RedirectStep::stop), server.url("/n/3")), "302 ");
    EXPECT_EQ(fetch(judge(RedirectStep::refuse), server.url("/n/3")), "error following redirect");
}

TEST(HttpClient, KeepsRawLocationsAndTheLastAddress) {
    RawServer server([](RawPeer& peer, int number) {
        peer.read_head();
        peer.send(number == 0
                      ? "HTTP/1.1 302 Found\r\nLocation:  magnet:?xt=\xff&x \r\nContent-Length: 0\r\n\r\n"
                      : "HTTP/1.1 302 Found\r\nLocation: /next\r\nContent-Length: 0\r\n\r\n");
        if (number == 1) {
            peer.read_head();
            peer.send(ok(""));
        }
    });
    auto response = block_on(make_client({.max_redirects = 0}).send(request_to(server.url("/"))));
    ASSERT_TRUE(response);
    EXPECT_EQ(response->headers.find("location"), "magnet:?xt=\xff&x");
    response = block_on(make_client().send(request_to(server.url("/"))));
    ASSERT_TRUE(response);
    EXPECT_EQ(response->url.path(), "/next");
}

TEST(HttpClient, TimesOut) {
    std::promise<void> over;
    auto wait = over.get_future().share();
    // Each path names what is sent before the server falls silent; "/drip" sends a byte every 50 ms.
    RawServer server([&](RawPeer& peer, int) {
        std::string head = peer.read_until("\n");
        if (head.starts_with("GET /drip")) {
            peer.send("HTTP/1.1 200 OK\r\nContent-Length: 8\r\n\r\n");
            for (int i = 0; i < 8 && peer.send("."); ++i) std::this_thread::sleep_for(50ms);
        } else if (head.starts_with("GET /body")) {
            peer.send("HTTP/1.1 200 OK\r\nContent-Length: 8\r\n\r\nhalf");
        }
        wait.wait();
    });
    struct Case {
        HttpClientSettings settings;
        std::string url;
        std::string outcome;
    };
    const std::string tls = fmt::format("https://127.0.0.1:{}/", server.port());
    const Case cases[] = {
        {{.connect_timeout = 200ms}, tls, "error sending request, not connected, timed out"},
        {{.idle_timeout = 200ms}, server.url("/silent"), "error sending request, timed out"},
        {{.idle_timeout = 200ms}, server.url("/body"), "200, request or response body error, timed out"},
        {{.idle_timeout = 200ms}, server.url("/drip"), "200 ........"},
        {{.total_timeout = 200ms}, server.url("/silent"), "error sending request, timed out"},
        {{.total_timeout = 200ms}, server.url("/drip"), "200, request or response body error, timed out"},
        {{.total_timeout = 200ms}, tls, "error sending request, not connected, timed out"},
    };
    for (const Case& c : cases) {
        auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(fetch(make_client(c.settings), c.url), c.outcome);
        auto took = std::chrono::steady_clock::now() - start;
        EXPECT_GE(took, 200ms) << c.url;
        EXPECT_LT(took, 20s) << c.url;
    }
    auto request = request_to(server.url("/drip"));
    request.total_timeout = 10s;  // longer than the client's
    EXPECT_EQ(fetch(make_client({.total_timeout = 100ms}), std::move(request)), "200 ........");
    over.set_value();
}

// Bytes that nobody can read would pause the transfer, and with it the idle timeout.
TEST(HttpClient, NeverHangsOnABodyBehindAMalformedHead) {
    const std::string heads[] = {"http/1.1 200 OK\r\n\r\n", "HTTP/1.1  200 OK\r\n\r\n",
                                 "HTTP/1.1 200 OK\r\n\rx\r\n"};
    RawServer server([&](RawPeer& peer, int number) {
        peer.read_head();
        peer.send(heads[number] + std::string(1'000'000, 'x'));
    });
    for (const std::string& head : heads)
        EXPECT_OK(block_on(with_timeout(10s, fetch_task(make_client(), request_to(server.url("/"))))))
            << head;
}

TEST(HttpClient, ReportsWhetherAConnectionWasMade) {
    std::uint16_t closed_port = RawServer([](RawPeer&, int) {}).port();
    auto url = fmt::format("http://127.0.0.1:{}/?key=secret", closed_port);
    auto response = block_on(make_client().send(request_to(url)));
    ASSERT_FALSE(response);
    EXPECT_FALSE(response.error().connected);
    EXPECT_THAT(response.error().message(), HasSubstr("Connection refused"));
    EXPECT_THAT(response.error().message(), Not(HasSubstr("secret")));

    RawServer server([](RawPeer& peer, int) { peer.read_head(); });
    EXPECT_EQ(fetch(make_client(), server.url("/")), "error sending request, cut off");
}

TEST(HttpClient, AsksForTheAddressItConnectsTo) {
    RawServer server([](RawPeer& peer, int) {
        peer.read_head();
        peer.send(ok("in"));
    });
    auto asked = std::make_shared<std::vector<std::string>>();
    auto client = make_client({.allow_address = [asked](const IpAddress& address) {
        asked->push_back(address.text());
        return false;
    }});
    EXPECT_EQ(fetch(client, server.url("/")), "error sending request, not connected, refused");
    // Another client's open connection is no way around it.
    EXPECT_EQ(fetch(make_client(), server.url("/")), "200 in");
    EXPECT_EQ(fetch(client, fmt::format("http://localhost:{}/", server.port())),
              "error sending request, not connected, refused");
    EXPECT_THAT(*asked, testing::IsSupersetOf({"127.0.0.1"}));
    EXPECT_EQ(server.connections(), 1);
}

Task<Result<HttpAnswer>> answer_with_peer(IncomingRequest request) {
    co_return HttpAnswer{.body = request.peer.address.text()};
}

TEST(HttpClient, KeepsToItsDeviceOrFails) {
    RUN_IN_OWN_NETWORK();
    // Two links lead to the server, and the routes prefer the first.
    const test::NetworkHost far;
    test::connect_to(far, {"plain", "10.1.0.1/24"}, {"far1", "10.1.0.2/24"});
    test::connect_to(far, {"vpn", "10.2.0.1/24"}, {"far2", "10.2.0.2/24"});
    far.configure("ip addr add 10.9.0.9/32 dev lo");
    test::configure_network(
        "ip route add default via 10.1.0.2 metric 1; ip route add default via 10.2.0.2 metric 2");
    HttpServer server(far.run([] { return TcpListener::bind(Endpoint{IpAddress(10, 9, 0, 9)}).value(); }),
                      answer_with_peer);
    const auto url = fmt::format("http://{}/", server.local().text());
    EXPECT_EQ(fetch(make_client(), url), "200 10.1.0.1");
    EXPECT_EQ(fetch(make_client({.device = "vpn"}), url), "200 10.2.0.1");
    EXPECT_EQ(fetch(make_client({.device = "gone"}), url), "error sending request, not connected");
}

TEST(HttpClient, RecoversWhenItsFirstRequestFoundNoDescriptor) {
    test::run_in_fresh_process([] {
        start_net_runtime();
        rlimit limit{};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        const rlimit none{0, limit.rlim_max};
        const auto client = make_client();
        auto request = request_to("http://127.0.0.1:1/");
        ::setrlimit(RLIMIT_NOFILE, &none);
        const std::string starved = fetch(client, std::move(request));
        ::setrlimit(RLIMIT_NOFILE, &limit);
        EXPECT_EQ(starved, "error sending request, not connected");

        HttpServer server(TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value(), answer_with_peer);
        EXPECT_EQ(
            fetch(make_client({.total_timeout = 10s}), fmt::format("http://{}/", server.local().text())),
            "200 127.0.0.1");
        const std::clock_t busy_before = std::clock();
        std::this_thread::sleep_for(400ms);
        EXPECT_LT(std::clock() - busy_before, CLOCKS_PER_SEC / 10) << "a thread spins";
    });
}

TEST(HttpClient, HoldsTheServerBackAndLeavesWhenDropped) {
    std::atomic<std::size_t> sent = 0;
    std::promise<void> closed;
    RawServer server([&](RawPeer& peer, int) {
        peer.read_head();
        peer.send("HTTP/1.1 200 OK\r\nContent-Length: 100000000\r\n\r\n");
        const std::string piece(100'000, 'x');
        while (sent < 100'000'000 && peer.send(piece)) sent += piece.size();
        closed.set_value();
    });
    auto future = closed.get_future();
    {
        auto response = block_on(make_client().send(request_to(server.url("/"))));
        ASSERT_TRUE(response);
        EXPECT_EQ(response->length, 100'000'000u);
        // Nothing is read, so the server must come to a stand long before the end.
        EXPECT_EQ(future.wait_for(300ms), std::future_status::timeout);
        EXPECT_LT(sent, 20'000'000u);
        std::size_t before = sent;
        for (std::size_t count = 0; count < 30'000'000;) {
            auto bytes = block_on(response->body.read());
            ASSERT_TRUE(bytes);
            count += bytes->size();
        }
        EXPECT_GT(sent, before);
    }
    EXPECT_EQ(future.wait_for(5s), std::future_status::ready);
    EXPECT_LT(sent, 100'000'000u);
}

TEST(HttpClient, FailsABodyThatPassesItsLimitWhileItIsHeldBack) {
    // The chunk that fills the client's 128 KiB pauses the transfer, and libcurl keeps the next for later.
    std::string answer = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
    for (int chunk = 0; chunk < 140; ++chunk) answer += "3e8\r\n" + std::string(1000, 'x') + "\r\n";
    RawServer server([&](RawPeer& peer, int) {
        peer.read_head();
        peer.send(answer);
        peer.read_to_end();
    });
    auto request = request_to(server.url("/"));
    request.body_limit = 132'500;
    auto response = block_on(make_client({.total_timeout = 30s}).send(std::move(request)));
    ASSERT_TRUE(response);
    std::this_thread::sleep_for(300ms);  // if the pause has not come by then, the outcome is the same
    auto reading = std::async(std::launch::async, [&] { return block_on(response->body.read_all()); });
    ASSERT_EQ(reading.wait_for(20s), std::future_status::ready) << "it waits for the total timeout";
    const auto body = reading.get();
    ASSERT_FALSE(body);
    EXPECT_EQ(describe(body.error()), "request or response body error, too large");
}

TEST(HttpClient, ReusesConnections) {
    RawServer server([](RawPeer& peer, int) {
        while (!peer.read_head().empty()) peer.send(ok("again"));
    });
    {
        auto client = make_client();
        for (int i = 0; i < 5; ++i) EXPECT_EQ(fetch(client, server.url("/")), "200 again");
    }
    EXPECT_EQ(server.connections(), 1);
}

TEST(HttpClient, GoesThroughProxies) {
    RawServer http_proxy([](RawPeer& peer, int) { peer.send(ok(peer.read_head())); });
    // A SOCKS5 proxy that wants the login "me:pass word" and answers in the server's place.
    RawServer socks_proxy([](RawPeer& peer, int) {
        std::string methods = peer.read_bytes(2);
        peer.read_bytes(static_cast<std::size_t>(methods[1]));
        peer.send("\x05\x02");
        std::string login = peer.read_bytes(14);
        peer.send(std::string("\x01\x00", 2));
        std::string target = peer.read_bytes(4);
        target += target[3] == 1 ? peer.read_bytes(6)
                                 : peer.read_bytes(std::string("\x0elocalhost.test").size() + 2);
        peer.send(std::string("\x05\x00\x00\x01\x7f\x00\x00\x01\x00\x50", 10));
        peer.read_head();
        peer.send(ok(login.substr(2) + (target[3] == 1 ? " address" : " name")));
    });

    auto address = fmt::format("127.0.0.1:{}", http_proxy.port());
    for (const std::string& proxy : {address, "http://" + address}) {
        EXPECT_THAT(fetch(make_client({.proxy = proxy}), "http://example.test/a?b"),
                    HasSubstr("200 GET http://example.test/a?b HTTP/1.1\r\nHost: example.test\r\n"));
    }
    auto socks = [&](std::string_view scheme) {
        return fmt::format("{}://me:pass%20word@127.0.0.1:{}", scheme, socks_proxy.port());
    };
    EXPECT_EQ(fetch(make_client({.proxy = socks("socks5h")}), "http://localhost.test/"),
              "200 me\x09pass word name");
    EXPECT_EQ(fetch(make_client({.proxy = socks("socks5")}), "http://localhost/"),
              "200 me\x09pass word address");

    ::setenv("http_proxy", address.c_str(), 1);
    RawServer server([](RawPeer& peer, int) {
        peer.read_head();
        peer.send(ok("direct"));
    });
    EXPECT_EQ(fetch(make_client(), server.url("/")), "200 direct");
    EXPECT_THAT(fetch(make_client({.proxy = std::string(http_system_proxy)}), "http://example.test/"),
                HasSubstr("200 GET http://example.test/ "));
    EXPECT_EQ(fetch(make_client({.proxy = std::string(http_system_proxy)}), server.url("/")), "200 direct");
    ::unsetenv("http_proxy");

    ::setenv("no_proxy", "*", 1);
    EXPECT_THAT(fetch(make_client({.proxy = address}), server.url("/")), HasSubstr("200 GET http://"));
    ::unsetenv("no_proxy");

    for (auto proxy :
         {"ftp://127.0.0.1:1", "socks4://127.0.0.1:1", "socks5://:1", "http://", "127.0.0.1:99999", "a b"})
        EXPECT_FALSE(HttpClient::create({.proxy = proxy})) << proxy;
}

TEST(HttpClient, TrustsOnlyWhatItShould) {
    TlsServer tls("DNS:other", TlsServer::Dates::expired);
    RawServer server([&](RawPeer& peer, int) {
        auto connection = tls.accept(peer);
        if (connection.read(4) == "GET ") connection.write(ok("secret"));
        connection.finish();
    });
    auto url = fmt::format("https://127.0.0.1:{}/", server.port());
    EXPECT_EQ(fetch(make_client(), url), "error sending request, not connected");

    auto pinned = [](std::string digest) {
        return make_client({.check_certificate = [digest](ByteView certificate) -> Result<> {
            if (hex(sha256(certificate)) != digest) return fail("not the one the viewer accepted");
            return {};
        }});
    };
    EXPECT_EQ(fetch(pinned(tls.digest()), url), "200 secret");
    EXPECT_EQ(tls.offered, "\x08http/1.1");
    auto response = block_on(pinned("00").send(request_to(url)));
    ASSERT_FALSE(response);
    EXPECT_FALSE(response.error().connected);
    EXPECT_EQ(response.error().message(), "error sending request: not the one the viewer accepted");
}

TEST(HttpClient, ReadsTheTrustedCertificatesOnce) {
    test::run_in_fresh_process([] {
        TlsServer tls("IP:127.0.0.1"), stranger("IP:127.0.0.1");
        const auto serve = [](TlsServer& as) {
            return [&as](RawPeer& peer, int) {
                auto connection = as.accept(peer);
                if (connection.read(4) == "GET ") connection.write(ok("trusted"));
            };
        };
        const RawServer server(serve(tls)), strange_server(serve(stranger));
        const auto url = [](std::string_view host, const RawServer& at) {
            return fmt::format("https://{}:{}/", host, at.port());
        };
        {
            const test::TemporaryFolder folder;
            ASSERT_OK(platform::replace_file(folder / "trusted.pem", tls.pem()));
            ::setenv("SSL_CERT_FILE", (folder / "trusted.pem").c_str(), 1);
            EXPECT_EQ(fetch(make_client(), url("127.0.0.1", server)), "200 trusted");
        }
        EXPECT_EQ(fetch(make_client(), url("127.0.0.1", server)), "200 trusted");
        EXPECT_EQ(fetch(make_client({.proxy = url("127.0.0.1", server)}), "http://example.test/"),
                  "200 trusted");
        EXPECT_EQ(fetch(make_client(), url("localhost", server)), "error sending request, not connected");
        EXPECT_EQ(fetch(make_client(), url("127.0.0.1", strange_server)),
                  "error sending request, not connected");
    });
}

TEST(HttpClient, FollowsHttpsToPlainHttpOnlyWhenAllowed) {
    RawServer plain([](RawPeer& peer, int) {
        peer.read_head();
        peer.send(ok("plain"));
    });
    TlsServer tls("IP:127.0.0.1");
    RawServer server([&](RawPeer& peer, int) {
        auto connection = tls.accept(peer);
        if (connection.read(4) != "GET ") return;
        connection.write(
            fmt::format("HTTP/1.1 302 x\r\nLocation: {}\r\nContent-Length: 0\r\n\r\n", plain.url("/")));
    });
    const auto url = fmt::format("https://127.0.0.1:{}/", server.port());
    HttpClientSettings settings{.check_certificate = [](ByteView) { return Result<>(); }};
    EXPECT_EQ(fetch(make_client(settings), url), "error following redirect");
    EXPECT_EQ(plain.connections(), 0);
    settings.allow_https_to_http_redirect = true;
    EXPECT_EQ(fetch(make_client(settings), url), "200 plain");
}

}  // namespace
