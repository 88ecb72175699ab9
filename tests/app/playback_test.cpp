// Playback in the real program, as an interface and the viewer's hands meet it.
#include <fcntl.h>
#include <fmt/printf.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <map>
#include <optional>
#include <regex>
#include <sstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "base/text_parsing.h"
#include "net/http_server.h"
#include "platform/descriptor.h"
#include "platform/files.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/network_namespace.h"
#include "tests/support/process_status.h"
#include "tests/support/screen.h"
#include "tests/support/shell.h"
#include "tests/support/silent_disk.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/virtual_display.h"

namespace qv::app {
namespace {

using test::eventually;
using test::shell;
using testing::HasSubstr;

class Playback : public testing::Test {
protected:
    Playback() { test::make_film(player.folder / "film.mkv", "2"); }

    void set(const char* name, const std::string& value) { player.environment.push_back({name, value}); }

    // Runs this script as the interface, until it ends.
    platform::Finished run(const std::string& script) {
        player.write("script.js", R"(
            const mpv = native("mpv");
            const sleep = (ms) => new Promise((done) => setTimeout(done, ms));
            const until = async (test) => { for (let i = 0; i < 3000 && !test(); ++i) await sleep(10); };
            ui.place("video", { x: 0, y: 0, width: 320, height: 240 });
            try {)" + script + "} finally { ui.close(); }");
        set("QVUI_PAYLOAD", player.folder / "script.js");
        set("QVUI_MUTE", "1");
        return player.run();
    }

    // All that mpv keeps of the places in films.
    std::string kept_places(const std::string& folder = "") const {
        std::string places;
        for (const auto& place : platform::readable_entries(player.folder / "data/mpv-home/places" / folder))
            places += platform::read_file(place.path).value_or("");
        return places;
    }

    // Starts the development interface; what it writes goes to the file "errors".
    test::MpvRemote start(std::vector<std::string> sources, const std::string& sound_output = "null") {
        set("QVUI_MPV_EXTRA",
            "ao=" + sound_output + ";input-ipc-server=" + (player.folder / "socket").native());
        sources.insert(sources.begin(), {"-c", R"(exec "$0" "$@" 2>errors)", player.program.native()});
        auto command = player.command(std::move(sources));
        command.program = "/bin/sh";
        running = platform::start_program(command).value();
        return test::MpvRemote(player.folder / "socket");
    }

    // For the first film, whose events may come before mpv can be reached.
    static bool comes_to_know(test::MpvRemote& mpv, const std::string& property) {
        return eventually([&] {
            return mpv.command({"expand-text", "${?" + property + ":yes}"}).text() == "yes";
        });
    }

    static bool plays_within(test::MpvRemote& mpv, double begin, double end) {
        return eventually([&] {
            const auto time = parse_decimal(mpv.command({"expand-text", "${=time-pos:}"}).text());
            return time >= begin && time < end && mpv.property("pause") == Json(false);
        });
    }

    // Has mpv wait for this list on a silent disk. The player knows the playlist of before, and whoever
    // connects from now on reaches the mpv that takes this one's place. `mpv` must stay connected until then.
    void hang(test::MpvRemote& mpv, const std::string& list) const {
        mpv.command({"observe_property", 1, "playlist"});
        mpv.wait_for("property-change");  // the player has listened for longer, and was told first
        mpv.send({"loadlist", "lavf://" + list, "append"});
        std::filesystem::remove(player.folder / "socket");
    }

    void quit_with_capital_q() const {
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Q");
        EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
        shell("xdotool keyup Q");  // it may still be down when the window closes at once
    }

    const test::VirtualDisplay display;
    test::Player player;
    std::optional<platform::Started> running;
};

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

TEST_F(Playback, AnswersTheInterfaceWhileMpvReadsAListOnASilentDisk) {
    ASSERT_EQ(::mkfifo((player.folder / "films.m3u").c_str(), 0600), 0);
    const auto done = run(R"(
        mpv.init([["loop-file", true]], []);
        let plays = false;
        mpv.on("event", ({ event }) => { plays ||= event === "playback-restart"; });
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => plays);
        const attempt = (command, list) => {
            try { mpv.command(command, list); } catch (error) { console.log(error.message); }
        };
        attempt("loadlist", ["lavf://films.m3u"]);
        await sleep(1500);  // previews look every second at how well the film plays
        attempt("loadfile", ["film.mkv"]);)");
    EXPECT_EQ(done.output,
              "mpv command 'loadlist' failed: mpv is waiting for a disk or server\n"
              "mpv command 'loadfile' failed: mpv is waiting for a disk or server\n")
        << done.errors;
}

// The last one's threads hang too. When the disk answers they end, and neither picture nor interface notices.
TEST_F(Playback, AnotherFilmPlaysWhileMpvReadsAListOnASilentDisk) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=lime:s=64x48:r=25:d=1", player.folder / "lime.mkv"});
    const std::string list = player.folder / "films.m3u";
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    player.write("script.js", "const end = '" + (player.folder / "end").native() + R"(';
        const mpv = native("mpv");
        const sleep = (ms) => new Promise((done) => setTimeout(done, ms));
        let restarts = 0;
        mpv.on("event", ({ event }) => {
            if (event === "playback-restart") ++restarts;
            if (event === "shutdown") console.log("shutdown");
        });
        async function play(film) {
            const before = restarts;
            mpv.init([["loop-file", true]], []);
            mpv.command("loadfile", [film]);
            while (restarts === before) await sleep(5);
        }
        ui.place("video", { x: 0, y: 0, width: 320, height: 240 });
        await play("film.mkv");
        try { mpv.command("loadlist", ["lavf://films.m3u"]); } catch {}
        mpv.destroy();
        await play("lime.mkv");
        console.log("plays");
        while (!(await mpv.pathsExist([end]))[0]) await sleep(5);
        const { presented } = mpv.producerStats();
        while (mpv.producerStats().presented < presented + 10) await sleep(5);
        ui.close();)");
    set("QVUI_PAYLOAD", player.folder / "script.js");
    set("QVUI_MUTE", "1");
    auto command = player.command();
    command.output = platform::Stream::pipe;
    running = platform::start_program(command).value();
    ASSERT_EQ(running->output.next_line(), "plays");

    const test::Screen screen;
    const auto is_lime = [&, window = screen.wait_for_window()] {
        return (screen.colour(window, {160, 120}) & 0xf0f0f0) == 0x00f000;
    };
    const auto render_threads = [&] {
        return std::ranges::count(test::ProcessStatus(running->process.id()).thread_names(), "mpv-render");
    };
    EXPECT_TRUE(eventually(is_lime));
    EXPECT_GE(render_threads(), 2);
    static_cast<void>(platform::Descriptor(::open(list.c_str(), O_WRONLY | O_NONBLOCK)));
    EXPECT_TRUE(eventually([&] { return render_threads() == 1; }));
    EXPECT_TRUE(is_lime());
    player.write("end", "");
    EXPECT_EQ(running->output.next_line(), std::nullopt);
    EXPECT_EQ(running->process.wait(), 0);
}

