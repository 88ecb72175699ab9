// Playback in the real program, as an interface and the viewer's hands meet it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/descriptor.h"
#include "platform/files.h"
#include "tests/app/playback_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/network_namespace.h"
#include "tests/support/process_status.h"
#include "tests/support/shell.h"
#include "tests/support/stand_in_service.h"

namespace qv::app {
namespace {

using test::eventually;
using test::Playback;
using test::shell;
using testing::HasSubstr;

TEST_F(Playback, WaitingForAFramesTimeIsNotBusy) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=1:d=3", player.folder / "slides.mkv"});
    set("QVUI_SYNC", "audio");
    const auto done = run(R"(
        mpv.on("render-busy", (event) => console.log(event));
        mpv.init([["video-timing-offset", 0.9], ["idle", true]], []);
        let ended = false;
        mpv.on("event", ({ event }) => { ended ||= event === "end-file"; });
        mpv.command("loadfile", ["slides.mkv"]);
        await until(() => ended);
        console.log(mpv.producerStats().presented >= 2);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
}

TEST_F(Playback, NamesTheFolderThatTakesNoTorrents) {
    const auto torrents = player.folder / "data/cache/torrents";
    player.write("data/cache/torrents", "a file");
    start({"magnet:?xt=urn:btih:" + std::string(40, 'a')});
    const std::string fault =
        "The torrent is not played: cannot create " + torrents.native() + ": File exists\n";
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains(fault); }))
        << player.text_of("errors");
}

TEST_F(Playback, ARefusedLinkToATorrentIsNotTold) {  // its path may hold the viewer's passkey
    RUN_IN_OWN_NETWORK();
    const test::StandInService tracker;
    start({tracker.url("/PASSKEY/film.torrent")});
    const std::string fault = "The torrent is not played: HTTP error 404 Not Found\n";
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains(fault); }))
        << player.text_of("errors");
}

TEST_F(Playback, TellsTheViewerThatNothingIsKeptInAFolderThatCannotBeWritten) {
    RUN_IN_OWN_NETWORK();
    const std::string data = player.folder / "data";
    const std::string places = data + "/mpv-home/watch_later";
    for (const auto& [closed, lost] : {std::pair{places, "The places"}, {data, "Settings and the places"}}) {
        test::configure_network(
            fmt::format("mkdir -p {0}; mount --bind {0} {0}; mount -o remount,bind,ro {0}", closed));
        test::MpvRemote mpv = start({"film.mkv"});
        const std::string text =
            fmt::format("{} in films are not kept: cannot use {}: Read-only file system\n", lost, closed);
        EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains(text); }))
            << player.text_of("errors");
        mpv.send({"quit"});
        EXPECT_EQ(running->process.wait(), 0);
        test::configure_network("umount -l " + closed);
    }
}

// Root has no limit on its threads. This user has one, and may use the same files.
platform::Command with_limited_threads(platform::Command command) {
    if (::geteuid() != 0) return command;
    const std::vector<std::string> prefix{"--reuid=65534", "--inh-caps=+dac_override",
                                          "--ambient-caps=+dac_override", command.program};
    command.arguments.insert(command.arguments.begin(), prefix.begin(), prefix.end());
    command.program = "/usr/bin/setpriv";
    return command;
}

TEST_F(Playback, GoesOnWhenTheSystemStartsNoFurtherThread) {
    player.write("script.js", R"(
        const mpv = native("mpv");
        const films = ["left.mkv", "film.mkv"];
        const playNext = () => films.length && mpv.command("loadfile", [films.shift()]);
        mpv.on("event", async ({ event, error }) => {
            if (event === "load-delayed") console.log(error ? "waits:" : "opens:", mpv.getProperty("path", "string"));
            if (event === "load-delayed") playNext();
            if (event !== "playback-restart") return;
            console.log("plays:", mpv.getProperty("path", "string"));
            if (films.length === 0) return;
            await new Promise((done) => setTimeout(done, 13000));  // an idle thread of the engine ends after 10 s
            let text = "";
            for (let i = 0; i < 300; ++i) {
                text = JSON.stringify(Array.from({ length: 3000 }, (_, n) => ({ n })));
                await new Promise((done) => setTimeout(done));  // garbage may be collected across turns
            }
            await globalThis.WebAssembly?.compile(new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0]));  // takes a thread
            console.log(JSON.parse(text).length, mpv.getProperty("core-idle", "flag"));
            playNext();
        });
        mpv.init([["ao", "null"], ["keep-open", true]], []);
        mpv.command("loadfile", ["long.mkv"]);)");
    test::make_film(player.folder / "long.mkv", "60");
    set("QVUI_PAYLOAD", player.folder / "script.js");
    auto command = with_limited_threads(player.command());
    command.output = platform::Stream::pipe;
    auto started = platform::start_program(command).value();
    const auto limit_threads = [&](const std::string& most) {
        const std::vector<std::string> limit{"--pid=" + std::to_string(started.process.id()),
                                             "--nproc=" + most};
        const auto done =
            platform::run_program(with_limited_threads({.program = "/usr/bin/prlimit", .arguments = limit}));
        EXPECT_EQ(done.value().exit_code, 0) << done->errors;
    };
    ASSERT_EQ(started.output.next_line(), "plays: long.mkv");
    limit_threads("0:");
    EXPECT_EQ(started.output.next_line(), "3000 false");
    EXPECT_EQ(started.output.next_line(), "waits: left.mkv");
    EXPECT_EQ(started.output.next_line(), "waits: film.mkv");
    limit_threads("4096:");
    EXPECT_EQ(started.output.next_line(), "opens: film.mkv");
    EXPECT_EQ(started.output.next_line(), "plays: film.mkv");
    started.process.ask_to_end();
    EXPECT_EQ(started.process.wait(), 0);
}

