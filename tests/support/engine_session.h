// Sessions of the torrent engine for tests. They stay on 127.0.0.1 and look for no peers but those they are
// told of, so they need no network namespace.
//
//     const TestTorrent torrent;
//     const Seeder seeder(torrent);
//     const auto session = start_session(folder.path());
//     const auto handle =
//         add_torrent(*session, torrent.magnet_link(), {.initial_peers = {seeder.address()}});
//     ASSERT_OK(wait_until_completed(*handle));
#pragma once

#include <gtest/gtest.h>

#include <stdexcept>

#include "engine/torrent/session/session.h"
#include "platform/files.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_torrent.h"

namespace qv::test {

inline constexpr std::chrono::seconds transfer_timeout{60};

// Runs the task on a plain thread, and throws its failure.
template <class T>
T await_or_throw(net::Task<Result<T>> task) {
    Result<T> result = net::block_on(net::with_timeout(transfer_timeout, std::move(task)));
    if (!result) throw std::runtime_error(result.error().message());
    return *std::move(result);
}

inline engine::EngineSessionOptions loopback_options() {
    return {.listen = engine::ListenSettings{.listen_address = {IpAddress::loopback_v4()}},
            .dht = std::nullopt,
            .disable_local_service_discovery = true};
}

inline std::shared_ptr<engine::EngineSession> start_session(
    const std::filesystem::path& folder, engine::EngineSessionOptions options = loopback_options()) {
    return await_or_throw(engine::session_create(folder, std::move(options)));
}

inline std::shared_ptr<engine::TorrentHandle> add_torrent(const engine::EngineSession& session,
                                                          engine::TorrentAddInput input,
                                                          engine::TorrentAddOptions options = {}) {
    return await_or_throw(session.add_torrent(std::move(input), std::move(options))).torrent;
}

inline Result<> wait_until_completed(engine::TorrentHandle& torrent) {
    return net::block_on(net::with_timeout(transfer_timeout, torrent.wait_until_completed()));
}

// Whether every file lies at folder / relative_path, with the right content.
inline bool has_all_files(const TestTorrent& torrent, const std::filesystem::path& folder) {
    for (std::size_t index = 0; index < torrent.info->files.size(); ++index) {
        const engine::TorrentFile& file = torrent.info->files[index];
        if (file.attributes.padding) continue;
        const auto content = platform::read_file(folder / file.relative_path);
        if (!content || *content != ByteView(torrent.content).text().substr(file.offset, file.length))
            return false;
    }
    return true;
}

// A session that has the whole torrent and serves it.
class Seeder {
public:
    explicit Seeder(const TestTorrent& content, engine::EngineSessionOptions options = loopback_options())
        : session(start_session(folder.path(), std::move(options))) {
        content.write_files(folder.path());
        torrent = add_torrent(*session, content.torrent_bytes,
                              {.output_folder = folder.path(), .allow_overwrite = true});
        await_or_throw(torrent->wait_until_completed());
    }

    Endpoint address() const { return session->listen_address().value(); }

    TemporaryFolder folder;
    std::shared_ptr<engine::EngineSession> session;
    std::shared_ptr<engine::TorrentHandle> torrent;
};

}  // namespace qv::test