TEST_F(Playback, TheTitleTellsWhyMpvIsStillStarting) {
    RUN_IN_OWN_NETWORK();
    const std::string share = player.folder / "share";
    player.write("share/script.lua", "");
    player.write("data/config/mpv.conf", "scripts=" + share + "/script.lua\n");
    player.write("script.js", R"(
        const mpv = native("mpv");
        mpv.on("event", ({ event }) => { if (event === "playback-restart") console.log("plays"); });
        ui.place("video", { x: 0, y: 0, width: 320, height: 240 });
        ui.title("A film");
        mpv.init([...mpv.userMpvConf().options, ["keep-open", true]], []);
        mpv.command("loadfile", ["film.mkv"]);)");
    set("QVUI_PAYLOAD", player.folder / "script.js");
    set("QVUI_MUTE", "1");
    test::SilentDisk disk(share);
    disk.fall_silent();
    auto command = player.command();
    command.output = platform::Stream::pipe;
    running = platform::start_program(command).value();
    const std::string find_window = "xdotool search --sync --onlyvisible --name ";
    shell(find_window + "'^Still starting: mpv.s options name a file'");
    disk.answer();
    EXPECT_EQ(running->output.next_line(), "plays");
    shell(find_window + "'^A film$'");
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

TEST_F(Playback, ReportsTheDefaultAudioOutput) {
    const std::string socket = player.folder / "sound";
    set("HOME", player.folder);
    set("XDG_RUNTIME_DIR", player.folder);
    set("PULSE_SERVER", "unix:" + socket);
    const auto server = platform::start_program(
        {.program = "/usr/bin/pulseaudio",
         .arguments = {"-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1", "--disable-shm",
                       "--load=module-null-sink sink_name=hall sink_properties=device.description=Hall",
                       "--load=module-native-protocol-unix auth-anonymous=1 socket=" + socket},
         .environment = player.environment});
    ASSERT_TRUE(eventually([&] { return player.has("sound"); }));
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

TEST_F(Playback, ShortcutsWorkInACyrillicLayoutToo) {
    auto mpv = start({"film.mkv"});
    shell("setxkbmap us,ru");
    shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Cyrillic_softsign");
    EXPECT_TRUE(eventually([&] { return mpv.property("mute") == Json(true); }));  // where "m" is
    mpv.command({"keybind", "ф", "set volume 12"});  // a letter that the viewer has bound himself
    shell("xdotool key Cyrillic_ef");
    EXPECT_TRUE(eventually([&] { return mpv.property("volume") == Json(12.0); }));
}

TEST_F(Playback, EscapeLeavesTheWindowManagersFullscreenAndCtrlMGoesToAMiniPlayerThatCanBeMoved) {
    player.write("openbox.xml", R"(<openbox_config xmlns="http://openbox.org/3.4/rc"><keyboard>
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

    shell("xdotool key F10");
    EXPECT_TRUE(eventually([&] { return has("Geometry: 19"); }));
    EXPECT_TRUE(ctrl_m_leads_to("480x270"));
    EXPECT_TRUE(ctrl_m_leads_to("Geometry: 19"));
}

TEST_F(Playback, DevelopmentInterfaceFollowsMpvConfAndPlaysALaterLaunch) {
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
        local waits = true  -- before the first film, for longer than the player has patience with a disk
        mp.add_hook('on_before_start_file', 50, function(hook)
            if not waits then return end
            waits = false
            hook:defer()
            mp.add_timeout(4, function() hook:cont() end)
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

TEST_F(Playback, DevelopmentInterfaceGoesOnWhenADiskIsSilentAndSaysSo) {
    const std::string silent = "lavf://" + (player.folder / "silent.mkv").native();
    const std::string list = player.folder / "films.m3u";
    ASSERT_EQ(::mkfifo((player.folder / "silent.mkv").c_str(), 0600), 0);
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    const auto press = [](const std::string& key) {
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key " + key);
    };
    test::make_film(player.folder / "first.mkv", "5");
    player.write("evening.m3u", "first.mkv\nfilm.mkv\n");
    player.write("data/config/mpv.conf", "idle=no\n");  // would end mpv while it has no film
    test::MpvRemote mpv = start({silent, "evening.m3u"});
    ASSERT_TRUE(comes_to_know(mpv, "path"));
    EXPECT_TRUE(eventually([&] { return mpv.property("vo-configured") == Json(true); }));  // for texts
    // As when mpv looks for subtitles in a silent folder.
    hang(mpv, list);
    EXPECT_TRUE(eventually([&] {
        return player.text_of("errors").contains(
            silent + " is opened without the subtitles beside it: its folder does not answer");
    }));
    const auto becomes = [&](const std::string& state) {
        return eventually([&] {
            test::MpvRemote next(player.folder / "socket");  // for a moment it may still be the last one's
            return next.command({"expand-text", "${path} ${pause}"}).text().ends_with(state);
        });
    };
    EXPECT_TRUE(becomes("/silent.mkv no"));
    press("greater");
    EXPECT_TRUE(becomes("/first.mkv no")) << player.text_of("errors");
    EXPECT_THAT(player.text_of("errors"),
                HasSubstr(silent + " was left: its disk or server does not answer"));
    EXPECT_TRUE(becomes("/film.mkv yes"));
    // By remote control, which leaves the place in the playlist as it was.
    test::MpvRemote remote(player.folder / "socket");
    remote.command({"loadfile", silent});
    EXPECT_TRUE(becomes("/silent.mkv yes"));
    std::this_thread::sleep_for(std::chrono::milliseconds(500));  // now mpv waits for the disk
    remote.set("pause", false);
    remote.command({"loadfile", (player.folder / "first.mkv").native()});
    EXPECT_TRUE(becomes("/first.mkv no")) << player.text_of("errors");
    press("q");
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
}

// As when a key saves a screenshot to a share whose server has gone.
TEST_F(Playback, DevelopmentInterfaceLeavesAFilmInWhoseMiddleMpvHangs) {
    const std::string list = player.folder / "films.m3u";
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    test::make_film(player.folder / "first.mkv", "600");
    auto mpv = start({"first.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    for (const char* film : {"first.mkv", "film.mkv"})  // as a script does
        mpv.command({"loadfile", (player.folder / film).native(), "append"});
    const std::string find_window = "xdotool search --sync --onlyvisible --name ";
    mpv.send({"loadlist", "lavf://" + list, "append"});
    shell(find_window + "Quorvane windowfocus --sync mousemove 100 100 mousemove 200 100");
    shell(find_window + "'^The film stands still: a disk or server does not answer'");
    static_cast<void>(platform::Descriptor(::open(list.c_str(), O_WRONLY | O_NONBLOCK)));
    shell(find_window + "'Quorvane 2$'");
    const double place = mpv.number("time-pos");
    ASSERT_TRUE(eventually([&] { return mpv.number("time-pos") > place + 1; }));  // the film plays again

    const auto fills_the_screen = [&] {
        return shell(find_window + ". getwindowgeometry").contains("1920x1080");
    };
    mpv.set("fullscreen", true);
    EXPECT_TRUE(eventually(fills_the_screen));
    mpv.command({"playlist-move", "2", "1"});
    hang(mpv, list);
    // For its title to be seen, though the viewer touches nothing.
    EXPECT_TRUE(eventually([&] { return !fills_the_screen(); }));
    shell(find_window + "'^The film stands still' key greater");
    ASSERT_TRUE(eventually([&] {
        return player.text_of("errors").contains("The last film was left: a disk or server does not answer");
    }));
    EXPECT_TRUE(eventually([&] {
        test::MpvRemote next(player.folder / "socket");  // for a moment it may still be the last one's
        return next.command({"expand-text", "${path} ${playlist-count} ${fullscreen}"})
            .text()
            .ends_with("/film.mkv 3 yes");
    }));
}

TEST_F(Playback, DevelopmentInterfacePlaysALaterLaunchWhileMpvHangs) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    const std::string list = player.folder / "films.m3u";
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    test::make_film(player.folder / "first.mkv", "600");
    auto mpv = start({"first.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    hang(mpv, list);
    EXPECT_EQ(player.run({"film.mkv"}).exit_code, 0);
    EXPECT_TRUE(eventually([&] {
        test::MpvRemote next(player.folder / "socket");
        return next.command({"expand-text", "${filename} ${pause}"}).text() == "film.mkv no";
    }));
    EXPECT_THAT(player.text_of("errors"), HasSubstr("The last film was left"));
    EXPECT_THAT(player.text_of("errors"), testing::Not(HasSubstr("failed")));
}

TEST_F(Playback, DevelopmentInterfaceKnowsAFilmToBeOpenWhenMpvHangsFromItsFirstPictureOn) {
    player.write("data/config/mpv.conf", "demuxer-thread=no\n");  // mpv then hangs with the film's disk
    const auto silent = player.folder / "silent.mkv";
    ASSERT_EQ(::mkfifo(silent.c_str(), 0600), 0);
    const platform::Descriptor disk(::open(silent.c_str(), O_RDWR));
    const std::string beginning = player.text_of("film.mkv").substr(0, 10'000);
    ASSERT_EQ(::write(disk.get(), beginning.data(), beginning.size()), std::ssize(beginning));
    const auto mpv = start({silent});
    shell("xdotool search --sync --onlyvisible --name '^The film stands still'");
}

// As when a film's disk has gone silent, which keeps mpv from leaving it, and then another one.
TEST_F(Playback, DevelopmentInterfaceKeepsItsPlaceInThePlaylistAfterAScriptHasRemovedTheFilm) {
    const std::filesystem::path silent = player.folder / "silent.mkv", mute = player.folder / "mute.mkv";
    const std::string list = player.folder / "films.m3u";
    ASSERT_EQ(::mkfifo(silent.c_str(), 0600), 0);
    ASSERT_EQ(::mkfifo(mute.c_str(), 0600), 0);
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    test::make_film(player.folder / "long.mkv", "60");
    auto first =
        start({"long.mkv", "long.mkv", "lavf://" + silent.native(), "lavf://" + mute.native(), "film.mkv"});
    const auto becomes = [&](const std::string& state) {
        return eventually([&] {
            test::MpvRemote mpv(player.folder / "socket");  // for a moment it may still be the last one's
            return mpv.command({"expand-text", "${playlist-pos} of ${playlist-count}"}).text() == state;
        });
    };
    std::vector<platform::Descriptor> disks;
    const auto remove_and_hang = [&](const std::filesystem::path& film, const std::string& key,
                                     const std::string& text) {
        EXPECT_TRUE(eventually([&] {  // once mpv waits for the film
            return disks.emplace_back(::open(film.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC)).get() >= 0;
        }));
        shell("xdotool search --sync --onlyvisible --name . windowfocus --sync");
        test::MpvRemote mpv(player.folder / "socket");
        mpv.command({"playlist-remove", "2"});
        hang(mpv, list);
        shell("xdotool key " + key);
        return eventually([&] { return player.text_of("errors").contains(text); });
    };
    ASSERT_TRUE(becomes("0 of 5"));
    ASSERT_TRUE(comes_to_know(first, "time-pos"));  // until mpv has begun it forgets which film is wanted
    first.set("playlist-pos", 2);
    ASSERT_TRUE(remove_and_hang(silent, "a", " is not played: its disk or server does not answer"));
    EXPECT_TRUE(becomes("2 of 4"));
    ASSERT_TRUE(remove_and_hang(mute, "less", "The last film was left: a disk or server does not answer"));
    EXPECT_TRUE(becomes("1 of 3"));
}

TEST_F(Playback, DevelopmentInterfaceRestartsNoMpvThatTakesItsTimeToLeaveAFilm) {
    player.write("slow.lua", "mp.add_hook('on_unload', 50, function() os.execute('sleep 4') end)");
    player.write("data/config/mpv.conf", "scripts=slow.lua\n");
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"loadfile", "film.mkv"});
    mpv.wait_for("end-file");
    mpv.wait_for("playback-restart");
}

// As when the film ends, or the viewer goes on, just when the interface looks whether mpv hangs in the one
// before.
TEST_F(Playback, DevelopmentInterfaceRestartsNoMpvThatHasJustBegunToLeaveAFilm) {
    player.install(R"(
        const whole = native;
        let goesOn = false;
        globalThis.native = (name) => name !== "mpv" ? whole(name) : { ...whole(name), getProperty(property, format) {
            if (property === "playlist-pos" && !goesOn) {
                goesOn = true;
                whole(name).command("playlist-next", []);
            }
            return whole(name).getProperty(property, format);
        } };
    )" + platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    player.write("slow.lua", "mp.add_hook('on_unload', 50, function() os.execute('sleep 0.2') end)");
    player.write("data/config/mpv.conf", "scripts=slow.lua\n");
    test::make_film(player.folder / "long.mkv", "60");
    auto mpv = start({"long.mkv", "film.mkv"});
    EXPECT_TRUE(eventually([&] {  // by the same mpv
        return mpv.command({"expand-text", "${filename} ${eof-reached}"}) == Json("film.mkv yes");
    }));
}

TEST_F(Playback, DevelopmentInterfaceLeavesNoFilmBecauseABusyMpvMissesAQuestion) {
    player.install(R"(
        const whole = native;
        const missed = new Set(["playlist-playing-pos"]);
        globalThis.native = (name) => name !== "mpv" ? whole(name) : { ...whole(name), getProperty(property, format) {
            if (!missed.delete(property)) return whole(name).getProperty(property, format);
            console.error(`missed: ${property}`);
            throw new Error("mpv is waiting for a disk or server");
        } };
    )" + platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "long.mkv", "60");
    auto mpv = start({"long.mkv"});
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains("missed: "); }));
    const double place = mpv.number("time-pos");
    EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") > place + 1; }));
    EXPECT_THAT(player.text_of("errors"), testing::Not(HasSubstr("starts anew")));
}

TEST_F(Playback, DevelopmentInterfaceSaysWhyALinkStandsStill) {
    player.write("data/config/mpv.conf", "cache=yes\n");  // mpv then waits for a pipe as for a server
    test::run_ffmpeg(
        {"-f", "lavfi", "-i", "color=black:s=64x36:d=2", "-c:v", "mpeg4", player.folder / "black.ts"});
    const auto link = player.folder / "link.ts";
    ASSERT_EQ(::mkfifo(link.c_str(), 0600), 0);
    platform::Descriptor server(::open(link.c_str(), O_RDWR));
    const std::string beginning = player.text_of("black.ts");
    ASSERT_EQ(::write(server.get(), beginning.data(), beginning.size()), std::ssize(beginning));
    auto mpv = start({link});
    ASSERT_TRUE(comes_to_know(mpv, "paused-for-cache"));
    ASSERT_TRUE(eventually([&] { return mpv.property("paused-for-cache") == Json(true); }));

    const test::Screen screen;
    const auto window = screen.wait_for_window();
    const auto has_text = [&] {
        const auto pixels = screen.picture(window, platform::Rect{0, 0, 640, 100}).pixels;
        for (std::size_t blue = 0; blue < pixels.size(); blue += 4)
            if (pixels[blue] == std::byte{255}) return true;
        return false;
    };
    EXPECT_TRUE(eventually(has_text));
    server = platform::Descriptor();  // the film's end
    EXPECT_TRUE(eventually([&] { return !has_text(); }));
}

TEST_F(Playback, DevelopmentInterfaceKeepsThePlaceInTheFilmWhereACapitalQQuits) {
    test::make_film(player.folder / "long.mkv", "120");
    for (const int place : {0, 60}) {
        test::MpvRemote mpv = start({"long.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_GE(mpv.number("time-pos"), place);
        EXPECT_EQ(mpv.number("sub-delay"), place == 0 ? 0 : 2);  // kept with the place, unlike a pause
        EXPECT_EQ(mpv.property("pause"), Json(false));
        mpv.command({"seek", 60, "absolute+exact"});
        mpv.set("sub-delay", 2);
        mpv.set("pause", true);
        quit_with_capital_q();
    }

    // A film that has ended begins anew.
    test::MpvRemote mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 119, "absolute+exact"});
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    quit_with_capital_q();
    EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/watch_later"), testing::IsEmpty());
    mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_LT(mpv.number("time-pos"), 60);
}

TEST_F(Playback, DevelopmentInterfaceGoesOnWithTheEpisodeWhereACapitalQQuits) {
    const std::vector<std::string> episodes = {"1.mkv", "2 %31 \"#?ü.mkv", "3.mkv"};
    for (const std::string& episode : episodes) test::make_film(player.folder / episode, "120");
    for (const int place : {0, 60}) {
        test::MpvRemote mpv = start(episodes);
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_EQ(mpv.property("playlist-count"), Json(3));
        EXPECT_EQ(mpv.number("playlist-pos"), place == 0 ? 0 : 1);
        EXPECT_GE(mpv.number("time-pos"), place);
        if (place == 0) mpv.set("playlist-pos", 1);
        ASSERT_TRUE(eventually([&] {
            return mpv.command({"expand-text", "${?time-pos:${path}}"}).text().ends_with(episodes[1]);
        }));
        mpv.command({"seek", 60, "absolute+exact"});
        quit_with_capital_q();
    }
}

TEST_F(Playback, DevelopmentInterfaceKeepsThePlaceInAFilmThatBreaksOff) {
    test::make_film(player.folder / "whole.mkv", "60");
    const std::string whole = player.text_of("whole.mkv");
    player.write("film.mkv", whole.substr(0, whole.size() / 2));  // it is still being copied
    test::MpvRemote mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 28, "absolute+exact"});
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("film.mkv ends here, before"); }));
    quit_with_capital_q();
    player.write("film.mkv", whole);
    mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_GT(mpv.number("time-pos"), 27);
    quit_with_capital_q();

    // This one is whole, but its subtitles go on for longer. It begins anew when it has ended.
    player.write("words.srt", "1\n00:00:01,000 --> 00:02:00,000\nWords\n");
    test::run_ffmpeg({"-i", player.folder / "whole.mkv", "-i", player.folder / "words.srt", "-c:v", "copy",
                      "-c:a", "copy", player.folder / "said.mkv"});
    mpv = start({"said.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 59, "absolute+exact"});
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("said.mkv ends here, before"); }));
    quit_with_capital_q();
    mpv = start({"said.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_TRUE(plays_within(mpv, 0, 30));
}

TEST_F(Playback, DevelopmentInterfaceStaysWithAnEpisodeThatBreaksOff) {
    const std::vector<std::string> episodes = {"1.mkv", "2.mkv"};
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-c:v", "mpeg4", "-q:v", "2",
                      player.folder / "1.mkv"});
    const std::string whole = player.text_of("1.mkv");
    player.write("2.mkv", whole);
    const auto break_off_first = [&](test::MpvRemote& mpv, int place) {
        mpv.command({"seek", place, "absolute"});
        ASSERT_TRUE(plays_within(mpv, place + 2, place + 10));
        std::filesystem::resize_file(player.folder / "1.mkv", 0);
        std::filesystem::resize_file(player.folder / "1.mkv", whole.size());  // but there is nothing in it
        EXPECT_TRUE(
            eventually([&] { return player.text_of("errors").contains("1.mkv breaks off: its disk"); }));
    };
    test::MpvRemote mpv = start(episodes);
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    break_off_first(mpv, 100);
    quit_with_capital_q();
    player.write("1.mkv", whole);
    mpv = start(episodes);
    EXPECT_TRUE(plays_within(mpv, 100, 120));
    EXPECT_EQ(mpv.number("playlist-pos"), 0);

    // The viewer may go on to the next one, as mpv does where an episode ends.
    break_off_first(mpv, 200);
    mpv.command({"playlist-next"});
    EXPECT_TRUE(plays_within(mpv, 1, 20));
    player.write("1.mkv", whole);
    mpv.command({"playlist-prev"});
    ASSERT_TRUE(eventually([&] { return mpv.number("playlist-pos") == 0; }));
    ASSERT_TRUE(plays_within(mpv, 1, 20));
    mpv.command({"seek", 298, "absolute+exact"});
    EXPECT_TRUE(eventually([&] { return mpv.number("playlist-pos") == 1; }));
    EXPECT_TRUE(plays_within(mpv, 1, 20));
    quit_with_capital_q();
}

