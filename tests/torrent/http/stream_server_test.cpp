#include "src/torrent/http/stream_server.h"

#include <regex>

#include "tests/net/raw_peer.h"
#include "tests/support/another_user.h"
#include "tests/torrent/module_fixture.h"

namespace qv::torrent {
namespace {

using StreamServing = ModuleFixture;
using testing::StartsWith;

net::TcpStream send_request(std::uint16_t port, const std::string& request) {
    auto stream = test::await_or_throw(net::TcpStream::connect({IpAddress::loopback_v4(), port}));
    net::block_on(stream.write(request)).value();
    return stream;
}

// One piece of the answer; empty at its end.
std::string receive(net::TcpStream& stream) {
    Bytes buffer(4096);
    buffer.resize(test::await_or_throw(stream.read(buffer)));
    return {buffer.begin(), buffer.end()};
}

// The whole answer, without "date" and "connection".
std::string exchange(std::uint16_t port, const std::string& line, const std::string& range = "") {
    auto stream = send_request(port, line + " HTTP/1.1\r\nconnection: close\r\n" +
                                         (range.empty() ? "" : "range: " + range + "\r\n") + "\r\n");
    std::string answer;
    for (std::string piece; !(piece = receive(stream)).empty();) answer += piece;
    return std::regex_replace(answer, std::regex("(date|connection): .*\r\n"), "");
}

TEST_F(StreamServing, AnswersRangesAlikeWhileAFileDownloadsAndOnceItIsComplete) {
    RUN_IN_OWN_NETWORK();
    const std::string content = "0123456789" + std::string(990, '.');
    const test::Swarm swarm({.files = {{"Season 1/a b.MKV", 1000}, {"empty", 0}}, .content = content});
    const AddedTorrent added = open(swarm.link);
    const std::uint16_t port = module->stream_port();
    const std::string at = "/t/" + swarm.hash;
    EXPECT_EQ(added.files[0].url, fmt::format("http://127.0.0.1:{}{}/0/a%20b.MKV", port, at));

    const std::string file = " " + at + "/0/a.MKV";
    const std::string media =
        "\r\naccept-ranges: bytes\r\ncontent-type: video/x-matroska\r\ntransfermode.dlna.org: Streaming\r\n"
        "contentfeatures.dlna.org: "
        "DLNA.ORG_OP=01;DLNA.ORG_CI=0;DLNA.ORG_FLAGS=01700000000000000000000000000000\r\n";
    const std::string partial =
        "206 Partial Content" + media + "content-range: bytes 2-4/1000\r\ncontent-length: 3\r\n\r\n";
    const std::string nothing = "\r\ncontent-length: 0\r\n\r\n";
    const std::array<std::string, 3> cases[] = {
        {"GET " + at + "/99/x", "", "503 Service Unavailable" + nothing},  // must not spoil what follows
        {"GET" + file, "bytes= 2 - 4 ", partial + "234"},
        {"GET /" + at + "/+00/a.MKV/more?x", "bytes=+2-+4", partial + "234"},
        {"HEAD" + file, "bytes=2-4", partial},
        {"GET" + file, "bytes=0-1,5-6", "200 OK" + media + "content-length: 1000\r\n\r\n" + content},
        {"GET" + file, "bytes=1000-", "416 Range Not Satisfiable\r\ncontent-range: bytes */1000" + nothing},
        {"GET " + at + "/1/mkv", "", "200 OK" + media.substr(0, media.size() - 2) + nothing},
        {"OPTIONS" + file, "", "405 Method Not Allowed" + nothing},
        {"GET " + at, "", "404 Not Found" + nothing},
        {"GET " + at + "/-1/x", "", "404 Not Found" + nothing},
        {"GET /T/" + swarm.hash + "/0", "", "404 Not Found" + nothing},
        {"GET /t/unknown/0", "", "503 Service Unavailable" + nothing},
    };
    for (const auto& [line, range, answer] : cases)
        EXPECT_EQ(exchange(port, line, range), "HTTP/1.1 " + answer) << line;
}

TEST_F(StreamServing, ServesFiftyReadersAtOnce) {
    RUN_IN_OWN_NETWORK();
    constexpr std::size_t part = 100'000;
    const test::Swarm swarm({.length = 50 * part}, 8'000'000);
    const AddedTorrent added = open(swarm.link);
    std::vector<net::JoinHandle<Result<Bytes>>> readers;
    for (std::size_t at = 0; at < 50 * part; at += part) {
        readers.push_back(
            net::spawn(download(added.files[0].url, fmt::format("bytes={}-{}", at, at + part - 1))));
    }
    Bytes all;
    for (auto& reader : readers)
        std::ranges::copy(net::block_on(reader.result()).value().value(), std::back_inserter(all));
    EXPECT_TRUE(all == swarm.torrent.content);
}

TEST_F(StreamServing, AReaderThatLeavesFreesItsStream) {
    RUN_IN_OWN_NETWORK();
    const AddedTorrent added = open(file_of(test::TestTorrent()));  // nobody seeds it
    for (int reader = 0; reader < 20; ++reader) {
        auto stream =
            send_request(module->stream_port(), "GET /t/" + added.info_hash + "/0 HTTP/1.1\r\n\r\n");
        EXPECT_THAT(receive(stream), StartsWith("HTTP/1.1 200"));
    }
}

TEST_F(StreamServing, AFilmHasTheSameAddressEachTime) {
    auto server = StreamServer::start(module->torrents()).value();
    const std::uint16_t port = server->port();
    EXPECT_NE(StreamServer::start(module->torrents(), port).value()->port(), port);  // another player's
    StreamServer::retire(std::move(server));
    EXPECT_TRUE(test::eventually(
        [&] { return StreamServer::start(module->torrents(), port).value()->port() == port; }));
}

TEST_F(StreamServing, OtherUsersOfTheMachineAreTurnedAway) {
    if (::geteuid() != 0) GTEST_SKIP() << "only the administrator can play another user";
    const auto server = StreamServer::start(module->torrents()).value();
    const auto answer = [&] {
        auto client = net::RawPeer::connect(server->port());
        client.send("GET / HTTP/1.1\r\n\r\n");
        return client.read_head();
    };
    test::as_another_user([&] { EXPECT_THAT(answer(), StartsWith("HTTP/1.1 403")); });
    EXPECT_THAT(answer(), StartsWith("HTTP/1.1 404"));
}

TEST_F(StreamServing, ARetiredServerSendsItsReadersAway) {
    auto server = StreamServer::start(module->torrents()).value();
    const std::string request = "GET / HTTP/1.1\r\n\r\n";
    auto stream = send_request(server->port(), request);
    EXPECT_THAT(receive(stream), StartsWith("HTTP/1.1 404"));
    StreamServer::retire(std::move(server));
    ASSERT_OK(net::block_on(stream.write(request)));
    EXPECT_THAT(receive(stream), StartsWith("HTTP/1.1 503 Service Unavailable\r\nconnection: close"));
    EXPECT_EQ(receive(stream), "");
    EXPECT_TRUE(test::eventually([&] { return module->torrents().use_count() == 1; }));
}

}  // namespace
}  // namespace qv::torrent
