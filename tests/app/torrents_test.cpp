// The module "torrents" in the real program.
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "platform/file_lock.h"
#include "tests/app/script_tools.h"
#include "tests/app/scripted_player.h"
#include "tests/support/episode.h"
#include "tests/support/eventually.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/network_namespace.h"
#include "tests/support/silent_disk.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/swarm.h"

namespace qv::app {
namespace {

using namespace std::chrono_literals;
using test::eventually;

struct Torrents : test::ScriptedPlayer {
    void check(const std::string& script) {
        const auto done = run(test::script_tools + R"(
            const torrents = native("torrents");
            const ask = askerOf(torrents);
            try {)" + script + "; console.log('end'); } finally { ui.close(); }");
        EXPECT_EQ(done.output, "end\n") << done.errors;
    }
};

TEST_F(Torrents, AMagnetLinkOnTheCommandLinePlaysItsLargestVideoAndSeeks) {
    RUN_IN_OWN_NETWORK();
    test::make_film(player.folder / "sample.mkv", "1");
    test::make_film(player.folder / "the film.mkv", "100");
    player.write("notes.txt", std::string(15'000'000, 'x'));
    const test::Swarm swarm(test::files_of(player.folder, {"sample.mkv", "the film.mkv", "notes.txt"}),
                            1'000'000);
    player.write("data/config/mpv.conf", "http-proxy=http://127.0.0.1:9\n");  // not for its own server
    player.environment.push_back(
        {"QVUI_MPV_EXTRA", "ao=null;log-file=mpv.log;msg-level=cplayer=trace;input-ipc-server=" +
                               (player.folder / "socket").native()});
    const auto command = player.command({"Magnet:" + swarm.link.substr(7)});
    auto running = platform::start_program(command).value();
    test::MpvRemote mpv(player.folder / "socket");
    const auto plays_beyond = [](double time, test::MpvRemote& remote) {
        return eventually([&] {
            const auto now = parse_decimal(remote.command({"expand-text", "${=time-pos:0}"}).text());
            return now > time && remote.property("seeking") == Json(false);
        });
    };
    ASSERT_TRUE(plays_beyond(0.1, mpv));
    EXPECT_THAT(mpv.property("path").text(), testing::EndsWith("/t/" + swarm.hash + "/1/the%20film.mkv"));
    EXPECT_EQ(mpv.property("http-proxy"), Json("http://127.0.0.1:9"));
    mpv.command({"seek", 80, "absolute"});
    EXPECT_TRUE(plays_beyond(80.5, mpv));
    // What the viewer was shown meanwhile.
    EXPECT_TRUE(eventually([&] { return player.text_of("mpv.log").contains("1 peer · "); }));

    // The next player has to stream under another port, as further windows do.
    const Url address = *Url::parse(mpv.property("path").text());
    mpv.command({"quit-watch-later"});
    EXPECT_EQ(running.process.wait(), 0);
    const auto other_program = net::TcpListener::bind({IpAddress::loopback_v4(), *address.port()});
    ASSERT_TRUE(other_program);
    running = platform::start_program(command).value();
    test::MpvRemote next(player.folder / "socket");
    EXPECT_TRUE(plays_beyond(80.5, next));
}

TEST_F(Torrents, OwnInterfaceKeepsThePlaceInAFilmWhoseDownloadHasStopped) {
    RUN_IN_OWN_NETWORK();
    test::make_film(player.folder / "whole.mkv", "60");
    test::run_ffmpeg({"-i", player.folder / "whole.mkv", "-c", "copy", "-cues_to_front", "1",  // for jumps
                      player.folder / "film.mkv"});
    const test::Swarm swarm(test::files_of(player.folder, {"film.mkv"}), 1'000'000);
    player.write("data/config/mpv.conf", "speed=4\n");
    player.environment.push_back(
        {"QVUI_MPV_EXTRA", "ao=null;input-ipc-server=" + (player.folder / "socket").native()});
    const std::string disk = player.folder / "data/cache/torrents";
    const auto start = [&] {  // the second film is not to begin
        return platform::start_program(player.command({swarm.link, player.folder / "whole.mkv"})).value();
    };
    const auto says = [](test::MpvRemote& remote, const char* text) {
        return eventually([&] { return remote.command({"expand-text", text}) == Json("yes"); });
    };
    for (const bool lies_ahead : {false, true}) {
        SCOPED_TRACE(lies_ahead);
        std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
        test::configure_network(fmt::format("mkdir -p {0}; mount -t tmpfs -o size={1} tmpfs {0}", disk,
                                            player.text_of("film.mkv").size() / 2));
        auto running = start();
        auto mpv = std::make_unique<test::MpvRemote>(player.folder / "socket");
        ASSERT_TRUE(says(*mpv, "${eof-reached}"));
        if (lies_ahead) {
            // As if he had left it at 50 s before the disk was full. By now a jump there leads back.
            mpv->command({"change-list", "file-local-options/watch-later-options", "append", "start"});
            mpv->set("file-local-options/start", "50");
            mpv->command({"quit-watch-later"});
            EXPECT_EQ(running.process.wait(), 0);
            running = start();  // the next day nothing can be shown there, either
            mpv = std::make_unique<test::MpvRemote>(player.folder / "socket");
            ASSERT_TRUE(says(*mpv, "${eof-reached}"));
        }
        const auto press_q = platform::run_program(
            {.program = "/bin/sh",
             .arguments = {"-c",
                           "xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Q"}});
        EXPECT_EQ(press_q.value().exit_code, 0);
        EXPECT_EQ(running.process.wait(), 0);

        test::configure_network("umount " + disk);
        running = start();
        mpv = std::make_unique<test::MpvRemote>(player.folder / "socket");
        ASSERT_TRUE(says(*mpv, "${?time-pos:yes}"));
        const auto place = parse_decimal(mpv->property("start").text());
        EXPECT_NEAR(place.value_or(0), lies_ahead ? 50 : 29, 1);
        mpv->command({"quit"});
        EXPECT_EQ(running.process.wait(), 0);
    }
}

TEST_F(Torrents, OwnInterfaceGoesOnWhereTheViewerIsInAFilm) {
    RUN_IN_OWN_NETWORK();
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    player.write("data/config/mpv.conf", "demuxer-seekable-cache=no\ndemuxer-max-bytes=64KiB\n");
    player.environment.push_back(
        {"QVUI_MPV_EXTRA", "ao=null;input-ipc-server=" + (player.folder / "socket").native()});
    test::make_film(player.folder / "film.mkv", "600");
    const auto size = static_cast<std::uint32_t>(player.text_of("film.mkv").size());
    const test::Swarm swarm(test::files_of(player.folder, {"film.mkv"}), size / 60);
    auto running = platform::start_program(player.command({swarm.link})).value();
    test::MpvRemote mpv(player.folder / "socket");
    const auto plays_from = [&](double place) {
        return eventually([&] {
            const auto now = parse_decimal(mpv.command({"expand-text", "${=time-pos:0}"}).text());
            return now > place && now < place + 10 && mpv.property("seeking") == Json(false);
        });
    };
    ASSERT_TRUE(plays_from(0.1));
    mpv.command({"seek", 20, "absolute"});
    ASSERT_TRUE(plays_from(20));
    EXPECT_EQ(player.run({swarm.link}).exit_code, 0);  // as by a second click on it
    EXPECT_TRUE(plays_from(20));

    // Nobody has the rest. mpv would wait for it for ever.
    mpv.command({"seek", 300, "absolute"});
    ASSERT_TRUE(plays_from(300));
    net::block_on(swarm.seeder.session->stop());
    mpv.command({"seek", 550, "absolute"});
    std::this_thread::sleep_for(1s);
    mpv.command({"seek", 5, "absolute"});
    EXPECT_TRUE(plays_from(5));
    mpv.set("demuxer-max-bytes", 50'000'000);  // it reads ahead, up to what is missing
    std::this_thread::sleep_for(1s);
    mpv.command({"seek", 300, "absolute"});
    EXPECT_TRUE(plays_from(300));
}

TEST_F(Torrents, ATorrentIsOpenedProbedDownloadedAndForgotten) {
    RUN_IN_OWN_NETWORK();
    player.write("a.srt", "1\n00:00:00,000 --> 00:00:01,000\nHello\n");
    test::make_film(player.folder / "plain.mkv", "2");
    test::run_ffmpeg({"-i", player.folder / "plain.mkv", "-i", player.folder / "a.srt", "-c", "copy",
                      "-metadata:s:a", "language=eng", "-metadata:s:s", "title= Signs ", "-disposition:a",
                      "default", "-disposition:s", "forced+hearing_impaired", "-color_trc", "smpte2084",
                      player.folder / "film.mkv"});
    const test::Swarm swarm(test::files_of(player.folder, {"film.mkv", "a.srt"}));
    check(fmt::format("const link = '{}', hash = '{}', tracker = '{}', size = {};", swarm.link, swarm.hash,
                      swarm.tracker.http_url(), swarm.torrent.info->files[0].length) +
          R"(
        await ask("torrentSetDir", here + "/films");
        const home = `${here}/films/Show [${hash}]`;
        const added = await ask("torrentAdd", link, torrentPrefs);
        const [film, subtitles] = added.files;
        expect(added, { info_hash: hash, name: "Show", files: [{ index: 0, path: "film.mkv", size, url: film.url }, subtitles],
                        trackers: [tracker], created: home });
        torrents.torrentKeep([hash.toUpperCase()], hash, 0);
        expect(await ask("torrentBuffered", hash, 0), []);
        expect(await ask("torrentLocalPath", hash, 0), { path: home + "/film.mkv", complete: false });
        expect(await ask("torrentOfflineFile", hash, 0), null);

        const track = (codec, channels, language, title, main, forced) =>
            ({ codec, channels, language, title, default: main, forced, sdh: forced, commentary: false });
        expect(await ask("torrentProbe", film.url), {
            video: { codec: "mpeg4", width: 64, height: 48, hdr: true },
            audio: [track("pcm_s16le", 1, "eng", null, true, false)],
            subtitles: [track("subrip", 0, null, "Signs", false, true)] });
        expect((await ask("torrentProbe", subtitles.url)).slice(0, 13), "!unreadable: ");
        expect(await ask("torrentProbe", tracker), "!not a torrent stream");

        expect(await ask("torrentPrefetch", hash.toUpperCase(), 0), "!unknown torrent");
        expect(await ask("torrentPrefetch", hash, 0), null);
        while ((await ask("torrentStatus", hash, 0)).file_done < size) await sleep(10);
        expect(await ask("torrentBuffered", hash.toUpperCase(), 0), [[0, 1]]);
        torrents.torrentKeep([], "", 0);
        expect(await ask("torrentRelease", hash), null);
        const total = size + subtitles.size;
        expect(await ask("torrentStatus", hash, 0), { state: "paused", error: null, peers: 0, peers_seen: 0, down_bps: 0,
            up_bps: 0, file_done: size, file_size: size, total_done: total, total_size: total });

        expect(await ask("torrentSetEncryption", { on: null }), false);
        expect(await ask("torrentSetRoute", { kind: "auto" }), false);
        expect(await ask("torrentSetProxy", "socks5://127.0.0.1:1"), true);
        expect((await ask("torrentStatus", hash, 0)).state, "gone");
        expect(await ask("torrentOfflineFile", hash, 0), { path: home + "/film.mkv", complete: true });
        expect(await ask("torrentFolder", hash), home);
        expect(await ask("torrentList"), [{ folder: `Show [${hash}]`, path: home, info_hash: hash, size: total, name: "Show" }]);
        expect(await ask("torrentForget", home), total);
        expect(await ask("torrentList"), []);
    )");
}

TEST_F(Torrents, WhatHasArrivedWhenThePlayerEndsIsThereAtTheNextStart) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm({.length = 8 << 20}, 200'000);
    const std::string opening = "const link = '" + swarm.link + R"(';
        const { info_hash: hash } = await ask("torrentAdd", link, torrentPrefs);
        const status = () => ask("torrentStatus", hash, 0);)";
    const std::string download = opening + R"(
        torrents.torrentKeep([hash], hash, 0);
        await ask("torrentPrefetch", hash, 0);
        while ((await status()).file_done < wanted) await sleep(10);
    )";
    check("const wanted = 100000;" + download);
    {
        // A player that was closed just now still has the session's store for a moment.
        const auto store = player.folder / "data/cache/torrents/.session";
        auto lock = platform::FileLock::try_exclusive(store / ".lock").value();
        const std::jthread ending([lock = std::move(lock)] { std::this_thread::sleep_for(1s); });
        check("const wanted = 300000;" + download);
    }
    check(opening + R"(
        while ((await status()).state !== "paused") await sleep(10);
        expect((await status()).file_done >= 300000, true);
    )");
}