TEST_F(Playback, WhatCropDetectFindsCropsThePictureWhateverFiltersComeAndGo) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x136:r=5:d=4,pad=320:180:0:22", "-c:v", "mpeg4",
                      player.folder / "bars.mkv"});
    const auto done = run(R"(
        let observed;
        const reported = async (wanted) => { await until(() => observed === wanted); return observed; };
        mpv.on("event", ({ name, data, id }) => { if (name === "video-crop") observed = [data, id].join(); });
        mpv.init([["idle", true], ["hwdec", "auto"]], [["pause", "flag"], ["video-crop", "string"]]);
        const text = (name) => { try { return mpv.getProperty(name, "string"); } catch { return ""; } };
        const height = async (wanted) => { await until(() => text("video-out-params/h") === wanted); return text("video-out-params/h"); };
        mpv.command("loadfile", ["bars.mkv"]);
        await height("180");
        const { x, y, w, h } = await mpv.cropDetect("bars.mkv", null);
        mpv.setProperty("video-crop", `${w}x${h}+${x}+${y}`);
        console.log(await height("136"));
        mpv.setProperty("vf", "lavfi=[hflip]");
        mpv.command("vf", ["clr", ""]);
        mpv.setProperty("hwdec", "no");
        console.log(text("video-crop"), text("vf") === "", await reported("320x136+0+22,2"));
        mpv.setProperty("video-crop", "");
        console.log(await height("180"), text("video-crop") === "", text("hwdec"), await reported(",2"));
        mpv.command("cycle-values", ["hwdec", "auto", "no"]);  // as mpv's key does
        mpv.command("set", ["video-crop", "320x136"]);
        console.log(await height("136"));
        mpv.command("set", ["video-crop", ""]);
        console.log(await height("180"), text("hwdec"));)");
    EXPECT_EQ(done.output, "136\n320x136+0+22 true 320x136+0+22,2\n180 true no ,2\n136\n180 auto\n")
        << done.errors;
}

// mpv's core waits for the render thread meanwhile, which must answer also while nobody sees the picture.
TEST_F(Playback, ScreenshotsLookLikeThePictureThatACardDraws) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=0x707070:s=32x36:d=1,pad=64:36:0:0:black", "-c:v", "ffv1",
                      "-color_trc", "smpte2084", player.folder / "hdr.mkv"});
    set("QVUI_RENDERER", "opengl");
    run(R"(
        mpv.init([["pause", true], ["video-rotate", 90]], []);
        await play("hdr.mkv");
        const save = (name) => mpv.command("screenshot-to-file", [name, "video"]);
        save("seen.png");
        ui.place("video", null);
        save("hidden.png");)");
    for (const char* file : {"seen.png", "hidden.png"}) {
        std::istringstream shades(shell("ffmpeg -v error -i " + (player.folder / file).native() +
                                        " -vf scale=2:2 -pix_fmt gray -f rawvideo - | od -An -tu1"));
        std::array<int, 4> shade{};  // from left to right, and then below
        for (int& one : shade) shades >> one;
        EXPECT_THAT(shade, testing::ElementsAre(testing::AllOf(testing::Gt(100), testing::Lt(130)), shade[0],
                                                testing::Lt(30), shade[2]))
            << file;
    }
}

TEST_F(Playback, KeepsNoSwapChainWithoutAPictureUnlessAskedTo) {
    const std::string script = R"(
        const width = () => mpv.producerStats().ringWidth;
        mpv.init([["idle", true], ["loop", "inf"]], []);
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => width() === 64);
        console.log(width());
        mpv.command("stop", []);
        await until(() => width() !== 64);
        console.log(width());)";
    set("QVUI_ROUTE", "video");
    const auto done = run(script);
    EXPECT_EQ(done.output, "64\n0\n");
    EXPECT_THAT(done.errors, HasSubstr("[quorvane mpv] ring dropped: no picture\n"));
    set("QVUI_IDLE_RING", "1");
    EXPECT_EQ(run(script).output, "64\n320\n");
}

