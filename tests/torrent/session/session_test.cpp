// The life of the session and its torrents, with real peers.
#include "net/test_runtime.h"
#include "net/udp.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/dirs/roots.h"
#include "src/torrent/session/folder_removal.h"
#include "src/torrent/state/file_progress.h"
#include "tests/support/full_disk.h"
#include "tests/support/sent_packets.h"
#include "tests/support/silent_disk.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/torrent_clients.h"
#include "tests/torrent/module_fixture.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using engine::TorrentStateKind;
using test::eventually;
using test::failure_of;
using testing::HasSubstr;
using testing::StartsWith;
using Sessions = ModuleFixture;

const test::TestTorrentSpec two_files{.name = "Show", .files = {{"a.mkv", 65536}, {"b.mkv", 65536}}};

TEST_F(Sessions, OnlyWhatIsReadDownloadsAndARestartLosesNothing) {
    RUN_IN_OWN_NETWORK();
    const auto taken = net::TcpListener::bind({IpAddress::any_v4(), 42800}).value();
    const auto taken_for_ipv6 = net::TcpListener::bind({IpAddress::any_v6(), 42801}).value();
    const test::Swarm swarm(two_files);
    const fs::path home = own / ("Show [" + swarm.hash + "]");
    AddedTorrent added = open(" MAGNET:" + swarm.link.substr(7));
    EXPECT_EQ(added.created, home);
    EXPECT_TRUE(handle(added)->is_paused());
    EXPECT_EQ(read(added.files[1]), swarm.torrent.file_content(1));
    EXPECT_EQ(torrent_status(*handle(added), 0).file_done, 0U);

    stop_session();
    EXPECT_EQ(failure_of(read(added.files[1])), "503");
    net::block_on(swarm.seeder.session->stop());
    added = open(swarm.torrent.magnet_link());
    EXPECT_EQ(added.created, std::nullopt);
    EXPECT_EQ(module->torrents()->session()->listen_address()->port, 42802);
    EXPECT_EQ(read(added.files[1]), swarm.torrent.file_content(1));
    EXPECT_EQ(handle(added)->state(), TorrentStateKind::paused);
}

TEST_F(Sessions, ARestoredTorrentFinishesItsCheckAndThenWaits) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm({.files = {{"small", 32768}, {"large", 64 << 20}}, .piece_length = 1 << 20});
    const AddedTorrent added = open(swarm.link);
    ASSERT_OK(read(added.files[0]));
    stop_session();
    swarm.torrent.write_files(*added.created);
    fs::remove(own / ".session" / (swarm.hash + ".bitv"));

    const auto session = test::await_or_throw(module->ensure_torrent_session(prefs)).session;
    const TorrentPtr restored = session->torrents().at(0);
    ASSERT_OK(net::block_on(net::with_timeout(60s, restored->wait_until_initialized())));
    EXPECT_EQ(restored->state(), TorrentStateKind::paused);
    EXPECT_TRUE(is_torrent_file_complete(*restored, 1));
}

TEST_F(Sessions, TorrentsThatAreNotKeptPauseAndThePlayingOneResumes) {
    RUN_IN_OWN_NETWORK();
    const AddedTorrent a = add(file_of(test::TestTorrent({.seed = 1})));
    const AddedTorrent b = add(file_of(test::TestTorrent({.seed = 2})));
    const auto live_after = [&](KeepRequest request) {
        module->keep(std::move(request));
        net::block_on(module->torrents()->update_kept_torrents());
        return std::string(handle(a)->is_paused() ? "" : "a") + (handle(b)->is_paused() ? "" : "b");
    };
    const std::set both{a.info_hash, b.info_hash};
    EXPECT_EQ(live_after({both, a.info_hash}), "");  // nothing was read yet
    for (const auto& key : both) ASSERT_OK(net::block_on(module->torrents()->select_file_and_resume(key, 0)));
    EXPECT_EQ(live_after({{a.info_hash}, a.info_hash}), "a");
    EXPECT_EQ(live_after({both, a.info_hash}), "a");
    EXPECT_EQ(live_after({both, b.info_hash}), "ab");
    EXPECT_EQ(live_after({}), "");
    ASSERT_OK(net::block_on(module->torrents()->select_file_and_resume(a.info_hash, 0)));
    EXPECT_TRUE(eventually([&] { return handle(a)->is_paused(); }));
}

TEST_F(Sessions, TheIdleStopWaitsForAddsAndKeptTorrents) {
    RUN_IN_OWN_NETWORK();
    module = make_module(10ms);
    const auto stays_awake = [&] {
        return !eventually([&] { return !module->torrents()->session(); }, 200ms);
    };
    const test::TestTorrent torrent;
    module->keep({.kept = {torrent.info->info_hash.hex()}});
    add(file_of(torrent));
    EXPECT_TRUE(stays_awake());

    const auto resolving =
        net::spawn(add_torrent_from_source(module, "magnet:?xt=urn:btih:" + std::string(40, 'a'), prefs));
    std::this_thread::sleep_for(300ms);
    module->keep({});
    EXPECT_TRUE(stays_awake());
    stop_session();
    EXPECT_EQ(failure_of(net::block_on(resolving.result()).value()), "the torrent session was stopped");
    ASSERT_TRUE(eventually([&] { return module->stream_port() == 0; }));
    EXPECT_FALSE(module->torrents()->session());
    EXPECT_OK(try_add(file_of(torrent)));
}