TEST_F(Playback, DevelopmentInterfaceKeepsThePlaceBeforeAJumpToWhatTheDiskNoLongerGives) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-f", "lavfi", "-i", "sine=d=300",
                      "-c:v", "mpeg4", "-q:v", "2", player.folder / "whole.mkv"});
    for (const bool is_break_known : {false, true}) {
        std::filesystem::copy_file(player.folder / "whole.mkv", player.folder / "film.mkv",
                                   std::filesystem::copy_options::overwrite_existing);
        test::MpvRemote mpv = start({"film.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 100, "absolute"});
        ASSERT_TRUE(plays_within(mpv, 102, 110));
        std::filesystem::resize_file(player.folder / "film.mkv", 0);  // as if it had been unplugged
        const auto is_said = [&](const char* text) {
            return eventually([&] { return player.text_of("errors").contains(text); });
        };
        EXPECT_TRUE(!is_break_known || is_said("film.mkv ends here, before"));
        mpv.command({"seek", 5});
        EXPECT_TRUE(is_said("film.mkv cannot go on there: its disk"));
        quit_with_capital_q();
        std::filesystem::copy_file(player.folder / "whole.mkv", player.folder / "film.mkv",
                                   std::filesystem::copy_options::overwrite_existing);
        mpv = start({"film.mkv"});
        EXPECT_TRUE(plays_within(mpv, 100, 120));
        quit_with_capital_q();
        std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
    }
}

TEST_F(Playback, DevelopmentInterfaceStaysOpenWhenAKeySequenceOfTheViewersEndsInQ) {
    // Those that quit never come about: the first ESC does something by itself, and a click or the wheel
    // parts two x.
    player.write("input.conf",
                 "q quit\ng-q set volume 12\nESC-ESC quit\nx ignore\nx-x quit\nWHEEL_UP ignore\n"
                 "Ctrl+Shift+F5 ignore\nCtrl+Shift+F5-q ignore\n"
                 "h no-such-command\nh-q set contrast 1\nMBTN_MID-q set hue 2\nKP_ENTER-KP1-q set gamma 3\n");
    player.write("data/config/mpv.conf", "input-conf=" + (player.folder / "input.conf").native() + "\n");
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    // At the end, where q closes the window at once.
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    shell(
        "xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync "
        "mousemove --window %1 200 100 key Escape Escape x click 2 key x click 4 key x ctrl+shift+F5 q g q "
        "h q click 2 key q KP_Enter KP_End q");
    const auto values = [&] {
        return mpv.command({"expand-text", "${volume} ${contrast} ${hue} ${gamma}"}).text();
    };
    EXPECT_TRUE(eventually([&] { return values() == "12 1 2 3"; })) << values();
    EXPECT_FALSE(running->process.wait_before(std::chrono::seconds(1)));
}

TEST_F(Playback, DevelopmentInterfaceKeepsNoPlaceInAFilmThatHasEndedHoweverAKeyIsToldToKeepIt) {
    player.write("data/config/mpv.conf", "input-conf=" + (player.folder / "input.conf").native() + "\n");
    for (const std::string line :
         {"Q no-osd quit-watch-later", "Q run touch 'more; done'; osd-msg quit_watch_later",
          "x ignore\nx-Q show-text \"bye; \"; raw async quit-watch-later"}) {
        player.write("input.conf", line + "\n");
        auto mpv = start({"film.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key x");
        quit_with_capital_q();
        EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/watch_later"),
                    testing::IsEmpty())
            << line;
    }
    EXPECT_TRUE(eventually([&] { return player.has("more; done"); }));
}

// libmpv quits twice then, and it is a matter of time what it still knows of the film. Without its picture it
// would leave a film that has no sound.
TEST_F(Playback, KeepsThePlaceInTheFilmAtMpvsEndWhereItIsToldTo) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-an", "-c", "copy", player.folder / "mute.mkv"});
    const auto done = run(R"(
        let plays = false;
        mpv.on("event", ({ event }) => { plays ||= event === "playback-restart"; });
        for (let i = 0; i < 20; ++i) {
            plays = false;
            mpv.init([["pause", true], ["save-position-on-quit", true],
                      ["watch-later-directory", `~~/places/${i}`]], []);
            mpv.command("loadfile", [i % 2 ? "film.mkv" : "mute.mkv"]);
            await until(() => plays);
            for (let n = 0; n < i % 3; ++n) mpv.command("quit", []);
            mpv.destroy();
        })");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    for (int i = 0; i < 20; ++i) {
        const auto places =
            platform::readable_entries(player.folder / "data/mpv-home/places" / std::to_string(i));
        ASSERT_EQ(places.size(), 1);
        EXPECT_THAT(platform::read_file(places[0].path).value(), HasSubstr("start="));
    }
}

// mpv keeps the place again while it closes the film, and has forgotten the time by then.
TEST_F(Playback, KeepsThePlaceInAFilmThatIsBeingClosedWhenAnotherFollowsOrThePlayerEnds) {
    RUN_IN_OWN_NETWORK();
    const std::string share = player.folder / "share";
    std::filesystem::create_directory(share);
    test::make_film(share + "/long.mkv", "20");
    player.write("data/config/mpv.conf", "save-position-on-quit=yes\nwatch-later-directory=~~/places\n");
    test::SilentDisk disk(share);
    struct {
        double time;
        std::string end;  // where the viewer has set one
        bool is_seen_to_its_end;
    } const cases[]{{5, "none", false}, {19.9, "none", true}, {5.5, "6", false}, {11.9, "12", true}};
    for (const bool player_ends_first : {false, true}) {
        for (const auto& [time, end, is_seen_to_its_end] : cases) {
            auto mpv = start({share + "/long.mkv"});
            ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
            mpv.set("keep-open", false);
            mpv.set("pause", true);
            mpv.set("end", end);
            for (const double place : {2.0, time}) {
                mpv.command({"seek", place, "absolute+exact"});
                mpv.wait_for("playback-restart");
            }
            disk.fall_silent();
            const JsonArray open_next{"loadfile", (player.folder / "film.mkv").native()};
            if (is_seen_to_its_end) {
                mpv.set("pause", false);
            } else {
                mpv.command(open_next);
            }
            EXPECT_TRUE(eventually([&] {
                return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() != "long.mkv";
            }));
            std::this_thread::sleep_for(std::chrono::milliseconds(100));  // as viewers and interfaces react
            mpv.command(open_next);
            const auto is_right = [&] {
                const bool is_kept = std::regex_search(kept_places(), std::regex("start=(5|11|12|19|20)"));
                return is_kept != is_seen_to_its_end;
            };
            if (player_ends_first) {
                running->process.ask_to_end();
                EXPECT_TRUE(eventually(is_right));
            }
            disk.answer();
            EXPECT_TRUE(eventually(is_right));
            running->process.ask_to_end();
            running->process.wait();
            EXPECT_TRUE(is_right()) << kept_places();
            std::filesystem::remove(player.folder / "socket");
        }
    }
}