TEST_F(Playback, SaysWhenTheCardCannotDecode) {
    set("QVUI_RENDERER", "opengl");
    set("LIBGL_ALWAYS_SOFTWARE", "1");
    EXPECT_THAT(run("mpv.init([], []);").errors,
                HasSubstr("[quorvane mpv] the adapter has no video support ("));
}

TEST_F(Playback, ExactFeedbackReportsTheComingVerticalBlank) {
    set("QVUI_GLASS_LOG", "1");
    const auto reports_the_future = [&] {
        std::istringstream log(run(R"(
            mpv.init([["loop", "inf"]], []);
            mpv.command("loadfile", ["film.mkv"]);
            await until(() => mpv.picturePresents() > 8);)")
                                   .errors);
        bool found = false;
        for (std::string line; std::getline(log, line);) {
            double now = 0;
            double shown = 0;
            if (std::sscanf(line.c_str(), "[qv-picture] t=%lf presented %*u shown_at %lf", &now, &shown) == 2)
                found |= shown > now;
        }
        return found;
    };
    EXPECT_FALSE(reports_the_future());
    set("QVUI_EXACT_FEEDBACK", "1");
    EXPECT_TRUE(reports_the_future());
}

struct PlaybackWithPulseAudio : Playback {
    PlaybackWithPulseAudio() {
        set("XDG_RUNTIME_DIR", player.folder);
        set("PULSE_SERVER", "unix:" + socket);
        server = platform::start_program(
            {.program = "/usr/bin/pulseaudio",
             .arguments = {"-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1",
                           "--disable-shm",
                           "--load=module-null-sink sink_name=hall sink_properties=device.description=Hall",
                           "--load=module-native-protocol-unix auth-anonymous=1 socket=" + socket},
             .environment = player.environment});
        if (!eventually([this] { return player.has("sound"); })) ADD_FAILURE() << "no PulseAudio";
    }

    const std::string socket = player.folder / "sound";
    Result<platform::Started> server = fail("not started");
};

TEST_F(PlaybackWithPulseAudio, ReportsTheDefaultAudioOutput) {
    const auto done = run(R"(
        let heard = null;
        mpv.on("audio-output", (device) => { heard = device; });
        mpv.audioOutputDefault();
        await until(() => heard);
        console.log(JSON.stringify([heard, mpv.audioOutputDefault()]));)");
    EXPECT_EQ(done.output, R"([{"id":"hall","name":"Hall"},{"id":"hall","name":"Hall"}])"
                           "\n")
        << done.errors;
}

TEST_F(PlaybackWithPulseAudio, GoesOnInSilenceWhenTheLastOutputIsUnplugged) {
    test::make_film(player.folder / "long.mkv", "60");
    auto mpv = start({"long.mkv"}, "");
    ASSERT_TRUE(comes_to_know(mpv, "current-ao"));
    EXPECT_EQ(mpv.property("current-ao"), Json("pulse"));
    ASSERT_TRUE(plays_within(mpv, 0.5, 60));  // mpv misses it in the moment in which it opens the output
    test::shell("XDG_CONFIG_HOME=" + (player.folder / ".config").native() + " PULSE_SERVER=unix:" + socket +
                " pactl unload-module module-null-sink");
    ASSERT_TRUE(eventually([&] { return mpv.command({"expand-text", "${current-ao}"}) == Json("null"); }));
    const double time = mpv.number("time-pos");
    EXPECT_TRUE(plays_within(mpv, time + 1, 60));
}

TEST_F(Playback, ReleasesHeldKeysWhenTheFocusLeaves) {
    player.write("keys.js", R"(
        ui.on("key", ({ key, pressed, repeated }) => repeated || console.log(key, pressed));
        setTimeout(ui.close, 30000);)");
    set("QVUI_PAYLOAD", player.folder / "keys.js");
    auto command = player.command();
    command.output = platform::Stream::pipe;
    running = platform::start_program(command).value();
    shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync keydown 9");
    EXPECT_EQ(running->output.next_line(), "9 true");
    shell("xdotool mousemove 1900 1000 windowfocus $(xdotool search --maxdepth 0 --name '')");
    EXPECT_EQ(running->output.next_line(), "9 false");
}

TEST_F(Playback, ShortcutsWorkInLayoutsOfOtherLanguagesToo) {
    shell("setxkbmap fr latin9");
    auto mpv = start({"film.mkv"});
    mpv.command({"keybind", "SPACE", "set volume 14"});
    shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync keydown ISO_Level3_Shift");
    shell("xdotool key 65 keyup ISO_Level3_Shift");  // AltGr+Space types a no-break space
    EXPECT_TRUE(eventually([&] { return mpv.property("volume") == Json(14.0); }));

    shell("setxkbmap us,ru");
    shell("xdotool key Cyrillic_softsign");
    EXPECT_TRUE(eventually([&] { return mpv.property("mute") == Json(true); }));  // where "m" is
    mpv.command({"keybind", "ф", "set volume 12"});  // a letter that the viewer has bound himself
    shell("xdotool key Cyrillic_ef");
    EXPECT_TRUE(eventually([&] { return mpv.property("volume") == Json(12.0); }));

    shell("setxkbmap il,us");  // its Q types "/", which mpv knows as well
    mpv.command({"keybind", "q", "set volume 13"});
    shell("xdotool key 24");
    EXPECT_TRUE(eventually([&] { return mpv.property("volume") == Json(13.0); }));
}