TEST_F(Sessions, AfterAnIdleStopATorrentWaitsForItsReaderAgain) {
    RUN_IN_OWN_NETWORK();
    module = make_module(1s);
    const std::string file = file_of(test::TestTorrent());
    const AddedTorrent added = open(file);
    const auto& torrents = module->torrents();
    ASSERT_OK(net::block_on(torrents->select_file_and_resume(added.info_hash, 0)));
    torrents->keep({});
    net::block_on(torrents->update_kept_torrents());
    module->arm_session_idle_stop();
    ASSERT_TRUE(eventually([&] { return module->stream_port() == 0; }));

    open(file);
    net::block_on(torrents->update_kept_torrents());
    EXPECT_TRUE(handle(added)->is_paused());
}

TEST_F(Sessions, FailuresAreOneSentence) {
    RUN_IN_OWN_NETWORK();
    EXPECT_EQ(failure_of(try_add(folder / "none")), "No such file or directory (os error 2)");
    ASSERT_OK(platform::create_file(folder / "text", "text"));
    EXPECT_THAT(failure_of(try_add(folder / "text")), StartsWith("not a torrent file: "));
    EXPECT_THAT(failure_of(try_add("magnet:?dn=x")), HasSubstr("no info hash"));
    prefs.route = InterfaceRoute{"tun0"};
    EXPECT_EQ(failure_of(try_add("magnet:?dn=x")), "route_missing:tun0");
    prefs = {.proxy = "sock5://me:secret@127.0.0.1:1"};
    const std::string refusal = failure_of(try_add("magnet:?dn=x"));
    EXPECT_THAT(refusal, StartsWith("torrent session failed: error parsing proxy url"));
    EXPECT_THAT(refusal, testing::Not(HasSubstr("secret")));
}

// Takes connections and ends them at once.
struct PeerThatHangsUp {
    static net::Task<> hang_up(net::TcpListener listener, std::shared_ptr<std::atomic<int>> connections) {
        for (;;) {
            const auto accepted = co_await listener.accept();
            if (!accepted) co_return;
            ++*connections;
        }
    }

    net::TcpListener listener = net::TcpListener::bind({IpAddress::loopback_v4()}).value();
    Endpoint address = listener.local();
    std::shared_ptr<std::atomic<int>> connections = std::make_shared<std::atomic<int>>(0);
    net::AbortOnDrop task{net::spawn(hang_up(std::move(listener), connections))};
};

TEST_F(Sessions, ALinkIsSoughtTwiceAndAnAddressOnce) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const auto timed = make_module();
    const auto seconds_until_timeout = [&](const std::string& source) {
        const auto start = net::now();
        EXPECT_EQ(failure_of(net::block_on(add_torrent_from_source(timed, source, prefs))),
                  "resolve_timeout");
        return std::chrono::round<std::chrono::seconds>(net::now() - start).count();
    };
    const auto silent = net::TcpListener::bind({IpAddress::loopback_v4()}).value();
    EXPECT_EQ(seconds_until_timeout("http://" + silent.local().text() + "/a.torrent"), 90);

    const test::Tracker tracker;
    const test::TestTorrent torrent({.trackers = {tracker.udp_url()}});
    const PeerThatHangsUp peer;
    tracker.add_peer(torrent.info->info_hash.hex(), peer.address);
    prefs.encryption = EncryptionMode::off;                          // one connection an attempt
    ASSERT_OK(net::block_on(timed->ensure_torrent_session(prefs)));  // the restart takes a second
    EXPECT_EQ(seconds_until_timeout(torrent.magnet_link_with_trackers()), 180);
    EXPECT_EQ(*peer.connections, 2);
}

TEST_F(Sessions, AnotherLinkToATorrentBringsItsTrackersAlong) {
    RUN_IN_OWN_NETWORK();
    const test::Tracker deserted;
    for (const bool is_live : {false, true}) {
        SCOPED_TRACE(is_live);
        const std::uint32_t seed = is_live ? 1 : 2;
        const test::Swarm swarm({.seed = seed});
        const AddedTorrent added =
            open(file_of(test::TestTorrent({.trackers = {deserted.http_url()}, .seed = seed})));
        ASSERT_EQ(added.info_hash, swarm.hash);
        if (is_live) {
            ASSERT_OK(net::block_on(module->torrents()->select_file_and_resume(swarm.hash, 0)));
        }
        open(swarm.link);
        EXPECT_EQ(read(added.files[0]), swarm.torrent.file_content(0));
    }
}

TEST_F(Sessions, WhoeverOpensATorrentWithoutPeersAgainHasItSearchedAnew) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const auto timed = make_module();
    const test::Tracker tracker;
    const test::TestTorrent torrent({.trackers = {tracker.udp_url()}});
    const std::string file = file_of(torrent);
    const auto add_again = [&] { return net::block_on(add_torrent_from_source(timed, file, prefs)).value(); };
    const AddedTorrent added = add_again();
    timed->keep({.kept = {added.info_hash}});
    ASSERT_OK(net::block_on(timed->torrents()->select_file_and_resume(added.info_hash, 0)));
    net::block_on(net::sleep_for(1min));
    const PeerThatHangsUp peer;
    tracker.add_peer(added.info_hash, peer.address);
    const auto earlier = tracker.announces().size();
    for (int window = 0; window < 3; ++window) {
        add_again();
        net::block_on(net::sleep_for(3s));
    }
    EXPECT_GT(*peer.connections, 0);
    EXPECT_EQ(tracker.announces().size(), earlier + 1);
}

