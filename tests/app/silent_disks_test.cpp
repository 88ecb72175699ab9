// The real program while a disk or server is silent, or mpv hangs for another reason.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "platform/descriptor.h"
#include "platform/files.h"
#include "tests/app/playback_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/network_namespace.h"
#include "tests/support/process_status.h"
#include "tests/support/screen.h"
#include "tests/support/shell.h"
#include "tests/support/silent_disk.h"

namespace qv::app {
namespace {

using test::eventually;
using SilentDisks = test::Playback;
using test::shell;
using testing::HasSubstr;

bool fills_the_screen() {
    return shell("xdotool search --sync --onlyvisible --name . getwindowgeometry").contains("1920x1080");
}

TEST_F(SilentDisks, AnswersTheInterfaceWhileMpvReadsAListOnASilentDisk) {
    ASSERT_EQ(::mkfifo((player.folder / "films.m3u").c_str(), 0600), 0);
    const auto done = run(R"(
        mpv.init([["loop-file", true]], []);
        await play("film.mkv");
        const attempt = (command, list) => {
            try { mpv.command(command, list); } catch (error) { console.log(error.message); }
        };
        attempt("loadlist", ["lavf://films.m3u"]);
        await sleep(1500);  // previews look every second at how well the film plays
        attempt("loadfile", ["film.mkv"]);)",
                          1);  // mpv is left behind with the list
    EXPECT_EQ(done.output,
              "mpv command 'loadlist' failed: mpv is waiting for a disk or server\n"
              "mpv command 'loadfile' failed: mpv is waiting for a disk or server\n")
        << done.errors;
}

// The last one's threads hang too. When the disk answers they end, and neither picture nor interface notices.
TEST_F(SilentDisks, AnotherFilmPlaysWhileMpvReadsAListOnASilentDisk) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=lime:s=64x48:r=25:d=1", player.folder / "lime.mkv"});
    const std::string list = player.folder / "films.m3u";
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    player.write("script.js", test::script_start + "const end = '" + (player.folder / "end").native() + R"(';
        let restarts = 0;
        mpv.on("event", ({ event }) => {
            if (event === "playback-restart") ++restarts;
            if (event === "shutdown") console.log("shutdown");
        });
        async function play(film) {
            const before = restarts;
            mpv.init([["loop-file", true]], []);
            mpv.command("loadfile", [film]);
            await until(() => restarts > before);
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

TEST_F(SilentDisks, TheTitleTellsWhyMpvIsStillStarting) {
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

TEST_F(SilentDisks, QEndsAPlayerThatWaitsForMpvConf) {
    RUN_IN_OWN_NETWORK();
    const std::filesystem::path config = player.folder / "data/config";
    std::filesystem::create_directories(config);
    test::SilentDisk disk(config);
    disk.fall_silent();
    set("QVUI_MUTE", "1");
    running = platform::start_program(player.command()).value();
    shell("xdotool search --sync --onlyvisible --name '^Still starting' windowfocus --sync key Q");
    EXPECT_TRUE(running->process.wait_before(std::chrono::seconds(10)));
}

TEST_F(SilentDisks, OwnInterfacePlaysAFilmWithoutThePlacesInFilmsButKeepsItsPlace) {
    RUN_IN_OWN_NETWORK();
    const std::filesystem::path share = player.folder / "share", places = player.folder / "data/places";
    std::filesystem::create_directories(share);
    std::filesystem::create_directories(places.parent_path());
    std::filesystem::create_directory_symlink(share, places);
    player.write("data/mpv-home/mpv.conf", "watch-later-directory=" + places.native() + "\n");
    test::make_film(player.folder / "long.mkv", "120");
    test::SilentDisk disk(share, places);
    disk.fall_silent();
    auto mpv = start({"long.mkv"});
    ASSERT_TRUE(plays_within(mpv, 0, 50));
    EXPECT_THAT(player.text_of("errors"), HasSubstr("The places in films are not kept: cannot use " +
                                                    places.native() + ": the disk does not answer"));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    const std::string quit = "xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Q";
    shell(quit);
    disk.answer();
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
    // Now it has a place, which the disk hides until the film has begun anew.
    disk.fall_silent();
    mpv = start({"long.mkv"});
    ASSERT_TRUE(plays_within(mpv, 0, 50));
    shell(quit);
    disk.answer();
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
    mpv = start({"long.mkv"});
    EXPECT_TRUE(plays_within(mpv, 60, 110));
}

TEST_F(SilentDisks, OwnInterfacePlaysAFilmWithoutItsCache) {
    RUN_IN_OWN_NETWORK();
    std::filesystem::create_directories(player.folder / "data/cache");
    test::SilentDisk disk(player.folder / "data/cache");
    disk.fall_silent();
    test::make_film(player.folder / "long.mkv", "60");
    auto mpv = start({"long.mkv"});
    EXPECT_TRUE(plays_within(mpv, 0, 50));
    disk.answer();
    quit_with_capital_q();
}

TEST_F(SilentDisks, OwnInterfaceGoesOnWhenADiskIsSilentAndSaysSo) {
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

TEST_F(SilentDisks, OwnInterfaceGoesBackFromAPartOfADownloadThatHasNotArrived) {
    test::make_film(player.folder / "whole.mkv", "120");
    const std::string whole = player.text_of("whole.mkv");
    std::ofstream file(player.folder / "part.mkv", std::ios::binary);
    file << whole.substr(0, whole.size() / 2) << std::flush;
    const std::jthread download([&, arrived = whole.size() / 2](const std::stop_token& end) mutable {
        for (; !end.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(50)))
            file << whole[arrived++] << std::flush;
    });
    player.write("data/config/mpv.conf",
                 "msg-level=cplayer=trace\nlog-file=" + (player.folder / "mpv.log").native() + "\n");
    test::MpvRemote mpv = start({"part.mkv"});
    ASSERT_TRUE(plays_within(mpv, 1, 20));  // the file has grown since mpv opened it
    mpv.command({"seek", 100, "absolute"});
    EXPECT_TRUE(
        eventually([&] { return player.text_of("mpv.log").contains("this part has not arrived yet"); }));
    mpv.command({"seek", 30, "absolute"});
    EXPECT_TRUE(plays_within(mpv, 30.5, 50));
}

// As when a key saves a screenshot to a share whose server has gone.
TEST_F(SilentDisks, OwnInterfaceLeavesAFilmInWhoseMiddleMpvHangs) {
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

TEST_F(SilentDisks, OwnInterfacePlaysALaterLaunchWhileMpvHangs) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    const std::string list = player.folder / "films.m3u";
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    test::make_film(player.folder / "first.mkv", "600");
    auto mpv = start({"first.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    hang(mpv, list);  // while the interface still follows the film's beginning
    EXPECT_EQ(player.run({"film.mkv"}).exit_code, 0);
    EXPECT_TRUE(eventually([&] {
        test::MpvRemote next(player.folder / "socket");
        return next.command({"expand-text", "${filename} ${pause}"}).text() == "film.mkv no";
    }));
    EXPECT_THAT(player.text_of("errors"), HasSubstr("The last film was left"));
    EXPECT_THAT(player.text_of("errors"), testing::Not(HasSubstr("failed")));
}

TEST_F(SilentDisks, OwnInterfaceKnowsAFilmToBeOpenWhenMpvHangsFromItsFirstPictureOn) {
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
TEST_F(SilentDisks, OwnInterfaceKeepsItsPlaceInThePlaylistAfterAScriptHasRemovedTheFilm) {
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
        // Once the interface has heard of it, too.
        shell("xdotool search --sync --onlyvisible --name '^" + film.stem().native() +
              "' windowfocus --sync");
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

TEST_F(SilentDisks, OwnInterfaceRestartsNoMpvThatTakesItsTimeToLeaveAFilm) {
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
TEST_F(SilentDisks, OwnInterfaceRestartsNoMpvThatHasJustBegunToLeaveAFilm) {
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

TEST_F(SilentDisks, OwnInterfaceLeavesNoFilmBecauseABusyMpvMissesAQuestion) {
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

TEST_F(SilentDisks, EndsAFilmWithItsWindowThoughTheSettingsWaitForASilentDisk) {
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
        mpv.init([["loop-file", true], ["save-position-on-quit", true],
                  ["watch-later-directory", `${folder}/places`]], []);
        await play("film.mkv");
        mpv.command("run", ["touch", `${folder}/plays`]);
        while (!(await mpv.pathsExist([`${folder}/silent`]))[0]) await sleep(5);
        localStorage.setItem("volume", "80");)");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    EXPECT_THAT(player.text_of("data/localStorage.json"), HasSubstr("volume"));
}

// mpv itself ends only after it has left its film. What the viewer opens meanwhile is not lost.
TEST_F(SilentDisks, OwnInterfaceClosesAtTheQuitKeyWhileADiskIsSilent) {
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

TEST_F(SilentDisks, OwnInterfaceCanShowTextsInFullscreenWhileItsFirstDiskIsSilent) {
    const std::string silent = player.folder / "silent.mkv";
    ASSERT_EQ(::mkfifo(silent.c_str(), 0600), 0);
    test::MpvRemote mpv = start({"--fullscreen", silent});
    EXPECT_TRUE(
        eventually([&] { return mpv.property("vo-configured") == Json(true); }, std::chrono::seconds(10)));
}

TEST_F(SilentDisks, OwnInterfaceSaysInItsTitleWhatMpvCannotShow) {
    set("MPV_DLL", player.folder / "missing.so");
    running = platform::start_program(player.command({"film.mkv"})).value();
    shell("xdotool search --sync --onlyvisible --name '^Nothing can be played: loading libmpv'");
    shell(
        "xdotool search --onlyvisible --name ^Nothing windowfocus --sync key q || true");  // the window goes
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(10)), 0);
}

}  // namespace
}  // namespace qv::app