TEST_F(Torrents, AFilmPlaysWhileTheDiskOfAnotherIsSilent) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm away({.seed = 2});
    const test::Swarm film({.seed = 3});
    check("const link = '" + away.link + R"(';
        await ask("torrentSetDir", here + "/share");
        await ask("torrentAdd", link, torrentPrefs);
        await ask("torrentSetDir", null);
    )");
    test::SilentDisk share(player.folder / "share");
    share.fall_silent();
    check("const link = '" + film.link + R"(';
        const start = Date.now();
        const { info_hash: hash } = await ask("torrentAdd", link, torrentPrefs);
        torrents.torrentKeep([hash], hash, 0);
        await ask("torrentPrefetch", hash, 0);
        while (!(await ask("torrentLocalPath", hash, 0)).complete) await sleep(10);
        expect(Date.now() - start < 8000, true);  // a disk has ten seconds to answer
    )");
}

TEST_F(Torrents, TheIntroAndTheCreditsAreFoundInEpisodesThatAreNotThereYet) {
    RUN_IN_OWN_NETWORK();
    test::Episode(1, 900).play(7, 40, 60).play(8, 830, 45).write(player.folder / "1.wav");
    test::Episode(2, 900).play(7, 200, 60).play(8, 800, 45).write(player.folder / "2.wav");
    const test::Swarm swarm(test::files_of(player.folder, {"1.wav", "2.wav"}));
    check("const link = '" + swarm.link + R"(';
        const { info_hash: infoHash } = await ask("torrentAdd", link, torrentPrefs);
        torrents.torrentKeep([infoHash], infoHash, 0);
        const find = async (kind) => {
            const found = await ask("torrentSkipFind", kind, { infoHash, index: 0 }, [[infoHash, 1]], 900, true);
            return found?.end ? [found.start, found.end].map((time) => 10 * Math.round(time / 10)) : found;
        };
        expect(await find("intro"), [40, 100]);
        expect(await find("credits"), [830, 900]);
    )");
}