TEST_F(Sessions, AReaderWithoutPeersDoesNotWaitForTheTrackersInterval) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const auto timed = make_module();
    const test::Tracker tracker;
    const test::TestTorrent torrent({.trackers = {tracker.udp_url()}});
    const AddedTorrent added = net::block_on(add_torrent_from_source(timed, file_of(torrent), prefs)).value();
    timed->keep({.kept = {added.info_hash}});
    const TorrentPtr read =
        net::block_on(timed->torrents()->select_file_and_resume(added.info_hash, 0)).value();
    net::block_on(net::sleep_for(10min));
    EXPECT_EQ(tracker.announces().size(), 1U);
    const PeerThatHangsUp peer;
    tracker.add_peer(added.info_hash, peer.address);
    const auto stream = net::block_on(read->open_torrent_file_stream(0)).value();
    net::block_on(net::sleep_for(10s));
    EXPECT_GT(*peer.connections, 0);
}

TEST_F(Sessions, AfterAnOutageAViewerDoesNotWaitForTheBackOff) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const auto timed = make_module();
    const test::Tracker tracker;
    const test::TestTorrent torrent({.trackers = {tracker.udp_url()}});
    const PeerThatHangsUp peer;
    tracker.add_peer(torrent.info->info_hash.hex(), peer.address);
    prefs.encryption = EncryptionMode::off;  // one connection an attempt
    const AddedTorrent added = net::block_on(add_torrent_from_source(timed, file_of(torrent), prefs)).value();
    timed->keep({.kept = {added.info_hash}});
    const TorrentPtr read =
        net::block_on(timed->torrents()->select_file_and_resume(added.info_hash, 0)).value();
    auto stream = net::block_on(read->open_torrent_file_stream(0)).value();
    EXPECT_EQ(net::block_on(net::with_timeout(1h, stream.read(1))).error().kind(), ErrorKind::timed_out);
    EXPECT_GE(*peer.connections, 200);
}

net::Task<net::Semaphore::Permit> take_turn(net::Semaphore checks) { co_return co_await checks.acquire(); }

net::Task<> end_one_after(net::Clock::duration time, std::vector<net::Semaphore::Permit>& checks) {
    co_await net::sleep_for(time);
    checks.pop_back();
}

TEST_F(Sessions, AReaderWaitsWhileFilmsAreCheckedAndAMinuteLonger) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const auto timed = make_module();
    const auto add_now = [&](std::uint32_t seed) {
        const std::string file = file_of(test::TestTorrent({.seed = seed}));
        return net::block_on(add_torrent_from_source(timed, file, prefs)).value().info_hash;
    };
    const TorrentPtr first = timed->torrents()->find(add_now(1));
    const net::Semaphore turns = first->shared().disk_permits().checks;
    std::vector<net::Semaphore::Permit> checks;
    while (checks.size() < engine::EngineSessionOptions().concurrent_init_limit) {
        checks.push_back(net::block_on(take_turn(turns)));
    }
    add_now(2);
    const auto next_check = net::spawn(take_turn(turns));
    const std::string key = add_now(3);
    const auto start = net::now();
    net::spawn(end_one_after(50s, checks));  // the second torrent's turn, but not the third's
    EXPECT_EQ(failure_of(net::block_on(timed->torrents()->select_file_and_resume(key, 0))),
              "torrent did not initialize in time");
    EXPECT_EQ(std::chrono::round<std::chrono::seconds>(net::now() - start), 120s);
    checks.clear();
    EXPECT_OK(net::block_on(timed->torrents()->select_file_and_resume(key, 0)));
}

TEST_F(Sessions, AnAddWaitsForABusyDiskAndOtherTorrentsDoNot) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const auto timed = make_module();
    const auto start_add = [&](std::uint32_t seed) {
        return net::spawn(add_torrent_from_source(timed, file_of(test::TestTorrent({.seed = seed})), prefs));
    };
    const AddedTorrent first = net::block_on(start_add(1).result()).value().value();
    const TorrentPtr checked = timed->torrents()->find(first.info_hash);
    ASSERT_OK(net::block_on(checked->wait_until_initialized()));
    std::vector<net::Semaphore::Permit> jobs;
    while (jobs.size() < engine::default_blocking_job_limit) {
        jobs.push_back(net::block_on(take_turn(checked->shared().disk_permits().jobs)));
    }
    const auto second = start_add(2);
    net::block_on(net::sleep_for(60s));
    EXPECT_FALSE(second.is_finished());
    EXPECT_OK(net::block_on(net::with_timeout(1s, timed->ensure_torrent_session(prefs))));
    jobs.clear();
    EXPECT_OK(net::block_on(second.result()).value());
}

