#include "net/http_server.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <malloc.h>

#include <future>

#include "net/runtime.h"
#include "net/sync.h"
#include "net/test_runtime.h"
#include "tests/net/raw_peer.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"

using namespace qv;
using namespace qv::net;
using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

TcpListener listener() { return TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value(); }

// Sends bytes on a new connection and returns everything that comes back until the server closes it, without
// the dates.
std::string talk(const HttpServer& server, std::string_view request) {
    RawPeer peer = RawPeer::connect(server.local().port);
    peer.send(request);
    std::string answer = peer.read_to_end();
    for (std::size_t date; (date = answer.find("date: ")) != answer.npos;)
        answer.erase(date, answer.find('\n', date) + 1 - date);
    return answer;
}

// Sets the promise when the last copy goes: shows when a coroutine and all it held are gone.
std::shared_ptr<void> report_when_gone(std::promise<void>& gone) {
    return {&gone, [](void* promise) { static_cast<std::promise<void>*>(promise)->set_value(); }};
}

// A body of the given pieces, and a failure behind them unless it ends well.
HttpStream pieces(std::vector<std::string> texts, std::optional<std::uint64_t> length,
                  bool ends_well = true) {
    auto left = std::make_shared<std::vector<std::string>>(texts.rbegin(), texts.rend());
    return {.read = [left, ends_well](std::span<std::uint8_t> buffer) -> Task<Result<std::size_t>> {
                co_await yield_now();
                if (left->empty() && !ends_well) co_return fail("the disk is gone");
                if (left->empty()) co_return std::size_t{0};
                const std::string piece = left->back().substr(0, buffer.size());
                left->pop_back();
                std::copy(piece.begin(), piece.end(), buffer.begin());
                co_return piece.size();
            },
            .length = length};
}

std::shared_ptr<const platform::File> file_of(std::string_view text) {
    const auto path = std::filesystem::temp_directory_path() / fmt::format("http-server-test-{}", ::getpid());
    auto file = platform::File::open(path, platform::OpenFor::emptying).value();
    std::filesystem::remove(path);
    EXPECT_TRUE(file.write_at(0, text));
    return std::make_shared<const platform::File>(std::move(file));
}

Task<Result<HttpAnswer>> answer_by_path(IncomingRequest request) {
    const std::string& path = request.target;
    if (path == "/text")
        co_return HttpAnswer{.headers = {{"Content-Type", "a/b"}, {"X-Y", "1"}}, .body = "hello"};
    if (path == "/none") co_return HttpAnswer{.status = 404};
    if (path == "/204") co_return HttpAnswer{.status = 204};
    if (path == "/204-text") co_return HttpAnswer{.status = 204, .body = "HTTP/1.1 200 OK\r\n\r\n"};
    if (path == "/304-stream") co_return HttpAnswer{.status = 304, .body = pieces({}, std::nullopt)};
    if (path == "/close") co_return HttpAnswer{.headers = {{"Connection", "close"}}, .body = "bye"};
    if (path == "/sized") co_return HttpAnswer{.body = pieces({"he", "llo"}, 5)};
    if (path == "/long") co_return HttpAnswer{.body = pieces({"hello", "!"}, 5)};
    if (path == "/open") co_return HttpAnswer{.body = pieces({"he", "llo"}, std::nullopt)};
    if (path == "/short") co_return HttpAnswer{.body = pieces({"he"}, 5)};
    if (path == "/broken") co_return HttpAnswer{.body = pieces({"he"}, std::nullopt, false)};
    if (path == "/file") co_return HttpAnswer{.status = 206, .body = HttpFile{file_of("0123456789"), 2, 5}};
    if (path == "/cut") co_return HttpAnswer{.body = HttpFile{file_of("0123456789"), 8, 5}};
    if (path == "/length") co_return HttpAnswer{.headers = {{"Content-Length", "77"}}};
    if (path == "/split") co_return HttpAnswer{.headers = {{"X", "a\r\nSet-Cookie: b"}}};
    if (path == "/throw") throw std::runtime_error("no");
    if (path == "/echo") co_return HttpAnswer{.body = request.method + " " + request.body};
    co_return fail("stopped");
}