// Without AltGr that key of a Spanish keyboard types no character.
TEST_F(Playback, AKeyEndsAlsoWhereItsModifierWasLetGoFirstAndNotWithAModifier) {
    auto mpv = start({"film.mkv"});
    shell("setxkbmap es");
    shell(
        "xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync "
        "keydown ISO_Level3_Shift keydown 34 keyup ISO_Level3_Shift keyup 34");
    EXPECT_TRUE(eventually([&] { return mpv.number("speed") < 1; }));
    std::this_thread::sleep_for(std::chrono::seconds(1));
    EXPECT_GT(mpv.number("speed"), 0.9);

    shell("xdotool keydown 2");  // more contrast, as long as it is held
    EXPECT_TRUE(eventually([&] { return mpv.number("contrast") > 3; }));
    shell("xdotool key Shift_L");
    const double contrast = mpv.number("contrast");
    EXPECT_TRUE(eventually([&] { return mpv.number("contrast") > contrast + 5; }));
    shell("xdotool keyup 2");
}

TEST_F(Playback, EscapeLeavesTheWindowManagersFullscreenAndCtrlMGoesToAMiniPlayerThatCanBeMoved) {
    player.write("openbox.xml", R"(<openbox_config xmlns="http://openbox.org/3.4/rc"><keyboard>
        <keybind key="F9"><action name="Maximize"><direction>vertical</direction></action></keybind>
        <keybind key="F10"><action name="ToggleMaximize"/></keybind>
        <keybind key="F11"><action name="ToggleFullscreen"/></keybind></keyboard></openbox_config>)");
    const auto desktop =
        platform::start_program({.program = "/usr/bin/openbox",
                                 .arguments = {"--config-file", player.folder / "openbox.xml", "--startup",
                                               "touch " + (player.folder / "ready").native()},
                                 .environment = {{"HOME", player.folder.native()}}});
    ASSERT_TRUE(eventually([&] { return player.has("ready"); }));
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));
    // Sought once: a search fails when a window goes meanwhile, as the curtain of a fullscreen change does.
    const std::string window =
        std::to_string(std::stoul(shell("xdotool search --sync --onlyvisible --name Quorvane")));
    const auto has = [&](const char* place_or_size) {
        return shell("xdotool getwindowgeometry " + window).contains(place_or_size);
    };
    shell("xdotool windowactivate --sync " + window + " key F11");
    EXPECT_TRUE(eventually([&] { return mpv.property("fullscreen") == Json(true); }));
    shell("xdotool key Escape");
    EXPECT_TRUE(eventually([&] { return has("1280x720"); }));

    const auto ctrl_m_leads_to = [&](const char* size) {
        shell("xdotool key ctrl+m");
        return eventually([&] { return has(size); }, std::chrono::seconds(10));
    };
    EXPECT_TRUE(ctrl_m_leads_to("480x270"));
    shell("xdotool mousemove 1600 900 mousedown 1");
    EXPECT_TRUE(eventually([&] {
        shell("xdotool mousemove_relative -- 0 -2");
        return !has("1424,794");
    }));
    shell("xdotool mouseup 1");
    // No morph begins during a drag, and the way back is not forgotten over it.
    shell("xdotool mousemove 1426 900 mousedown 1");
    EXPECT_TRUE(eventually([&] {
        shell("xdotool mousemove_relative -- -2 0");
        return !has("480x270");
    }));
    shell("xdotool key ctrl+m sleep 0.5 mouseup 1");
    // The key does nothing until the desktop has ended the drag.
    EXPECT_TRUE(eventually([&] { return ctrl_m_leads_to("1280x720"); }));
    shell("xdotool key ctrl+m key f");
    EXPECT_TRUE(eventually([&] { return has("1920x1080"); }));
    shell("xdotool key Escape");
    EXPECT_TRUE(eventually([&] { return has("480x270"); }));
    EXPECT_TRUE(ctrl_m_leads_to("1280x720"));

    // The desktop maximises the mini player, too.
    EXPECT_TRUE(ctrl_m_leads_to("480x270"));
    shell("xdotool key F10");
    EXPECT_TRUE(eventually([&] { return has("1920x1080"); }));
    EXPECT_TRUE(ctrl_m_leads_to("1280x720"));

    // The way back is the same where the desktop has got another scale meanwhile.
    EXPECT_TRUE(ctrl_m_leads_to("480x270"));
    const auto scale_to = [](int dots) {
        shell(fmt::format("xprop -root -f RESOURCE_MANAGER 8s -set RESOURCE_MANAGER 'Xft.dpi: {}'", dots));
    };
    scale_to(144);
    EXPECT_TRUE(ctrl_m_leads_to("1280x720"));
    scale_to(96);

    // Also one that fills the screen from top to bottom alone.
    shell("xdotool key F9");
    EXPECT_TRUE(eventually([&] { return has("Geometry: 1280x10"); }));
    EXPECT_TRUE(ctrl_m_leads_to("480x270"));
    EXPECT_TRUE(ctrl_m_leads_to("Geometry: 1280x10"));

    shell("xdotool key F10");
    EXPECT_TRUE(eventually([&] { return has("Geometry: 19"); }));
    EXPECT_TRUE(ctrl_m_leads_to("480x270"));
    EXPECT_TRUE(ctrl_m_leads_to("Geometry: 19"));
}