TEST_F(Sessions, FilmsThatAreLinksToABusyDiskHoldUpNoOthers) {
    RUN_IN_OWN_NETWORK();
    fs::create_directory(folder / "share");
    std::uint64_t seed = 1;
    for (const std::string linked : {"", "content.bin"}) {  // the torrent's folder, or the file in it
        const std::string away = file_of(test::TestTorrent({.seed = ++seed}));
        const AddedTorrent moved = add(away);
        stop_session();
        const fs::path link = linked.empty() ? fs::path(*moved.created) : *moved.created / fs::path(linked);
        const fs::path target = folder / "share" / std::to_string(seed);
        fs::rename(link, target);
        fs::create_symlink(target, link);
        add(away);
        ASSERT_OK(net::block_on(handle(moved)->wait_until_initialized()));
        std::vector<net::Semaphore::Permit> jobs;
        while (jobs.size() < engine::default_blocking_job_limit) {
            jobs.push_back(net::block_on(take_turn(handle(moved)->shared().disk_permits().jobs)));
        }
        const auto here =
            net::spawn(add_torrent_from_source(module, file_of(test::TestTorrent({.seed = ++seed})), prefs));
        EXPECT_TRUE(eventually([&] { return here.is_finished(); })) << linked;
        jobs.clear();
        EXPECT_OK(net::block_on(here.result()).value());
    }
}

TEST_F(Sessions, AfterAFullDiskTheNextAddGoesOn) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm;
    const AddedTorrent added = open(swarm.link);
    {
        const test::FullDisk full;
        testing::internal::CaptureStderr();
        EXPECT_FALSE(read(added.files[0]));
        ASSERT_TRUE(eventually([&] { return torrent_status(*handle(added), 0).error.has_value(); }));
        EXPECT_FALSE(read(added.files[0]));
        const std::string log = testing::internal::GetCapturedStderr();
        EXPECT_THAT(log, HasSubstr("failed: File too large"));
        EXPECT_THAT(log, testing::Not(HasSubstr(added.files[0].path)));
        EXPECT_THAT(torrent_status(*handle(added), 0).error.value_or(""), HasSubstr("(os error"));
    }
    EXPECT_EQ(read(open(swarm.link).files[0]), swarm.torrent.content);
}

TEST_F(Sessions, ASilentDiskHoldsUpOnlyItsOwnFilms) {
    RUN_IN_OWN_NETWORK();
    const fs::path share = folder / "share";
    test::SilentDisk disk(share);
    const test::Swarm away({.seed = 2});
    const test::Swarm here({.seed = 3});
    const test::Swarm later({.seed = 4});
    const std::string silence = "the disk of " + share.native() + " does not answer";
    ASSERT_OK(set_download_root(own, share));
    const AddedTorrent arrived = open(away.link);
    ASSERT_OK(read(arrived.files[0]));
    const Bytes pieces = handle(arrived)->torrent_have_bitfield()->bytes();
    const fs::path record = own / ".session" / (away.hash + ".bitv");
    ASSERT_TRUE(eventually([&] { return platform::read_file(record) == ByteView(pieces).text(); }));

    disk.fall_silent();
    EXPECT_EQ(failure_of(try_add(here.link)), silence);
    ASSERT_OK(set_download_root(own, std::nullopt));
    EXPECT_TRUE(read(open(here.link).files[0]) == here.torrent.content);
    EXPECT_EQ(failure_of(try_add(away.link)), silence);
    stop_session();
    EXPECT_TRUE(read(open(later.link).files[0]) == later.torrent.content);
    EXPECT_EQ(failure_of(try_add(away.link)), silence);  // it has not joined the new session yet

    disk.answer();
    EXPECT_TRUE(eventually([&] { return module->torrents()->session()->torrents().size() == 3; }));
    net::block_on(away.seeder.session->stop());
    EXPECT_TRUE(read(open(away.link).files[0]) == away.torrent.content);
}

// As when a link leads from the download folder to a network share.
TEST_F(Sessions, AFilmThatWaitsForADiskOfItsOwnHoldsUpNoOther) {
    RUN_IN_OWN_NETWORK();
    const std::string away = file_of(test::TestTorrent({.seed = 2}));
    const std::string home = *add(away).created;
    stop_session();
    test::SilentDisk disk(home);
    disk.fall_silent();
    EXPECT_OK(try_add(file_of(test::TestTorrent({.seed = 3}))));
    const auto waiting = net::spawn(add_torrent_from_source(module, away, prefs));
    std::this_thread::sleep_for(500ms);
    EXPECT_OK(try_add(file_of(test::TestTorrent({.seed = 4}))));
    EXPECT_FALSE(waiting.is_finished());
    EXPECT_EQ(failure_of(net::block_on(waiting.result()).value()),
              "the disk of " + home + " does not answer");
}

TEST_F(Sessions, AFilmBesideAFileOnASilentDiskOpensAndHoldsUpNoOther) {
    RUN_IN_OWN_NETWORK();
    const std::string pack = file_of(test::TestTorrent({.seed = 2}));
    const fs::path file = *add(pack).created / fs::path("content.bin");
    stop_session();
    fs::rename(file, folder / "moved.bin");
    fs::create_symlink(folder / "moved.bin", file);
    test::SilentDisk disk(folder / "moved.bin", file);
    add(pack);
    disk.fall_silent();
    const auto waiting = net::spawn(add_torrent_from_source(module, pack, prefs));
    std::this_thread::sleep_for(500ms);
    EXPECT_OK(try_add(file_of(test::TestTorrent({.seed = 3}))));
    EXPECT_FALSE(waiting.is_finished());
    EXPECT_OK(net::block_on(waiting.result()).value());
}