// mpv deletes it as it opens the film, and goes there only later. From then on the viewer's new place counts.
TEST_F(Playback, KeepsThePlaceInAFilmThatIsLeftWhileItOpensOrCannotBeOpened) {
    for (const std::string moment : {"on_load", "on_preloaded"})
        player.write(moment + ".lua", "mp.add_hook('" + moment + "', 50, function() mp.command('quit') end)");
    const auto done = run(R"(
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        const open = async (film, end, ...options) => {
            mpv.init([["pause", true], ["start", 0], ["watch-later-directory", "~~/places"], ...options], []);
            events = [];
            mpv.command("loadfile", [film]);
            await until(() => events.includes(end));
        };
        for (const [place, keeps] of [[1, true], [1.2, false]]) {
            await open("film.mkv", "playback-restart", ["save-position-on-quit", true]);
            console.log(mpv.getProperty("time-pos", "double"));
            events = [];
            mpv.command("seek", [place, "absolute+exact"]);
            await until(() => events.includes("playback-restart"));
            mpv.destroy();
            for (const fault of [["scripts", "on_load.lua"], ["scripts", "on_preloaded.lua"], ["demuxer", "edl"]]) {
                await open("film.mkv", "end-file", ["save-position-on-quit", keeps], fault);
                mpv.destroy();
            }
        }
        await open("film.mkv", "playback-restart");
        console.log(mpv.getProperty("time-pos", "double"));
        mpv.destroy();
        await open("never watched.mkv", "end-file");)");
    EXPECT_EQ(done.output, "0\n1\n1.2\n") << done.errors;
    EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/places"), testing::IsEmpty());
}

// A script plays the other window.
TEST_F(Playback, LeavesThePlaceThatAnotherWindowKeepsWhileTheFilmOpens) {
    player.write("other.lua",
                 "mp.add_hook('on_load', 50, function() mp.command('write-watch-later-config') end)");
    const auto done = run(R"(
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.init([["scripts", "other.lua"], ["watch-later-directory", "~~/places"]], []);
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => isOpen);
        mpv.destroy();)");
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/places").size(), 1) << done.errors;
}

// mpv begins a list with the first film that has a place.
TEST_F(Playback, ReachesThePlaceInAListBehindAFilmThatIsGone) {
    test::make_film(player.folder / "gone.mkv", "2");
    test::make_film(player.folder / "last.mkv", "2");
    player.write("list.m3u", "gone.mkv\nfilm.mkv\nlast.mkv\n");
    const std::string open = R"(
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        const open = async (command, source) => {
            isOpen = false;
            mpv.init([["pause", true], ["watch-later-directory", "~~/places"]], []);
            mpv.command(command, [source]);
            await until(() => isOpen);
            console.log(mpv.getProperty("filename", "string"));
        };)";
    const auto leave = [](const std::string& film) {
        return "await open('loadfile', '" + film +
               "'); mpv.command('write-watch-later-config', []); mpv.destroy();";
    };
    EXPECT_EQ(run(open + leave("gone.mkv")).output, "gone.mkv\n");
    std::filesystem::remove(player.folder / "gone.mkv");
    const auto done = run(open + "await open('loadlist', 'list.m3u'); mpv.destroy();" + leave("last.mkv") +
                          "await open('loadlist', 'list.m3u'); mpv.destroy();");
    EXPECT_EQ(done.output, "film.mkv\nlast.mkv\nlast.mkv\n") << done.errors;
}

// A script plays yt-dlp, and the viewer who quits while it searches, or when it has found the film.
TEST_F(Playback, KeepsThePlaceInAListsLinkThatIsLeftBeforeItsFilmIsOpen) {
    player.write("searches.lua", "mp.add_hook('on_load_fail', 10, function() mp.command('quit') end)");
    player.write("found.lua", R"(
        mp.add_hook('on_load_fail', 10, function() mp.set_property('stream-open-filename', 'film.mkv') end)
        mp.add_hook('on_preloaded', 50, function() mp.command('quit') end))");
    const auto done = run(R"(
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        for (const moment of ["searches", "found"]) {
            events = [];
            mpv.init([["idle", true], ["scripts", `${moment}.lua`],
                      ["watch-later-directory", `~~/places/${moment}`]], []);
            await until(() => events.includes("idle"));
            mpv.command("loadfile", ["film.mkv", "append"]);
            mpv.command("loadfile", ["link", "append-play", "start=1"]);
            await until(() => events.includes("end-file"));
            mpv.destroy();
        })");
    for (const char* moment : {"searches", "found"}) {
        const auto places = platform::readable_entries(player.folder / "data/mpv-home/places" / moment);
        EXPECT_EQ(places.size(), 1) << moment << done.errors;
    }
}

// A script plays yt-dlp, which names a film that the server does not hand out.
TEST_F(Playback, BeginsAListAnewWhoseLinkWithAPlaceCannotBeOpened) {
    RUN_IN_OWN_NETWORK();
    player.write("found.lua", R"(
        mp.add_hook('on_load_fail', 10, function() mp.set_property('stream-open-filename', 'refused.mkv') end))");
    const auto done = run(R"(
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        mpv.init([["idle", true], ["pause", true], ["ytdl", false], ["scripts", "found.lua"],
                  ["watch-later-directory", "~~/places"]], []);
        await until(() => events.includes("idle"));
        mpv.command("loadfile", ["film.mkv", "append"]);
        mpv.command("loadfile", ["http://127.0.0.1:9/film.mkv", "append-play", "start=1"]);
        await until(() => events.includes("end-file"));
        mpv.destroy();)");
    EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/places"), testing::IsEmpty())
        << done.errors;
}

TEST_F(Playback, LeavesNoTraceOfAPrivateFilmThatCannotBeOpened) {
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let hasEnded = false;
        mpv.on("event", ({ event }) => (hasEnded ||= event === "end-file"));
        mpv.setPrivatePaths([folder], false, [], false, "");
        mpv.init([["idle", true], ["watch-later-directory", "~~/places"]], []);
        mpv.command("loadfile", ["gone.mkv", "replace", "start=1"]);
        await until(() => hasEnded);
        console.log(hasEnded);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/places"), testing::IsEmpty());
}

// Both films have a place from before. They are watched, and then left while they open.
TEST_F(Playback, KeepsThePlaceInAFilmButNotInAPrivateOne) {
    player.write("secret/film.mkv", player.text_of("film.mkv"));
    player.write("leave.lua", "mp.add_hook('on_load', 50, function() mp.command('quit') end)");
    const auto done = run("const secret = '" + (player.folder / "secret").native() + R"(';
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        const open = async (film, end, ...options) => {
            mpv.init([["pause", true], ["save-position-on-quit", true], ["watch-later-directory", "~~/places"],
                      ...options], []);
            events = [];
            mpv.command("loadfile", [film]);
            await until(() => events.includes(end));
            if (end === "playback-restart") console.log(mpv.getProperty("time-pos", "double"));
            mpv.destroy();
        };
        const films = ["film.mkv", "secret/film.mkv"];
        for (const film of films) await open(film, "playback-restart", ["start", 1]);
        mpv.setPrivatePaths([secret], false, [], false, "");
        for (const film of films) await open(film, "playback-restart");
        for (const film of films) await open(film, "end-file", ["scripts", "leave.lua"]);
        console.log("left");
        for (const film of films) await open(film, "playback-restart");)");
    EXPECT_EQ(done.output, "1\n1\n1\n1\nleft\n1\n0\n") << done.errors;
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/places").size(), 1);
}

// The interface leaves it in the moment that changes this.
TEST_F(Playback, KeepsThePlaceInAFilmAsItIsPrivateOrNotAtTheEnd) {
    const auto done = run("const film = '" + (player.folder / "film.mkv").native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        const hide = (...films) => mpv.setPrivatePaths(films, false, [], false, "");
        for (const [before, after, keeps] of [[[], [film], false], [[film], [], true]]) {
            isOpen = false;
            hide(...before);
            mpv.init([["pause", true], ["save-position-on-quit", true],
                      ["watch-later-directory", `~~/places/${keeps}`]], []);
            mpv.command("loadfile", [film]);
            await until(() => isOpen);
            hide(...after);
            mpv.command("quit", []);
            mpv.destroy();
        })");
    const auto places = player.folder / "data/mpv-home/places";
    EXPECT_THAT(platform::readable_entries(places / "false"), testing::IsEmpty()) << done.errors;
    EXPECT_EQ(platform::readable_entries(places / "true").size(), 1) << done.errors;
}

TEST_F(Playback, KeepsNoPlaceInAPrivateFilmThatPlaysWhileTheInterfaceBeginsToKeepPlaces) {
    player.write("secret.mkv", player.text_of("film.mkv"));
    const auto done = run("const secret = '" + (player.folder / "secret.mkv").native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        const open = async (film) => {
            isOpen = false;
            mpv.command("loadfile", [film]);
            await until(() => isOpen);
        };
        mpv.setPrivatePaths([secret], false, [], false, "");
        const option = "save-position-on-quit";
        const ways = [() => mpv.setProperty(option, true), () => mpv.command("set", [option, "yes"])];
        for (const [i, begin] of ways.entries()) {
            mpv.init([["pause", true], ["watch-later-directory", `~~/places/${i}`]], []);
            await open(secret);
            begin();
            await open("film.mkv");
            mpv.command("quit", []);
            mpv.destroy();
        }
        mpv.init([["pause", true], ["watch-later-directory", "~~/places/none"]], []);
        await open(secret);
        for (const choice of [true, false]) mpv.setProperty(option, choice);
        await open("film.mkv");
        mpv.command("quit", []);
        mpv.destroy();)");
    EXPECT_FALSE(exists(player.folder / "data/mpv-home/places/none"));
    for (const char* way : {"0", "1"})
        EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/places" / way).size(), 1)
            << done.errors;
}

// mpv keeps a place at once then, and the film's list with it. One core has to end before the player hears
// more than that the film begins.
TEST_F(Playback, KeepsNoPlaceInAPrivateFilmThatIsLeftAsSoonAsItBegins) {
    player.write("secret/film.mkv", player.text_of("film.mkv"));
    player.write("secret/list.m3u", (player.folder / "secret/film.mkv").native());
    constexpr const char* hook = R"(mp.add_hook('on_load', -50, function(hook)
        if mp.get_property('path'):match('film.mkv') then %s end
    end))";
    player.write("next.lua", fmt::sprintf(hook, "mp.command('loadfile next')"));
    player.write("leave.lua", fmt::sprintf(hook, "mp.command('quit')"));
    player.write("wait.lua", fmt::sprintf(hook, "hook:defer()"));
    const auto done = run("const secret = '" + (player.folder / "secret").native() + R"(';
        let begun = 0;
        mpv.on("event", ({ event }) => (begun += event === "start-file"));
        mpv.setPrivatePaths([secret], false, [], false, "");
        for (const script of ["next.lua", "leave.lua", "wait.lua"]) {
            begun = 0;
            mpv.init([["save-position-on-quit", true], ["watch-later-directory", `~~/${script}`],
                      ["write-filename-in-watch-later-config", true], ["scripts", script]], []);
            mpv.command("loadfile", [`${secret}/list.m3u`]);
            await until(() => begun >= 2);
            await sleep(100);
            mpv.destroy();
        }
        console.log(begun);)");
    EXPECT_EQ(done.output, "2\n") << done.errors;
    for (const char* script : {"next.lua", "leave.lua", "wait.lua"})
        for (const auto& place : platform::readable_entries(player.folder / "data/mpv-home" / script))
            EXPECT_THAT(platform::read_file(place.path).value(),
                        testing::Not(testing::ContainsRegex("secret|film")))
                << script;
}

