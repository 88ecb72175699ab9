// Sessions that talk to each other over TCP, on the real runtime with its threads.
#include <random>
#include <thread>

#include "engine/torrent/storage/capped_file_storage.h"
#include "tests/support/engine_session.h"
#include "tests/support/results.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

void read_at_random(TorrentHandle& torrent, const test::TestTorrent& content, std::size_t file) {
    const Bytes expected = content.file_content(file);
    auto stream = net::block_on(torrent.open_torrent_file_stream(file)).value();
    std::minstd_rand random(file + 1);
    for (int i = 0; i < 200; ++i) {
        const auto position = static_cast<std::int64_t>(random() % expected.size());
        ASSERT_OK(stream.seek(position));
        const auto bytes = net::block_on(net::with_timeout(test::transfer_timeout, stream.read(100'000)));
        ASSERT_OK(bytes);
        ASSERT_TRUE(std::equal(bytes->begin(), bytes->end(), expected.begin() + position)) << position;
    }
}

TEST(Loopback, ReadersGetTheRightBytesWhileTheTorrentIsPausedAndResumed) {
    const test::TestTorrent content(
        {.files = {{"a", 9'000'001}, {"b", 15'000'000}}, .piece_length = 1 << 17});
    const test::Seeder first(content);
    const test::Seeder second(content);

    const test::TemporaryFolder folder;
    const auto viewer = test::start_session(folder.path());
    const auto one_file_open =
        std::make_shared<CappedFileStorageFactory>(std::make_shared<OpenFileLimiter>(1));
    const auto torrent = test::add_torrent(*viewer, content.torrent_bytes,
                                           {.output_folder = folder.path(),
                                            .storage = one_file_open,
                                            .initial_peers = {first.address(), second.address()}});
    ASSERT_OK(net::block_on(torrent->wait_until_initialized()));
    {
        const std::jthread reader_a([&] { read_at_random(*torrent, content, 0); });
        const std::jthread reader_b([&] { read_at_random(*torrent, content, 1); });
        for (std::size_t round = 0; round < 20; ++round) {
            std::this_thread::sleep_for(round * 1ms);
            ASSERT_OK(torrent->update_only_files({round % 2}));
            ASSERT_OK(net::block_on(viewer->pause_torrent(torrent)));
            ASSERT_OK(net::block_on(viewer->unpause_torrent(torrent)));
        }
    }
    ASSERT_OK(torrent->update_only_files({0, 1}));
    ASSERT_OK(test::wait_until_completed(*torrent));
    EXPECT_TRUE(test::has_all_files(content, folder.path()));

    // And it seeds back.
    const test::TemporaryFolder next_folder;
    const auto next = test::start_session(next_folder.path());
    const TorrentAddOptions from_viewer{.initial_peers = {viewer->listen_address().value()}};
    EXPECT_OK(test::wait_until_completed(*test::add_torrent(*next, content.torrent_bytes, from_viewer)));
}

}  // namespace
}  // namespace qv::engine
