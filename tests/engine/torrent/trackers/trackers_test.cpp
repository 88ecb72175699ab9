#include <gmock/gmock.h>

#include "engine/torrent/trackers/http_tracker.h"
#include "engine/torrent/trackers/tracker_client.h"
#include "engine/torrent/trackers/udp_tracker_packets.h"
#include "net/on_pool.h"
#include "net/test_runtime.h"
#include "tests/support/results.h"
#include "tests/support/tracker.h"

namespace qv::engine {
namespace {

using namespace std::literals;
using test::failure_of;
using testing::ElementsAre;

const Id160 info_hash = *Id160::from_hex("00ff202b7e616263646566676869707172737475");
const Endpoint other_peer{{10, 0, 0, 7}, 6881};

std::vector<std::string> peer_texts(const AnnounceResponse& response) {
    std::vector<std::string> texts;
    for (const Endpoint& peer : response.peers) texts.push_back(peer.text());
    return texts;
}

TEST(HttpTracker, PutsTheAnnounceBeforeTheTrackersOwnQuery) {
    const AnnounceRequest request{
        info_hash, *Id160::from_bytes("-tV9010-abcdefghijkl"), 42800, AnnounceEvent::started, 1, 2, 3,
        0xbeef};
    EXPECT_EQ(http_announce_url(*Url::parse("https://t.example/a?passkey=x#top"), request)->text(),
              "https://t.example/a?info_hash=%00%FF%20%2B~abcdefghipqrstu&peer_id=-tV9010-abcdefghijkl"
              "&event=started&port=42800&uploaded=1&downloaded=2&left=3&compact=1&no_peer_id=1&numwant=200"
              "&key=0000BEEF&passkey=x");
}

TEST(HttpTracker, ReadsEveryFormOfPeerList) {
    const auto compact = parse_http_announce_response(
        "d8:intervali60e12:min intervali90e5:peers12:\1\2\3\4\0\x50\5\6\7\x08\0\0"
        "6:peers618:\x20\1\0\0\0\0\0\0\0\0\0\0\0\0\0\1\1\0e\n"sv);
    ASSERT_OK(compact);
    EXPECT_EQ(compact->interval, 90s);
    EXPECT_EQ(compact->min_interval, 90s);
    EXPECT_THAT(peer_texts(*compact), ElementsAre("1.2.3.4:80", "[2001::1]:256"));

    const auto listed = parse_http_announce_response(
        "d5:peersld2:ip7:1.2.3.44:porti80eed2:ip9:a.example4:porti80eed2:ip3:::14:porti99999eei1eee");
    ASSERT_OK(listed);
    EXPECT_THAT(peer_texts(*listed), ElementsAre("1.2.3.4:80"));

    EXPECT_EQ(failure_of(parse_http_announce_response("d14:failure reason5:no\nnoe")),
              R"(tracker refused: "no\nno")");
    EXPECT_FALSE(parse_http_announce_response("<html>"));
}

TEST(UdpTracker, ReadsErrorsShortResponsesAndIpv6Peers) {
    EXPECT_EQ(failure_of(udp_tracker::parse_connect_response("\0\0\0\3trIDbanned"sv)),
              R"(tracker refused: "banned")");
    EXPECT_EQ(failure_of(udp_tracker::parse_connect_response("\0\0\0\0trID1234567"sv)), "response too short");
    const auto response = udp_tracker::parse_announce_response(
        "\0\0\0\1trID\0\0\0\x3cleecseed\x20\1\0\0\0\0\0\0\0\0\0\0\0\0\0\1\1\0"sv, true);
    ASSERT_OK(response);
    EXPECT_EQ(response->interval, 60s);
    EXPECT_THAT(peer_texts(*response), ElementsAre("[2001::1]:256"));
}

struct Announcer {
    net::AbortOnDrop track(const std::string& url) {
        const TrackedTorrent torrent{.info_hash = info_hash,
                                     .stats = [shared = stats] { return shared->get(); },
                                     .lacks_peers = lacks_peers};
        return net::AbortOnDrop(net::spawn(client->track(*Url::parse(url), torrent, peers.sender)));
    }