// As in a second player, which has no store.
TEST_F(Sessions, ATorrentThatTheSessionDoesNotKnowWaitsForNoFileOnASilentDisk) {
    RUN_IN_OWN_NETWORK();
    const std::string pack = file_of(test::TestTorrent(two_files));
    const AddedTorrent added = add(pack);
    stop_session();
    for (const std::string name : {"a.mkv", "b.mkv"}) {
        const fs::path file = *added.created / fs::path(name);
        const fs::path disk = folder / ("disk of " + name);
        fs::create_directory(disk);
        fs::rename(file, disk / name);
        fs::create_symlink(disk / name, file);
    }
    add(pack);
    net::block_on(module->remove_torrent_from_session(*Id160::from_hex(added.info_hash)));
    const fs::path last_link = platform::readable_entries(*added.created).back().path;
    const fs::path target = fs::read_symlink(last_link);
    test::SilentDisk disk(target, last_link);
    disk.fall_silent();
    EXPECT_FALSE(is_folder_in_time(target, 0s));  // its ten seconds begin
    EXPECT_EQ(failure_of(try_add(pack)), "the torrent's disk does not answer");
}

TEST_F(Sessions, AnAddEndsWhenTheTorrentsDiskFallsSilentMeanwhile) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    module = make_module();
    const std::string away = file_of(test::TestTorrent({.seed = 2}));
    const AddedTorrent added = add(away);
    const TorrentPtr other = handle(add(file_of(test::TestTorrent({.seed = 3}))));
    ASSERT_OK(net::block_on(other->wait_until_initialized()));
    net::block_on(module->remove_torrent_from_session(*Id160::from_hex(added.info_hash)));
    test::SilentDisk disk(*added.created);
    std::vector<net::Semaphore::Permit> jobs;
    while (jobs.size() < engine::default_blocking_job_limit) {
        jobs.push_back(net::block_on(take_turn(other->shared().disk_permits().jobs)));
    }
    const auto waiting = net::spawn(add_torrent_from_source(module, away, prefs));
    net::block_on(net::sleep_for(60s));
    EXPECT_FALSE(waiting.is_finished());
    disk.fall_silent();
    ASSERT_OK(net::block_on(net::with_timeout(1h, waiting.ended())));
    EXPECT_EQ(failure_of(net::block_on(waiting.result()).value()), "the torrent's disk does not answer");
}

TEST_F(Sessions, AnAddWaitsForABusyDiskOfOneFileWhileAnotherDiskIsSilent) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    module = make_module();
    ASSERT_OK(set_download_root(own, folder / "share"));
    ASSERT_OK(set_download_root(own, std::nullopt));
    const std::string pack = file_of(test::TestTorrent({.seed = 2}));
    const AddedTorrent added = add(pack);
    const fs::path file = *added.created / fs::path("content.bin");
    const fs::path target = folder / "moved.bin";
    const net::Semaphore turns = handle(added)->shared().session->disks.permits_for(target).jobs;
    net::block_on(module->remove_torrent_from_session(*Id160::from_hex(added.info_hash)));
    fs::rename(file, target);
    fs::create_symlink(target, file);
    std::vector<net::Semaphore::Permit> jobs;
    while (jobs.size() < engine::default_blocking_job_limit) jobs.push_back(net::block_on(take_turn(turns)));
    test::SilentDisk disk(folder / "share");
    disk.fall_silent();
    const auto waiting = net::spawn(add_torrent_from_source(module, pack, prefs));
    net::block_on(net::sleep_for(60s));
    EXPECT_FALSE(waiting.is_finished());
    jobs.clear();
    EXPECT_OK(net::block_on(waiting.result()).value());
}

TEST_F(Sessions, ATorrentFromAWebAddressGetsAFolderOfItsOwn) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm({.name = ".roots.json"});
    test::StandInService web;
    // As long as an info hash.
    const std::string path = "/" + std::string(39 - web.url("").size(), 'a');
    web.answer(path, test::http_answer(200, ByteView(swarm.torrent.torrent_bytes).text()));
    ASSERT_OK(set_download_root(own, folder / "chosen"));
    const AddedTorrent added = open(web.url(path));
    EXPECT_EQ(added.created, std::nullopt);
    ASSERT_OK(read(added.files[0]));
    EXPECT_TRUE(test::has_all_files(swarm.torrent, own / (".roots.json [" + swarm.hash + "]")));
    EXPECT_EQ(load_torrent_roots(own)->root, folder / "chosen");
}

TEST_F(Sessions, ADamagedCopyIsReplacedAndAnUntitledFolderRenamed) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm(two_files);
    const Id160& id = swarm.torrent.info->info_hash;
    fs::create_directories(own / ".meta");
    ASSERT_OK(platform::create_file(torrent_sidecar_path(own, id), "d4:info"));
    swarm.torrent.write_files(own / swarm.hash);
    EXPECT_EQ(add(swarm.link).created, std::nullopt);
    EXPECT_OK(read_kept_metainfo(own, id));
    EXPECT_TRUE(test::has_all_files(swarm.torrent, own / ("Show [" + swarm.hash + "]")));
}