TEST(HttpServer, AnswersInEveryForm) {
    HttpServer server(listener(), answer_by_path);
    auto ask = [&](std::string_view line) {
        return talk(server, fmt::format("{}\r\nConnection: close\r\n\r\n", line));
    };
    auto answer = [](std::string_view status, std::string_view headers, std::string_view body) {
        return fmt::format("HTTP/1.1 {}\r\n{}connection: close\r\n\r\n{}", status, headers, body);
    };
    EXPECT_EQ(ask("GET /text HTTP/1.1"),
              answer("200 OK", "content-type: a/b\r\nx-y: 1\r\ncontent-length: 5\r\n", "hello"));
    EXPECT_EQ(ask("HEAD /text HTTP/1.1"),
              answer("200 OK", "content-type: a/b\r\nx-y: 1\r\ncontent-length: 5\r\n", ""));
    EXPECT_EQ(ask("GET /none HTTP/1.1"), answer("404 Not Found", "content-length: 0\r\n", ""));
    EXPECT_EQ(ask("GET /204 HTTP/1.1"), answer("204 No Content", "", ""));
    EXPECT_EQ(ask("GET /204-text HTTP/1.1"), answer("204 No Content", "", ""));
    EXPECT_EQ(ask("GET /304-stream HTTP/1.1"), answer("304 Not Modified", "", ""));
    EXPECT_EQ(ask("GET /sized HTTP/1.1"), answer("200 OK", "content-length: 5\r\n", "hello"));
    EXPECT_EQ(ask("GET /long HTTP/1.1"), answer("200 OK", "content-length: 5\r\n", "hello"));
    EXPECT_EQ(ask("GET /open HTTP/1.1"),
              answer("200 OK", "transfer-encoding: chunked\r\n", "2\r\nhe\r\n3\r\nllo\r\n0\r\n\r\n"));
    EXPECT_EQ(ask("HEAD /open HTTP/1.1"), answer("200 OK", "transfer-encoding: chunked\r\n", ""));
    EXPECT_EQ(ask("GET /open HTTP/1.0"), answer("200 OK", "", "hello"));
    EXPECT_EQ(ask("GET /file HTTP/1.1"), answer("206 Partial Content", "content-length: 5\r\n", "23456"));
    EXPECT_EQ(ask("HEAD /length HTTP/1.1"), answer("200 OK", "content-length: 77\r\n", ""));
    EXPECT_EQ(ask("GET /length HTTP/1.1"), answer("200 OK", "content-length: 0\r\n", ""));

    // Nobody may take a broken body for a whole one, or a broken handler for an answer.
    EXPECT_EQ(ask("GET /short HTTP/1.1"), answer("200 OK", "content-length: 5\r\n", "he"));
    EXPECT_EQ(ask("GET /broken HTTP/1.1"), answer("200 OK", "transfer-encoding: chunked\r\n", "2\r\nhe"));
    EXPECT_EQ(ask("GET /cut HTTP/1.1"), answer("200 OK", "content-length: 5\r\n", "89"));
    for (auto path : {"/failure", "/split", "/throw"})
        EXPECT_EQ(ask(fmt::format("GET {} HTTP/1.1", path)), "");
}

TEST(HttpServer, KeepsConnectionsOpen) {
    HttpServer server(listener(), answer_by_path);
    RawPeer peer = RawPeer::connect(server.local().port);
    // Three requests at once, one with a body, are answered in their order.
    peer.send(
        "GET /sized HTTP/1.1\r\n\r\nPOST /echo HTTP/1.1\r\nContent-Length: 3\r\n\r\nabcGET /file "
        "HTTP/1.1\r\n\r\n");
    EXPECT_THAT(peer.read_head(),
                MatchesRegex("HTTP/1.1 200 OK\r\ndate: [A-Z][a-z]+, [0-9]+ [A-Z][a-z]+ [0-9]+ "
                             "[0-9:]+ GMT\r\ncontent-length: 5\r\n\r\n"));
    EXPECT_EQ(peer.read_bytes(5), "hello");
    EXPECT_THAT(peer.read_head(), HasSubstr("content-length: 8\r\n"));
    EXPECT_EQ(peer.read_bytes(8), "POST abc");
    EXPECT_THAT(peer.read_head(), StartsWith("HTTP/1.1 206"));
    EXPECT_EQ(peer.read_bytes(5), "23456");

    peer.send("GET /none HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n");
    EXPECT_THAT(peer.read_head(), HasSubstr("connection: keep-alive\r\n"));
    peer.send("GET /close HTTP/1.1\r\n\r\n");
    EXPECT_THAT(peer.read_to_end(), EndsWith("\r\n\r\nbye"));
}