    net::CancelToken session;
    net::CancelGuard guard{session};
    std::shared_ptr<TrackerClient> client = std::make_shared<TrackerClient>(
        generate_client_id(), 42800, net::HttpClient::create({}).value(),
        UdpTrackerClient::start(net::UdpSocket::bind({IpAddress::loopback_v4()}).value(), session), session);
    std::shared_ptr<platform::Locked<TrackerStats>> stats =
        std::make_shared<platform::Locked<TrackerStats>>();
    std::function<net::Task<bool>()> lacks_peers;
    net::Queue<Endpoint> peers;
};

std::vector<std::string> story(const test::Tracker& tracker) {
    std::vector<std::string> lines;
    for (const auto& announce : tracker.announces())
        lines.push_back(fmt::format("{}/{}", announce.event, announce.left));
    return lines;
}

TEST(TrackerClient, TellsATorrentsLifeAtTheTrackersInterval) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    tracker.add_peer(info_hash.hex(), other_peer);
    Announcer announcer;
    {
        const auto tracking = announcer.track(tracker.udp_url());
        EXPECT_EQ(net::block_on(announcer.peers.receiver.receive()), other_peer);
        announcer.stats->set({.downloaded_bytes = 40, .left_bytes = 60});
        net::block_on(net::sleep_for(45min));
        announcer.stats->set({.downloaded_bytes = 100, .left_bytes = 0});
        net::block_on(net::sleep_for(1h));
    }
    net::block_on(net::sleep_for(1min));
    EXPECT_THAT(story(tracker), ElementsAre("started/1", "/60", "completed/0", "/0", "stopped/0"));
}

TEST(TrackerClient, TellsTheLastFiguresAtOnceWhenTheDownloadOrTheProcessEnds) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    Announcer announcer;
    const net::CancelToken whole;
    const auto becomes_whole = [whole]() -> net::Task<bool> {
        co_await whole.cancelled();
        co_return true;
    };
    const auto stats = [shared = announcer.stats] { return shared->get(); };
    const net::AbortOnDrop tracking(net::spawn(announcer.client->track(
        *Url::parse(tracker.udp_url()), {info_hash, stats, becomes_whole}, announcer.peers.sender)));
    net::block_on(net::sleep_for(1s));
    announcer.stats->set({.downloaded_bytes = 100, .left_bytes = 0});
    whole.cancel();
    net::block_on(net::sleep_for(1s));
    EXPECT_THAT(story(tracker), ElementsAre("started/1", "completed/0"));

    announcer.stats->set({.downloaded_bytes = 100, .left_bytes = 5});
    const auto start = net::now();
    net::block_on(announcer.client->take_leave());
    EXPECT_LT(net::now() - start, 1s);
    EXPECT_EQ(story(tracker).back(), "stopped/5");
}

TEST(TrackerClient, AsksSoonerAndThenLessOftenWhileAReaderHasNoPeer) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    Announcer announcer;
    announcer.lacks_peers = []() -> net::Task<bool> { co_return true; };
    const auto start = net::now();
    const auto tracking = announcer.track(tracker.udp_url());
    net::block_on(net::sleep_for(130min));
    std::vector<int> minutes;
    for (const auto& announce : tracker.announces())
        minutes.push_back(static_cast<int>((announce.time - start) / 1min));
    EXPECT_THAT(minutes, ElementsAre(0, 1, 3, 7, 15, 31, 61, 77, 107, 123));
}

TEST(TrackerClient, AsksNoSoonerThanTheTrackerAllows) {
    const net::TestRuntime runtime;
    const test::Tracker tracker(IpAddress::loopback_v4(), "12:min intervali1200e");
    Announcer announcer;
    announcer.lacks_peers = []() -> net::Task<bool> { co_return true; };
    const auto tracking = announcer.track(tracker.http_url());
    // The clock does not wait for libcurl's thread, but for this one.
    const auto count_after = [&](net::Clock::duration time) {
        net::block_on(net::sleep_for(time));
        return net::block_on(net::on_pool([&] {
            std::this_thread::sleep_for(100ms);
            return tracker.announces().size();
        }));
    };
    EXPECT_EQ(count_after(0s), 1U);
    EXPECT_EQ(count_after(19min), 1U);
    EXPECT_EQ(count_after(2min), 2U);
}

