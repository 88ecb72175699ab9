#include "src/torrent/session/tracker_seeding.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "net/http_server.h"
#include "platform/locked.h"

namespace qv::torrent {
namespace {

using namespace std::string_literals;
using Requests = std::shared_ptr<platform::Locked<std::set<std::string>>>;

net::Task<Result<net::HttpAnswer>> answer(Requests requests, net::IncomingRequest request) {
    requests->with([&](auto& all) {
        all.insert(request.target + " " + std::string(*request.headers.find("user-agent")));
    });
    if (request.target.starts_with("/a")) co_return net::HttpAnswer{.body = "d5:peers12:AAAA\0\1BBBB\0\0e"s};
    if (request.target.starts_with("/b")) co_return net::HttpAnswer{.body = "d5:peers12:CCCC\0\2AAAA\0\1e"s};
    co_return net::HttpAnswer{.body = "d5:peers600:DDDD\0\1e"s};
}

TEST(TrackerSeeding, AsksFourHttpTrackersUnlessTheProxyOrDeviceIsUnusable) {
    const auto requests = std::make_shared<Requests::element_type>();
    const net::HttpServer server(
        net::TcpListener::bind({IpAddress::loopback_v4()}).value(),
        [=](net::IncomingRequest request) { return answer(requests, std::move(request)); });
    const std::string at = "http://" + server.local().text();
    SeedingRequest request{
        .info_hash = *Id160::from_bytes("abcdefghij/ ~klmnopq"),
        .trackers = {"udp://127.0.0.1:1", at + "/a?key=1", at + "/b", at + "/c", at + "/d", at + "/e"},
        .listen_port = 42800,
        .proxy = "sock5://127.0.0.1:1"};
    EXPECT_TRUE(net::block_on(seed_peers_from_trackers(request)).empty());
    request.proxy.clear();
    request.device = "nowhere0";
    EXPECT_TRUE(net::block_on(seed_peers_from_trackers(request)).empty());
    EXPECT_TRUE(requests->get().empty());

    request.device.clear();
    EXPECT_THAT(net::block_on(seed_peers_from_trackers(request)),
                testing::ElementsAre(Endpoint::parse("65.65.65.65:1"), Endpoint::parse("67.67.67.67:2")));
    ASSERT_EQ(requests->get().size(), 4U);
    EXPECT_THAT(*requests->get().begin(),
                testing::MatchesRegex("/a\\?info_hash=abcdefghij%2F%20~klmnopq&peer_id=-tV0000-[0-9a-f]{12}"
                                      "&event=started&port=42800&uploaded=0&downloaded=0&left=1&compact=1"
                                      "&no_peer_id=1&numwant=200&key=1 tavex"));
}

}  // namespace
}  // namespace qv::torrent