TEST_F(Sessions, DeletedFilesAreNeverTakenForPresent) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm({.files = {{"a.mkv", 2 << 20}, {"b.mkv", 32768}, {"c.mkv", 2 << 20}}});
    AddedTorrent added = open(swarm.link);
    const std::string home = *added.created;
    for (const bool with_session : {true, false}) {
        for (const AddedFile& file : added.files) ASSERT_OK(read(file));
        if (!with_session) stop_session();
        EXPECT_EQ(net::block_on(forget_torrent_files(module, home, {"b.mkv"})), 32768U);
        added = open(swarm.link);
        EXPECT_EQ(read(added.files[1]), swarm.torrent.file_content(1));
    }

    // The store would bring a folder back that was deleted behind its back.
    stop_session();
    fs::remove_all(home);
    EXPECT_TRUE(test::await_or_throw(module->ensure_torrent_session(prefs)).session->torrents().empty());
    EXPECT_FALSE(fs::exists(home) || fs::exists(own / ".session" / (swarm.hash + ".torrent")));
}

TEST_F(Sessions, NothingNamesADeletedTorrent) {
    RUN_IN_OWN_NETWORK();
    const test::TestTorrent secret({.name = "secret", .trackers = {"http://127.0.0.1:1/secret"}, .seed = 2});
    const auto is_named = [&] {
        return std::ranges::any_of(fs::recursive_directory_iterator(own), [&](const auto& entry) {
            const std::string text = entry.path().native() + platform::read_file(entry.path()).value_or("");
            return text.contains(secret.info->info_hash.hex()) || text.contains("secret");
        });
    };
    const auto another = make_module();
    const auto forget = [&](const auto& player, const std::string& home) {
        EXPECT_OK(net::block_on(forget_torrent_folder(player, home)));
        EXPECT_FALSE(another->torrents()->session());
    };
    const std::pair<const char*, std::function<void(const std::string&)>> ways[] = {
        {"without a session",
         [&](const auto& home) {
             stop_session();
             forget(module, home);
             EXPECT_FALSE(module->torrents()->session());
         }},
        {"in the file manager",
         [&](const auto& home) {
             stop_session();
             fs::remove_all(home);
             test::await_or_throw(module->ensure_torrent_session(prefs));
         }},
        {"with the cache",
         [&](const auto& /*home*/) {
             stop_session();
             EXPECT_OK(net::block_on(clear_torrent_cache(module)));
         }},
        {"by another player until the session stops",
         [&](const auto& home) {
             forget(another, home);
             stop_session();
         }},
        {"by another player until the first one ends",
         [&](const auto& home) {
             forget(another, home);
             module->pause_for_exit();
         }},
    };
    for (const auto& [way, remove] : ways) {
        const std::string other = add(file_of(test::TestTorrent({.seed = 3}))).info_hash;
        const std::string home = add(file_of(secret)).created.value();
        ASSERT_TRUE(is_named());
        remove(home);
        EXPECT_FALSE(is_named()) << way;
        EXPECT_EQ(platform::read_file(own / ".session/session.json")->contains(other),
                  fs::exists(own / ("content.bin [" + other + "]")))
            << way;
    }
}

TEST_F(Sessions, ADamagedStoreIsSetAsideAndNothingIsDownloadedTwice) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm;
    ASSERT_OK(read(open(swarm.link).files[0]));
    net::block_on(swarm.seeder.session->stop());
    const fs::path store = own / ".session/session.json";
    for (const std::string damaged : {"", R"({"torrents":{"0":{"info_hash":"x"}}})"}) {
        stop_session();
        ASSERT_OK(platform::replace_file(store, damaged));
        EXPECT_TRUE(read(open(swarm.link).files[0]) == swarm.torrent.content);
        EXPECT_EQ(platform::read_file(store.native() + ".broken"), damaged);
    }
}

TEST_F(Sessions, AFolderDeletedByHandIsDownloadedAgain) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm;
    const AddedTorrent added = open(swarm.link);
    ASSERT_OK(read(added.files[0]));
    fs::remove_all(*added.created);
    EXPECT_TRUE(read(open(swarm.link).files[0]) == swarm.torrent.content);
}

TEST_F(Sessions, ASecondPlayerLeavesTheStoreToTheFirst) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm({.seed = 1});
    const auto first = module;
    const std::string one = add(file_of(test::TestTorrent({.seed = 2}))).info_hash;
    const auto second = make_module();
    ASSERT_OK(net::block_on(second->ensure_torrent_session(prefs)));
    const std::string another = add(file_of(test::TestTorrent({.seed = 3}))).info_hash;

    module = second;
    EXPECT_TRUE(read(open(swarm.link).files[0]) == swarm.torrent.content);
    const auto stored = [&] { return platform::read_file(own / ".session/session.json").value(); };
    EXPECT_THAT(stored(), testing::AllOf(HasSubstr(one), HasSubstr(another)));

    stop_session();
    module = first;
    stop_session();
    module = second;
    add(swarm.link);
    EXPECT_THAT(stored(), HasSubstr(swarm.hash));
}

TEST_F(Sessions, WindowsThatStartTogetherFindAPortEach) {
    RUN_IN_OWN_NETWORK();
    for (int round = 0; round < 40; ++round) {
        std::vector<std::future<Result<RunningSession>>> starts;
        for (int window = 0; window < 4; ++window) {
            const auto player = std::make_shared<TorrentModuleState>(TorrentSettings{
                .default_dir = folder / std::to_string(window), .dht_bootstrap_hosts = dht_hosts});
            starts.push_back(std::async(std::launch::async, [this, player] {
                return net::block_on(player->ensure_torrent_session(prefs));
            }));
        }
        for (auto& start : starts) EXPECT_OK(start.get());
    }
}

