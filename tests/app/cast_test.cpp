// The module "cast" in the real program, with tests/support/cast_receiver.py on a second host.
#include <fmt/core.h>
#include <gmock/gmock.h>

#include "tests/app/cast_script.h"
#include "tests/app/scripted_player.h"
#include "tests/support/cast_receiver.h"
#include "tests/support/eventually.h"
#include "tests/support/ffmpeg_stub.h"
#include "tests/support/film.h"
#include "tests/support/network_namespace.h"
#include "tests/support/swarm.h"

namespace qv::app {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using test::eventually;
using testing::HasSubstr;

constexpr auto played = test::CastReceiver::played;

const std::string opening = test::cast_script("castStatus") + R"(
    const device = { id: "1", name: "Den", model: "", ip: "192.168.77.2", port: 8009 };
    // Has the session play something to its end.
    const played = async (load) => {
        if (statusNow().state === "idle") cast.castConnect(device);
        expect(await load(), null);
        expect((await becomes("ended", "error")).state, "ended");
    };
    const film = here + "/film.mkv";
)";

struct Casting : test::ScriptedPlayer {
    void make_film(const std::string& seconds, const std::string& size = "64x48") const {
        test::make_h264_film(player.folder / "film.mkv", seconds, size);
    }

    void use_ffmpeg(const std::string& script) {
        player.environment.push_back(
            {"QVUI_FFMPEG", test::write_ffmpeg_stub(player.folder / "ffmpeg", script)});
    }

    // Returns the player's log.
    std::string check(const std::string& script) {
        const auto done = run(opening + "try {" + script + "; console.log('end'); } finally { ui.close(); }");
        EXPECT_EQ(done.output, "end\n") << done.errors;
        return done.errors;
    }

    std::vector<std::string> cached_files() const {
        std::vector<std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator(player.folder / "data/cache/cast")) {
            if (entry.is_regular_file() && entry.path().filename() != ".instance")
                files.push_back(entry.path());
        }
        return files;
    }
};

TEST_F(Casting, TheExampleSendsAFilmToTheReceiverThatTheSweepFinds) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver("Den TV");
    make_film("2");
    player.environment.push_back({"QVUI_PAYLOAD", QV_SOURCE_FOLDER "/interface/examples/cast.js"});
    const auto done = player.run({"film.mkv"});
    EXPECT_THAT(done.output, testing::EndsWith("Den TV: ended\n")) << done.errors;
    EXPECT_THAT(receiver.diary("played"), testing::ElementsAre(played(2, 50)));
    EXPECT_TRUE(eventually([&] { return receiver.diary("STOP").size() == 2; }))
        << "the exit stops media and application";
}

TEST_F(Casting, AReceiverThatAvahiAnnouncesIsListedOnceAndLeavesWithItsGoodbye) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver;
    player.write("services/cast.service", R"(<service-group><name>Box 77</name><service>
        <type>_googlecast._tcp</type><port>8009</port><txt-record>fn=Living room</txt-record>
        <txt-record>md=Stand-in</txt-record><txt-record>ca=4101</txt-record></service></service-group>)");
    player.write("avahi.conf", "[server]\nenable-dbus=no\nuse-ipv6=no\nallow-interfaces=v1\n");
    // It wants its folder to belong to its own user, who must be the only one here.
    player.write("passwd", "avahi:x:0:0::/:/bin/false\n");
    player.write("group", "avahi:x:0:\n");
    test::configure_network("cd " + player.folder.native() +
                            R"(; mount -t tmpfs tmpfs /run; mount --bind passwd /etc/passwd
                            mount --bind group /etc/group; mount --bind services /etc/avahi/services)");
    auto avahi = platform::start_program(
                     receiver.host.command({.program = "/usr/sbin/avahi-daemon",
                                            .arguments = {"-f", player.folder / "avahi.conf",
                                                          "--no-drop-root", "--no-chroot", "--no-rlimits"},
                                            .errors = platform::Stream::pipe}))
                     .value();
    while (!avahi.errors.next_line().value().contains("successfully established")) {
    }

    auto running = start(command(opening + R"(
        const began = Date.now();
        cast.castDiscoverStart(["192.168.77.2", "no address"]);
        await until(() => cast.castDevices()[0]?.model);
        console.log(Date.now() - began);
        await sleep(500);
        console.log(JSON.stringify([cast.castDevices(), cast.castSecrets()]));
        await until(() => cast.castDevices()[0]?.model === "");
        console.log(JSON.stringify([cast.castDevices(), cast.castDiscoverStop(), cast.castDevices()]));
        ui.close();)"));
    fmt::print("listed after {} ms\n", running.output.next_line().value_or("?"));
    EXPECT_EQ(
        running.output.next_line(),
        R"([[{"id":"Box 77._googlecast._tcp.local.","name":"Living room","model":"Stand-in","ip":"192.168.77.2",)"
        R"("port":8009,"video":true}],[{"kind":"device","value":"Living room"}]])");
    ::kill(static_cast<pid_t>(avahi.process.id()), SIGTERM);
    EXPECT_EQ(
        running.output.next_line(),
        R"([[{"id":"unicast:192.168.77.2","name":"192.168.77.2","model":"","ip":"192.168.77.2","port":8009,)"
        R"("video":null}],null,[]])");
}