TEST_F(Torrents, AFeedLeadsToATorrentThatNeedsNoPeerToOpen) {
    RUN_IN_OWN_NETWORK();
    const test::TestTorrent torrent;
    test::StandInService web;
    web.answer("/feed", test::http_answer(200, "<rss><item><title>A</title></item></rss>"));
    web.answer("/a.torrent", test::http_answer(200, ByteView(torrent.torrent_bytes).text()));
    check("const web = '" + web.url() + R"(';
        expect(await ask("feedRead", web + "/feed", ""), { title: null, items: [
            { title: "A", info_hash: null, magnet: null, torrent_url: null, size: null, published: null }] });
        expect(await ask("feedRead", web + "/a.torrent", ""), "!not_feed");
        expect(await ask("feedTorrent", web + "/feed", ""), "!not_torrent");
        const { info_hash, name } = await ask("feedTorrent", web + "/a.torrent", "");
        expect((await ask("torrentAdd", "magnet:?xt=urn:btih:" + info_hash, torrentPrefs)).name, name);
        expect(await ask("netInterfaces"), { interfaces: [], direct: null, via: null, via_vpn: false });
    )");
}

TEST_F(Torrents, BadArgumentsAndAMissingSessionAreAnswered) {
    RUN_IN_OWN_NETWORK();
    check(R"(
        const file = { infoHash: "a", index: 0 };
        for (const [wanted, ...call] of [
            ["!prefs: missing field `seeding`", "torrentAdd", "x", {}],
            ["!prefs: invalid length 2, expected struct SessionPrefs with 5 elements", "torrentAdd", "x", [true, true]],
            ["!route_no_direct", "torrentAdd", "x", [true, false, "off", "", { kind: "direct" }]],
            ["!mode: unknown variant `ON`, expected one of `off`, `on`, `only`", "torrentSetEncryption", "ON"],
            ["!mode: invalid type: integer `1`, expected string or map", "torrentSetEncryption", 1],
            ["!route: missing field `name`", "torrentSetRoute", { kind: "iface" }],
            ["!bad file index 1.5", "torrentStatus", "a", 1.5],
            ["!bad file index NaN", "torrentPrefetch", "a", NaN],
            ["!no torrent session", "torrentPrefetch", "a", 0],
            ["!file: invalid value: integer `-1`, expected usize", "torrentSkipFind", "intro", ["a", -1], [], 1, false],
            ["!others: invalid type: map, expected a sequence", "torrentSkipFind", "intro", file, {}, 1, false],
            ["!no search outro", "torrentSkipFind", "outro", file, [], 1, false],
            [null, "torrentSkipFind", "intro", file, [], 1, false],
            [false, "torrentSetSeeding", true],
            [{ state: "off", port: 0, detail: null }, "torrentPortStatus", false],
            [{ state: "no_session", port: 0, detail: null }, "torrentPortStatus", true],
            ["!this folder is a temporary one of the player's own windows", "torrentSetDir", here + "/data/cache/guests/x"],
            [[here + "/data/cache/torrents", true], "torrentDir"],
            [0, "torrentClearCache"],
        ]) expect(await ask(...call), wanted);
    )");
}

}  // namespace
}  // namespace qv::app