TEST_F(Playback, DrawsInItsOwnWindowWhateverTheViewersFolderForMpvSays) {
    player.write("data/mpv-home/mpv.conf", "vo=sdl\nsub-pos=90\n");  // mpv must not even try that
    player.write("data/mpv-home/more.conf", "speed=2\n");
    set("SDL_VIDEODRIVER", "none");
    const auto done = run(R"(
        mpv.init([["include", "~~/more.conf"], ["force-window", "immediate"]], []);
        await play("film.mkv");
        console.log(mpv.getProperty("current-vo", "string"), mpv.getProperty("sub-pos", "int64"),
                    mpv.getProperty("speed", "double"));)");
    EXPECT_EQ(done.output, "libmpv 90 2\n") << done.errors;
}

TEST_F(Playback, OwnInterfaceFollowsMpvConfAndPlaysALaterLaunch) {
    RUN_IN_OWN_NETWORK();  // a torrent session would ask for other clients
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    player.write("data/config/mpv.conf", R"(
        volume=loud
        speed=4
        slang-append=fi
        script=viewer.lua
        script-opts=osc-idlescreen=no,
        script-opts-append=wrong
        script-opts-append=viewer-words="ä",b
    )");
    player.write("viewer.lua", R"(
        mp.set_property('title', mp.get_opt('viewer-words'))
        local pauses = {4, 1}  -- before the first film, for longer than the player has patience with a disk
        mp.add_hook('on_before_start_file', 50, function(hook)
            local pause = table.remove(pauses, 1)
            if not pause then return end
            hook:defer()
            mp.add_timeout(pause, function() hook:cont() end)
        end))");
    test::make_film(player.folder / "later.mkv", "120");
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));  // at the film's end
    EXPECT_EQ(mpv.number("speed"), 4);
    EXPECT_EQ(mpv.property("slang"), Json(JsonArray{"fi"}));
    EXPECT_EQ(mpv.property("title"), Json("\"ä\",b"));
    EXPECT_THAT(player.text_of("errors"), HasSubstr("mpv.conf is left out: Error setting option 'volume'"));
    EXPECT_THAT(player.text_of("errors"), testing::Not(HasSubstr("starts anew")));

    test::StandInService server;
    server.answer_with("/slow.torrent", [](const std::string&) {
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        return test::http_answer(404);
    });
    EXPECT_EQ(player.run({server.url("/slow.torrent"), "later.mkv"}).exit_code, 0);
    EXPECT_TRUE(eventually([&] {
        return mpv.property("pause") == Json(false) &&
               mpv.property("playlist/0/filename").text().ends_with("later.mkv");
    }));

    player.write("words.srt", "1\n00:00:01,000 --> 00:02:00,000\nWords\n");
    EXPECT_EQ(player.run({"words.srt"}).exit_code, 0);
    EXPECT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${filename} ${track-list/count}"}) == Json("later.mkv 3");
    }));

    // A film that plays goes on when it is opened again, and begins anew once it has ended.
    mpv.set("pause", true);
    mpv.command({"seek", 60, "absolute+exact"});
    EXPECT_EQ(player.run({"later.mkv"}).exit_code, 0);
    EXPECT_TRUE(plays_within(mpv, 60, 110));
    mpv.set("save-position-on-quit", true);  // mpv then keeps the end as the place to go on from
    mpv.command({"seek", 119, "absolute+exact"});
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    EXPECT_EQ(player.run({"later.mkv"}).exit_code, 0);
    EXPECT_TRUE(plays_within(mpv, 0, 60));

    EXPECT_EQ(player.run({server.url("/slow.torrent"), "film.mkv"}).exit_code, 0);
    ASSERT_TRUE(eventually([&] { return server.request_lines().size() == 2; }));
    mpv.set("pause", true);  // as the viewer, while the torrent is opened
    EXPECT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${filename} ${pause} ${eof-reached}"}) == Json("film.mkv yes no");
    }));
}