TEST_F(Casting, APackagedSenderAgreesWithTheStandIn) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver("Den TV");
    make_film("1");
    const auto done = platform::run_program({.program = "/usr/bin/python3",
                                             .arguments = {"-c", R"(
import sys
from pychromecast.socket_client import SocketClient
client = SocketClient("192.168.77.2", cast_type="cast")
# Without its thread, which would read from the TLS connection while this one writes.
client.initialize_connection()
while not client.receiver_controller.status: client.run_once(1)
client.media_controller.play_media(sys.argv[1], "video/mp4", title="held")
while client.media_controller.status.player_state != "PLAYING": client.run_once(1)
print(client.receiver_controller.status.app_id, round(client.media_controller.status.duration))
)",
                                                           player.folder / "film.mkv"}})
                          .value();
    EXPECT_EQ(done.output, "CC1AD845 1\n") << done.errors;
}

TEST_F(Casting, ASessionIsControlledAndTheLastLoadWins) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver;
    make_film("2");
    check(R"(
        const idle = { state: "idle", error: null, time: 0, duration: 0, volume: 0, muted: false,
                       volume_known: false, volume_fixed: false, fetches: 0, device: null };
        expect([cast.castStatus(), call("castControl", "Play"), call("castControl", "play"), call("castConnect", {})],
               [idle, "!unknown action", "!not connected", "!device: missing field `id`"]);
        expect([await ask("castLoad", here, 0, null, false), await ask("castLoad", film, 0, null, false),
                await ask("castLoad", film, 0, null, false, "ts"), await ask("castLoadConverted", 0, null, false)],
               ["!no such file", "!not connected", "!not a prepared session", "!no conversion"]);
        cast.castConnect(device);
        await becomes("connected");
        cast.castConnect(device);
        await becomes("connected");

        const loads = Array.from({ length: 30 }, (_, i) => ask("castLoad", film, 0, i < 29 ? "old" : "held", false));
        const answers = await Promise.all(loads);
        expect([answers.pop(), answers.filter((answer) => answer !== null && answer !== "!superseded")], [null, []]);
        await becomes("playing");
        for (const [action, value] of [["pause"], ["seek", 1.5], ["volume", 0.25], ["mute", 1]]) cast.castControl(action, value);
        await until(() => cast.castStatus().muted);
        const status = cast.castStatus();
        expect({ ...status, duration: Math.round(status.duration), fetches: status.fetches > 0 },
               { state: "paused", error: null, time: 1.5, duration: 2, volume: 0.25, muted: true,
                 volume_known: true, volume_fixed: false, fetches: true, device: "Den" });

        const steps = async (...values) => (await ask("castDiagnose", ...values)).map(({ id, state, detail }) =>
            `${id} ${state} ${detail.replace(/\d+ ms/, "N ms")}`);
        expect(await steps(device.ip, 8009), ["subnet ok 192.168.77.1", "cast_port ok 192.168.77.2:8009 · N ms",
                                              "cast_handshake ok volume=attenuation apps=1", "dlna_absent info "]);
        expect((await steps(device.ip, 9))[1], 'cast_port fail Connection refused (os error 111)');
        expect(await steps("10.0.0.1"), ["subnet warn 192.168.77.1", "cast_absent info ", "dlna_absent info "]);
        expect(await steps("den.local", 8009), ["address fail bad device address"]);
        expect([cast.castDisconnect(), cast.castStatus()], [1.5, idle]))");
    EXPECT_THAT(receiver.diary("LOAD").back(), HasSubstr(R"("title":"held")"));
}

