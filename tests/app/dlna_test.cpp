// DLNA in the real program, with packaged renderers and a packaged router on a second host.
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "src/dlna/renderer/renderer.h"
#include "tests/app/cast_script.h"
#include "tests/app/scripted_player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/network_namespace.h"
#include "tests/support/silent_disk.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/swarm.h"

namespace qv::app {
namespace {

using testing::HasSubstr;

// Finds the renderer and connects to it.
constexpr const char* connect = R"(
    const film = here + "/film.mp4";
    const began = Date.now();
    cast.dlnaDiscoverStart([]);
    await until(() => cast.dlnaDevices().length > 0);
    console.error(`listed after ${Date.now() - began} ms`);
    const [device, ...others] = cast.dlnaDevices();
    expect([Object.keys(device).join(), device.name, device.ip, device.mimes.length > 0, others],
           ["id,name,model,ip,location,control_url,rendering_url,mimes", "Den TV", "192.168.77.2", true, []]);
    cast.dlnaDiscoverStop();
    cast.dlnaConnect(device);
)";

constexpr const char* whole_evening = R"(
    expect(cast.castSecrets(), [{ kind: "device", value: "Den TV" }]);
    expect((await ask("castDiagnose", device.ip, null, device.location)).slice(2).map(({ id, state }) => `${id} ${state}`),
           ["dlna_description ok", "dlna_renderer ok", "avtransport ok", "formats ok", "seeking ok", "volume ok"]);
    expect(await Promise.all([ask("dlnaLoad", film, 0, "old", false), ask("dlnaLoad", film, 200, "<new> & é", false)]),
           ["!superseded", null]);
    await becomes("playing");
    expect(await ask("dlnaControl", "pause"), null);
    expect(await ask("dlnaControl", "volume", 0.25), null);
    await sleep(2000);  // so that the status is the renderer's own word
    await until(() => statusNow().duration > 0);
    const { state, time, duration, volume, fetches } = statusNow();
    expect([state, time >= 199 && time < 280 || time, Math.round(duration), Math.abs(volume - 0.25) < 0.02 || volume, fetches > 0],
           ["paused", true, 300, true, true]);
    expect([await ask("dlnaControl", "mute", 1), statusNow().muted], [null, true]);
    expect(await ask("dlnaControl", "play"), null);
    await until(async () => await ask("dlnaControl", "seek", 297) === null);
    expect((await becomes("ended", "stopped", "error")).state, "ended");
    expect([await ask("dlnaDisconnect") >= 292, statusNow().state], [true, "idle"]);
)";

struct Dlna : test::ScriptedPlayer {
    void start_far(const std::string& script) {
        far.emplace();
        test::connect_to(*far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
        const std::string setting =
            "export HOME=$PWD XDG_CONFIG_HOME=$PWD XDG_CACHE_HOME=$PWD; exec >far.log 2>&1; ";
        far_end = platform::start_program(far->command({.program = "/bin/sh",
                                                        .arguments = {"-ec", setting + script},
                                                        .folder = player.folder}))
                      .value();
        far->configure("for i in $(seq 900); do ss -lun | grep -q :1900 && exit; sleep 0.1; done; exit 1");
    }
    void start_gmediarender() {
        start_far(
            "exec gmediarender -I v1 -p 49494 -f 'Den TV' --gstout-audiopipe 'fakesink sync=true' "
            "--gstout-videopipe 'fakesink sync=true'");
    }
    void start_rygel() {
        player.write("rygel.conf",
                     "[general]\nipv6=false\nenable-transcoding=false\n[MediaExport]\nenabled=false\n"
                     "[Tracker3]\nenabled=false\n[Playbin]\nenabled=true\ntitle=Den TV\n"
                     "audio-sink=fakesink sync=true\nvideo-sink=fakesink sync=true\n");
        start_far("exec rygel -n v1 -c rygel.conf");
        ASSERT_TRUE(test::eventually([&] { return player.text_of("far.log").contains("New plugin"); },
                                     std::chrono::seconds(90)));
    }

    void make_film(const std::string& seconds) const {
        test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=r=5:s=64x48:d=" + seconds, "-f", "lavfi", "-i",
                          "anullsrc=r=8000:cl=mono:d=" + seconds, "-c:v", "libx264", "-preset", "ultrafast",
                          "-g", "5", "-movflags", "faststart", player.folder / "film.mp4"});
    }

    static std::string whole(const std::string& script) {
        return test::cast_script("dlnaStatus") + "try {" + script +
               "; console.log('end'); } finally { ui.close(); }";
    }
    // Returns the player's log.
    std::string check(const std::string& script) {
        const auto done = run(whole(script));
        EXPECT_EQ(done.output, "end\n") << done.errors << player.text_of("far.log");
        if (const auto at = done.errors.find("listed after"); at != std::string::npos) {
            fmt::print("{}\n", done.errors.substr(at, done.errors.find('\n', at) - at));
        }
        return done.errors;
    }

    std::optional<test::NetworkHost> far;
    std::optional<platform::Started> far_end;
};