// Torrents, casting, the catalogue, plugins and updates all work on the threads of the network runtime.
TEST_F(Playback, APlayerThatOnlyPlaysAFileWakesNothingElse) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));  // at the film's end
    const test::ProcessStatus status(running->process.id());
    const auto of_a_subsystem =
        testing::ContainsRegex("^(qv-(net|http|update|isolate|plugin)|cast-|ffmpeg-)");
    const auto idle = testing::Each(testing::Not(of_a_subsystem));
    EXPECT_TRUE(eventually([&] { return testing::Value(status.thread_names(), idle); }))
        << testing::PrintToString(status.thread_names());
    EXPECT_EQ(status.network_sockets(), 0);
    for (const char* library : {"libcurl", "libminiupnpc", "libleveldb"})
        EXPECT_FALSE(status.has_loaded(library)) << library;

    // What is there is seen.
    EXPECT_THAT(status.thread_names(), testing::Contains("qv-script"));
    EXPECT_TRUE(status.has_loaded("libmpv"));
    const platform::Descriptor own_socket(::socket(AF_INET, SOCK_DGRAM, 0));
    EXPECT_GT(test::ProcessStatus(platform::process_id()).network_sockets(), 0);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which bring heaps of their own
TEST_F(Playback, WhatMpvsThreadsAllocateLiesWhereHugePagesAreAskedFor) {
    if (!platform::path_exists("/sys/kernel/mm/transparent_hugepage")) GTEST_SKIP() << "no huge pages here";
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));
    const std::string advised_megabytes =
        shell("awk '/^Rss:/ { size = $2 } /^VmFlags:.* hg/ { sum += size } END { print sum / 1024 }' /proc/" +
              std::to_string(running->process.id()) + "/smaps");
    EXPECT_GT(std::stod(advised_megabytes), 8);  // the main thread alone touches one huge page
}
#endif

TEST_F(Playback, OwnInterfaceSaysThatThereIsNoSoundOutput) {
    test::make_song(player.folder / "song.mp3", "20");
    test::run_ffmpeg({"-i", player.folder / "song.mp3", "-vn", player.folder / "bare.mp3"});
    const std::filesystem::path output = player.folder / "output";
    std::filesystem::create_directory(output);  // so it cannot be written
    auto mpv = start({"song.mp3", "bare.mp3"}, "pcm;ao-pcm-file=" + output.native());
    const auto says = [&](const char* text) {
        return eventually([&] { return player.text_of("errors").contains(text); });
    };
    EXPECT_TRUE(says("song.mp3 is paused: there is no sound output")) << player.text_of("errors");
    mpv.set("playlist-pos", 1);
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == "bare.mp3";
    }));
    mpv.set("pause", false);
    EXPECT_TRUE(says("bare.mp3 is paused: there is no sound output")) << player.text_of("errors");
    EXPECT_LT(mpv.number("time-pos"), 15);
    std::filesystem::remove(output);
    mpv.set("pause", false);
    EXPECT_TRUE(eventually([&] { return platform::path_exists(output); }));  // it is heard

    std::filesystem::remove(output);
    std::filesystem::create_directory(output);
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-an", "-c", "copy", player.folder / "mute.mkv"});
    for (const char* film : {"mute.mkv", "film.mkv"}) {
        mpv.command({"loadfile", (player.folder / film).native()});
        mpv.wait_for("playback-restart");
    }
    for (int i = 0; i < 3; ++i) mpv.command({"loadfile", (player.folder / "film.mkv").native(), "append"});
    mpv.set("pause", false);  // the song was over at once, in a file
    EXPECT_TRUE(says("film.mkv plays without sound: there is no sound output")) << player.text_of("errors");
    EXPECT_FALSE(player.text_of("errors").contains("mute.mkv plays"));

    std::filesystem::remove(output);
    EXPECT_TRUE(eventually([&] { return platform::path_exists(output); }));  // the next film is heard
}

TEST_F(Playback, OwnInterfaceGoesOnBehindASongWhoseEndTheViewerJumpsTo) {
    test::make_song(player.folder / "1.mp3", "20");
    test::run_ffmpeg({"-i", player.folder / "1.mp3", "-vn", "-id3v2_version", "0", player.folder / "2.mp3"});
    std::string old_tag = "TAGGr\xFC\xDF!";
    old_tag.resize(128);
    player.write("2.mp3", player.text_of("2.mp3") + old_tag);
    auto mpv = start({"1.mp3", "2.mp3"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // it is on its way
    mpv.command({"seek", 100, "absolute-percent"});
    EXPECT_TRUE(eventually([&] { return mpv.property("playlist-pos") == Json(1); }));
    EXPECT_TRUE(plays_within(mpv, 0, 20));
    EXPECT_EQ(mpv.property("media-title"), Json("Gr\u00FC\u00DF!"));

    mpv.set("playlist-pos", 0);
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == "1.mp3";
    }));
    mpv.set("pause", true);
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    mpv.command({"seek", 100, "absolute-percent"});
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    std::this_thread::sleep_for(std::chrono::milliseconds(500));  // for as long as the next one might take
    EXPECT_EQ(mpv.property("filename"), Json("1.mp3"));
    EXPECT_EQ(mpv.property("pause"), Json(true));

    mpv.command({"playlist-remove", 1});
    mpv.set("loop-playlist", "inf");
    mpv.set("pause", false);
    ASSERT_TRUE(eventually([&] { return mpv.number("time-pos") > 0.3; }));
    mpv.command({"seek", 100, "absolute-percent"});
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_EQ(mpv.property("pause"), Json(false));
}