TEST_F(Casting, AReceiverThatMisbehavesEndsItsSessionAndTheLogKeepsTheIdSecret) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver;
    player.write("film.mkv", "no film");
    const std::string log = check(R"(
        for (const title of ["garbage", "oversized", "vanish"]) {
            cast.castConnect(device);
            await ask("castLoad", film, 0, title, false);
            expect((await becomes("error")).error, "closed");
            await until(() => call("castControl", "play") === "!session ended");
        }
        cast.castConnect(device);
        await ask("castLoad", film, 0, "flood", false);
        await becomes("playing");
        cast.castControl("seek", 1000);
        await until(() => cast.castStatus().time >= 1000);
        for (const wrong of [{ port: 9 }, { ip: "den.local" }]) {
            cast.castConnect({ ...device, ...wrong });
            expect((await becomes("error")).error, "unreachable");
        }
        await mpv.debugLogSet(true);
        cast.castConnect(device);
        await ask("castLoad", film, 0, "Secret", true);
        expect((await becomes("error")).error, "load_failed"))");
    for (const char* line :
         {"[cast] undecodable frame, closing", "[cast] oversized frame (4294967295 bytes), closing",
          "[cast] connect to 192.168.77.2:9 failed: unreachable: ", "/c/…/….mkv",
          "[cast] ERROR: code=104 (MEDIA_SRC_NOT_SUPPORTED) reason=- "}) {
        EXPECT_THAT(log, HasSubstr(line));
    }
    EXPECT_LT(std::ranges::count(log, '\n'), 200) << "a receiver must not fill the disk through the log";
    EXPECT_THAT(log, testing::Not(testing::ContainsRegex("[0-9a-f]{32}")));
    EXPECT_THAT(receiver.diary("LOAD").back(), testing::Not(testing::ContainsRegex("Secret|film")));
}

TEST_F(Casting, AFilmGoesOnWhereItWasIfTheReceiverDoesNotAnswer) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver;
    player.write("film.mkv", "no film");
    check(R"(
        cast.castConnect({ ...device, ip: "192.168.77.3" });  // nobody has this address
        expect([await ask("castLoad", film, 5400, null, false), cast.castStatus().state], [null, "connecting"]);
        expect((await becomes("error")).time, 5400);
        expect(await ask("castLoad", film, 3600, null, false), "!session ended");
        expect(cast.castDisconnect(), 3600))");
}

TEST_F(Casting, AReceiverBehindARouterIsToldTheAddressThatItCanReach) {
    RUN_IN_OWN_NETWORK();
    test::configure_network(
        "ip link add bridge0 type bridge; ip addr add 172.17.0.1/16 dev bridge0; ip link set bridge0 up");
    const test::CastReceiver receiver;
    receiver.host.configure(
        "ip addr add 10.9.9.9/32 dev lo; nft 'add table ip t;"
        "add chain ip t in { type nat hook prerouting priority -100; };"
        "add rule ip t in ip daddr 10.9.9.9 dnat to 192.168.77.2'");
    test::configure_network("ip route add 10.9.9.0/24 via 192.168.77.2");
    make_film("1");
    check(R"(
        device.ip = "10.9.9.9";
        await played(() => ask("castLoad", film, 0, null, false)))");
}

TEST_F(Casting, ATorrentIsCastWhileItDownloads) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver;
    make_film("4");
    const test::Swarm swarm(test::files_of(player.folder, {"film.mkv"}));
    check(fmt::format("const link = '{}', hash = '{}';", swarm.link, swarm.hash) + R"(
        const torrents = native("torrents");
        await askerOf(torrents)("torrentAdd", link, torrentPrefs);
        torrents.torrentKeep([hash], hash, 0);
        expect([await ask("castServeTorrent", hash, 0.5, "a", device.ip, false), await ask("castServeTorrent", hash, 0, "a", "den", false)],
               ["!bad file index 0.5", "!bad device address"]);
        const url = await ask("castServeTorrent", hash.toUpperCase(), 0, "film.mkv", device.ip, false);
        await played(() => cast.castLoadUrl(url, "film.mkv", 0, null)))");
    EXPECT_THAT(receiver.diary("played"), testing::ElementsAre(played(4, 100)));
}