TEST_F(Dlna, GmediarenderPlaysFromAPositionIsControlledAndEnds) {
    RUN_IN_OWN_NETWORK();
    make_film("300");
    start_gmediarender();
    check(std::string(connect) + whole_evening);
}

TEST_F(Dlna, RygelPlaysFromAPositionIsControlledAndEnds) {
    RUN_IN_OWN_NETWORK();
    make_film("300");
    start_rygel();
    check(std::string(connect) + whole_evening);
}

TEST_F(Dlna, ARefusedTypeIsNamedAndAConversionPlaysUnderAListedOne) {
    RUN_IN_OWN_NETWORK();
    make_film("60");
    start_rygel();
    check(std::string(connect) + R"(
        expect(await ask("dlnaLoadConverted", null, false), "!no conversion");
        await ask("castConvertStart", { path: film, target: "ts" });
        cast.dlnaConnect({ ...device, mimes: [] });
        expect((await ask("dlnaLoadConverted", null, false)).split(" 714")[0],
               "!refused:set_uri:video/mp2t:SetAVTransportURI: HTTP 500, UPnP error");
        expect([statusNow().state, statusNow().error], ["error", "load_failed"]);
        cast.dlnaConnect(device);
        expect(await ask("dlnaLoadConverted", null, false), "video/mpeg");
        await becomes("playing"))");
}

TEST_F(Dlna, CaptionsAreOfferedAHiddenFilmIsNotNamedAndTheExitStopsTheRenderer) {
    RUN_IN_OWN_NETWORK();
    make_film("300");
    start_gmediarender();
    player.write("film.sub", "{5}{10}Grüße\n{15}{20}A\n{25}{30}B\n");  // counts the film's frames
    auto running = start(command(whole(std::string(connect) + R"(
        expect(await ask("dlnaLoad", film, 0, "Secret", true, here + "/film.sub"), null);
        await becomes("playing");
        console.log(device.control_url);
        await until(() => statusNow().fetches >= 20))")));
    const std::string control_url = running.output.next_line().value();
    const dlna::DeviceClient client(false);
    const auto ask = [&](const char* action, const char* value) {
        const dlna::SoapAction question{
            control_url, "urn:schemas-upnp-org:service:AVTransport:1", action, {{"InstanceID", "0"}}};
        return net::block_on(dlna::call_action(client, question)).value().value(value).value();
    };
    const auto item = dlna::parse_xml(ask("GetMediaInfo", "CurrentURIMetaData")).value().child("item");
    EXPECT_EQ(item.child("title").text, "Quorvane 2");
    EXPECT_THAT(item.child("res").text, testing::Not(HasSubstr("film")));
    const net::HttpRequest captions(Url::parse(item.child("CaptionInfoEx").text).value());
    EXPECT_THAT(net::block_on(client.send(captions)).value().body,
                HasSubstr("00:00:01,000 --> 00:00:02,000\nGrüße"));

    // The script ends when it has counted enough requests.
    EXPECT_TRUE(test::eventually([&] { return !net::block_on(client.send(captions)); }));
    EXPECT_EQ(running.output.next_line(), "end");
    running.process.wait();
    EXPECT_TRUE(
        test::eventually([&] { return ask("GetTransportInfo", "CurrentTransportState") == "STOPPED"; }));
}

TEST_F(Dlna, TheExamplePlaysOnARendererThatOnlyTheSweepReaches) {
    RUN_IN_OWN_NETWORK();
    make_film("60");
    start_gmediarender();
    test::configure_network(
        "nft 'add table ip t; add chain ip t out { type filter hook output priority 0; };"
        "add rule ip t out ip daddr 239.255.255.250 drop'");
    player.environment.push_back({"QVUI_PAYLOAD", QV_SOURCE_FOLDER "/interface/examples/cast.js"});
    auto running = start(player.command({"film.mp4"}));
    auto line = running.output.next_line();
    while (line && line != "Den TV: playing") line = running.output.next_line();
    EXPECT_TRUE(line);
}

TEST_F(Dlna, BadRequestsAndARendererThatIsGoneAreToldApart) {
    RUN_IN_OWN_NETWORK();
    check(R"(
        const link = { url: "http://10.0.0.9/a.mp4", mime: "video/mp4" };
        expect([await ask("dlnaLoad", here, 0, null, false), await ask("dlnaLoadUrl", link), await ask("dlnaLoadUrl", {}),
                await ask("dlnaControl", "play"), await ask("dlnaDisconnect"), call("dlnaConnect", {}), cast.dlnaDevices()],
               ["!no such file", "!not connected", "!load: missing field `url`", "!not connected", 0,
                "!device: missing field `id`", []]);
        cast.dlnaConnect({ id: "1", name: "Liar", model: "", ip: "10.0.0.2", control_url: "http://11.0.0.1/", mimes: [] });
        expect(statusNow(), { state: "connecting", error: null, time: 0, duration: 0, volume: 1, muted: false,
                              volume_known: false, volume_fixed: true, fetches: 0, device: "Liar" });
        expect([await ask("dlnaControl", "volume", 1), await ask("dlnaControl", "eject"), await ask("dlnaLoadUrl", link)],
               ["!device has no volume control", "!unknown action eject",
                "!SetAVTransportURI: refused: 11.0.0.1 resolves outside the local network"]);
        await until(() => statusNow().error === "unreachable"))");
}

// A renderer on this machine, which the fixed list names. The script finds it connected.
struct ListedRenderer : Dlna {
    std::string check_connected(const test::StandInService& renderer, const std::string& script) {
        player.write("devices.json",
                     fmt::format(R"({{"dlna": [{{"id": "1", "name": "Den TV", "model": "", "ip": "127.0.0.1",
                                     "location": "{}", "control_url": "{}", "mimes": ["video/x-mkv"]}}]}})",
                                 renderer.url("/description"), renderer.url("/av")));
        player.environment.push_back({"QVUI_CAST_DEVICES", (player.folder / "devices.json").native()});
        return check("const [device] = cast.dlnaDevices(); cast.dlnaConnect(device);" + script);
    }
};