TEST(TrackerClient, KeepsAskingASilentTrackerLessAndLessOften) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    tracker.add_peer(info_hash.hex(), other_peer);
    tracker.fail_requests(3 * 20);
    Announcer announcer;
    const auto start = net::now();
    const auto tracking = announcer.track(tracker.udp_url());
    EXPECT_EQ(net::block_on(announcer.peers.receiver.receive()), other_peer);
    EXPECT_GT(net::now() - start, 2h);
    EXPECT_LT(net::now() - start, 6h);
    EXPECT_THAT(story(tracker), ElementsAre("started/1"));
}

TEST(TrackerClient, LogsEachRefusalOnceAndWithoutThePasskey) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    tracker.refuse("Nobody has the passkey 0123456789abcdef");
    Announcer announcer;
    testing::internal::CaptureStderr();
    const auto tracking = announcer.track(tracker.udp_url() + "?passkey=0123456789abcdef");
    net::block_on(net::sleep_for(1h));
    tracker.refuse("Too many torrents");
    net::block_on(net::sleep_for(1h));
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::MatchesRegex("[^\n]+ WARN error announcing: tracker refused: \"Nobody has the "
                                      "passkey …\" tracker=udp://127.0.0.1\n"
                                      "[^\n]+ WARN error announcing: tracker refused: \"Too many torrents\" "
                                      "tracker=udp://127.0.0.1\n"));
}

TEST(TrackerClient, DoesNotTakeLeaveOfATorrentThatIsTrackedAgainAtOnce) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    Announcer announcer;
    auto tracking = announcer.track(tracker.udp_url());
    net::block_on(net::sleep_for(1s));
    tracking = announcer.track(tracker.udp_url());
    net::block_on(net::sleep_for(1min));
    EXPECT_THAT(story(tracker), ElementsAre("started/1", "started/1"));
}

TEST(TrackerClient, AsksOnlySoManyHttpTrackersAtATime) {
    auto silent = net::TcpListener::bind({IpAddress::loopback_v4()}).value();
    Announcer announcer;
    std::vector<net::AbortOnDrop> tracking;
    for (int i = 0; i < 200; ++i)
        tracking.push_back(announcer.track(fmt::format("http://{}/{}", silent.local().text(), i)));
    std::vector<net::TcpStream> asked;
    while (asked.size() < 128) asked.push_back(net::block_on(silent.accept()).value());
    EXPECT_FALSE(net::block_on(net::with_timeout(100ms, silent.accept())));
    asked.clear();
    EXPECT_OK(net::block_on(net::with_timeout(20s, silent.accept())));
}

TEST(TrackerClient, FindsPeersOverHttp) {
    const test::Tracker tracker;
    tracker.add_peer(info_hash.hex(), other_peer);
    Announcer announcer;
    const auto tracking = announcer.track(tracker.http_url());
    EXPECT_EQ(net::block_on(announcer.peers.receiver.receive()), other_peer);
    EXPECT_EQ(tracker.announces().at(0).peer.port, 42800);
}

TEST(TrackerClient, TakesLeaveOfAUdpTrackerWhenTheSessionEnds) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    Announcer announcer;
    {
        const auto tracking = announcer.track(tracker.udp_url());
        net::block_on(net::sleep_for(5min));  // the connection id has run out
        announcer.session.cancel();
    }
    net::block_on(net::sleep_for(1s));
    EXPECT_THAT(story(tracker), ElementsAre("started/1", "stopped/1"));
}

TEST(TrackerClient, TakesNoMorePeersFromOneTrackerThanCanBeDialled) {
    const net::TestRuntime runtime;
    const test::Tracker tracker;
    for (std::uint16_t port = 1; port <= 1300; ++port)
        tracker.add_peer(info_hash.hex(), {other_peer.address, port});
    Announcer announcer;
    const auto tracking = announcer.track(tracker.udp_url());
    net::block_on(net::sleep_for(50s));
    std::size_t count = 0;
    while (announcer.peers.receiver.try_receive()) ++count;
    EXPECT_EQ(count, 2 * wanted_peer_count);
}

}  // namespace
}  // namespace qv::engine