// The viewer may also hide the film, or hide it no longer, while it plays.
TEST_F(Playback, DeletesThePlaceInAPrivateFilmAfterACrash) {
    const auto places = [&] {
        return platform::readable_entries(player.folder / "data/mpv-home/places").size();
    };
    struct {
        std::string changes;
        bool keeps;
        std::string ignores_folders = "no";  // as mpv names the places from the middle of the film on
        std::string source = "film.mkv";
    } const cases[]{{"hide(film), hide(film)", false},
                    {"hide(film), hide(film)", false, "yes"},
                    {"hide(), hide(film)", false},
                    {"hide(film), hide()", true},
                    {"hide(), allow('/elsewhere')", false},
                    {"hide(film), hide(film, '/elsewhere')", false, "no", "list.m3u"}};
    player.write("list.m3u", "#EXTM3U\nfilm.mkv\n");
    for (const auto& [changes, keeps, ignores_folders, source] : cases) {
        run("const film = '" + (player.folder / "film.mkv").native() + R"(';
            let isOpen = false;
            mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
            const hide = (...films) => [films, false, [], false, ""];
            const allow = (folder) => [[], false, [folder], false, ""];
            const [before, after] = [)" +
            changes + R"(];
            mpv.setPrivatePaths(...before);
            mpv.init([["pause", true], ["watch-later-directory", "~~/places"]], []);
            mpv.command("loadfile", [")" +
            source + R"("]);
            await until(() => isOpen);
            mpv.setPrivatePaths(...after);
            mpv.setProperty("ignore-path-in-watch-later-config", ")" +
            ignores_folders + R"(");
            await sleep(100);
            mpv.command("write-watch-later-config", []);
            mpv.command("run", ["kill", "-KILL", String(mpv.getProperty("pid", "int64"))]);
            await until(() => false);)");
        // The list has a place of its own, and so have the folders that it lies in.
        const std::size_t private_places = source == "film.mkv" ? 1 : 2;
        const std::size_t kept = places() - (keeps ? 0 : private_places);
        ASSERT_GE(places(), private_places) << changes;
        // The next start doesn't wait for the disk.
        const auto next_start = [&] { return run("await sleep(100);").exit_code == 0 && places() == kept; };
        EXPECT_TRUE(eventually(next_start)) << changes << ignores_folders;
        EXPECT_THAT(platform::readable_entries(player.folder / "data/private-places"), testing::IsEmpty());
        std::filesystem::remove_all(player.folder / "data/mpv-home/places");
    }
}

// A crash has left the film on the list there.
TEST_F(Playback, OpensFilmsAtOnceAndKeepsThePlaceInOneThatIsHiddenNoLongerWhereTheListsDiskIsSilent) {
    RUN_IN_OWN_NETWORK();
    const auto lists = player.folder / "data/private-places";
    const std::string open = "const folder = '" + player.folder.native() + R"(', film = `${folder}/film.mkv`;
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.init([["pause", true], ["watch-later-directory", "~~/places"]], []);
        const open = async (...hidden) => {
            isOpen = false;
            mpv.setPrivatePaths(hidden, false, [], false, "");
            mpv.command("loadfile", [film]);
            await until(() => isOpen);
        };)";
    run(open + R"(
        await open(film);
        await sleep(200);
        mpv.command("run", ["kill", "-KILL", String(mpv.getProperty("pid", "int64"))]);
        await until(() => false);)");
    ASSERT_EQ(platform::readable_entries(lists).size(), 1);

    test::SilentDisk disk(lists);
    disk.fall_silent();
    const std::jthread sleeper([&] {
        EXPECT_TRUE(eventually([&] { return player.has("films were open"); }));
        disk.answer();
    });
    const auto done = run(open + R"(
        const start = Date.now();
        await open(film);
        await open();
        await open(folder);
        await open();
        console.log(Date.now() - start < 2000 || Date.now() - start);
        mpv.command("write-watch-later-config", []);
        mpv.command("run", ["touch", `${folder}/films were open`]);
        await sleep(300);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    EXPECT_THAT(platform::readable_entries(lists), testing::IsEmpty());
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/places").size(), 1);
}

TEST_F(Playback, KeepsNoPlaceInAPrivateFilmWhoseNameIsNotUtf8) {
    player.write("secret/caf\xe9.mkv", player.text_of("film.mkv"));
    const auto done = run("const secret = '" + (player.folder / "secret").native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.setPrivatePaths([secret], false, [], false, "");
        mpv.init([["pause", true], ["save-position-on-quit", true], ["watch-later-directory", "~~/places"],
                  ["write-filename-in-watch-later-config", true]], []);
        for (const film of [secret, "film.mkv"]) {
            isOpen = false;
            mpv.command("loadfile", [film]);
            await until(() => isOpen);
        }
        mpv.destroy();
        console.log(isOpen);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    for (const auto& place : platform::readable_entries(player.folder / "data/mpv-home/places"))
        EXPECT_THAT(platform::read_file(place.path).value(), testing::Not(testing::HasSubstr("caf")));
}

TEST_F(Playback, GoesOnInAFolderOfListsWhereThePublicFilmWasLeft) {
    player.write("secret.mkv", player.text_of("film.mkv"));
    player.write("lists/1.m3u", (player.folder / "secret.mkv").native());
    player.write("lists/2.m3u", (player.folder / "film.mkv").native());
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.setPrivatePaths([`${folder}/secret.mkv`], false, [], false, "");
        mpv.init([["pause", true], ["save-position-on-quit", true], ["watch-later-directory", "~~/places"]], []);
        for (const list of ["lists/2.m3u", "lists/1.m3u", "lists"]) {
            isOpen = false;
            mpv.command("loadfile", [`${folder}/${list}`]);
            await until(() => isOpen);
            console.log(mpv.getProperty("filename", "string"));
        })");
    EXPECT_EQ(done.output, "film.mkv\nsecret.mkv\nfilm.mkv\n") << done.errors;
}

TEST_F(Playback, LeavesAPrivateFilmAtOnceWhereTheDiskOfOtherPrivateFoldersIsSilent) {
    RUN_IN_OWN_NETWORK();
    std::filesystem::create_directory(player.folder / "share");
    test::SilentDisk disk(player.folder / "share");
    const std::jthread sleeper([&] {
        EXPECT_TRUE(eventually([&] { return player.has("film plays"); }));
        disk.fall_silent();
        EXPECT_TRUE(eventually([&] { return player.has("film is left"); }));
        disk.answer();
    });
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        const film = `${folder}/film.mkv`;
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.setPrivatePaths([film, ...[1, 2, 3, 4, 5].map((i) => `${folder}/share/${i}`)], false, [], false, "");
        mpv.init([["pause", true]], []);
        mpv.command("loadfile", [film]);
        await until(() => isOpen);
        mpv.command("run", ["touch", `${folder}/film plays`]);
        await sleep(2500);
        const start = Date.now();
        mpv.destroy();
        console.log(Date.now() - start < 1000 || Date.now() - start);
        mpv.init([], []);
        mpv.command("run", ["touch", `${folder}/film is left`]);
        await sleep(100);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
}

TEST_F(Playback, KeepsNoPlaceInAFilmThatALinkHidesWhereTheDiskOfOtherPrivateFoldersIsSilent) {
    RUN_IN_OWN_NETWORK();
    player.write("secret/film.mkv", player.text_of("film.mkv"));
    std::filesystem::create_directory_symlink("secret", player.folder / "link");
    std::filesystem::create_directory(player.folder / "share");
    test::SilentDisk disk(player.folder / "share");
    disk.fall_silent();
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        const hidden = ["share/1", "share/2", "share/3", "secret"];
        mpv.setPrivatePaths(hidden.map((name) => `${folder}/${name}`), false, [], false, "");
        for (const film of ["film.mkv", "link/film.mkv"]) {
            isOpen = false;
            mpv.init([["save-position-on-quit", true], ["watch-later-directory", `~~/places/${film}`]], []);
            mpv.command("loadfile", [`${folder}/${film}`]);
            await until(() => isOpen);
            mpv.command("quit", []);
            mpv.destroy();
        })");
    const auto places = player.folder / "data/mpv-home/places";
    EXPECT_EQ(platform::readable_entries(places / "film.mkv").size(), 1) << done.errors;
    EXPECT_THAT(platform::readable_entries(places / "link/film.mkv"), testing::IsEmpty()) << done.errors;
}

TEST_F(Playback, KeepsNoPlaceInAFilmThatALinkHidesAfterItsDiskHasFallenSilent) {
    RUN_IN_OWN_NETWORK();
    for (const char* file : {"secret/film.mkv", "public/film.mkv"})
        player.write("share/" + std::string(file), player.text_of("film.mkv"));
    std::filesystem::create_directory_symlink("share", player.folder / "link");
    test::SilentDisk disk(player.folder / "share", player.folder / "link");
    for (const char* kind : {"secret", "public"}) {
        const std::jthread sleeper([&] {
            EXPECT_TRUE(eventually([&] { return player.has("plays"); }));
            disk.fall_silent();
            player.write("silent", "");
        });
        const auto done = run("const folder = '" + player.folder.native() + "', kind = '" + kind + R"(';
            let isOpen = false;
            mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
            mpv.init([["pause", true], ["save-position-on-quit", true],
                      ["watch-later-directory", `~~/places/${kind}`]], []);
            mpv.command("loadfile", [`${folder}/link/${kind}/film.mkv`]);
            await until(() => isOpen);
            mpv.command("run", ["touch", `${folder}/plays`]);
            while (!(await mpv.pathsExist([`${folder}/silent`]))[0]) await sleep(5);
            mpv.setPrivatePaths([`${folder}/share/secret`], false, [], false, "");
            mpv.command("quit", []);
            mpv.destroy();)");
        disk.answer();
        const auto places = platform::readable_entries(player.folder / "data/mpv-home/places" / kind);
        EXPECT_EQ(places.size(), kind == std::string("public")) << done.errors;
        for (const char* file : {"plays", "silent"}) std::filesystem::remove(player.folder / file);
    }
}

// The place in a private film is deleted as soon as the disk answers, or at the next start.
TEST_F(Playback, TellsOfAFilmsEndWhileTheDiskWithThePlacesIsSilent) {
    RUN_IN_OWN_NETWORK();
    const std::string film = player.folder / "film.mkv";
    std::filesystem::create_directory(player.folder / "places");
    test::SilentDisk disk(player.folder / "places");
    for (const std::string& hidden : {std::string("/secret"), film}) {
        const std::jthread sleeper([&] {
            EXPECT_TRUE(eventually([&] { return player.has("plays"); }));
            disk.fall_silent();
            player.write("silent", "");
        });
        const auto done = run("const folder = '" + player.folder.native() + "', hidden = '" + hidden + R"(';
        let last;
        mpv.setPrivatePaths([hidden], false, [], false, "");
        mpv.on("event", ({ event }) => (last = event));
        mpv.init([["pause", true], ["idle", true], ["save-position-on-quit", true],
                  ["watch-later-directory", `${folder}/places`]], []);
        mpv.command("loadfile", [`${folder}/film.mkv`]);
        await until(() => last === "playback-restart");
        if (hidden.startsWith(folder)) mpv.command("write-watch-later-config", []);
        mpv.command("run", ["touch", `${folder}/plays`]);
        while (!(await mpv.pathsExist([`${folder}/silent`]))[0]) await sleep(5);
        mpv.setProperty("pause", false);
        await until(() => last === "idle");
        console.log(last);)");
        EXPECT_EQ(done.output, "idle\n") << done.errors;
        disk.answer();
        for (const char* file : {"plays", "silent"}) std::filesystem::remove(player.folder / file);
    }
    EXPECT_FALSE(std::filesystem::is_empty(player.folder / "places"));
    run("await sleep(500);");
    EXPECT_TRUE(std::filesystem::is_empty(player.folder / "places"));
}