TEST_F(ListedRenderer, ATorrentIsServedAsAnnouncedAndCaptionsGoWithTheirLoad) {
    RUN_IN_OWN_NETWORK();
    player.write("film.mkv", std::string(50'000, 'x'));
    player.write("words.srt",
                 "1\r0:0:1,5 --> 0:0:2\rGr\xFC\xDF"
                 "e");
    const test::Swarm swarm(test::files_of(player.folder, {"film.mkv"}));
    platform::Locked<std::vector<std::string>> fetched;
    test::StandInService renderer;
    renderer.answer_with("/av", [&](const std::string& request) {
        if (!request.contains("#SetAVTransportURI")) return test::http_answer(200, "<e/>");
        const auto fetch = [](std::string_view url) {
            net::HttpRequest get(Url::parse(url).value());
            get.headers = {{"getcaptionInfo.sec", "1"}};
            return net::block_on(dlna::DeviceClient(true).send(get)).value();
        };
        const auto envelope = dlna::parse_xml(request.substr(request.find("<?xml"))).value();
        const auto media = fetch(envelope.find("CurrentURI")->text);
        const auto captions = media.headers.text("captioninfo.sec");
        const std::string seen = fmt::format("{} {} {}", media.headers.text("content-type").value_or(""),
                                             media.body.size(), captions ? fetch(*captions).body : "none");
        fetched.with([&](auto& list) { list.push_back(seen); });
        return test::http_answer(200, "<e/>");
    });
    const std::string log =
        check_connected(renderer, fmt::format("const link = '{}', hash = '{}';", swarm.link, swarm.hash) + R"(
        const torrents = native("torrents");
        await new Promise((done) => {
            torrents.on("done", done);
            torrents.torrentAdd(1, link, { seeding: false, portForward: false, encryption: "on", proxy: "" });
        });
        torrents.torrentKeep([hash], hash, 0);
        const url = await ask("castServeTorrent", hash, 0, "film.mkv", device.ip, true);
        for (const subtitle of [here + "/words.srt", null, here + "/Secret.srt"]) {
            expect(await ask("dlnaLoadUrl", { url, mime: "video/webm", subtitle }), null);
        })");
    EXPECT_THAT(fetched.get(),
                testing::ElementsAre("video/x-mkv 50000 1\n00:00:01,500 --> 00:00:02,000\nGrüße\n\n",
                                     "video/x-mkv 50000 none", "video/x-mkv 50000 none"));
    EXPECT_THAT(log, HasSubstr("[dlna] no captions: "));
    EXPECT_THAT(log, testing::Not(HasSubstr("Secret")));
}

TEST_F(ListedRenderer, ASubtitleOnASilentDiskHoldsUpNeitherTheNextFilmNorTheDisconnect) {
    RUN_IN_OWN_NETWORK();
    player.write("film.mkv", "film");
    player.write("share/words.srt", "Hello");
    test::SilentDisk share(player.folder / "share");
    share.fall_silent();
    test::StandInService renderer;
    renderer.answer("/av", test::http_answer(200, "<e/>"));
    check_connected(renderer, R"(
        const load = (subtitle) => ask("dlnaLoad", here + "/film.mkv", 0, null, false, subtitle);
        const soon = (answer) => Promise.race([answer, sleep(10000).then(() => "no answer")]);
        for (const [next, wanted] of [[() => load(null), null], [() => ask("dlnaDisconnect"), 0]]) {
            const silent = load(here + "/share/words.srt");
            await sleep(500);  // so that it has asked the disk
            expect([await soon(next()), await soon(silent)], [wanted, "!superseded"]);
        })");
}

TEST_F(ListedRenderer, AFilmOnASilentDiskIsGivenUpAndDoesNotPlayWhenTheDiskAnswers) {
    RUN_IN_OWN_NETWORK();
    player.write("share/film.mkv", "film");
    test::SilentDisk share(player.folder / "share");
    share.fall_silent();
    test::StandInService renderer;
    renderer.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Pause")) share.answer();
        return test::http_answer(200, "<e/>");
    });
    check_connected(renderer, R"(
        const path = here + "/share/film.mkv", copy = { path, audio_index: 0, transcode_audio: false };
        const begin = () => Promise.all([ask("dlnaLoad", path, 0, null, false, null), ask("castLoad", path, 0, null, false, null),
                                         ask("castConvertStart", { path, target: "hls" }), ask("castPrepare", copy),
                                         ask("castHlsPrepare", copy), ask("castPrepareTracks", { path: here, subs: [{ file: path, index: 0 }] })]);
        const within = (ms, answers) => Promise.race([answers, sleep(ms).then(() => "no answer")]);
        expect(await within(14000, begin()), Array(6).fill("!the disk does not answer"));
        const unwanted = begin();
        await sleep(500);  // so that they have asked the disk
        cast.castDisconnect();
        cast.castConvertStop();
        cast.castPrepareCancel();
        ask("dlnaDisconnect");
        expect(await within(3000, unwanted), ["!superseded", "!superseded", ...Array(4).fill("!canceled")]);
        cast.dlnaConnect(device);
        await ask("dlnaControl", "pause");  // now the disk answers
        await sleep(1000))");
    EXPECT_THAT(renderer.requests(), testing::Not(testing::Contains(HasSubstr("#SetAVTransportURI"))));
}

