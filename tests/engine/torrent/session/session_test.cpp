#include <gmock/gmock.h>
#include <sys/resource.h>

#include <future>
#include <random>

#include "engine/torrent/wire/handshake.h"
#include "net/runtime.h"
#include "net/tcp.h"
#include "tests/engine/torrent/torrent_state/torrent_fixture.h"
#include "tests/support/engine_session.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/process_status.h"
#include "tests/support/results.h"
#include "tests/support/silent_disk.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/tracker.h"

namespace qv::engine {
namespace {

using namespace std::literals;
using test::add_torrent;
using test::await_or_throw;
using test::eventually;
using test::failure_of;
using test::loopback_options;
using test::Seeder;
using test::start_session;
using test::TestTorrent;
using testing::StartsWith;
using Kind = TorrentAddResult::Kind;
using Indices = std::vector<std::size_t>;

class SessionTest : public testing::Test {
protected:
    EngineSessionOptions stored_options() const {
        auto options = loopback_options();
        options.persistence = PersistenceSettings{folder / ".session"};
        options.fastresume = true;
        return options;
    }
    std::string failure_to_start(const EngineSessionOptions& options) const {
        return failure_of(net::block_on(session_create(folder.path(), options)));
    }
    std::string list_url(const std::string& list) const {
        EXPECT_OK(platform::replace_file(folder / "list", list));
        return "file://" + (folder / "list").native();
    }
    std::filesystem::path store_file(const TestTorrent& torrent, const std::string& extension) const {
        return folder / ".session" / (torrent.info->info_hash.hex() + extension);
    }

