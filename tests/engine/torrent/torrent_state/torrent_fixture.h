// One torrent without a session, under the test clock, with seeders in memory that behave or misbehave.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <limits>

#include "engine/torrent/storage/filesystem_storage.h"
#include "engine/torrent/torrent_state/torrent_handle.h"
#include "net/test_runtime.h"
#include "platform/files.h"
#include "tests/engine/torrent/peer_connection/scripted_peer.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_torrent.h"

namespace qv::test {

// Calls the test before each read, on the thread that reads. A failure of the hook is the read's.
using ReadHook = std::function<Result<>()>;
// Calls the test where the storage waits for the reads and writes that have begun.
using TakeHook = std::function<void()>;

class HookedStorage final : public engine::TorrentStorage {
public:
    HookedStorage(std::shared_ptr<TorrentStorage> real, std::shared_ptr<ReadHook> hook,
                  std::shared_ptr<TakeHook> take_hook)
        : real_(std::move(real)), hook_(std::move(hook)), take_hook_(std::move(take_hook)) {}

    Result<> pread_exact(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) override {
        if (*hook_) QV_TRY((*hook_)());
        return real_->pread_exact(file, offset, buffer);
    }
    std::shared_ptr<TorrentStorage> take() override {
        if (*take_hook_) (*take_hook_)();
        return std::make_shared<HookedStorage>(real_->take(), hook_, take_hook_);
    }

    Result<> init(std::span<const engine::TorrentFile> files, bool allow_overwrite) override {
        return real_->init(files, allow_overwrite);
    }
    Result<> pwrite_all(std::size_t file, std::uint64_t offset, ByteView bytes) override {
        return real_->pwrite_all(file, offset, bytes);
    }
    Result<> ensure_file_length(std::size_t file, std::uint64_t length) override {
        return real_->ensure_file_length(file, length);
    }
    Result<> remove_file(std::size_t file, const std::filesystem::path& path) override {
        return real_->remove_file(file, path);
    }
    Result<> remove_directory_if_empty(const std::filesystem::path& path) override {
        return real_->remove_directory_if_empty(path);
    }

private:
    std::shared_ptr<TorrentStorage> real_;
    std::shared_ptr<ReadHook> hook_;
    std::shared_ptr<TakeHook> take_hook_;
};

// A peer that has every piece, keeps its connection alive, and answers requests in order.
struct FakeSeeder {
    static constexpr std::size_t never = std::numeric_limits<std::size_t>::max();

    net::Clock::duration time_per_block = std::chrono::milliseconds(1);
    bool corrupts = false;
    std::size_t stalls_after = never;  // so many blocks
    std::size_t chokes_after = never;  // then it discards what was requested, and unchokes a second later

    std::vector<engine::message::Request> requests;
    std::size_t cancels = 0;
    bool disconnected = false;
};

namespace detail {

using engine::Message;
namespace message = engine::message;

inline net::Task<> keep_alive(const ScriptedPeer& wire) {
    for (;;) {
        co_await net::sleep_for(std::chrono::seconds(4));
        wire.send(message::KeepAlive());
    }
}

inline net::Task<> read_requests(FakeSeeder& seeder, ScriptedPeer& wire, net::Sender<message::Request> open) {
    constexpr std::chrono::hours timeout(100);
    auto handshake = co_await wire.buffer.read_handshake(*wire.stream, timeout);
    while (const auto received = co_await wire.buffer.read_message(*wire.stream, timeout)) {
        if (std::holds_alternative<message::Cancel>(*received)) ++seeder.cancels;
        if (const auto* request = std::get_if<message::Request>(&*received)) {
            seeder.requests.push_back(*request);
            open.push(*request);
        }
    }
    seeder.disconnected = true;
}

inline net::Task<> answer_requests(const FakeSeeder& seeder, const ScriptedPeer& wire,
                                   const TestTorrent& torrent, net::Receiver<message::Request> open) {
    for (std::size_t served = 0;; ++served) {
        if (served == seeder.stalls_after) co_await std::suspend_always();
        if (served == seeder.chokes_after) {
            wire.send(message::Choke());
            co_await net::sleep_for(std::chrono::seconds(1));
            while (open.try_receive()) continue;
            wire.send(message::Unchoke());
        }
        const auto request = co_await open.receive();
        if (!request) co_return;
        co_await net::sleep_for(seeder.time_per_block);
        const auto chunk = torrent.info->lengths.find_chunk(request->piece, request->offset, request->length);
        const Bytes junk(request->length);
        const ByteView block = seeder.corrupts ? ByteView(junk) : torrent.block(chunk.value());
        wire.send(message::Piece{request->piece, request->offset, block});
    }
}

inline net::Task<> run_seeder(std::shared_ptr<FakeSeeder> seeder, ScriptedPeer wire,
                              const TestTorrent& torrent) {
    const Bytes all(torrent.info->lengths.bitfield_bytes(), 0xff);
    wire.send(message::Bitfield{all});
    wire.send(message::Unchoke());
    net::Queue<message::Request> open;
    co_await net::race(read_requests(*seeder, wire, open.sender), keep_alive(wire),
                       answer_requests(*seeder, wire, torrent, std::move(open.receiver)));
}

}  // namespace detail

class TorrentFixture : public testing::Test {
protected:
    TorrentFixture() {
        session->peer_id = our_id;
        session->connector = connector_over(transport);
    }