TEST_F(Sessions, AFolderThatHoldsARootIsNeverDeleted) {
    const fs::path chosen = own / "mine/films";
    ASSERT_OK(set_download_root(own, chosen));
    ASSERT_OK(platform::create_file(chosen / "holiday.mkv", "ours"));
    EXPECT_EQ(failure_of(net::block_on(forget_torrent_folder(module, own / "mine"))), "not a torrent folder");
    EXPECT_OK(net::block_on(clear_torrent_cache(module)));
    EXPECT_TRUE(fs::exists(chosen / "holiday.mkv"));
}

TEST_F(Sessions, ClearingSparesOpenTorrents) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm earlier({.length = 65536, .seed = 2});
    const test::Swarm playing;
    ASSERT_OK(read(open(earlier.link).files[0]));
    stop_session();
    ASSERT_OK(set_download_root(own, folder / "chosen"));
    const AddedTorrent added = open(playing.link);
    ASSERT_OK(read(added.files[0]));

    const auto freed = net::block_on(clear_torrent_cache(module));
    EXPECT_GE(freed.value(), 65536U);  // and the roots file
    EXPECT_LT(freed.value(), 70000U);
    const TorrentRoots roots = load_torrent_roots(own).value();
    EXPECT_EQ(roots.root, own);
    EXPECT_TRUE(path_within_roots(roots, *added.created));  // it can still be listed and deleted
    EXPECT_EQ(read(added.files[0]), playing.torrent.content);
    EXPECT_EQ(read(open(earlier.link).files[0]), earlier.torrent.content);
}

TEST_F(Sessions, AFolderThatTakesNoTorrentsIsNamed) {
    RUN_IN_OWN_NETWORK();
    const std::string film = file_of(test::TestTorrent());
    ASSERT_OK(platform::create_folders(own));
    ASSERT_OK(platform::replace_file(own / ".roots.json", R"({"root":"/proc/films","seen":[]})"));
    EXPECT_THAT(failure_of(try_add(film)), StartsWith("cannot use /proc/films: "));
    ASSERT_OK(platform::remove_tree(own / ".session"));
    ASSERT_OK(platform::create_file(own / ".session", "a file"));
    stop_session();
    EXPECT_THAT(failure_of(try_add(film)), StartsWith("cannot create the session store: cannot use " +
                                                      (own / ".session").native() + ": "));
}

TEST_F(Sessions, ClearingSparesFilmsOfOtherUsers) {
    if (::geteuid() != 0) GTEST_SKIP() << "only the administrator can play another user";
    constexpr uid_t nobody = 65534;
    const fs::path ours = own / std::string(40, 'a');
    const fs::path theirs = own / std::string(40, 'b');
    for (const fs::path& film : {ours, theirs}) fs::create_directories(film);
    ASSERT_EQ(::chown(theirs.c_str(), nobody, nobody), 0);
    EXPECT_OK(net::block_on(clear_torrent_cache(module)));
    EXPECT_FALSE(fs::exists(ours));
    EXPECT_TRUE(fs::exists(theirs));
}

TEST_F(Sessions, OnlyTorrentFoldersAreForgottenOrMoved) {
    const std::string a(40, 'a');
    const std::string b(40, 'b');
    const fs::path chosen = folder / "chosen";
    ASSERT_OK(set_download_root(own, chosen));
    for (const auto& path :
         {own / ".meta", own / "x/deep", chosen / "holiday", chosen / ("Show [" + a + "]")}) {
        fs::create_directories(path);
    }
    fs::create_directory_symlink(chosen / "holiday", own / "link");
    for (const auto& path :
         {own, own / ".meta", own / "x/deep", own / "link/", own / "link/.", chosen / "holiday"}) {
        EXPECT_EQ(failure_of(net::block_on(forget_torrent_folder(module, path))), "not a torrent folder")
            << path;
        EXPECT_EQ(failure_of(net::block_on(forget_torrent_files(module, path, {"a"}))),
                  "not a torrent folder");
    }
    EXPECT_EQ(failure_of(net::block_on(forget_torrent_folder(module, own / "x/../x"))), "bad folder");
    const fs::path other = folder / "chosen/../other";  // the viewer named the root like this
    ASSERT_OK(set_download_root(own, other));
    fs::create_directory(other / b);
    EXPECT_OK(net::block_on(forget_torrent_folder(module, other / b)));

    EXPECT_EQ(failure_of(net::block_on(relocate_torrent(module, a, "../x"))), "bad hash");
    EXPECT_EQ(failure_of(net::block_on(relocate_torrent(module, b, a))), "nothing to move");
    fs::create_directory(own / b);
    EXPECT_EQ(failure_of(net::block_on(relocate_torrent(module, a, b))), "target exists");
    EXPECT_OK(net::block_on(forget_torrent_folder(module, own / b)));
    EXPECT_OK(net::block_on(relocate_torrent(module, a, std::string(40, 'B'))));
    EXPECT_TRUE(fs::is_directory(chosen / b));
}

TEST_F(Sessions, PackagedClientsSeedAMagnetLinkToItsLastByte) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    const test::Tracker tracker(IpAddress(192, 168, 77, 1));
    std::uint16_t port = 6881;
    for (const auto client : {test::Client::libtorrent, test::Client::transmission}) {
        const test::TestTorrent torrent(
            {.length = 1'000'000, .trackers = {tracker.http_url()}, .seed = ++port});
        const test::TorrentClient seeder(client, far, torrent, {.port = port, .has_content = true});
        ASSERT_TRUE(eventually([&] {
            return std::ranges::any_of(tracker.announces(),
                                       [&](const auto& announce) { return announce.peer.port == port; });
        }));
        EXPECT_TRUE(read(open(torrent.magnet_link_with_trackers()).files[0]) == torrent.content);
    }
}