TEST_F(Playback, OwnInterfaceFindsNoFaultInAFilmWhosePictureAndSoundAreSwitchedOff) {
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"set", "vid", "no"});
    mpv.command({"set", "speed", "1.1"});  // mpv forgets the picture
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${video-params}"}) == Json("(unavailable)");
    }));
    mpv.command({"set", "aid", "no"});
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // for as long as the interface looks at it
    mpv.command({"loadfile", "gone.mkv"});
    EXPECT_TRUE(eventually(
        [&] { return player.text_of("errors").contains("gone.mkv is not played: there is no such file"); }));
    EXPECT_FALSE(player.text_of("errors").contains("film.mkv is not played")) << player.text_of("errors");
}

TEST_F(Playback, OwnInterfaceSaysThatAListIsEmpty) {
    player.write("empty.m3u", "#EXTM3U\n");
    auto mpv = start({"empty.m3u"});
    EXPECT_TRUE(
        eventually([&] { return player.text_of("errors").contains("There is nothing to play in /"); }));
}

TEST_F(Playback, GoesOnAtAnotherSpeedAndWithOtherSoundWhileThePictureIsSwitchedOff) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-vn", player.folder / "song.mka"});
    const auto done = run(R"(
        const isSynced = () => { try { return mpv.getProperty("vsync-ratio", "double") > 0; } catch { return false; } };
        const goOnWithoutPicture = async (speed) => {
            await until(isSynced);
            for (const [name, value] of [["vid", "no"], ["speed", speed], ["aid", "no"], ["aid", 1]]) mpv.setProperty(name, value);
            console.log(mpv.getProperty("speed", "double"));
        };
        let loaded = 0;
        mpv.on("event", ({ event }) => { loaded += event === "file-loaded"; });
        mpv.init([["loop-file", true]], []);
        mpv.command("loadfile", ["film.mkv"]);
        await goOnWithoutPicture(1.5);
        mpv.command("loadfile", ["song.mka"]);
        await until(() => loaded === 2);
        mpv.command("video-add", ["film.mkv"]);
        await goOnWithoutPicture(2);)");
    EXPECT_EQ(done.output, "1.5\n2\n") << done.errors;
}

TEST_F(Playback, KeepsWhatTheInterfaceChoosesForMpvsOutputDuringAFilm) {
    const auto done = run(R"(
        const heard = new Set();
        const after = async (event, ...command) => {
            heard.clear();
            mpv.command(command[0], command.slice(1));
            await until(() => heard.has(event));
        };
        let told;
        mpv.on("event", ({ event, name, data }) => {
            heard.add(event);
            if (name === "force-window") told = data;
        });
        mpv.init([["force-window", true], ["idle", true]], [["force-window", "string"]]);
        for (const choice of ["immediate", "no"]) {
            await after("file-loaded", "loadfile", "film.mkv");
            mpv.setProperty("force-window", choice);
            await until(() => told === choice);
            const heardOf = told;
            await after("idle", "stop");
            console.log(heardOf, mpv.getProperty("force-window", "string"));
            mpv.setProperty("force-window", true);
        })");
    EXPECT_EQ(done.output, "immediate immediate\nno no\n") << done.errors;
}

// Both libraries would crash without it.
TEST_F(Playback, WaitsUntilTheSystemStartsAThreadForMpvOrTheInterface) {
    set("LD_PRELOAD", QV_LATE_THREADS);
    set("ASAN_OPTIONS", "verify_asan_link_order=0");
    const auto done = run(R"(
        mpv.init([["idle", true], ["ao", "null"]], []);
        await play("film.mkv");)");
    for (const char* library : {"libmpv", "libjavascriptcore"})
        EXPECT_THAT(done.errors, testing::ContainsRegex(library + std::string(".* waits until the system")));
}

// mpv would crash: the next film has no name yet.
TEST_F(Playback, LooksForSubtitlesBesideAFilmOnlyWhenThatIsOpen) {
    const auto done = run(R"(
        const rescan = () => {
            try { return mpv.command("rescan-external-files", []) === null; } catch (error) { return error.message; }
        };
        mpv.init([["pause", true], ["idle", true]], []);
        const refusals = new Set();
        for (let i = 0; i < 100; ++i) {
            mpv.command("loadfile", ["film.mkv"]);
            for (let j = 0; j < 5; ++j) refusals.add(rescan());
        }
        await until(() => rescan() === true);
        console.log(refusals.has("mpv command 'rescan-external-files' failed: no film is open yet"));)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
}

