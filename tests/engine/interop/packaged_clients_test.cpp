// The engine against clients that others wrote, on the other end of a cable.
#include <gmock/gmock.h>

#include "tests/support/engine_session.h"
#include "tests/support/eventually.h"
#include "tests/support/results.h"
#include "tests/support/torrent_clients.h"
#include "tests/support/tracker.h"

namespace qv::engine {
namespace {

using test::add_torrent;
using test::Client;
using test::eventually;
using test::start_session;
using test::TestTorrent;
using test::TorrentClient;

constexpr IpAddress here{192, 168, 77, 1};
constexpr IpAddress there{192, 168, 77, 2};
constexpr std::uint16_t client_port = 6881;

struct Network {
    Network() {
        test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
        far.configure("ip route add default via 192.168.77.1");
    }
    test::NetworkHost far;
};

TestTorrent make_torrent(std::vector<std::string> trackers = {}) {
    return TestTorrent({.name = "show",
                        .files = {{"a.mkv", 700'001}, {"extras/b.srt", 300}, {"c.mkv", 300'000}},
                        .piece_length = 65536,
                        .trackers = std::move(trackers)});
}

EngineSessionOptions network_options() {
    auto options = test::loopback_options();
    options.listen = ListenSettings();
    return options;
}

bool tracker_knows_seeder(const test::Tracker& tracker) {
    return eventually(
        [&] { return std::ranges::count(tracker.announces(), 0U, &test::Tracker::Announce::left) > 0; });
}

void expect_download(const TestTorrent& torrent, const EngineSessionOptions& options, TorrentAddInput input,
                     const TorrentAddOptions& add_options = {}) {
    const test::TemporaryFolder folder;
    const auto session = start_session(folder.path(), options);
    ASSERT_OK(test::wait_until_completed(*add_torrent(*session, std::move(input), add_options)));
    EXPECT_TRUE(has_all_files(torrent, folder / "show"));
}

struct Pairing {
    const char* name;
    Client client;
    bool encrypted = false;
    bool utp = false;

    EngineSessionOptions our_options() const {
        auto options = network_options();
        options.encryption_policy = encrypted ? MseMode::forced : MseMode::disabled;
        if (utp) options.listen->mode = ListenMode::utp_only;
        options.connect.enable_tcp = !utp;
        // Transmission is silent until its next round of unchoking, which comes every ten seconds.
        options.connect.peer_connection.read_write_timeout = test::transfer_timeout;
        return options;
    }
    friend std::ostream& operator<<(std::ostream& out, const Pairing& pairing) { return out << pairing.name; }
};

class Transfer : public testing::TestWithParam<Pairing> {};

INSTANTIATE_TEST_SUITE_P(With, Transfer,
                         testing::Values(Pairing{"libtorrent", Client::libtorrent},
                                         Pairing{"libtorrent_encrypted", Client::libtorrent, true},
                                         Pairing{"libtorrent_utp", Client::libtorrent, false, true},
                                         Pairing{"libtorrent_utp_encrypted", Client::libtorrent, true, true},
                                         Pairing{"transmission", Client::transmission},
                                         Pairing{"transmission_encrypted", Client::transmission, true},
                                         Pairing{"transmission_utp", Client::transmission, false, true}),
                         testing::PrintToStringParamName());

TEST_P(Transfer, DownloadsAMagnetLinkFromTheClient) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    const test::Tracker tracker(here);
    const auto torrent = make_torrent({tracker.http_url()});
    const TorrentClient seeder(
        GetParam().client, network.far, torrent,
        {.has_content = true, .encrypted = GetParam().encrypted, .utp = GetParam().utp});
    ASSERT_TRUE(tracker_knows_seeder(tracker));

    const test::TemporaryFolder folder;
    const auto session = start_session(folder.path(), GetParam().our_options());
    const std::string link = torrent.magnet_link() + "&tr=" + tracker.udp_url();
    const auto resolve = [&] {
        return net::block_on(
            net::with_timeout(test::transfer_timeout, session->add_torrent(link, {.list_only = true})));
    };
    auto resolved = resolve();
    // libtorrent hangs up on one encrypted dial in 256: whenever the shared secret begins with a zero byte.
    if (!resolved && GetParam().encrypted) resolved = resolve();
    ASSERT_OK(resolved);
    ASSERT_OK(test::wait_until_completed(*add_torrent(*session, resolved->listing.value().torrent_bytes)));
    EXPECT_TRUE(has_all_files(torrent, folder / "show"));
}

TEST_P(Transfer, UploadsToTheClient) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    const test::Tracker tracker(here);
    const auto torrent = make_torrent({tracker.http_url()});
    const test::Seeder seeder(torrent, GetParam().our_options());
    ASSERT_TRUE(eventually([&] { return !tracker.announces().empty(); }));
    const TorrentClient leecher(
        GetParam().client, network.far, torrent,
        {.from_magnet_link = true, .encrypted = GetParam().encrypted, .utp = GetParam().utp});
    EXPECT_TRUE(
        eventually([&] { return has_all_files(torrent, leecher.content_folder()); }, test::transfer_timeout));
}