TEST_F(Playback, EndsAFilmWithItsWindowThoughTheSettingsWaitForASilentDisk) {
    RUN_IN_OWN_NETWORK();
    std::filesystem::create_directory(player.folder / "places");
    test::SilentDisk disk(player.folder / "data");
    const std::jthread sleeper([&] {
        EXPECT_TRUE(eventually([&] { return player.has("plays"); }));
        disk.fall_silent();
        player.write("silent", "");
        EXPECT_TRUE(eventually([&] { return !std::filesystem::is_empty(player.folder / "places"); }));
        disk.answer();
    });
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let plays = false;
        mpv.on("event", ({ event }) => { plays ||= event === "playback-restart"; });
        mpv.init([["loop-file", true], ["save-position-on-quit", true],
                  ["watch-later-directory", `${folder}/places`]], []);
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => plays);
        mpv.command("run", ["touch", `${folder}/plays`]);
        while (!(await mpv.pathsExist([`${folder}/silent`]))[0]) await sleep(5);
        localStorage.setItem("volume", "80");)");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    EXPECT_THAT(player.text_of("data/localStorage.json"), HasSubstr("volume"));
}

// As on a memory stick without links, where the fonts' folder cannot be made.
TEST_F(Playback, KeepsPlacesWithoutTheViewersFonts) {
    player.write("data/mpv-home", "");
    std::filesystem::create_directory(player.folder / "places");
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let plays = false;
        mpv.on("event", ({ event }) => { plays ||= event === "playback-restart"; });
        mpv.init([["watch-later-directory", `${folder}/places`]], []);
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => plays);
        mpv.command("write-watch-later-config", []);)");
    EXPECT_FALSE(std::filesystem::is_empty(player.folder / "places")) << done.errors;
}

TEST_F(Playback, KeepsTheViewersChoiceToKeepNoPlacesForTheNextFilms) {
    const auto done = run(R"(
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.init([["pause", true], ["save-position-on-quit", true]], []);
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => isOpen);
        mpv.command("set", ["save-position-on-quit", "no"]);
        isOpen = false;
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => isOpen);
        console.log(isOpen, mpv.getProperty("save-position-on-quit", "string"));)");
    EXPECT_EQ(done.output, "true no\n") << done.errors;
}

TEST_F(Playback, KeepsTheInterfacesLastChoiceForTheNextFilmsAfterOneIsHidden) {
    const auto done = run("const film = '" + (player.folder / "film.mkv").native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.init([["pause", true]], []);
        mpv.command("loadfile", [film]);
        await until(() => isOpen);
        for (const choice of [true, false]) mpv.setProperty("save-position-on-quit", choice);
        mpv.setPrivatePaths([film], false, [], false, "");
        mpv.setProperty("save-position-on-quit", true);
        isOpen = false;
        mpv.command("loadfile", [film]);
        await until(() => isOpen);
        mpv.setPrivatePaths([], false, [], false, "");
        await sleep(100);
        console.log(isOpen, mpv.getProperty("save-position-on-quit", "string"));)");
    EXPECT_EQ(done.output, "true yes\n") << done.errors;
}

// The public film lies on that disk. While the private one plays, mpv waits for a list there, and does what
// the interface has asked for only when it is back.
TEST_F(Playback, KeepsThePlaceInAFilmButNotInAPrivateOneWhereADiskSleepsAsTheInterfaceBeginsToKeepPlaces) {
    RUN_IN_OWN_NETWORK();
    player.write("share/film.mkv", player.text_of("film.mkv"));
    player.write("share/list.m3u", "film.mkv\n");
    test::SilentDisk disk(player.folder / "share");
    const std::jthread sleeper([&] {
        // The list is waited for for five seconds.
        for (const auto& [film, seconds] : {std::pair("film.mkv plays", 2), {"secret.mkv plays", 7}}) {
            EXPECT_TRUE(eventually([&] { return player.has(film); }));
            disk.fall_silent();
            std::this_thread::sleep_for(std::chrono::seconds(seconds));
            disk.answer();
        }
    });
    player.write("secret.mkv", player.text_of("film.mkv"));
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.setPrivatePaths([`${folder}/secret.mkv`], false, [], false, "");
        for (const film of ["share/film.mkv", "secret.mkv"]) {
            isOpen = false;
            mpv.init([["pause", true], ["watch-later-directory", `~~/places/${film}`]], []);
            mpv.command("loadfile", [`${folder}/${film}`]);
            await until(() => isOpen);
            mpv.command("run", ["touch", `${folder}/${film.split("/").pop()} plays`]);
            await sleep(500);
            const attempt = (work) => { try { work(); } catch {} };
            if (film === "secret.mkv") attempt(() => mpv.command("loadlist", [`lavf://${folder}/share/list.m3u`, "append"]));
            attempt(() => mpv.setProperty("save-position-on-quit", true));
            await sleep(3000);
            mpv.destroy();
        })");
    const auto places = player.folder / "data/mpv-home/places";
    EXPECT_EQ(platform::readable_entries(places / "share/film.mkv").size(), 1) << done.errors;
    EXPECT_THAT(platform::readable_entries(places / "secret.mkv"), testing::IsEmpty()) << done.errors;
}

// mpv waits for a list, and obeys the key only later. By then the player has left this core behind, and the
// viewer has kept a place in another.
TEST_F(Playback, ForgetsThePlaceThatAKeyKeepsLateInAPrivateFilmAndNoneThatTheViewerHasKeptSince) {
    player.write("secret/film.mkv", player.text_of("film.mkv"));
    player.write("secret/list.m3u", (player.folder / "film.mkv").native());
    ASSERT_EQ(::mkfifo((player.folder / "slow").c_str(), 0600), 0);
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        const open = async (film) => {
            isOpen = false;
            mpv.init([["pause", true], ["watch-later-directory", "~~/places"],
                      ["write-filename-in-watch-later-config", true]], []);
            mpv.command("loadfile", [`${folder}/${film}`]);
            await until(() => isOpen);
        };
        const attempt = (...command) => { try { mpv.command(...command); } catch {} };
        mpv.setPrivatePaths([`${folder}/secret`], false, [], false, "");
        for (const [film, key] of [["secret/film.mkv", "y"], ["secret/list.m3u", "n"]]) {
            await open(film);
            mpv.command("keybind", ["y", "quit-watch-later"]);
            attempt("loadlist", [`lavf://${folder}/slow`, "append"]);
            attempt("keypress", [key]);
            mpv.destroy();
            await open("film.mkv");
            mpv.command("quit-watch-later", []);
            mpv.destroy();
            mpv.init([], []);
            mpv.command("run", ["sh", "-c", `echo > ${folder}/slow`]);
            await sleep(1500);
            mpv.destroy();
        }
        console.log(isOpen);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    EXPECT_THAT(kept_places(), HasSubstr("# " + (player.folder / "film.mkv").native()));
    EXPECT_THAT(kept_places(), testing::Not(HasSubstr("secret")));
}

// A folder or a kind of film may have settings of its own, which mpv takes back when the film has ended.
TEST_F(Playback, KeepsNoPlaceInAPrivateFilmWithAFolderForPlacesOfItsOwn) {
    player.write("data/mpv-home/mpv.conf",
                 "[extension.mkv]\nwatch-later-directory=~~/places\nignore-path-in-watch-later-config=yes\n");
    const auto done = run("const film = '" + (player.folder / "film.mkv").native() + R"(';
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        for (const hidden of [[], [film]]) {
            mpv.setPrivatePaths(hidden, false, [], false, "");
            events = [];
            mpv.init([["pause", true]], []);
            await until(() => events.includes("idle"));
            mpv.command("loadfile", [film]);
            await until(() => events.includes("playback-restart"));
            mpv.command("quit-watch-later", []);
            mpv.destroy();
            console.log(hidden.length);
        })");
    EXPECT_EQ(done.output, "0\n1\n") << done.errors;
    EXPECT_TRUE(player.has("data/mpv-home/places"));
    EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/places"), testing::IsEmpty());
}

// The first film of a list is hidden while mpv already begins to open the next one.
TEST_F(Playback, KeepsThePlaceInAFilmWhoseForerunnerIsHiddenWhileItOpens) {
    player.write("next.mkv", player.text_of("film.mkv"));
    player.write("wait.lua", R"(
        mp.add_hook('on_load', -50, function(hook)
            if mp.get_property('playlist-pos') == '0' then return end
            hook:defer()
            mp.register_script_message('go on', function() hook:cont() end)
        end))");
    const auto done = run("const film = '" + (player.folder / "film.mkv").native() + R"(';
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        mpv.init([["pause", true], ["save-position-on-quit", true], ["scripts", "wait.lua"],
                  ["reset-on-next-file", "all"]], []);
        mpv.command("loadfile", [film]);
        mpv.command("loadfile", ["next.mkv", "append"]);
        await until(() => events.includes("playback-restart"));
        events = [];
        mpv.command("playlist-next", []);
        await until(() => events.includes("start-file"));
        mpv.setPrivatePaths([film], false, [], false, "");
        await sleep(100);
        mpv.command("script-message", ["go on"]);
        await until(() => events.includes("playback-restart"));
        console.log(mpv.getProperty("playlist-pos", "string"), mpv.getProperty("save-position-on-quit", "string"));)");
    EXPECT_EQ(done.output, "1 yes\n") << done.errors;
}

// One is left while it opens. The other comes out of a private list, whose name mpv would keep too.
TEST_F(Playback, KeepsThePlaceInAPublicFilmWhileOthersAndItsListArePrivate) {
    player.write("leave.lua", "mp.add_hook('on_load', 50, function() mp.command('quit') end)");
    player.write("secret/list.m3u", (player.folder / "film.mkv").native());
    const auto done = run("const secret = '" + (player.folder / "secret").native() + R"(';
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        mpv.setPrivatePaths([secret], false, [], false, "");
        const open = async (end, option, ...film) => {
            events = [];
            mpv.init([["pause", true], ["watch-later-directory", `~~/places/${end}`],
                      ["write-filename-in-watch-later-config", true], option], []);
            mpv.command("loadfile", film);
            await until(() => events.includes(end));
            mpv.destroy();
        };
        await open("end-file", ["scripts", "leave.lua"], "film.mkv", "replace", "start=1");
        await open("playback-restart", ["save-position-on-quit", true], `${secret}/list.m3u`);)");
    for (const char* end : {"end-file", "playback-restart"}) {
        EXPECT_THAT(kept_places(end), HasSubstr("film.mkv")) << done.errors;
        EXPECT_THAT(kept_places(end), testing::Not(HasSubstr("secret")));
    }
}

// Whoever opens the film by its real path does not name the allowed folder.
TEST_F(Playback, KeepsThePlaceInAFilmOfAnAllowedFolderThatIsALink) {
    player.write("disk/film.mkv", player.text_of("film.mkv"));
    std::filesystem::create_directory_symlink(player.folder / "disk", player.folder / "videos");
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.setPrivatePaths([], false, [`${folder}/videos`], false, "");
        mpv.init([["pause", true], ["save-position-on-quit", true], ["watch-later-directory", "~~/places"]], []);
        mpv.command("loadfile", [`${folder}/disk/film.mkv`]);
        await until(() => isOpen);
        mpv.destroy();)");
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/places").size(), 1) << done.errors;
}

