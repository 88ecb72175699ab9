#include "src/torrent/session/tracker_seeding.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "net/runtime.h"
#include "tests/support/stand_in_service.h"

namespace qv::torrent {
namespace {

using namespace std::string_literals;

TEST(TrackerSeeding, AsksFourHttpTrackersUnlessTheProxyOrDeviceIsUnusable) {
    test::StandInService server;
    server.answer("/a", test::http_answer(200, "d5:peers12:AAAA\0\1BBBB\0\0e"s));
    server.answer("/b", test::http_answer(200, "d5:peers12:CCCC\0\2AAAA\0\1e"s));
    for (const char* path : {"/c", "/d"})
        server.answer(path, test::http_answer(200, "d5:peers600:DDDD\0\1e"s));
    const std::string at = server.url();
    SeedingRequest request{
        .info_hash = *Id160::from_bytes("abcdefghij/ ~klmnopq"),
        .trackers = {"udp://127.0.0.1:1", at + "/a?key=1", at + "/b", at + "/c", at + "/d", at + "/e"},
        .listen_port = 42800,
        .proxy = "sock5://127.0.0.1:1"};
    EXPECT_TRUE(net::block_on(seed_peers_from_trackers(request)).empty());
    request.proxy.clear();
    request.device = "nowhere0";
    EXPECT_TRUE(net::block_on(seed_peers_from_trackers(request)).empty());
    EXPECT_TRUE(server.requests().empty());

    request.device.clear();
    EXPECT_THAT(net::block_on(seed_peers_from_trackers(request)),
                testing::ElementsAre(Endpoint::parse("65.65.65.65:1"), Endpoint::parse("67.67.67.67:2")));
    const auto requests = server.requests();
    EXPECT_EQ(requests.size(), 4U);
    EXPECT_THAT(requests, testing::Each(testing::HasSubstr("User-Agent: tavex\r\n")));
    EXPECT_THAT(requests, testing::Contains(testing::ContainsRegex(
                              "^GET /a\\?info_hash=abcdefghij%2F%20~klmnopq&peer_id=-tV0000-[0-9a-f]{12}"
                              "&event=started&port=42800&uploaded=0&downloaded=0&left=1&compact=1"
                              "&no_peer_id=1&numwant=200&key=1 HTTP")));
}

TEST(TrackerSeeding, LogsNoLoginAndNoPasskey) {
    const test::StandInService server;  // answers 404
    const std::string host = "127.0.0.1:" + std::to_string(server.port());
    testing::internal::CaptureStderr();
    net::block_on(seed_peers_from_trackers(
        {.trackers = {"http://ada:secret@" + host + "/secret?key=secret",
                      "http://ada:secret@127.0.0.1:1/secret", "http://ada:secret@127.0.0.1:none/secret"}}));
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, testing::HasSubstr("http://" + host + " answered 404"));
    EXPECT_THAT(log, testing::HasSubstr("http://127.0.0.1:1 failed: "));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("secret")));
}

}  // namespace
}  // namespace qv::torrent