TEST_F(Casting, EverythingThatIsPreparedPlaysToItsEnd) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver;
    make_film("9");
    player.write("words.srt", "1\n00:00:01,000 --> 00:00:02,000\nHello\n");
    check(R"(
        const fractions = [];
        cast.on("prepare", (fraction) => fractions.push(fraction));
        const load = (path, hls) => played(() => ask("castLoad", path, 0, null, false, hls));
        const args = { path: film, audio_index: 0, transcode_audio: true, duration: 9, cap_bytes: 1e9 };
        expect(await cast.castPrepareCached(film, 0, true, null), null);
        const copy = await ask("castPrepare", args);
        expect([fractions.pop() > 0.9, await cast.castPrepareCached(film, 0.9, true, null)], [true, copy]);
        await load(copy);

        const tracks = { path: film, audio: [{ index: 0, transcode: true }], subs: [{ file: here + "/words.srt", index: 0, lang: "en" }] };
        expect(await ask("castPrepareTracks", { ...tracks, probe: true }), null);
        const withTracks = await ask("castPrepareTracks", tracks);
        expect(await cast.castPrepareCached(film, 0, true, null), copy);  // on air, so not trimmed away
        await load(withTracks);
        await load(await ask("castHlsPrepare", args), "ts");
        await load(await ask("castHlsPrepare", { ...args, fmp4: true }), "fmp4");
        const plan = { ...tracks, hevcTag: false, width: 64, height: 48, hidden: false };
        await load(await ask("airplayHlsPrepare", film, plan, 9) + "/master.m3u8", "fmp4");
        await load(await ask("castPrepare", { ...args, sound: ["m4a", "aac"] }));

        cast.castDisconnect();
        await until(async () => await cast.castClearCache() >= 0 && await cast.castCacheSize() === 0))");
    const std::string whole = played(9, 225);
    EXPECT_THAT(receiver.diary("played"),
                testing::ElementsAre(whole, whole, whole, whole, whole, HasSubstr(R"("seconds":9,)")));
}

TEST_F(Casting, AConversionThatBeganFarAheadJoinsItsEarlierSegmentsWithoutALostFrame) {
    RUN_IN_OWN_NETWORK();
    const test::CastReceiver receiver;
    make_film("50");
    check(R"(
        expect(await ask("castConvertEncoder"), "libx264");
        const [overtaken, info] = await Promise.all([ask("castConvertStart", [film, "ts"]), ask("castConvertStart", [film, "hls", 42])]);
        expect([overtaken, { ...info, duration: Math.round(info.duration) }],
               ["!canceled", { path: film, encoder: "libx264", target: "hls", start: 40, duration: 50, width: 64, height: 48, bitrate: 1000, audio: "aac" }]);
        await played(() => ask("castLoadConverted", 0, null, false));
        expect(cast.castConvertStatus().info, info);
        await cast.castConvertStop();
        expect([cast.castConvertStatus(), await cast.castCacheSize()], [{ info: null, speed: 0, running: false }, 0]);

        expect((await ask("castConvertStart", [film, "ts", 45.5])).start, 45);
        expect(await ask("castLoadConverted", 0, null, false), "!not a conversion for this transport"))");
    EXPECT_THAT(receiver.diary("played"), testing::ElementsAre(played(50, 1250)));
    EXPECT_THAT(cached_files(), testing::IsEmpty());
}

TEST_F(Casting, AnEncoderThatFailsIsFollowedByTheNext) {
    make_film("1");
    use_ffmpeg(
        R"(case "$*" in *lavfi*nvenc*) exit 0;; *nvenc*) echo "no card for  $last" >&2; exit 1;; *qsv*) exit 1;; esac
                  exec /usr/bin/ffmpeg "$@")");
    const std::string log = check(R"(
        expect([await ask("castConvertEncoder"), (await ask("castConvertStart", [film, "hls"])).encoder, await ask("castConvertEncoder")],
               ["h264_nvenc", "libx264", "libx264"]))");
    EXPECT_THAT(log, HasSubstr("[cast] conversion failed: no card for <path>/ffmpeg.m3u8\n"));
}