// While it sleeps, nobody knows whether the film is private.
TEST_F(Playback, KeepsThePlaceInAFilmWhoseDiskHadToWakeUp) {
    RUN_IN_OWN_NETWORK();
    player.write("share/film.mkv", player.text_of("film.mkv"));
    test::SilentDisk disk(player.folder / "share");
    disk.fall_silent();
    const std::jthread later([&] {
        std::this_thread::sleep_for(std::chrono::seconds(3));
        disk.answer();
    });
    const auto done = run("const film = '" + (player.folder / "share/film.mkv").native() + R"(';
        let isOpen = false;
        mpv.on("event", ({ event }) => (isOpen ||= event === "playback-restart"));
        mpv.setPrivatePaths(["/secret"], false, [], false, "");
        mpv.init([["pause", true], ["save-position-on-quit", true], ["watch-later-directory", "~~/places"]], []);
        mpv.command("loadfile", [film, "replace", "start=1"]);
        await until(() => isOpen);
        console.log(isOpen);
        mpv.destroy();)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/places").size(), 1);
}

// What is decided for the last film reaches mpv when the disk answers for this one. mpv then works out anew
// what the interface observes: whoever waits for mpv in that moment may never hear that it is done.
TEST_F(Playback, OpensEachFilmWhoseForerunnerIsHiddenWhileItsDiskIsSlow) {
    RUN_IN_OWN_NETWORK();
    std::filesystem::create_directory(player.folder / "share");
    test::SilentDisk disk(player.folder / "share");
    const std::jthread slow([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            disk.fall_silent();
            std::this_thread::sleep_for(std::chrono::milliseconds(120));
            disk.answer();
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    });
    const auto done = run("const share = '" + (player.folder / "share").native() + R"(';
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        mpv.init([["idle", true], ["osd-level", 0], ["save-position-on-quit", true]], Array(2000).fill(["sub-text", "string"]));
        const begin = Date.now();
        let film = 0;
        do {
            events = [];
            mpv.command("loadfile", [`${share}/${++film}`]);
            await until(() => events.includes("start-file"));
            mpv.setPrivatePaths([`${share}/${film - 1}`], false, [], false, "");
            await until(() => events.includes("end-file"));
        } while (events.includes("end-file") && Date.now() < begin + 6000);
        console.log(events.includes("end-file"));)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
}

// mpv has kept it at the key, and quits again while it still waits for the disk to close the film.
TEST_F(Playback, DevelopmentInterfaceKeepsThePlaceInAFilmThatIsQuitAfterItsDiskHasFallenSilent) {
    RUN_IN_OWN_NETWORK();
    player.write("data/config/mpv.conf", "save-position-on-quit=yes\npause=yes\n");
    player.write("share/film.mkv", player.text_of("film.mkv"));
    test::SilentDisk disk(player.folder / "share");
    auto mpv = start({"share/film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    disk.fall_silent();
    shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key q");
    EXPECT_TRUE(running->process.wait_before(std::chrono::seconds(30)));  // 1, unless mpv has read it all
    const auto places = platform::readable_entries(player.folder / "data/mpv-home/watch_later");
    ASSERT_EQ(places.size(), 1);
    EXPECT_THAT(platform::read_file(places[0].path).value(), HasSubstr("start="));
}

// mpv itself ends only after it has left its film. What the viewer opens meanwhile is not lost.
TEST_F(Playback, DevelopmentInterfaceClosesAtTheQuitKeyWhileADiskIsSilent) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    const std::string silent = player.folder / "silent.mkv";
    ASSERT_EQ(::mkfifo(silent.c_str(), 0600), 0);
    test::MpvRemote mpv = start({"lavf://" + silent});
    ASSERT_TRUE(comes_to_know(mpv, "path"));
    shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key q");
    const auto launch = platform::start_program(player.command({"film.mkv"})).value();
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("exit clean=false"); }));
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 1);
    test::MpvRemote other(player.folder / "socket");  // in a window of its own
    EXPECT_TRUE(eventually([&] {
        return other.command({"expand-text", "${path}"}).text().ends_with("/film.mkv");
    }));
    other.send({"quit"});
    EXPECT_EQ(launch.process.wait(), 0);
    EXPECT_TRUE(
        eventually([&] { return platform::readable_entries(player.folder / "data/cache/guests").empty(); }));
}

TEST_F(Playback, DevelopmentInterfaceCanShowTextsInFullscreenWhileItsFirstDiskIsSilent) {
    const std::string silent = player.folder / "silent.mkv";
    ASSERT_EQ(::mkfifo(silent.c_str(), 0600), 0);
    test::MpvRemote mpv = start({"--fullscreen", silent});
    EXPECT_TRUE(
        eventually([&] { return mpv.property("vo-configured") == Json(true); }, std::chrono::seconds(10)));
}

TEST_F(Playback, DevelopmentInterfaceSaysInItsTitleWhatMpvCannotShow) {
    set("MPV_DLL", player.folder / "missing.so");
    running = platform::start_program(player.command({"film.mkv"})).value();
    shell("xdotool search --sync --onlyvisible --name '^Nothing can be played: loading libmpv'");
    shell(
        "xdotool search --onlyvisible --name ^Nothing windowfocus --sync key q || true");  // the window goes
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(10)), 0);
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

TEST_F(Playback, DevelopmentInterfaceSaysWhyAnMp4FromAServerWithoutRangesIsNotPlayed) {
    // Its index lies at the end, further from the start than mpv's buffer reaches.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=640x360:d=6", "-c:v", "mjpeg", "-q:v", "1",
                      player.folder / "film.mp4"});
    auto listener = net::TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value();
    const net::HttpServer server(
        std::move(listener),
        [film = player.text_of("film.mp4")](net::IncomingRequest) -> net::Task<Result<net::HttpAnswer>> {
            net::HttpAnswer answer;
            answer.body = film;
            co_return answer;
        });
    const auto mpv = start({"http://" + server.local().text() + "/film.mp4"});
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("its server allows no seeking"); }))
        << player.text_of("errors");
}

TEST_F(Playback, DevelopmentInterfaceSaysThatThereIsNoSoundOutput) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "sine=d=2", "-f", "lavfi", "-i", "color=s=64x64:d=1", "-map", "0",
                      "-map", "1", "-frames:v", "1", "-disposition:v", "attached_pic",
                      player.folder / "song.mp3"});
    auto mpv = start({"song.mp3"}, "pcm;ao-pcm-file=/");  // no file that can be written
    const auto says = [&](const char* text) {
        return eventually([&] { return player.text_of("errors").contains(text); });
    };
    EXPECT_TRUE(says("song.mp3 is not played: there is no sound output")) << player.text_of("errors");
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-an", "-c", "copy", player.folder / "mute.mkv"});
    for (const char* film : {"mute.mkv", "film.mkv"}) {
        mpv.command({"loadfile", (player.folder / film).native()});
        mpv.wait_for("playback-restart");
    }
    EXPECT_TRUE(says("film.mkv plays without sound: there is no sound output")) << player.text_of("errors");
    EXPECT_FALSE(player.text_of("errors").contains("mute.mkv plays"));
}

TEST_F(Playback, DevelopmentInterfaceFindsNoFaultInAFilmWhosePictureAndSoundAreSwitchedOff) {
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
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("gone.mkv is not played"); }));
    EXPECT_FALSE(player.text_of("errors").contains("film.mkv is not played")) << player.text_of("errors");
}

TEST_F(Playback, DevelopmentInterfaceSaysThatAListIsEmpty) {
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
        let plays = false;
        mpv.on("event", ({ event }) => { plays ||= event === "playback-restart"; });
        mpv.init([["idle", true], ["ao", "null"]], []);
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => plays);
        console.log(plays);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    for (const char* library : {"libmpv", "libjavascriptcore"})
        EXPECT_THAT(done.errors, testing::ContainsRegex(library + std::string(".* waits until the system")));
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

TEST_F(Playback, ALinkEndsWhoseSoundIsSwitchedOnWhenAllOfItHasCome) {
    // In none can mpv go back for the sound: this server allows no seeking, and both parts begin at 0.
    test::run_ffmpeg({"-i", player.folder / "film.mkv", player.folder / "part.ts"});
    test::StandInService server;
    server.answer("/film.mkv", test::http_answer(200, player.text_of("film.mkv")));
    server.answer("/part.ts", test::http_answer(200, player.text_of("part.ts")));
    server.answer("/film.m3u8", test::http_answer(200,
                                                  "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\npart.ts\n"
                                                  "#EXT-X-DISCONTINUITY\n#EXTINF:2,\npart.ts\n"
                                                  "#EXT-X-ENDLIST\n"));
    player.write("data/config/mpv.conf", "speed=4\n");
    auto mpv = start({});
    for (const std::string link : {"/film.mkv", "/film.m3u8", "/part.ts"}) {
        mpv.set("aid", "no");
        mpv.set("pause", true);
        mpv.command({"loadfile", server.url(link)});
        mpv.command({"loadfile", (player.folder / "film.mkv").native(), "append"});
        ASSERT_TRUE(eventually([&] {
            const std::string state =
                mpv.command({"expand-text", "${path} ${seeking} ${demuxer-cache-state}"}).text();
            return state.contains(link + " no") && state.contains(R"("eof":true)");
        })) << link;
        mpv.set("aid", 1);
        mpv.set("pause", false);
        EXPECT_TRUE(eventually([&] { return mpv.property("playlist-pos") == Json(1); })) << link;
    }
}

TEST_F(Playback, InHlsLinksWhoseSegmentsAreMp4MpvSeeks) {
    // One has a clock that does not begin at 0, and a playlist for each language; the other is all one file.
    const std::map<std::string, std::string> kinds{
        {"languages",
         "-output_ts_offset 1000 -hls_fmp4_init_filename begin%v.mp4 -master_pl_name film.m3u8 "
         "-var_stream_map a:0,agroup:a,default:yes|a:1,agroup:a|v:0,agroup:a %v.m3u8"},
        {"file", "-hls_flags single_file film.m3u8"}};
    player.write("data/config/mpv.conf", "demuxer-max-bytes=2MiB\n");  // so the places have not come yet
    test::StandInService server;
    auto mpv = start({});
    for (const auto& [kind, options] : kinds) {
        const auto folder = player.folder / kind;
        std::filesystem::create_directory(folder);
        const std::string line =
            "-f lavfi -i testsrc2=s=640x360:r=25:d=60 -f lavfi -i sine=d=60 -f lavfi -i sine=r=48000:d=60 "
            "-map 0 -map 1 -map 2 -c:v libx264 -preset ultrafast -b:v 3M -g 50 -c:a aac "
            "-f hls -hls_time 4 -hls_playlist_type vod -hls_segment_type fmp4 " +
            options;
        std::vector<std::string> arguments;
        for (const std::string_view word : split(line, ' '))
            std::ranges::replace(arguments.emplace_back(word), '|', ' ');
        arguments.back() = folder / arguments.back();
        test::run_ffmpeg(arguments);
        for (const auto& file : std::filesystem::directory_iterator(folder))
            server.serve_file("/" + kind + "/" + file.path().filename().native(), file.path());

        const auto plays = [&](int from, int sample_rate) {
            std::string state;
            const bool is_there = eventually([&] {
                state = mpv.command({"expand-text", "${audio-params/samplerate} ${=time-pos} ${=audio-pts}"})
                            .text();
                double picture = 0;
                double sound = 0;
                int rate = 0;
                return std::sscanf(state.c_str(), "%d %lf %lf", &rate, &picture, &sound) == 3 &&
                       rate == sample_rate && picture > from + 0.5 && picture < from + 3 &&
                       std::abs(picture - sound) < 0.2;
            });
            return is_there ? "" : state;
        };
        mpv.set("aid", 1);
        mpv.command({"loadfile", server.url("/" + kind + "/film.m3u8"), "replace", "start=40"});
        mpv.set("pause", false);
        EXPECT_EQ(plays(40, 44100), "") << kind;
        mpv.command({"seek", 10, "absolute"});
        mpv.set("aid", 2);
        EXPECT_EQ(plays(10, 48000), "") << kind;
        mpv.set("aid", 1);
        EXPECT_EQ(plays(10, 44100), "") << kind;
        mpv.command({"seek", 30, "relative"});
        EXPECT_EQ(plays(42, 44100), "") << kind;
    }
}