TEST(HttpServer, TakesBodies) {
    HttpServer server(listener(), answer_by_path);
    const std::string chunked =
        "PUT /echo HTTP/1.1\r\nConnection: close\r\nTransfer-Encoding: "
        "chunked\r\n\r\n2\r\nhe\r\n3;x\r\nllo\r\n0\r\n\r\n";
    EXPECT_THAT(talk(server, chunked), EndsWith("\r\n\r\nPUT hello"));

    RawPeer peer = RawPeer::connect(server.local().port);
    peer.send("POST /echo HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 3\r\n\r\n");
    EXPECT_EQ(peer.read_head(), "HTTP/1.1 100 Continue\r\n\r\n");
    peer.send("abc");
    peer.read_head();
    EXPECT_EQ(peer.read_bytes(8), "POST abc");
}

TEST(HttpServer, RefusesHostileRequests) {
    struct Case {
        std::string request;
        std::string_view status;
    };
    auto head_of = [](std::size_t size) {
        const std::string begin = "GET /none HTTP/1.1\r\nConnection: close\r\nX: ";
        return begin + std::string(size - begin.size() - 4, 'x') + "\r\n\r\n";
    };
    auto with_headers = [](int count) {
        std::string head = "GET /none HTTP/1.1\r\nConnection: close\r\n";
        for (int i = 1; i < count; ++i) head += "a:\n";
        return head + "\r\n";
    };
    const Case cases[] = {
        {"hello\r\n\r\n", "400"},
        {"GET / HTTP/2.0\r\n\r\n", "505"},
        {"\x16\x03\x01\x02\n\r\n", "400"},  // somebody speaks TLS
        {"POST /echo HTTP/1.1\r\nContent-Length: 3\r\nContent-Length: 4\r\n\r\nabcd", "400"},
        {"POST /echo HTTP/1.1\r\nContent-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "400"},
        {"POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nffffffffffffffffff\r\n", "400"},
        {"POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nabc\r\n0\r\n\r\n", "400"},
        {"POST /echo HTTP/1.1\r\nContent-Length: 1048577\r\n\r\n" + std::string(1048577, 'x'), "413"},
        {"POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n200000\r\n" + std::string(0x200000, 'x'),
         "413"},
        {with_headers(100), "404"},
        {with_headers(101), "431"},
        {head_of(417'792), "404"},
        {head_of(417'793), "431"},
        {"GET / HTTP/1.1\r\nX: " + std::string(2'000'000, 'x'), "431"},
    };
    HttpServer server(listener(), answer_by_path);
    for (const Case& c : cases) {
        const std::string answer = talk(server, c.request);
        EXPECT_THAT(answer, StartsWith(fmt::format("HTTP/1.1 {} ", c.status))) << c.request.substr(0, 100);
        EXPECT_THAT(answer, HasSubstr("connection: close\r\n"));
    }
}

TEST(HttpServer, AnIdleConnectionKeepsNoLargeBuffer) {
    const auto allocated = [] {
        const auto heap = ::mallinfo2();
        return heap.uordblks + heap.hblkhd;
    };
    HttpServer server(listener(), answer_by_path);
    const std::string request =
        "POST /none HTTP/1.1\r\nContent-Length: 1000000\r\n\r\n" + std::string(1'000'000, 'x');
    const auto before = allocated();
    std::vector<RawPeer> peers;
    for (int i = 0; i < 20; ++i) {
        RawPeer& peer = peers.emplace_back(RawPeer::connect(server.local().port));
        peer.send(request);
        EXPECT_THAT(peer.read_head(), StartsWith("HTTP/1.1 404"));
    }
    EXPECT_LT(allocated(), before + 5'000'000);
}

TEST(HttpServer, ConnectionsBeyondItsBoundWaitForTheirTurn) {
    TestRuntime runtime;
    HttpServer server(listener(), answer_by_path, 2);
    const auto connect = [&] { return block_on(TcpStream::connect(server.local())).value(); };
    std::optional first = connect();
    const TcpStream second = connect();
    TcpStream third = connect();
    ASSERT_OK(block_on(third.write("GET /none HTTP/1.1\r\n\r\n")));
    std::array<std::uint8_t, 12> answer;
    EXPECT_FALSE(block_on(with_timeout(1h, third.read(answer))));
    first.reset();
    EXPECT_OK(block_on(read_exactly(third, answer)));
}

TEST(HttpServer, OneHostCannotKeepOthersOut) {
    RUN_IN_OWN_NETWORK();
    test::configure_network("for i in 1 2 3; do ip addr add 10.1.0.$i/32 dev lo; done");
    TestRuntime runtime;
    HttpServer server(TcpListener::bind(Endpoint{IpAddress(0, 0, 0, 0)}).value(), answer_by_path, 200);
    // A connection to an address of our own also comes from that address.
    const auto connect_from = [&](std::uint8_t host) {
        TcpStream stream =
            block_on(TcpStream::connect(Endpoint(IpAddress(10, 1, 0, host), server.local().port))).value();
        block_on(sleep_for(1ms));
        return stream;
    };
    const auto is_served = [](TcpStream& stream, std::string_view request = "GET /none HTTP/1.1\r\n\r\n") {
        std::array<std::uint8_t, 12> answer;
        return block_on(stream.write(request)) && block_on(with_timeout(1s, read_exactly(stream, answer)));
    };
    TcpStream under_way = connect_from(1);
    ASSERT_OK(block_on(under_way.write("GET /none")));
    std::vector<TcpStream> idle, busy;
    for (int i = 0; i < 200; ++i) {
        idle.push_back(connect_from(1));
        busy.push_back(connect_from(2));
        static_cast<void>(block_on(busy.back().write("GET")));  // the older ones may be closed already
    }
    TcpStream other = connect_from(3);
    EXPECT_TRUE(is_served(other));
    // A host that leaves connections behind loses the oldest, and is still served.
    EXPECT_FALSE(is_served(idle.front()));
    EXPECT_TRUE(is_served(idle.back()));
    EXPECT_TRUE(is_served(under_way, " HTTP/1.1\r\n\r\n"));
    EXPECT_FALSE(is_served(busy.front(), " /none HTTP/1.1\r\n\r\n"));
    EXPECT_TRUE(is_served(busy.back(), " /none HTTP/1.1\r\n\r\n"));
}

Task<> send_header_lines(std::shared_ptr<TcpStream> stream) {
    const std::string_view line = "X: y\r\n";
    while (co_await stream->write(line)) co_await sleep_for(5s);
}
Task<std::string> outlast(Endpoint server) {
    auto connected = co_await TcpStream::connect(server);
    const auto stream = std::make_shared<TcpStream>(*std::move(connected));
    co_await sleep_for(24h);
    const auto begin = now();
    EXPECT_OK(co_await stream->write("GET /text HTTP/1.1\r\n"));
    const AbortOnDrop sending(spawn(send_header_lines(stream)));
    std::array<std::uint8_t, 12> answer;
    const auto read = co_await read_exactly(*stream, answer);
    EXPECT_TRUE(read);
    EXPECT_EQ(now() - begin, 1min);
    co_return std::string(ByteView(answer).text());
}

TEST(HttpServer, WaitsForRequestsButNotForTheirEnds) {
    TestRuntime runtime;
    HttpServer server(listener(), answer_by_path);
    EXPECT_EQ(block_on(outlast(server.local())), "HTTP/1.1 408");
}

TEST(HttpServer, WorksForManyAtOnce) {
    constexpr int clients = 300;
    std::atomic<int> arrived = 0;
    Notify all_there;
    HttpServer server(listener(), [&](IncomingRequest request) -> Task<Result<HttpAnswer>> {
        if (++arrived == clients) all_there.notify_all();
        for (;;) {
            auto changed = all_there.wait();
            if (arrived == clients) break;
            co_await changed;
        }
        co_return HttpAnswer{.headers = {{"Connection", "close"}}, .body = request.target};
    });
    std::vector<RawPeer> peers;
    for (int i = 0; i < clients; ++i) {
        peers.push_back(RawPeer::connect(server.local().port));
        peers.back().send(fmt::format("GET /{} HTTP/1.1\r\n\r\n", i));
    }
    for (int i = 0; i < clients; ++i)
        EXPECT_THAT(peers[static_cast<std::size_t>(i)].read_to_end(),
                    EndsWith(fmt::format("\r\n\r\n/{}", i)));
}

// A player that seeks closes its connection; the read that waits for a piece of the old offset must end.
TEST(HttpServer, DropsWhatWorksForAClientThatLeft) {
    std::promise<void> gone;
    HttpServer server(listener(), [&gone](IncomingRequest request) -> Task<Result<HttpAnswer>> {
        auto held = report_when_gone(gone);
        if (request.target == "/handler") co_await sleep_for(1h);
        auto read = [held](std::span<std::uint8_t>) -> Task<Result<std::size_t>> {
            co_await sleep_for(1h);
            co_return std::size_t{0};
        };
        co_return HttpAnswer{.body = HttpStream{.read = std::move(read), .length = 5}};
    });
    for (auto path : {"/handler", "/body"}) {
        for (bool half : {false, true}) {
            gone = {};
            auto end = gone.get_future();
            std::optional peer = RawPeer::connect(server.local().port);
            // What is sent ahead must not hide the leaving.
            peer->send(fmt::format("GET {} HTTP/1.1\r\n\r\nGET /next HTTP/1.1\r\n\r\n", path));
            EXPECT_EQ(end.wait_for(50ms), std::future_status::timeout);
            if (half) {
                peer->stop_sending();
            } else {
                peer.reset();
            }
            EXPECT_EQ(end.wait_for(5s), std::future_status::ready) << path;
        }
    }
}

TEST(HttpServer, EndsWhenDropped) {
    std::promise<void> begun, gone;
    std::optional<HttpServer> server;
    server.emplace(listener(), [&](IncomingRequest request) -> Task<Result<HttpAnswer>> {
        if (request.target == "/quick") co_return HttpAnswer{.body = "quick"};
        auto held = report_when_gone(gone);
        begun.set_value();
        co_await sleep_for(1h);
        co_return HttpAnswer{};
    });
    RawPeer idle = RawPeer::connect(server->local().port);
    idle.send("GET /quick HTTP/1.1\r\n\r\n");
    idle.read_head();
    EXPECT_EQ(idle.read_bytes(5), "quick");

    server->stop_listening();
    idle.send("GET /quick HTTP/1.1\r\n\r\n");
    idle.read_head();
    EXPECT_EQ(idle.read_bytes(5), "quick");

    idle.send("GET /slow HTTP/1.1\r\n\r\n");
    begun.get_future().wait();
    server.reset();
    EXPECT_EQ(idle.read_to_end(), "");
    gone.get_future().wait();
}

TEST(HttpServer, ItsEndCanBeAwaited) {
    RUN_IN_OWN_NETWORK();  // where nobody else takes the port
    Endpoint at{IpAddress::loopback_v4()};
    const auto held = std::make_shared<int>();
    for (int i = 0; i < 100; ++i) {
        auto bound = TcpListener::bind(at);
        ASSERT_OK(bound);
        at = bound->local();
        std::optional<HttpServer> server;
        server.emplace(*std::move(bound),
                       [held](IncomingRequest request) { return answer_by_path(std::move(request)); });
        RawPeer peer = RawPeer::connect(at.port);
        peer.send("GET /none HTTP/1.1\r\n\r\n");
        peer.read_head();
        auto closed = server->closed();
        server.reset();
        block_on(std::move(closed));
    }
    EXPECT_TRUE(test::eventually([&] { return held.use_count() == 1; }));
}

TEST(HttpServer, ClosesItsPortBeforeItReportsItsEnd) {
    RUN_IN_OWN_NETWORK();  // likewise
    const TestRuntime runtime;
    for (const bool has_begun : {true, false}) {
        auto bound = listener();
        const Endpoint at = bound.local();
        std::optional<bool> is_free;
        std::shared_ptr<void> end(nullptr, [&](void*) { is_free = TcpListener::bind(at).has_value(); });
        std::optional<HttpServer> server;
        server.emplace(std::move(bound), [held = std::move(end)](IncomingRequest request) {
            return answer_by_path(std::move(request));
        });
        if (has_begun) block_on(sleep_for(1ms));
        auto closed = server->closed();
        server.reset();
        block_on(std::move(closed));
        EXPECT_EQ(is_free, true) << has_begun;
    }
}

TEST(HttpServer, HandsConnectionsOver) {
    HttpServer server(listener(), [](IncomingRequest request) -> Task<Result<HttpAnswer>> {
        if (request.method != "CONNECT")
            co_return HttpAnswer{.status = 407, .headers = {{"Proxy-Authenticate", "Basic"}}};
        co_return HttpAnswer{.body = HttpTunnel{[](std::unique_ptr<Stream> client) -> Task<> {
                                 std::array<std::uint8_t, 4> buffer;
                                 for (;;) {
                                     const auto count = co_await client->read(buffer);
                                     if (!count || *count == 0) co_return;
                                     const std::span got = std::span(buffer).first(*count);
                                     for (std::uint8_t& byte : got) ++byte;
                                     if (!co_await client->write(got)) co_return;
                                 }
                             }}};
    });
    RawPeer peer = RawPeer::connect(server.local().port);
    peer.send("GET http://host/ HTTP/1.1\r\n\r\nCONNECT host:443 HTTP/1.1\r\n\r\nabcdefg");
    EXPECT_THAT(peer.read_head(), HasSubstr("proxy-authenticate: Basic\r\n"));
    EXPECT_THAT(peer.read_head(), MatchesRegex("HTTP/1.1 200 OK\r\ndate: [^\r]*\r\n\r\n"));
    peer.send("hij");
    peer.stop_sending();
    EXPECT_EQ(peer.read_to_end(), "bcdefghijk");
}

}  // namespace
