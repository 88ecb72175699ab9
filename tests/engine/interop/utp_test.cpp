// Our uTP against libtorrent's, through a bottleneck whose short queue drops packets in both directions.
#include <gtest/gtest.h>

#include "tests/support/engine_session.h"
#include "tests/support/eventually.h"
#include "tests/support/results.h"
#include "tests/support/torrent_clients.h"
#include "tests/support/tracker.h"

namespace qv::engine {
namespace {

const Endpoint client_address{{192, 168, 77, 2}, test::ClientSettings().port};

struct LossyLink {
    LossyLink() {
        test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
        const std::string bottleneck = " root tbf rate 40mbit burst 6kb limit 12kb";
        test::configure_network("tc qdisc add dev v0" + bottleneck);
        far.configure("tc qdisc add dev v1" + bottleneck);
    }
    test::NetworkHost far;
};

// A script that fails unless the interface has dropped something.
std::string check_drops(std::string_view interface) {
    return fmt::format("tc -s qdisc show dev {} | grep 'dropped [1-9]'", interface);
}

EngineSessionOptions utp_only() {
    auto options = test::loopback_options();
    options.listen = ListenSettings();
    options.listen->mode = ListenMode::utp_only;
    options.connect.enable_tcp = false;
    return options;
}

TEST(UtpOverLossyLink, DownloadsFromLibtorrent) {
    RUN_IN_OWN_NETWORK();
    const LossyLink link;
    const test::TestTorrent torrent({.length = 1'000'000});
    const test::TorrentClient seeder(test::Client::libtorrent, link.far, torrent,
                                     {.has_content = true, .utp = true});
    const test::TemporaryFolder folder;
    const auto session = test::start_session(folder.path(), utp_only());
    const auto download =
        test::add_torrent(*session, torrent.torrent_bytes, {.initial_peers = {client_address}});
    ASSERT_OK(test::wait_until_completed(*download));
    EXPECT_TRUE(has_all_files(torrent, folder.path()));
    EXPECT_NO_THROW(link.far.configure(check_drops("v1")));
}

TEST(UtpOverLossyLink, UploadsToLibtorrent) {
    RUN_IN_OWN_NETWORK();
    const LossyLink link;
    const test::Tracker tracker({192, 168, 77, 1});
    const test::TestTorrent torrent({.length = 4'000'000, .trackers = {tracker.http_url()}});
    const test::Seeder seeder(torrent, utp_only());
    ASSERT_TRUE(test::eventually([&] { return !tracker.announces().empty(); }));
    const test::TorrentClient leecher(test::Client::libtorrent, link.far, torrent, {.utp = true});
    EXPECT_TRUE(test::eventually([&] { return has_all_files(torrent, leecher.content_folder()); },
                                 test::transfer_timeout));
    EXPECT_NO_THROW(test::configure_network(check_drops("v0")));
}

}  // namespace
}  // namespace qv::engine