TEST_F(ListedRenderer, TheExitSendsTheStopThatADisconnectStillOwes) {
    RUN_IN_OWN_NETWORK();
    test::StandInService renderer;
    renderer.answer_with("/av", [](const std::string& request) {
        return request.contains("#Play") ? test::http_silence : test::http_answer(200, "<e/>");
    });
    check_connected(renderer, R"(
        ask("dlnaLoadUrl", { url: "http://10.0.0.9/a.mp4", mime: "video/mp4" });
        await becomes("loading");
        await sleep(500);
        ask("dlnaDisconnect"))");
    int stops = 0;  // the load begins with one
    EXPECT_TRUE(test::eventually([&] {
        for (const std::string& request : renderer.requests()) stops += request.contains("#Stop") ? 1 : 0;
        return stops >= 2;
    }));
}

TEST_F(ListedRenderer, ADisconnectDropsWaitingControlsAndLeavesTheFilmOfAnotherPlayer) {
    RUN_IN_OWN_NETWORK();
    test::StandInService renderer;
    std::atomic<int> plays = 0;
    std::atomic<int> stops = 0;
    std::atomic<bool> is_taken = false;
    renderer.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Play")) ++plays;
        if (request.contains("#Stop")) ++stops;
        if (request.contains("#Pause") && is_taken.exchange(true)) {
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        }
        return test::http_answer(
            200,
            fmt::format("<e><CurrentTransportState>{}</CurrentTransportState><TrackURI>{}</TrackURI></e>",
                        plays > 0 ? "PLAYING" : "STOPPED", is_taken ? "theirs" : "http://10.0.0.9/a.mp4"));
    });
    check_connected(renderer, R"(
        expect(await ask("dlnaLoadUrl", { url: "http://10.0.0.9/a.mp4", mime: "video/mp4" }), null);
        await becomes("playing");
        expect(await ask("dlnaControl", "pause"), null);  // now another player loads its film
        ask("dlnaControl", "pause");
        await sleep(50);  // so that it is under way
        expect(await Promise.all([ask("dlnaControl", "play"), ask("dlnaDisconnect")]), ["!not connected", 0]))");
    EXPECT_EQ(plays, 1);
    EXPECT_EQ(stops, 1);  // the load's
}