TEST_F(Casting, AFullDiskOrAMissingFfmpegLeavesNothingHalfMade) {
    RUN_IN_OWN_NETWORK();
    make_film("2", "320x240");
    const std::string each_way = R"(
        const args = { path: film, audio_index: 0, transcode_audio: true };
        const plan = { audio: [], subs: [], hevcTag: false, width: 0, height: 0, hidden: false };
        const answers = [await ask("castPrepare", args), await ask("castPrepare", { ...args, sound: ["wav", "copy"] }),
                         await ask("castPrepareTracks", [film]),
                         await ask("castHlsPrepare", args), await ask("airplayHlsPrepare", film, plan, 0)];
        const converted = await ask("castConvertStart", [film, "hls"]);)";
    fs::create_directories(player.folder / "data/cache/cast");
    test::configure_network("mount -t tmpfs -o size=16k tmpfs " +
                            (player.folder / "data/cache/cast").native());
    check(
        each_way +
        R"(expect([answers.filter((answer) => !answer.includes("No space left")), converted], [[], "!no_space"]))");
    EXPECT_THAT(cached_files(), testing::IsEmpty());
    test::configure_network("mount --bind /dev/null /usr/bin/ffmpeg");
    check(
        each_way +
        R"(expect([[...new Set(answers)], converted, await ask("castConvertEncoder")], [["!no ffmpeg binary"], "!no_ffmpeg", null]))");
    test::configure_network("umount " + (player.folder / "data/cache/cast").native());
}

TEST_F(Casting, NoFfmpegOutlivesACancelOrTheKilledPlayer) {
    player.write("film.mkv", "");
    use_ffmpeg(R"(echo half >"$last"; echo $$ >pid; echo out_time_us=1; exec sleep 100)");
    auto running = start(command(opening + R"(
        const prepare = () => ask("castPrepare", { path: film, audio_index: 0, transcode_audio: false, duration: 1 });
        const began = () => new Promise((done) => cast.on("prepare", done));
        const first = prepare();
        await began();
        cast.castPrepareCancel();
        const second = began();
        prepare();
        await second;
        console.log(await first);)"));
    ASSERT_EQ(running.output.next_line(), "!canceled");
    EXPECT_THAT(cached_files(), testing::ElementsAre(testing::EndsWith(".1.part")));
    ::kill(static_cast<pid_t>(running.process.id()), SIGKILL);
    EXPECT_TRUE(
        platform::wait_for_process(static_cast<std::uint32_t>(std::stoul(player.text_of("pid"))), 30s));

    running.process.wait();
    const auto next = start(command(""));
    EXPECT_TRUE(eventually([&] { return cached_files().empty(); }));
    const auto input_names = [&] {
        return platform::readable_entries(player.folder / "run/quorvane2/inputs");
    };
    EXPECT_TRUE(eventually([&] { return input_names().size() == 1; })) << "its lock";
}

TEST_F(Casting, AirPlayAndBadRecordsAreAnsweredByEvent) {
    check(R"(
        const refused = "!AirPlay is macOS only";
        const cases = [
            [["airplayDetect", true], null], [["airplayRoutes"], false], [["airplayDisconnect"], 0],
            [["airplayStatus"], { ...cast.castStatus(), peer: null, model: null }],
            [["airplayOpen", "a", 0, false, null], refused], [["airplayControl", "play"], refused],
            [["airplayOpen", "a", 0, false, [1, 2, 3]], "!invalid length 3, expected struct Anchor with 4 elements"],
            [["airplayProbe", null], "!invalid type: null, expected struct Anchor"],
            [["castPrepare", { path: "a", audio_index: 0 }], "!prepare: missing field `transcode_audio`"],
            [["castPrepare", ["missing", 0, false]], '!No such file or directory (os error 2)'],
            [["castHlsPrepare", [here, 0, false]], "!no such file"],
            [["airplayHlsPrepare", "a", {}, 0], "!plan: missing field `audio`"],
            [["castConvertStart", { path: "a" }], "!convert: missing field `target`"],
            [["castConvertStart", [here, "ts"]], "!unreadable"],
        ];
        for (const [request, answer] of cases) expect(await ask(...request), answer))");
}

}  // namespace
}  // namespace qv::app