    test::TemporaryFolder folder;
    const TestTorrent film{{.name = "film.mkv"}};
    const TestTorrent show{{.name = "show", .files = {{"a.mkv", 70'000}, {"extras/b.srt", 300}}, .seed = 2}};
};

TEST_F(SessionTest, NamesTheStepThatFailedButNoPassword) {
    auto options = loopback_options();
    for (const auto& [url, message] : {
             std::pair{"socks4://me:s@cret@h:1", "socks4://***@h:1: proxy URL should have socks5 scheme"},
             std::pair{"socks5://me:secret@h", "socks5://***@h: missing port"},
             std::pair{"me:secret@h:1", "***@h:1: proxy URL should have socks5 scheme"},
         }) {
        options.connect.proxy_url = url;
        EXPECT_EQ(failure_to_start(options), "error parsing proxy url "s + message);
    }
    options.connect = {.enable_tcp = false};
    EXPECT_EQ(failure_to_start(options),
              "error creating stream connector: no way to connect to peers, enable TCP, uTP or socks proxy");

    const auto running = start_session(folder.path());
    options.listen->listen_address = *running->listen_address();
    EXPECT_THAT(failure_to_start(options),
                StartsWith("error starting listeners: error starting TCP listener: "));
    options.bind_device_name = "nowhere0";
    EXPECT_THAT(failure_to_start(options), StartsWith("error creating bind device nowhere0: "));
}

TEST_F(SessionTest, RefusesWhatItCannotAdd) {
    const auto session = start_session(folder.path());
    test::StandInService server;
    const std::string site = server.url();
    const std::vector<std::pair<TorrentAddInput, std::string>> cases{
        {std::string(40, 'x'), "provided path is not a valid magnet URL"},
        {"MAGNET:?x"s, R"(unsupported URL "MAGNET:?x". Supporting magnet:, http:, and https)"},
        {film.magnet_link(), "no known way to resolve peers (no DHT, no trackers, no initial_peers)"},
        {site + "/a.torrent?passkey=1", "GET " + site + "/a.torrent returned 404 Not Found"},
        {Bytes{'x'}, "error decoding torrent"},
    };
    for (const auto& [input, message] : cases) {
        EXPECT_THAT(failure_of(net::block_on(session->add_torrent(input))), StartsWith(message));
    }
    const TorrentAddOptions no_peer{.initial_peers = {*session->listen_address()}};
    EXPECT_EQ(failure_of(net::block_on(session->add_torrent(film.magnet_link(), no_peer))),
              "input address stream exhausted, no way to discover torrent metainfo");
    EXPECT_TRUE(session->list_torrents().empty());
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(SessionTest, ListsAMagnetLinkAndThenDownloadsIt) {
    const Seeder seeder(show);
    const test::Tracker tracker;
    tracker.add_peer(show.info->info_hash.hex(), seeder.address());
    const auto session = start_session(folder.path());
    const std::string link = show.magnet_link() + "&tr=" + percent_encode(tracker.http_url());
    test::StandInService indexer;
    indexer.answer("/1.torrent", test::http_redirect(link + "&so=1"));

    for (const std::string& source : {link + "&so=1", indexer.url("/1.torrent")}) {
        const auto listing =
            await_or_throw(session->add_torrent(source, {.list_only = true})).listing.value();
        EXPECT_EQ(listing.only_files, Indices{1});
        EXPECT_EQ(listing.output_folder, folder / "show");
        EXPECT_EQ(listing.seen_peers, std::vector{seeder.address()});
        EXPECT_EQ(listing.torrent_bytes, encode_metainfo(show.info->bytes, {tracker.http_url()}));
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));

    const auto torrent = add_torrent(*session, link);
    ASSERT_OK(test::wait_until_completed(*torrent));
    EXPECT_TRUE(has_all_files(show, folder / "show"));
    EXPECT_EQ(session->torrent_have_bitfield(torrent->id())->bits.bytes(), Bytes{0xe0});
    EXPECT_EQ(session->torrent_have_bitfield(film.info->info_hash).error().status, 404);
    EXPECT_EQ(tracker.announces().at(0).peer.port, 4240);
}

TEST_F(SessionTest, ASearchForAMagnetLinkEndsWhenItsTorrentJoins) {
    const test::Tracker tracker;
    auto options = loopback_options();
    options.trackers = {Url::parse(tracker.udp_url()).value()};
    const auto session = start_session(folder.path(), options);
    const auto searching = net::spawn(session->add_torrent(film.magnet_link(), {.list_only = true}));
    ASSERT_TRUE(eventually([&] { return !tracker.announces().empty(); }));
    EXPECT_FALSE(searching.is_finished());
    add_torrent(*session, film.torrent_bytes);
    ASSERT_TRUE(eventually([&] { return searching.is_finished(); }));
    const auto found = net::block_on(searching.result()).value();
    ASSERT_OK(found);
    EXPECT_EQ(found->listing.value().torrent_bytes, film.torrent_bytes);
}

// In the test's own network, whatever goes to 10.0.0.0/8 then ends at a link where nobody has its address.
void allow_few_files_and_dead_peers() {
    test::configure_network(
        "ip link add v0 type veth peer name v1; ip link set v1 up; ip link set v0 arp off; ip link set v0 up;"
        "ip addr add 10.0.0.1/8 dev v0");
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = 200;
    ::setrlimit(RLIMIT_NOFILE, &files);
}

std::vector<Endpoint> dead_peers(std::uint8_t swarm, std::uint8_t count) {
    std::vector<Endpoint> peers;
    while (count-- > 0) peers.push_back({{10, 1, swarm, count}, 6881});
    return peers;
}

TEST_F(SessionTest, DeadMagnetLinksLeaveFilesToOthersAndTurnsToALivingOne) {
    RUN_IN_OWN_NETWORK();
    allow_few_files_and_dead_peers();
    const Seeder seeder(film);
    auto options = loopback_options();
    options.connect.peer_connection.connect_timeout = 1s;
    const auto session = start_session(folder.path(), options);
    std::vector<net::JoinHandle<Result<TorrentAddResult>>> dead;
    for (std::uint8_t i = 1; i <= 5; ++i) {
        const TorrentAddOptions nobody{.initial_peers = dead_peers(i, 128)};
        dead.push_back(net::spawn(session->add_torrent(Id160{{i}}.hex(), nobody)));
    }
    TorrentAddOptions somebody{.initial_peers = dead_peers(0, 20)};
    somebody.initial_peers.push_back(seeder.address());
    const auto living = net::spawn(session->add_torrent(film.magnet_link(), somebody));
    while (!living.is_finished()) {
        std::this_thread::sleep_for(10ms);
        ASSERT_OK(platform::replace_file(folder / "settings", "louder"));
    }
    EXPECT_OK(net::block_on(living.result()).value());
    for (const auto& search : dead) EXPECT_FALSE(search.is_finished());
}

TEST_F(SessionTest, ALivingMagnetLinkIsFoundWhileADeadOneHoldsAllSharedPermits) {
    RUN_IN_OWN_NETWORK();
    allow_few_files_and_dead_peers();
    const Seeder seeder(film);
    auto options = loopback_options();
    options.connect.peer_connection.connect_timeout = 1h;
    const auto session = start_session(folder.path(), options);
    const TorrentAddOptions nobody{.initial_peers = dead_peers(1, 128)};
    const auto dead = net::spawn(session->add_torrent(Id160{{1}}.hex(), nobody));
    const test::ProcessStatus status(platform::process_id());
    ASSERT_TRUE(eventually([&] { return status.network_sockets() >= 100; }));

    add_torrent(*session, film.magnet_link(), {.initial_peers = {seeder.address()}});
    EXPECT_FALSE(dead.is_finished());
}

TEST_F(SessionTest, ATorrentWithNothingSelectedIsNoSeederToItsTracker) {
    const test::Tracker tracker;
    const auto session = start_session(folder.path());
    const auto torrent = add_torrent(
        *session, film.torrent_bytes,
        {.only_files = Indices{}, .extra_trackers = {tracker.udp_url()}, .announce_interval = 10ms});
    await_or_throw(torrent->wait_until_initialized());
    const auto earlier = tracker.announces().size();
    ASSERT_TRUE(eventually([&] { return tracker.announces().size() > earlier + 1; }));
    EXPECT_EQ(tracker.announces().back().left, film.content.size());
}

TEST_F(SessionTest, APrivateTorrentFromAUrlIsAnnouncedToItsFirstTrackerOnly) {
    const test::Tracker first;
    const test::Tracker others;
    const TestTorrent secret({.trackers = {first.udp_url(), others.udp_url()}, .is_private = true});
    test::StandInService server;
    server.answer("/a.torrent", test::http_answer(200, ByteView(secret.torrent_bytes).text()));
    auto options = loopback_options();
    options.trackers = {Url::parse(others.http_url()).value()};
    const auto session = start_session(folder.path(), options);
    add_torrent(*session, server.url("/a.torrent"), {.announce_interval = 10ms});
    ASSERT_TRUE(eventually([&] { return first.announces().size() > 5; }));
    EXPECT_TRUE(others.announces().empty());
}

TEST_F(SessionTest, APrivateTorrentHasTheTrackerOfItsLatestFileAlone) {
    const test::Tracker first;
    const test::Tracker moved;
    const test::Tracker strange;
    const auto file_with = [](const test::Tracker& tracker) {
        return TestTorrent({.trackers = {tracker.udp_url()}, .is_private = true}).torrent_bytes;
    };
    const TorrentAddOptions options{.extra_trackers = {strange.udp_url()}, .announce_interval = 10ms};
    const auto session = start_session(folder.path());
    add_torrent(*session, file_with(first), options);
    const auto torrent = add_torrent(*session, file_with(moved), options);
    EXPECT_EQ(torrent->trackers(), std::vector{moved.udp_url()});
    ASSERT_TRUE(eventually([&] { return moved.announces().size() > 5; }));
    const auto earlier = first.announces().size();
    const auto now = moved.announces().size();
    ASSERT_TRUE(eventually([&] { return moved.announces().size() > now + 5; }));
    EXPECT_LE(first.announces().size(), earlier + 1);  // a "stopped"
    EXPECT_TRUE(strange.announces().empty());
}

TEST_F(SessionTest, TheTrackersOfAHostileLinkPushOutNoneOfTheOthers) {
    const auto session = start_session(folder.path());
    const auto add_with = [&](std::vector<std::string> trackers) {
        return add_torrent(*session, film.torrent_bytes,
                           {.start_paused = true, .extra_trackers = std::move(trackers)});
    };
    const std::vector<std::string> good{"udp://127.0.0.1:9/own", "udp://127.0.0.1:9/another-links"};
    for (const std::string& tracker : good) add_with({tracker});
    std::vector<std::string> strange;
    for (int i = 0; i < 1000; ++i) strange.push_back(fmt::format("udp://127.0.0.1:9/{}", i));
    auto trackers = add_with(strange)->trackers();
    EXPECT_LT(trackers.size(), 100U);
    trackers.resize(good.size());
    EXPECT_EQ(trackers, good);
}

TEST_F(SessionTest, AddsAtTheSameTimeGetDistinctIdsAndOneTorrentEach) {
    const auto session = start_session(folder.path(), stored_options());
    const auto [first, second, again] = net::block_on(net::join(session->add_torrent(film.torrent_bytes),
                                                                session->add_torrent(show.torrent_bytes),
                                                                session->add_torrent(film.torrent_bytes)));
    EXPECT_EQ(second.value().kind, Kind::added);
    EXPECT_NE(first.value().kind, again.value().kind);
    EXPECT_EQ(first->torrent, again->torrent);
    EXPECT_EQ(first->torrent->id() + second->torrent->id(), 1U);
}

// Each step may fail for what another thread has just done.
void change_at_random(const EngineSession& session, const TestTorrent& torrent, const Endpoint& seeder,
                      unsigned seed) {
    std::minstd_rand random(seed);
    std::shared_ptr<TorrentHandle> handle;
    for (int step = 0; step < 60; ++step) {
        const auto choice = handle ? random() % 6 : 0;
        if (choice < 2) {
            const TorrentAddOptions options{.allow_overwrite = true, .initial_peers = {seeder}};
            const auto added = net::block_on(session.add_torrent(torrent.torrent_bytes, options));
            ASSERT_OK(added);
            handle = added->torrent;
        } else if (choice == 2) {
            static_cast<void>(net::block_on(session.pause_torrent(handle)));  // see above
        } else if (choice == 3) {
            static_cast<void>(net::block_on(session.unpause_torrent(handle)));  // see above
        } else {
            const auto files = choice == 4 ? DeleteFiles::no : DeleteFiles::yes;
            static_cast<void>(
                net::block_on(session.delete_torrent(handle->info_hash(), files)));  // see above
        }
        std::this_thread::sleep_for(1us * (random() % 3000));
    }
}

TEST_F(SessionTest, AddsPausesAndDeletesAtTheSameTimeLeaveTheStoreTrue) {
    const Seeder seeder(film);
    auto session = start_session(folder.path(), stored_options());
    {
        std::vector<std::jthread> threads;
        for (unsigned i = 0; i < 4; ++i) {
            threads.emplace_back([&, i, seed = std::random_device()()] {
                change_at_random(*session, i < 3 ? film : show, seeder.address(), seed);
            });
        }
    }
    const auto summary = [&] {
        std::vector<std::tuple<TorrentId, Id160, bool>> rows;
        for (const auto& one : session->torrents()) {
            EXPECT_NE(one->state(), TorrentStateKind::error)
                << one->torrent_stats_snapshot().error.value_or("");
            rows.emplace_back(one->id(), one->info_hash(), one->is_paused());
        }
        return rows;
    };
    const auto before = summary();
    net::block_on(session->stop());
    for (const TestTorrent* torrent : {&film, &show}) {
        if (session->get_torrent(torrent->info->info_hash)) continue;
        EXPECT_FALSE(platform::is_file(store_file(*torrent, ".torrent")));
        EXPECT_FALSE(platform::is_file(store_file(*torrent, ".bitv")));
    }
    session = start_session(folder.path(), stored_options());
    EXPECT_EQ(summary(), before);
}

// Its torrents cannot be paused until `answer` is set.
class SilentDiskFactory final : public StorageFactory {
public:
    explicit SilentDiskFactory(std::shared_future<void> answer, test::ReadHook before_read = nullptr)
        : before_read_(std::make_shared<test::ReadHook>(std::move(before_read))),
          wait_(std::make_shared<test::TakeHook>([answer] { answer.wait(); })) {}

    std::shared_ptr<TorrentStorage> create(std::filesystem::path folder) const override {
        return std::make_shared<test::HookedStorage>(files_.create(std::move(folder)), before_read_, wait_);
    }
    bool is_filesystem_storage() const override { return true; }

private:
    const FilesystemStorageFactory files_;
    const std::shared_ptr<test::ReadHook> before_read_;
    const std::shared_ptr<test::TakeHook> wait_;
};

TEST_F(SessionTest, TheTrackerOfAnotherLinkIsAskedDuringTheCheckAlready) {
    for (const bool is_private : {false, true}) {
        SCOPED_TRACE(is_private);
        const test::Tracker former;
        const test::Tracker later;
        const auto file_with = [&](const test::Tracker& tracker) {
            return TestTorrent({.trackers = {tracker.udp_url()}, .is_private = is_private}).torrent_bytes;
        };
        std::promise<void> answer;
        const std::shared_future<void> answered = answer.get_future().share();
        const auto disk = std::make_shared<SilentDiskFactory>(answered, [answered] {
            answered.wait();
            return Result<>();
        });
        const auto session = start_session(folder.path());
        add_torrent(*session, file_with(former), {.allow_overwrite = true, .storage = disk});
        const auto torrent = add_torrent(*session, file_with(later));
        EXPECT_TRUE(eventually([&] { return !later.announces().empty(); }));
        EXPECT_EQ(torrent->state(), TorrentStateKind::initializing);
        answer.set_value();
    }
}

TEST_F(SessionTest, ATorrentOnASilentDiskHoldsUpNoOtherNorTheEnd) {
    std::promise<void> answer;
    const auto session = start_session(folder.path(), stored_options());
    const auto silent =
        add_torrent(*session, film.torrent_bytes,
                    {.storage = std::make_shared<SilentDiskFactory>(answer.get_future().share())});
    await_or_throw(silent->wait_until_initialized());
    const auto pausing = net::spawn(session->pause_torrent(silent));
    ASSERT_TRUE(eventually([&] { return silent->is_paused(); }));

    const auto other = add_torrent(*session, show.torrent_bytes);
    await_or_throw(other->wait_until_initialized());
    await_or_throw(session->pause_torrent(other));
    await_or_throw(session->delete_torrent(other->info_hash()));
    EXPECT_OK(net::block_on(net::with_timeout(20s, session->stop())));
    EXPECT_FALSE(pausing.is_finished());
    answer.set_value();
    EXPECT_OK(net::block_on(pausing.result()).value());
}

TEST_F(SessionTest, ADeletionThatTheEndOvertakesIsRecorded) {
    std::promise<void> answer;
    auto session = start_session(folder.path(), stored_options());
    const auto torrent =
        add_torrent(*session, film.torrent_bytes,
                    {.storage = std::make_shared<SilentDiskFactory>(answer.get_future().share())});
    await_or_throw(torrent->wait_until_initialized());
    const auto deleting = net::spawn(session->delete_torrent(torrent->info_hash()));
    ASSERT_TRUE(eventually([&] { return session->torrents().empty(); }));
    const auto stopping = net::spawn(session->stop());
    std::this_thread::sleep_for(300ms);
    answer.set_value();
    EXPECT_OK(net::block_on(deleting.result()).value());
    net::block_on(stopping.ended());
    session = start_session(folder.path(), stored_options());
    EXPECT_TRUE(session->torrents().empty());
}

// Files that are open already go on working, and so the film itself arrives. But its record waits for it.
TEST_F(SessionTest, ASilentDiskHoldsUpTheRecordOfNoOtherTorrent) {
    RUN_IN_OWN_NETWORK();
    test::SilentDisk share(folder / "share");
    const Seeder film_seeder(film);
    const Seeder show_seeder(show);
    auto options = stored_options();
    options.blocking_job_limit = 1;
    const auto session = start_session(folder.path(), options);
    const auto silent = add_torrent(*session, film.torrent_bytes,
                                    {.start_paused = true,
                                     .output_folder = folder / "share/film",
                                     .initial_peers = {film_seeder.address()}});
    await_or_throw(silent->wait_until_initialized());
    share.fall_silent();
    await_or_throw(session->unpause_torrent(silent));
    ASSERT_OK(test::wait_until_completed(*silent));

    const auto other = add_torrent(*session, show.torrent_bytes, {.initial_peers = {show_seeder.address()}});
    ASSERT_OK(test::wait_until_completed(*other));
    EXPECT_TRUE(eventually([&] { return platform::read_file(store_file(show, ".bitv")) == "\xe0"; }));
    EXPECT_NE(platform::read_file(store_file(film, ".bitv")),
              ByteView(silent->torrent_have_bitfield()->bytes()).text());
}

// Creates nothing under `share` until `answer` is set.
class SilentShareFactory final : public StorageFactory {
public:
    SilentShareFactory(std::filesystem::path share, std::shared_future<void> answer)
        : share_(std::move(share)), answer_(std::move(answer)) {}

    std::shared_ptr<TorrentStorage> create(std::filesystem::path folder) const override {
        if (folder.parent_path() == share_) answer_.wait();
        return files_.create(std::move(folder));
    }
    bool is_filesystem_storage() const override { return true; }

private:
    const std::filesystem::path share_;
    const std::shared_future<void> answer_;
    const FilesystemStorageFactory files_;
};

// The second one has to wait for the first, since the disk takes one job at a time.
TEST_F(SessionTest, AStoredTorrentWhoseDiskIsSilentIsNotAddedElsewhere) {
    const std::filesystem::path share = folder / "share";
    auto options = stored_options();
    options.blocking_job_limit = 1;
    auto session = start_session(folder.path(), options);
    for (const TestTorrent* torrent : {&film, &show}) {
        add_torrent(*session, torrent->torrent_bytes, {.output_folder = share / *torrent->info->name});
    }
    net::block_on(session->stop());

    std::promise<void> answer;
    options.default_storage_factory =
        std::make_shared<SilentShareFactory>(share, answer.get_future().share());
    session = start_session(folder.path(), options);
    const auto add_again = [&](const TestTorrent& torrent) {
        return net::spawn(session->add_torrent(torrent.torrent_bytes, {.output_folder = folder / "new"}));
    };
    const auto first = add_again(film);
    const auto second = add_again(show);
    std::this_thread::sleep_for(300ms);
    answer.set_value();
    for (const auto* adding : {&first, &second}) {
        const auto added = net::block_on(adding->result()).value().value();
        EXPECT_EQ(added.torrent->shared().options.output_folder.parent_path(), share);
    }
}

TEST_F(SessionTest, KnowsWhereTheLinksInAStoredTorrentLead) {
    auto session = start_session(folder.path(), stored_options());
    add_torrent(*session, show.torrent_bytes, {.output_folder = folder / "show"});
    EXPECT_EQ(session->stored_folder(show.info->info_hash), folder / "show");
    EXPECT_THAT(session->link_targets(folder / "show"), testing::IsEmpty());
    net::block_on(session->stop());

    for (const std::string name : {"a.mkv", "extras/b.srt"}) {
        std::filesystem::create_directories((folder / "moved" / name).parent_path());
        std::filesystem::rename(folder / "show" / name, folder / "moved" / name);
        std::filesystem::create_symlink(folder / "moved" / name, folder / "show" / name);
    }
    std::filesystem::create_symlink(folder / "moved/a.mkv", folder / "show/c.mkv");
    for (const std::string disk : {"disk1", "disk2"}) {
        std::filesystem::create_symlink(folder / disk, folder / "show" / disk);
    }
    session = start_session(folder.path(), stored_options());
    EXPECT_TRUE(eventually([&] {
        return session->link_targets(folder / "show") == std::vector{folder / "disk1", folder / "disk2",
                                                                     folder / "moved/a.mkv",
                                                                     folder / "moved/extras/b.srt"};
    }));
}

TEST_F(SessionTest, AStrangersTrackerListDoesNotSwellTheStore) {
    std::vector<std::string> trackers{"udp://127.0.0.1:9/" + std::string(1 << 20, 'a')};
    for (int i = 0; i < 5'000; ++i) trackers.push_back(fmt::format("udp://127.0.0.1:9/{}", i));
    const auto session = start_session(folder.path(), stored_options());
    add_torrent(*session, encode_metainfo(film.info->bytes, trackers), {.start_paused = true});
    EXPECT_LT(platform::read_file(folder / ".session/session.json").value().size(), 10'000U);
}

TEST_F(SessionTest, TheNextSessionHasTheSameTorrentsInTheSameState) {
    const Seeder seeder(film);
    auto session = start_session(folder.path(), stored_options());
    const auto live =
        add_torrent(*session, film.magnet_link(), {.requested_id = 4, .initial_peers = {seeder.address()}});
    const auto paused = add_torrent(*session, show.torrent_bytes);
    ASSERT_OK(test::wait_until_completed(*live));
    await_or_throw(paused->wait_until_initialized());
    await_or_throw(session->pause_torrent(paused));
    EXPECT_EQ(failure_of(net::block_on(session->pause_torrent(paused))), "torrent is already paused");
    ASSERT_OK(paused->update_only_files({1}));
    net::block_on(session->persist_torrent_change(paused));
    net::block_on(session->stop());
    EXPECT_EQ(failure_of(net::block_on(session->unpause_torrent(paused))), "session is dead");
    EXPECT_TRUE(eventually([&] { return platform::read_file(store_file(film, ".bitv")).value() == "\xf0"; }));

    session = start_session(folder.path(), stored_options());
    for (const auto& torrent : session->torrents()) await_or_throw(torrent->wait_until_initialized());
    const auto list = session->list_torrents(true);
    ASSERT_EQ(list.size(), 2U);
    EXPECT_EQ(list[0].id, 4U);
    EXPECT_EQ(list[0].stats->state, TorrentStateKind::live);
    EXPECT_TRUE(list[0].stats->finished);
    EXPECT_EQ(list[1].output_folder, folder / "show");
    EXPECT_EQ(list[1].stats->state, TorrentStateKind::paused);
    EXPECT_EQ(session->get_torrent(list[1].id)->only_files(), Indices{1});
}

TEST_F(SessionTest, ATorrentWhoseFileIsMissingDoesNotHoldUpTheStart) {
    const test::Tracker tracker;
    const TestTorrent tracked({.trackers = {tracker.udp_url()}});
    add_torrent(*start_session(folder.path(), stored_options()), tracked.torrent_bytes,
                {.start_paused = true});
    ASSERT_OK(platform::remove_file(store_file(tracked, ".torrent")));

    const auto alone = start_session(folder.path(), stored_options());
    EXPECT_TRUE(alone->torrents().empty());
    net::block_on(alone->stop());

    const Seeder seeder(TestTorrent{});
    tracker.add_peer(tracked.info->info_hash.hex(), seeder.address());
    const auto session = start_session(folder.path(), stored_options());
    ASSERT_TRUE(eventually([&] { return session->get_torrent(TorrentId{0}) != nullptr; }));
    EXPECT_TRUE(platform::is_file(store_file(tracked, ".torrent")));
}

TEST_F(SessionTest, RestoresPausedOnRequestAlsoATorrentThatJoinsLater) {
    const test::Tracker tracker;
    const TestTorrent tracked({.trackers = {tracker.udp_url()}});
    auto session = start_session(folder.path(), stored_options());
    add_torrent(*session, tracked.torrent_bytes);
    add_torrent(*session, show.torrent_bytes);
    net::block_on(session->stop());
    ASSERT_OK(platform::remove_file(store_file(tracked, ".torrent")));

    const Seeder seeder(TestTorrent{});
    tracker.add_peer(tracked.info->info_hash.hex(), seeder.address());
    auto options = stored_options();
    options.persistence->restore_paused = true;
    session = start_session(folder.path(), options);
    ASSERT_TRUE(eventually([&] { return session->torrents().size() == 2; }));
    for (const auto& torrent : session->torrents()) {
        await_or_throw(torrent->wait_until_initialized());
        EXPECT_EQ(torrent->state(), TorrentStateKind::paused);
    }
}

TEST_F(SessionTest, APeerThatTurnsUsAwayIsDialledOnceMoreBeforeTheBackOff) {
    auto peer = net::TcpListener::bind({IpAddress::loopback_v4()}).value();
    const auto session = start_session(folder.path());
    add_torrent(*session, film.torrent_bytes, {.initial_peers = {peer.local()}});
    auto first = await_or_throw(peer.accept());
    ASSERT_OK(net::block_on(first.finish()));
    EXPECT_OK(net::block_on(net::with_timeout(9s, peer.accept())));
    EXPECT_FALSE(net::block_on(net::with_timeout(1500ms, peer.accept())));
}

TEST_F(SessionTest, AnAddThatCannotBeStoredLeavesNoTrace) {
    const auto session = start_session(folder.path(), stored_options());
    EXPECT_THAT(failure_of(net::block_on(session->add_torrent(film.torrent_bytes, {.sub_folder = "\xff"}))),
                StartsWith("error serializing"));
    EXPECT_TRUE(session->torrents().empty());
    EXPECT_TRUE(std::filesystem::is_empty(folder / ".session"));
    EXPECT_EQ(add_torrent(*session, show.torrent_bytes)->id(), 0U);
}

TEST_F(SessionTest, AStoredTorrentComesBackWhereNothingCanBeWritten) {
    auto session = start_session(folder.path(), stored_options());
    add_torrent(*session, film.torrent_bytes);
    net::block_on(session->stop());
    std::filesystem::create_directories(folder / ".session/session.json.tmp/in the way");
    auto options = stored_options();
    options.persistence->restore_paused = true;  // unlike its record
    session = start_session(folder.path(), options);
    EXPECT_EQ(session->torrents().size(), 1U);
    EXPECT_FALSE(net::block_on(session->add_torrent(show.torrent_bytes)));
}

TEST_F(SessionTest, DeletingForgetsTheTorrentAndItsFilesOnlyOnRequest) {
    show.write_files(folder / "show");
    const auto session = start_session(folder.path(), stored_options());
    for (const DeleteFiles files : {DeleteFiles::no, DeleteFiles::yes}) {
        const auto torrent = add_torrent(*session, show.torrent_bytes, {.allow_overwrite = true});
        ASSERT_OK(test::wait_until_completed(*torrent));
        await_or_throw(session->delete_torrent(torrent->info_hash(), files));
        net::block_on(session->persist_torrent_change(torrent));
        EXPECT_EQ(platform::read_file(folder / ".session/session.json").value(), R"({"torrents":{}})");
        EXPECT_EQ(platform::list_folder(folder / ".session")->size(), 1U);
        EXPECT_EQ(has_all_files(show, folder / "show"), files == DeleteFiles::no);
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder / "show"));
    EXPECT_EQ(failure_of(net::block_on(session->delete_torrent(show.info->info_hash))),
              "no such torrent in db");
    EXPECT_EQ(failure_of(net::block_on(session->delete_torrent(TorrentId{9}))),
              "torrent with id 9 did not exist");
}

TEST_F(SessionTest, ADeletionDuringTheCheckLeavesNoBitfieldBehind) {
    const auto session = start_session(folder.path(), stored_options());
    for (int round = 0; round < 100; ++round) {
        std::weak_ptr torrent = add_torrent(*session, film.torrent_bytes);
        std::this_thread::sleep_for(10us * round);
        await_or_throw(session->delete_torrent(film.info->info_hash, DeleteFiles::yes));
        ASSERT_TRUE(eventually([&] { return torrent.expired(); }));
        ASSERT_FALSE(platform::is_file(store_file(film, ".bitv")));
    }
}

// Whether the session answers the handshake with its own.
net::Task<Result<>> shake_hands(Endpoint session, Id160 info_hash, Id160 peer_id = generate_client_id()) {
    QV_CO_TRY(auto stream, co_await net::TcpStream::connect(session));
    auto bytes = Handshake::ours(info_hash, peer_id).encode();
    QV_CO_TRY(co_await stream.write(bytes));
    co_return co_await net::read_exactly(stream, bytes);
}

TEST_F(SessionTest, AdmitsOnlyOtherPeersOfLiveTorrents) {
    const Seeder seeder(film);
    add_torrent(*seeder.session, show.torrent_bytes, {.start_paused = true});
    EXPECT_OK(net::block_on(shake_hands(seeder.address(), film.info->info_hash)));
    EXPECT_FALSE(
        net::block_on(shake_hands(seeder.address(), film.info->info_hash, seeder.session->peer_id())));
    EXPECT_FALSE(net::block_on(shake_hands(seeder.address(), show.info->info_hash)));
    EXPECT_FALSE(net::block_on(shake_hands(seeder.address(), Id160())));
}

TEST_F(SessionTest, KeepsConnectionsWaitingWhileTooManyAreUnchecked) {
    auto options = loopback_options();
    options.listen->max_pending_incoming = 1;
    options.connect.peer_connection.read_write_timeout = 1h;
    const Seeder seeder(film, options);
    std::optional silent = await_or_throw(net::TcpStream::connect(seeder.address()));
    const auto second = net::spawn(shake_hands(seeder.address(), film.info->info_hash));
    std::this_thread::sleep_for(100ms);
    EXPECT_FALSE(second.is_finished());
    silent.reset();
    EXPECT_OK(net::block_on(second.result()).value());
}

TEST_F(SessionTest, TalksToNoBlockedAddressInEitherDirection) {
    auto options = loopback_options();
    options.blocklist_url = list_url("local:127.0.0.0-127.0.0.255\n");
    const Seeder blocking(film, options);
    EXPECT_FALSE(net::block_on(shake_hands(blocking.address(), film.info->info_hash)));
    EXPECT_EQ(blocking.session->stats().blocked_incoming_count, 1U);

    const Seeder seeder(show);
    const Endpoint mapped{seeder.address().address.as_mapped(), seeder.address().port};
    EXPECT_FALSE(
        net::block_on(blocking.session->add_torrent(show.magnet_link(), {.initial_peers = {mapped}})));
    add_torrent(*blocking.session, show.torrent_bytes, {.initial_peers = {mapped}});
    EXPECT_TRUE(eventually([&] { return blocking.session->stats().blocked_outgoing_count == 1; }));
}

TEST_F(SessionTest, ItsEndFreesItsPortAndEndsASearch) {
    const test::Tracker tracker;
    auto options = loopback_options();
    options.trackers = {Url::parse(tracker.udp_url()).value()};
    auto session = start_session(folder.path(), options);
    const Endpoint address = *session->listen_address();
    const auto adding = net::spawn(session->add_torrent(film.magnet_link()));
    ASSERT_TRUE(eventually([&] { return !tracker.announces().empty(); }));
    session.reset();
    EXPECT_EQ(failure_of(net::block_on(adding.result()).value()), "session is dead");
    EXPECT_TRUE(eventually([&] { return net::TcpListener::bind(address).has_value(); }));
}

}  // namespace
}  // namespace qv::engine