// The tracker and the seeder listen on the far host's loopback address, which only the proxy can reach.
TEST(Proxy, CarriesTrackerRequestsAndPeerConnections) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    net::start_net_runtime();
    const auto tracker = network.far.run([] { return std::make_unique<test::Tracker>(); });
    const auto torrent = make_torrent();
    const TorrentClient seeder(Client::libtorrent, network.far, torrent, {.has_content = true});
    tracker->add_peer(torrent.info->info_hash.hex(), {IpAddress::loopback_v4(), client_port});
    const auto proxy = test::start_socks_proxy(network.far, "me", "p@ss");

    auto options = network_options();
    options.connect.proxy_url = "socks5://me:p%40ss@192.168.77.2:1080";
    expect_download(torrent, options, torrent.magnet_link() + "&tr=" + tracker->http_url());
}

TEST(FindsPeers, ByLocalDiscovery) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    const auto torrent = make_torrent();
    const test::TemporaryFolder folder;
    auto options = network_options();
    options.disable_local_service_discovery = false;
    options.listen.reset();  // so that it is we who must hear the other
    const auto session = start_session(folder.path(), options);
    const auto download = add_torrent(*session, torrent.torrent_bytes);
    const TorrentClient seeder(Client::libtorrent, network.far, torrent,
                               {.has_content = true, .local_discovery = true});
    ASSERT_OK(test::wait_until_completed(*download));
}

TEST(IsFound, ByLocalDiscovery) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    const auto torrent = make_torrent();
    auto options = network_options();
    options.disable_local_service_discovery = false;
    options.ipv4_only = true;
    options.connect.proxy_url = "socks5://127.0.0.1:1";  // so that it is the other who must dial
    const TorrentClient leecher(Client::libtorrent, network.far, torrent, {.local_discovery = true});
    const test::Seeder seeder(torrent, options);
    EXPECT_TRUE(eventually([&] { return has_all_files(torrent, leecher.content_folder()); }));
}

TEST(FindsPeers, ByPeerExchange) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    const auto torrent = make_torrent();
    const TorrentClient seeder(Client::libtorrent, network.far, torrent, {.port = 7000, .has_content = true});
    const TorrentClient gossip(
        Client::libtorrent, network.far, torrent,
        {.libtorrent = {{"want_nothing", true}, {"peers", JsonArray{"192.168.77.2:7000"}}}});
    expect_download(torrent, network_options(), torrent.torrent_bytes,
                    {.initial_peers = {{there, client_port}}});
}

TEST(FindsPeers, ByTheDht) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    network.far.configure("ip addr add 192.168.77.3/24 dev v1");
    const JsonObject with_dht{{"enable_dht", true}, {"dht_announce_interval", 1}};
    const auto router = test::start_libtorrent(network.far.command(test::libtorrent_command(
        JsonObject{{"address", "192.168.77.3"}, {"port", 7000}, {"settings", with_dht}})));
    const auto torrent = make_torrent();
    const TorrentClient seeder(
        Client::libtorrent, network.far, torrent,
        {.has_content = true,
         .libtorrent = {{"address", "192.168.77.2"}, {"dht_nodes", JsonArray{"192.168.77.3:7000"}}},
         .libtorrent_settings = with_dht});
    auto options = network_options();
    options.dht = DhtSettings{.bootstrap_addresses = {{"192.168.77.3:7000"}}, .persistence = std::nullopt};

    // A search that comes before the seeder's announce asks again only after a minute.
    const test::TemporaryFolder folder;
    const auto session = start_session(folder.path(), options);
    ASSERT_TRUE(eventually(
        [&] {
            const auto adding = [&] { return session->add_torrent(torrent.magnet_link()); };
            return net::block_on(net::with_timeout(std::chrono::seconds(3), adding())).has_value();
        },
        test::transfer_timeout));
    EXPECT_OK(test::wait_until_completed(*session->torrents().at(0)));
}

TEST(ExampleProgram, PrintsAFileOfAMagnetLinkFromAnOffset) {
    RUN_IN_OWN_NETWORK();
    const Network network;
    const test::Tracker tracker(here);
    const auto torrent = make_torrent({tracker.http_url()});
    const TorrentClient seeder(Client::libtorrent, network.far, torrent, {.has_content = true});
    ASSERT_TRUE(tracker_knows_seeder(tracker));

    const test::TemporaryFolder folder;
    const auto finished = platform::run_program(
        {.program = QV_TORRENT_CAT,
         .arguments = {torrent.magnet_link() + "&tr=" + tracker.http_url(), folder.path(), "2", "123456"},
         .environment = {{"LOCALAPPDATA", folder.path().native()}}});
    ASSERT_EQ(finished.value().exit_code, 0) << finished->errors;
    EXPECT_TRUE(finished->output == ByteView(torrent.file_content(2)).text().substr(123456));
}

}  // namespace
}  // namespace qv::engine