    // Initializing, and not started yet.
    void create(const TestTorrentSpec& spec, engine::FileSelection only_files = std::nullopt) {
        if (!content) content.emplace(spec);
        const auto factory = std::make_shared<engine::FilesystemStorageFactory>();
        const auto storage = std::make_shared<HookedStorage>(
            factory->create_and_init(folder.path(), content->info->files, true).value(), before_read,
            before_take);
        torrent = engine::TorrentHandle::create(
            {.info = content->info, .options = options, .storage_factory = factory, .session = session},
            storage, std::move(only_files), false);
    }
    void create_with_data(const TestTorrentSpec& spec) {
        content.emplace(spec).write_files(folder.path());
        create(spec);
    }
    void start(std::vector<Endpoint> peers = {}) const {
        engine::PeerSource source(net::Queue<Endpoint>().receiver);
        source.add_known(peers);
        ASSERT_OK(torrent->start_torrent(std::move(source), false));
        ASSERT_OK(within(std::chrono::seconds(1), torrent->wait_until_initialized()));
    }

    static void run_for(net::Clock::duration time) { net::block_on(net::sleep_for(time)); }
    template <class T>
    static Result<T> within(net::Clock::duration time, net::Task<Result<T>> task) {
        return net::block_on(net::with_timeout(time, std::move(task)));
    }

    // A peer that dials the torrent, for the test to play by hand.
    ScriptedPeer connect(std::optional<Endpoint> from = std::nullopt) {
        const auto [ours, theirs] = connected_streams();
        our_end = ours;
        const Endpoint address = from.value_or(Endpoint{{10, 0, 1, ++connections_}, 5000});
        engine::AcceptedPeerStream accepted{.stream = ours, .handshake = their_handshake()};
        admission = torrent->admit_incoming_peer({address, engine::ConnectionKind::tcp, std::move(accepted)});
        return ScriptedPeer(theirs);
    }
    std::shared_ptr<FakeSeeder> connect_seeder(FakeSeeder script = {}) {
        return serve(connect(), std::move(script));
    }
    // Waits until the torrent dials.
    std::shared_ptr<FakeSeeder> answer_as_seeder(FakeSeeder script = {}) {
        ScriptedPeer wire(transport->next_far_end());
        wire.stream->send(their_handshake().encode());
        return serve(std::move(wire), std::move(script));
    }

    engine::PeerCounts peer_counts() const {
        return torrent->torrent_stats_snapshot().live.value().peer_counts;
    }
    testing::AssertionResult completes_within(net::Clock::duration time) const {
        if (auto done = succeeded(within(time, torrent->wait_until_completed())); !done) return done;
        for (std::size_t index = 0; index < content->info->files.size(); ++index) {
            const std::filesystem::path& path = content->info->files[index].relative_path;
            if (platform::read_file(folder / path) != ByteView(content->file_content(index)).text()) {
                return testing::AssertionFailure() << "wrong content in " << path;
            }
        }
        return testing::AssertionSuccess();
    }

    const TemporaryFolder folder;
    std::optional<TestTorrent> content;
    const net::TestRuntime runtime;
    const std::shared_ptr<MemoryTransport> transport = std::make_shared<MemoryTransport>();
    const std::shared_ptr<engine::SessionServices> session = std::make_shared<engine::SessionServices>();
    const std::shared_ptr<ReadHook> before_read = std::make_shared<ReadHook>();
    const std::shared_ptr<TakeHook> before_take = std::make_shared<TakeHook>();
    engine::TorrentOptions options{.output_folder = folder.path()};
    std::shared_ptr<engine::TorrentHandle> torrent;
    Result<engine::AdmissionOutcome> admission;  // of the latest connect()
    std::weak_ptr<MemoryStream> our_end;         // likewise

private:
    engine::Handshake their_handshake() const {
        return engine::Handshake::ours(content->info->info_hash, their_id);
    }
    std::shared_ptr<FakeSeeder> serve(ScriptedPeer wire, FakeSeeder script) const {
        auto seeder = std::make_shared<FakeSeeder>(std::move(script));
        net::spawn(detail::run_seeder(seeder, std::move(wire), *content));
        return seeder;
    }

    std::uint8_t connections_ = 0;
};

}  // namespace qv::test