TEST_F(Playback, RefusesWhatMpvItselfCrashesOver) {
    const auto done = run(R"(
        const attempt = (name, ...words) => {
            try { mpv.command(name, words); return "fine"; } catch (error) { return error.message.split(": ").pop(); }
        };
        const overlay = (file, height) => attempt("overlay-add", 1, 0, 0, file, 0, "bgra", 10, height, 40);
        try { mpv.init([["af", "lavfi"]], []); } catch (error) { console.log(error.message); }
        mpv.init([["pause", true], ["idle", true], ["ao", "null"]], []);
        console.log(attempt("drop-buffers"), "|", attempt("no-osd", "drop_buffers"), "|", attempt("sync", "keyup"));
        console.log(attempt("keyup"));
        await play("film.mkv");
        console.log(attempt("drop-buffers"));
        for (const filter of ["lavfi", "lavfi=", "hflip,@a:!lavfi=[]", "lavfi=graph=\"\":o=b"])
            console.log(attempt("vf", "set", filter));
        try { mpv.setProperty("options/vf", "lavfi=[]"); } catch (error) { console.log(error.message); }
        for (const filter of ["lavfi=[hflip]", "lavfi=graph=vflip", ""]) console.log(attempt("set", "vf", filter));
        console.log(overlay("film.mkv", 10), "|", overlay("film.mkv", 1000000), "|", overlay("missing", 10), "|", overlay("&16", 1));
        console.log(attempt("set", "vo", "missing"), "|", attempt("loadfile", "film.mkv", "replace", "sid=1,vo=x11"));
        console.log(attempt("vf", "remove", "lavfi"), "|",
                    attempt("loadfile", "film.mkv", "append", "force-media-title=%11%a,vf,vo,b=c,sid=1"));
        console.log(attempt("set", "demuxer", "timeline"), "|", attempt("set", "sub-demuxer", "+lavf"));
        console.log(attempt("show-text", "vo", "10"), "|", attempt("set", "speed", 2));
        await until(() => mpv.getProperty("video-params/w", "int64") > 0);)");
    EXPECT_EQ(done.output,
              R"(Failed to set option 'af' to 'lavfi': a filter needs a graph
no film is open yet | no film is open yet | it needs a key, or an empty text for all
fine
fine
a filter needs a graph
a filter needs a graph
a filter needs a graph
a filter needs a graph
Failed to set property 'options/vf' to 'lavfi=[]': a filter needs a graph
fine
fine
fine
fine | its file is shorter than the picture | error running command | the picture must be in a file
the player shows the picture itself | the player shows the picture itself
fine | fine
mpv has no such demuxer | fine
fine | fine
)") << done.errors;
    EXPECT_EQ(done.exit_code, 0);
}

// mpv 0.35 would crash at the speed.
TEST_F(Playback, SwitchesMpvsOutputOffOnlyWhenTheFilmHasEnded) {
    const auto done = run(R"(
        const heard = new Set();
        const isSynced = () => { try { return mpv.getProperty("vsync-ratio", "double") > 0; } catch { return false; } };
        const ways = {
            property: () => mpv.setProperty("force-window", false),
            command: () => mpv.command("set", ["force-window", "no"]),
            otherName: () => mpv.setProperty("options/force-window", false),
            otherCommand: () => mpv.command("cycle-values", ["force-window", "no"]),
            key: () => {
                mpv.command("keypress", ["k"]);
                const read = (name) => mpv.getProperty(name, "string");
                return until(() => read("force-window") === "no" && read("options/force-window") === "immediate");
            },
        };
        mpv.on("event", ({ event }) => heard.add(event));
        for (const atFirst of [true, false]) {
            mpv.init([["force-window", atFirst], ["idle", true], ["loop-file", true]], []);
            mpv.command("keybind", ["k", "set force-window no"]);
            for (const [name, switchOff] of Object.entries(ways)) {
                for (const choice of ["no", "yes", "immediate"]) {
                    mpv.command("loadfile", ["film.mkv"]);
                    await until(isSynced);
                    await switchOff();
                    for (const [option, value] of [["vid", "no"], ["speed", 2], ["vid", 1]]) mpv.setProperty(option, value);
                    const values = [mpv.getProperty("force-window", "string"), mpv.getProperty("force-window", "flag")];
                    if (choice !== "no") mpv.setProperty("force-window", choice);
                    heard.clear();
                    mpv.command("stop", []);
                    await until(() => heard.has("idle"));
                    values.push(mpv.getProperty("force-window", "string"));
                    if (`${values}` !== `no,false,${choice}`) console.log(atFirst, name, choice, values);
                }
            }
            mpv.destroy();
        }
        console.log("done");)");
    EXPECT_EQ(done.output, "done\n") << done.errors;
}

}  // namespace
}  // namespace qv::app