TEST_F(Sessions, AProxyCarriesPeersAndTrackersAlsoBesideARoute) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "10.1.0.1/24"}, {"v1", "10.1.0.2/24"});
    far.configure("ip addr add 10.9.0.1/32 dev v1");
    net::start_net_runtime();  // its threads belong here
    const IpAddress remote(10, 9, 0, 1);
    const auto tracker = far.run([&] { return std::make_unique<test::Tracker>(remote); });
    test::TestTorrentSpec spec = two_files;
    spec.trackers = {tracker->http_url()};
    const test::TestTorrent torrent(spec);
    const test::TorrentClient seeder(test::Client::libtorrent, far, test::TestTorrent(two_files),
                                     {.port = 7000, .has_content = true});
    tracker->add_peer(torrent.info->info_hash.hex(), {remote, 7000});

    // Only the proxy has a way to them.
    const auto distant = test::start_socks_proxy(far, "me", "secret");
    prefs.proxy = "socks5://me:secret@10.1.0.2:1080";
    EXPECT_EQ(read(open(torrent.magnet_link_with_trackers()).files[0]), torrent.file_content(0));

    // No interface but the loopback leads to a proxy on this machine.
    test::configure_network("ip route add default via 10.1.0.2");
    const auto local = platform::start_program({.program = "/usr/bin/microsocks"}).value().process;
    test::configure_network("until ss -ltn | grep -q :1080; do sleep 0.02; done");
    prefs = {.proxy = "socks5://127.0.0.1:1080", .route = InterfaceRoute{"v0"}};
    EXPECT_EQ(read(open(torrent.magnet_link_with_trackers()).files[1]), torrent.file_content(1));
    for (const auto& proxy : {distant, local}) proxy.kill();
}

// Both links lead to the same far host, and the system prefers "open0".
TEST_F(Sessions, WithARouteNothingLeavesByAnotherInterfaceEvenWhenItGoesDown) {
    RUN_IN_OWN_NETWORK();
    const std::string no_ipv6 = "f=/proc/sys/net/ipv6/conf/default/disable_ipv6; [ ! -e $f ] || echo 1 >$f";
    const test::NetworkHost far;
    test::configure_network(no_ipv6);
    far.configure(no_ipv6);
    test::connect_to(far, {"open0", "10.1.0.1/24"}, {"open1", "10.1.0.2/24"});
    test::connect_to(far, {"safe0", "10.2.0.1/24"}, {"safe1", "10.2.0.2/24"});
    far.configure("ip addr add 10.9.0.1/32 dev safe1");
    const std::string safe_route = "ip route add default via 10.2.0.2 metric 2";
    test::configure_network("ip route add default via 10.1.0.2 metric 1; " + safe_route);

    net::start_net_runtime();  // its threads belong here
    const IpAddress remote(10, 9, 0, 1);
    const auto tracker = far.run([&] { return std::make_unique<test::Tracker>(remote); });
    auto dht_node = far.run([&] { return net::UdpSocket::bind({remote, 6881}).value(); });
    test::TestTorrentSpec spec = two_files;
    spec.trackers = {tracker->http_url(), tracker->udp_url()};
    const test::TestTorrent torrent(spec);
    const test::TorrentClient seeder(test::Client::libtorrent, far, test::TestTorrent(two_files),
                                     {.port = 7000, .has_content = true});
    tracker->add_peer(torrent.info->info_hash.hex(), {remote, 7000});

    dht_hosts = {dht_node.local().text()};
    module = make_module();
    prefs.route = InterfaceRoute{"safe0"};
    test::SentPackets sent_in_the_open("open0");
    const AddedTorrent added = open(torrent.magnet_link_with_trackers());
    EXPECT_EQ(read(added.files[0]), torrent.file_content(0));
    Bytes query(1500);
    const auto next_query_from = [&] { return test::await_or_throw(dht_node.receive(query)).from; };
    const Endpoint first_socket = next_query_from();
    EXPECT_EQ(first_socket.address, IpAddress(10, 2, 0, 1));

    test::configure_network("ip link set safe0 down");
    auto waiting = net::spawn(download(added.files[1].url, ""));
    EXPECT_FALSE(eventually([&] { return waiting.is_finished(); }, 500ms));
    EXPECT_EQ(failure_of(try_add(torrent.magnet_link())), "route_missing:safe0");
    test::configure_network("ip link set safe0 up; " + safe_route);
    ASSERT_TRUE(eventually([&] { return waiting.is_finished(); }, 120s));
    EXPECT_EQ(net::block_on(waiting.result()).value(), torrent.file_content(1));

    // A VPN that connects anew may make its interface anew.
    test::configure_network("ip link del safe0");
    test::connect_to(far, {"safe0", "10.2.0.1/24"}, {"safe1", "10.2.0.2/24"});
    far.configure("ip addr add 10.9.0.1/32 dev safe1");
    test::configure_network(safe_route);
    open(torrent.magnet_link());
    while (next_query_from() == first_socket) {
    }
    EXPECT_EQ(sent_in_the_open.count(), 0);
}

}  // namespace
}  // namespace qv::torrent