TEST_F(ListedRenderer, TheDiagnosisNamesWhatFails) {
    RUN_IN_OWN_NETWORK();
    test::StandInService renderer;
    renderer.answer("/printer", test::http_answer(200, "<root><device/></root>"));
    renderer.answer("/description", test::http_answer(200, R"(<root><device><serviceList>
        <service><serviceType>a:AVTransport:1</serviceType><controlURL>/av</controlURL><SCPDURL>/s</SCPDURL></service>
        <service><serviceType>a:RenderingControl:1</serviceType><controlURL>/rc</controlURL></service>
        </serviceList></device></root>)"));
    check_connected(renderer, R"(
        const steps = async (ip, path) => (await ask("castDiagnose", ip, null, device.location.replace("description", path)))
            .slice(2).map(({ id, state }) => `${id} ${state}`).join();
        expect(await steps("127.0.0.2", "description"), "dlna_description fail");
        expect(await steps(device.ip, "printer"), "dlna_description ok,dlna_renderer fail");
        expect(await steps(device.ip, "description"),
               "dlna_description ok,dlna_renderer ok,avtransport fail,formats warn,seeking info,volume warn"))");
}

TEST_F(ListedRenderer, ASilentRendererIsToldInTimeAndItsDiagnosisTimesOut) {
    RUN_IN_OWN_NETWORK();
    test::StandInService renderer;
    renderer.answer("/silent", test::http_silence);
    renderer.answer("/description", test::http_answer(200, R"(<root><device><serviceList>
        <service><serviceType>a:AVTransport:1</serviceType><controlURL>/av</controlURL><SCPDURL>/silent</SCPDURL></service>
        </serviceList></device></root>)"));
    check_connected(renderer, R"(
        const began = Date.now();
        cast.dlnaConnect({ ...device, control_url: device.location.replace("description", "silent") });
        const steps = async (path) => (await ask("castDiagnose", device.ip, null, device.location.replace("description", path)))
            .slice(2).map(({ id, state }) => `${id} ${state}`).join();
        expect(await Promise.all([steps("silent"), steps("description")]), ["dlna_description timeout",
               "dlna_description ok,dlna_renderer ok,avtransport fail,formats warn,seeking timeout,volume info"]);
        await until(() => statusNow().error === "unreachable");
        expect(Date.now() - began < 15000, true))");
}

TEST_F(Dlna, TheRouterTellsWhetherItForwardsTheTorrentPort) {
    RUN_IN_OWN_NETWORK();
    const test::Swarm swarm({.length = 1 << 20}, 200'000);
    player.write("router.conf",
                 "ext_ifname=w0\nlistening_ip=v1\nhttp_port=5000\nenable_upnp=yes\nsecure_mode=yes\n"
                 "uuid=11111111-2222-3333-4444-555555555555\nallow 1024-65535 192.168.77.0/24 1024-65535\n");
    start_far(R"(ip link add w0 type veth peer name w1; ip addr add 11.0.0.2/24 dev w0
        ip link set w0 up; ip link set w1 up; nft add table inet filter
        for chain in miniupnpd prerouting_miniupnpd postrouting_miniupnpd; do nft add chain inet filter $chain; done
        exec miniupnpd -d -f router.conf -P router.pid)");
    test::configure_network("ip route add default via 192.168.77.2");
    const std::string log = check("const link = '" + swarm.link + R"(';
        const answer = askerOf(native("torrents"));
        const add = (portForward) => answer("torrentAdd", link, { ...torrentPrefs, portForward });
        await add(false);
        let status = await answer("torrentPortStatus", true);
        expect([status.state, status.port > 0, status.detail], ["unmapped", true, null]);
        await answer("torrentSetPortForward", true);
        await add(true);
        await until(async () => (status = await answer("torrentPortStatus", true)).state === "mapped");
        expect(status.detail, "192.168.77.1:" + status.port))");
    EXPECT_THAT(log, HasSubstr("[upnp] 1 gateway(s) answered for port "));
}

}  // namespace
}  // namespace qv::app
