// Encryption, SOCKS5 and the metadata fetch against programs that others wrote.
#include <gtest/gtest.h>

#include "engine/torrent/peer_connection/metadata_fetch.h"
#include "engine/torrent/peer_connection/negotiation.h"
#include "net/runtime.h"
#include "net/tcp.h"
#include "platform/files.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_torrent.h"

namespace qv::engine {
namespace {

using namespace std::literals;

const Endpoint peer{IpAddress::loopback_v4(), 6881};

// Arguments: a folder with the file "torrent", "forced" or "disabled", and a port to dial or 0.
constexpr std::string_view client_script = R"(
import libtorrent as lt, sys, time
folder, policy, port = sys.argv[1], int(getattr(lt.enc_policy, sys.argv[2])), int(sys.argv[3])
session = lt.session({
    'listen_interfaces': '127.0.0.1:6881', 'in_enc_policy': policy, 'out_enc_policy': policy,
    'enable_dht': False, 'enable_lsd': False, 'enable_upnp': False, 'enable_natpmp': False,
    'enable_outgoing_utp': False, 'allow_multiple_connections_per_ip': True})
torrent = session.add_torrent({'ti': lt.torrent_info(folder + '/torrent'), 'save_path': folder, 'flags': 0})
while torrent.status().state != lt.torrent_status.downloading: time.sleep(0.02)
open(folder + '/ready', 'w')
if port: torrent.connect_peer(('127.0.0.1', port))
time.sleep(120)
)";

class PackagedPeer : public testing::Test {
protected:
    void start_client(std::string policy, std::uint16_t port_to_dial = 0) {
        ASSERT_OK(platform::replace_file(folder / "torrent", torrent.torrent_bytes));
        start({.program = "/usr/bin/python3",
               .arguments = {"-c", std::string(client_script), folder.path(), std::move(policy),
                             std::to_string(port_to_dial)},
               .errors = platform::Stream::same});
        ASSERT_TRUE(test::eventually([&] { return std::filesystem::exists(folder / "ready"); }));
    }
    void start(const platform::Command& command) {
        programs.push_back(platform::start_program(command).value().process);
    }

    // "fetched" when the right dictionary has come.
    std::string fetch(MseMode mode, StreamConnector::Options connecting = {}) const {
        const auto fetched =
            net::block_on(fetch_metadata_from_peer({torrent.info->info_hash,
                                                    generate_client_id(),
                                                    "us",
                                                    {.read_write_timeout = 30s, .mse_mode = mode},
                                                    std::make_shared<StreamConnector>(std::move(connecting))},
                                                   peer));
        return fetched == torrent.info->bytes ? "fetched" : test::failure_of(fetched);
    }

    // The client hangs up on one encrypted dial in 256: whenever the shared secret begins with a zero byte.
    std::string fetch_encrypted(MseMode mode, const StreamConnector::Options& connecting = {}) const {
        const std::string first = fetch(mode, connecting);
        return first == "fetched" ? first : fetch(mode, connecting);
    }

    // Its dictionary takes three metadata pieces.
    const test::TestTorrent torrent{{.length = 2000 * 1024, .piece_length = 1024}};
    const test::TemporaryFolder folder;
    std::vector<platform::Process> programs;
};

TEST_F(PackagedPeer, AClientThatDemandsEncryptionServesMetadataAlsoThroughAProxy) {
    RUN_IN_OWN_NETWORK();
    start({.program = "/usr/bin/microsocks",
           .arguments = {"-i", "127.0.0.1", "-p", "1080", "-u", "me", "-P", "p@ss"}});
    start_client("forced");
    EXPECT_EQ(fetch_encrypted(MseMode::forced), "fetched");
    EXPECT_NE(fetch(MseMode::disabled), "fetched");

    const auto through = [](std::string_view url) {
        return StreamConnector::Options{.proxy = parse_socks_proxy_url(url).value(), .tcp_enabled = false};
    };
    ASSERT_TRUE(test::eventually([] {
        return net::block_on(net::TcpStream::connect({peer.address, 1080})).has_value();
    }));
    EXPECT_EQ(fetch_encrypted(MseMode::preferred, through("socks5://me:p%40ss@127.0.0.1:1080")), "fetched");
    EXPECT_TRUE(fetch(MseMode::preferred, through("socks5://me:wrong@127.0.0.1:1080"))
                    .contains("error connecting through proxy"));
}

TEST_F(PackagedPeer, AClientThatRefusesEncryptionIsRedialledInPlaintext) {
    RUN_IN_OWN_NETWORK();
    start_client("disabled");
    EXPECT_EQ(fetch(MseMode::preferred), "fetched");
    EXPECT_TRUE(fetch(MseMode::forced).ends_with("the peer did not complete the MSE handshake"));
}

TEST_F(PackagedPeer, AClientThatDialsEncryptedIsUnderstood) {
    RUN_IN_OWN_NETWORK();
    auto listener = net::TcpListener::bind({peer.address}).value();
    start_client("forced", listener.local().port);
    const auto stream =
        std::make_shared<net::TcpStream>(net::block_on(net::with_timeout(30s, listener.accept())).value());
    const Id160 info_hash = torrent.info->info_hash;
    auto accepted = net::block_on(
        mse_accept_incoming_handshake(stream, peer, MseMode::forced, 30s, {KnownSkey(info_hash)}));
    ASSERT_OK(accepted);

    ASSERT_OK(
        net::block_on(accepted->stream->write(Handshake::ours(info_hash, generate_client_id()).encode())));
    const auto first = net::block_on(accepted->read_buf.read_message(*accepted->stream, 30s));
    ASSERT_OK(first);
    EXPECT_EQ(std::get<message::ExtendedHandshake>(*first).metadata_size, torrent.info->bytes.size());
}

}  // namespace
}  // namespace qv::engine