TEST_F(Playback, AnHlsLinkPlaysWhosePlaylistOfSoundIsEmpty) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", player.folder / "film.ts"});
    test::StandInService server;
    server.serve_file("/film.ts", player.folder / "film.ts");
    const std::string begin = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n";
    server.answer("/film.m3u8", test::http_answer(200, begin + "#EXTINF:2,\nfilm.ts\n#EXT-X-ENDLIST\n"));
    server.answer("/sound.m3u8", test::http_answer(200, begin + "#EXT-X-ENDLIST\n"));
    server.answer("/list.m3u8",
                  test::http_answer(200,
                                    "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=\"sound.m3u8\"\n"
                                    "#EXT-X-STREAM-INF:BANDWIDTH=1,AUDIO=\"a\"\nfilm.m3u8\n"));
    auto mpv = start({});
    mpv.command({"loadfile", server.url("/list.m3u8")});
    EXPECT_NO_THROW(mpv.wait_for("playback-restart"));
}

TEST_F(Playback, ALiveStreamWhoseServerHasGoneIsNotAskedForAllTheTime) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", player.folder / "part.ts"});
    test::StandInService server;
    std::atomic<int> requests = 0;
    server.answer("/part.ts", test::http_answer(200, player.text_of("part.ts")));
    server.answer_with("/live.m3u8", [&](const std::string&) {
        const int number = ++requests;
        if (number > 2) return test::http_answer(503);
        return test::http_answer(200, fmt::format("#EXTM3U\n#EXT-X-TARGETDURATION:1\n"
                                                  "#EXT-X-MEDIA-SEQUENCE:{}\n#EXTINF:1,\npart.ts\n",
                                                  number));
    });
    auto mpv = start({server.url("/live.m3u8")});
    ASSERT_TRUE(eventually([&] { return mpv.command({"expand-text", "${eof-reached}"}).text() == "yes"; }));
    EXPECT_LT(requests, 10);
}

TEST_F(Playback, DevelopmentInterfaceSaysWhenALinkBreaksOff) {
    test::make_film(player.folder / "film.mkv", "60");
    player.write("data/config/mpv.conf", "speed=40\nstream-lavf-o=reconnect_delay_max=1\n");
    const std::string film = player.text_of("film.mkv");
    const std::string whole = test::http_answer(
        206, film, fmt::format("Content-Range: bytes 0-{}/{}\r\n", film.size() - 1, film.size()));
    test::StandInService server;
    server.answer("/film.mkv", whole);
    server.answer_with("/part.mkv", [&](const std::string& request) {
        return request.contains("bytes=0-") ? whole.substr(0, whole.size() / 2) : test::http_answer(503);
    });
    // Both halves begin at 0.
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-t", "30", "-an", player.folder / "half.ts"});
    server.answer("/half.ts", test::http_answer(200, player.text_of("half.ts")));
    server.answer("/film.m3u8", test::http_answer(200,
                                                  "#EXTM3U\n#EXT-X-TARGETDURATION:30\n#EXTINF:30,\nhalf.ts\n"
                                                  "#EXT-X-DISCONTINUITY\n#EXTINF:30,\nhalf.ts\n"
                                                  "#EXT-X-ENDLIST\n"));
    // Its clock begins at 30 s, and its server does not say how long it is.
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-t", "30", "-c", "copy", "-output_ts_offset", "30",
                      player.folder / "late.mkv"});
    server.answer("/late.mkv", "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + player.text_of("late.mkv"));
    auto mpv = start({server.url("/film.mkv")});
    const auto ends = [&] {
        const bool has_ended = eventually([&] { return mpv.property("pause") == Json(true); });
        std::this_thread::sleep_for(std::chrono::milliseconds(300));  // the interface looks at what has ended
        return has_ended;
    };
    ASSERT_TRUE(ends());
    mpv.command({"loadfile", server.url("/film.mkv"), "replace", "end=30"});
    mpv.command({"set", "pause", "no"});
    ASSERT_TRUE(ends());
    for (const char* whole_link : {"/film.m3u8", "/late.mkv"}) {
        mpv.command({"loadfile", server.url(whole_link)});
        mpv.command({"set", "pause", "no"});
        ASSERT_TRUE(ends());
    }
    mpv.command({"loadfile", server.url("/part.mkv")});
    mpv.command({"set", "pause", "no"});
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("/part.mkv breaks off: "); }));
    for (const char* whole_link : {"/film.mkv", "/film.m3u8", "/late.mkv"})
        EXPECT_FALSE(player.text_of("errors").contains(whole_link + std::string(" breaks off")));

    // The viewer sees the rest another time.
    quit_with_capital_q();
    server.answer("/part.mkv", whole);
    player.write("data/config/mpv.conf", "pause=yes\n");
    mpv = start({server.url("/part.mkv")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_GT(mpv.number("time-pos"), 20);
}

TEST_F(Playback, DevelopmentInterfaceKeepsThePlaceInAnHlsFilmWhoseServerGoesAway) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=60", "-c:v", "libx264", "-g", "10", "-f",
                      "hls", "-hls_time", "4", "-hls_list_size", "0", player.folder / "film.m3u8"});
    player.write("data/config/mpv.conf", "speed=10\n");
    test::StandInService server;
    const auto serve = [&](int first, int last) {
        for (int i = first; i <= last; ++i) {
            const std::string part = fmt::format("film{}.ts", i);
            server.answer('/' + part, test::http_answer(200, player.text_of(part)));
        }
    };
    for (const char* film : {"/adverts.m3u8", "/film.m3u8"})
        server.answer(film, test::http_answer(200, player.text_of("film.m3u8")));
    const auto ends = [](auto& mpv) {
        return eventually([&] { return mpv.property("pause") == Json(true); });
    };
    serve(0, 4);
    serve(12, 14);
    auto mpv = start({server.url("/adverts.m3u8")});
    ASSERT_TRUE(ends(mpv));
    for (int i = 12; i <= 14; ++i) server.answer(fmt::format("/film{}.ts", i), test::http_answer(503));
    mpv.command({"loadfile", server.url("/film.m3u8")});
    mpv.command({"set", "pause", "no"});
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("/film.m3u8 breaks off: "); }));
    EXPECT_FALSE(player.text_of("errors").contains("/adverts.m3u8 breaks off"));

    quit_with_capital_q();
    serve(5, 14);
    player.write("data/config/mpv.conf", "pause=yes\n");
    mpv = start({server.url("/film.m3u8")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_NEAR(mpv.number("time-pos"), 20, 4);
}

TEST_F(Playback, DevelopmentInterfaceReturnsFromAJumpToWhatALinkNoLongerGives) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-f", "lavfi", "-i", "sine=d=300",
                      "-c:v", "mpeg4", "-q:v", "2", "-movflags", "faststart", player.folder / "long.mp4"});
    player.write("data/config/mpv.conf", "demuxer-max-bytes=500KiB\n");
    test::StandInService server;
    server.serve_file("/long.mp4", player.folder / "long.mp4");
    server.serve_file("/whole.mp4", player.folder / "long.mp4");
    auto mpv = start({server.url("/whole.mp4")});
    const auto ends = [&] { return mpv.property("eof-reached") == Json(true); };
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 1000, "absolute"});
    ASSERT_TRUE(eventually(ends));
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));  // the interface looks at what has ended
    EXPECT_TRUE(ends());

    mpv.command({"loadfile", server.url("/long.mp4")});
    mpv.set("pause", false);
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${path}"}).text() == server.url("/long.mp4");
    }));
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 50, "absolute"});
    ASSERT_TRUE(eventually([&] { return mpv.number("time-pos") > 52; }));
    server.answer("/long.mp4", test::http_answer(403, ""));  // as when its address has expired
    mpv.command({"seek", 250, "absolute"});
    EXPECT_TRUE(
        eventually([&] { return player.text_of("errors").contains("/long.mp4 cannot go on there: "); }));
    EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") < 60; }));
    EXPECT_FALSE(player.text_of("errors").contains("/whole.mp4 cannot"));
    quit_with_capital_q();
}

TEST_F(Playback, DevelopmentInterfaceSaysOfAFilmAloneThatItStandsStill) {
    player.write("data/config/mpv.conf",
                 "msg-level=cplayer=trace\nlog-file=" + (player.folder / "mpv.log").native() + "\n");
    const auto is_said = [&] { return player.text_of("mpv.log").contains("Still waiting for"); };
    start({"missing.mkv"});
    std::this_thread::sleep_for(std::chrono::milliseconds(4500));
    EXPECT_FALSE(is_said());
    running->process.ask_to_end();
    running->process.wait();

    test::make_film(player.folder / "long.mkv", "600");
    test::StandInService server;
    server.serve_file("/long.mkv", player.folder / "long.mkv");
    auto mpv = start({server.url("/long.mkv")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    server.answer_with("/long.mkv", [](const std::string&) {
        std::this_thread::sleep_for(std::chrono::seconds(6));
        return test::http_answer(404, "");
    });
    mpv.command({"seek", 500, "absolute"});
    EXPECT_TRUE(eventually(is_said));
}

TEST_F(Playback, DevelopmentInterfaceSaysWhenALinkBreaksOffBeforeTheNextFilm) {
    test::make_film(player.folder / "long.mkv", "22");
    // Of its last picture mpv tells nothing until it has left the film, and only then that this has ended.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=1/4:d=40", "-c:v", "libx264", "-g", "1",
                      player.folder / "slides.mkv"});
    player.write("data/config/mpv.conf",
                 "speed=4\nvd-lavc-threads=1\n");  // more would take all slides at once
    const std::string whole = test::http_answer(200, player.text_of("long.mkv"));
    const std::string slides = test::http_answer(200, player.text_of("slides.mkv"));
    test::StandInService server;
    server.answer("/whole.mkv", whole);
    server.answer("/part.mkv", whole.substr(0, whole.size() / 2));
    server.answer("/slides.mkv", slides.substr(0, slides.size() / 2));
    auto mpv =
        start({server.url("/whole.mkv"), server.url("/part.mkv"), server.url("/slides.mkv"), "film.mkv"});
    ASSERT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));  // at the last film's end
    for (const std::string part : {"/part.mkv", "/slides.mkv"})
        EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains(part + " breaks off: "); }))
            << part;
    EXPECT_FALSE(player.text_of("errors").contains("/whole.mkv breaks off"));

    // A decoder with several threads takes all of a short slide show at once.
    test::run_ffmpeg(
        {"-i", player.folder / "slides.mkv", "-t", "16", "-c", "copy", player.folder / "show.mkv"});
    server.answer("/show.mkv", test::http_answer(200, player.text_of("show.mkv")));
    mpv.set("vd-lavc-threads", 8);
    mpv.command({"loadfile", server.url("/show.mkv")});
    mpv.command({"loadfile", (player.folder / "film.mkv").native(), "append"});
    mpv.set("pause", false);
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${playlist-pos} ${pause}"}) == Json("1 yes");
    }));
    EXPECT_FALSE(player.text_of("errors").contains("/show.mkv breaks off"));
}

}  // namespace
}  // namespace qv::app
