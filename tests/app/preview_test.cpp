#include <fcntl.h>
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <string>
#include <thread>

#include "platform/descriptor.h"
#include "tests/app/desktop_player.h"
#include "tests/app/scripted_player.h"
#include "tests/support/eventually.h"
#include "tests/support/shell.h"
#include "tests/support/stand_in_service.h"

namespace qv::test {
namespace {

using testing::HasSubstr;

// Frame N of its 20 is red by 12 N.
constexpr const char* counting_film = "color=s=64x36:r=10:d=2,format=gbrp,geq=r='12*N':g=0:b=0";

// `hover` resolves to the frame's time in tenths of a second, or to the error.
constexpr const char* hovering = R"(
    const answers = new Map();
    let asked = 0;
    mpv.on("preview", ({ id, ok, value, error }) => {
        answers.get(id)(ok ? Math.round(value * 10) : error);
        answers.set(id, () => console.log(`a second answer to ${id}`));
    });
    const hover = (time, source = "film.mkv", force = true) => new Promise((done) => {
        answers.set(++asked, done);
        mpv.previewAsked(asked, true);
        mpv.previewFrame(asked, source, source, time, 320, force, 200);
    });
)";

bool shows(const Screen& screen, platform::Point at, int red, int green, int blue) {
    return eventually([&] {
        const std::uint32_t colour = screen.colour(screen.root(), at);
        const auto near = [&](int shift, int wanted) {
            return std::abs(static_cast<int>((colour >> shift) & 255) - wanted) <= 5;
        };
        return near(16, red) && near(8, green) && near(0, blue);
    });
}

// Gives the script `hover`, and returns the corner of the window's inside.
platform::Point prepare(DesktopPlayer& player) {
    player.run(std::string(hovering) +
               "globalThis.hover = hover; await ui.frame(false);"
               "await until(() => mpv.windowBorder().height === 0)");
    return player.bounds().origin();
}

class PreviewPixels : public testing::TestWithParam<const char*> {};

TEST_P(PreviewPixels, ShowTheVeryFrameCutRoundedAndTranslucent) {
    DesktopPlayer player("color=blue:s=64x36", {{"QVUI_RENDERER", GetParam()}});
    run_ffmpeg(
        {"-f", "lavfi", "-i", counting_film, "-c:v", "mpeg4", "-q:v", "2", player.files.folder / "red.mkv"});
    const auto [x, y] = prepare(player);
    EXPECT_EQ(player.run("return hover(1.5, 'red.mkv')"), "15");
    player.run("globalThis.box = { x: 200, y: 200, width: 320, height: 180 }; ui.place('preview', box)");
    EXPECT_TRUE(shows(player.screen, {x + 510, y + 370}, 180, 0, 0));

    EXPECT_EQ(player.run("const burst = [1.9, 0.1, 1.2, 0.3, 1.8, 0.7].map((time) => hover(time, 'red.mkv'));"
                         "return (await Promise.all(burst)).pop()"),
              "7");
    EXPECT_TRUE(shows(player.screen, {x + 202, y + 202}, 84, 0, 0));

    player.run(
        "ui.place('preview', { ...box, clip: { ...box, width: 160 }, radii: [40, 0, 0, 0], opacity: 0.5 })");
    EXPECT_TRUE(shows(player.screen, {x + 300, y + 300}, 42, 0, 127));
    EXPECT_TRUE(shows(player.screen, {x + 202, y + 202}, 0, 0, 255));
    EXPECT_TRUE(shows(player.screen, {x + 400, y + 300}, 0, 0, 255));
}

TEST_P(PreviewPixels, FollowThePointerOverTheSeekBarOfTheOwnInterface) {
    const VirtualDisplay display;
    const Screen screen;
    Player player;
    run_ffmpeg(
        {"-f", "lavfi", "-i", counting_film, "-c:v", "mpeg4", "-q:v", "2", player.folder / "wide.mp4"});
    run_ffmpeg({"-i", player.folder / "wide.mp4", "-c", "copy", "-metadata:s:v", "rotate=90",
                player.folder / "turned.mp4"});
    player.environment.push_back({"QVUI_RENDERER", GetParam()});
    player.environment.push_back({"QVUI_MPV_EXTRA", "ao=null;pause=yes;start=1.9"});
    player.environment.push_back({"QVUI_PREVIEW_AUTO_SLOW", "1000"});
    const auto running = platform::start_program(player.command({"turned.mp4"})).value();
    const platform::Point corner = screen.place_of(screen.wait_for_window()).origin();
    const auto point_at = [&](int x, int y) {
        DesktopPlayer::xdotool(fmt::format("mousemove {} {}", corner.x + x, corner.y + y));
    };
    // Only a preview that is higher than wide reaches up there.
    const auto red_above = [&](int x, int red) {
        return shows(screen, {corner.x + x, corner.y + 400}, red, 0, 0);
    };
    ASSERT_TRUE(red_above(640, 228));

    point_at(443, 705);  // 0.65 s on a bar from 236 to 872
    EXPECT_TRUE(red_above(443, 84));
    EXPECT_TRUE(shows(screen, {corner.x + 443, corner.y + 300}, 228, 0, 0));  // the film, not covered
    point_at(697, 705);
    EXPECT_TRUE(red_above(697, 180));
    point_at(570, 705);
    EXPECT_TRUE(red_above(570, 132));
    point_at(697, 400);
    EXPECT_TRUE(red_above(697, 228));

    // Such films have turned out to be slow by now, and the pointer must rest.
    ASSERT_TRUE(eventually([&] { return player.has("data/preview-verdicts.json"); }));
    point_at(443, 705);
    EXPECT_TRUE(red_above(443, 84));
    DesktopPlayer::xdotool(fmt::format("windowsize {} 1200 720", screen.wait_for_window()));
    EXPECT_TRUE(red_above(443, 228));
}

INSTANTIATE_TEST_SUITE_P(Renderers, PreviewPixels, testing::Values("sw", "opengl"));

TEST(PreviewLooks, TurnedAndPqFilmsAndOtherTracksLookAsInPlayback) {
    DesktopPlayer player("color=blue:s=64x36", {{"QVUI_PREVIEW_LOG", ""}});
    const auto& folder = player.files.folder;
    run_ffmpeg({"-f", "lavfi", "-i", "color=red:s=32x32:d=1,pad=64:32:0:0:white", "-c:v", "mpeg4",
                folder / "wide.mp4"});
    run_ffmpeg(
        {"-i", folder / "wide.mp4", "-c", "copy", "-metadata:s:v", "rotate=90", folder / "turned.mp4"});
    run_ffmpeg({"-f", "lavfi", "-i", "color=0x707070:s=64x36:d=1", "-c:v", "ffv1", "-color_trc", "smpte2084",
                folder / "pq.mkv"});
    const auto [x, y] = prepare(player);
    EXPECT_EQ(player.run("ui.place('preview', { x: 200, y: 200, width: 100, height: 200 }); return "
                         "hover(0.4, 'turned.mp4')"),
              "4");
    EXPECT_TRUE(shows(player.screen, {x + 220, y + 230}, 255, 255, 255));
    EXPECT_TRUE(shows(player.screen, {x + 280, y + 370}, 255, 0, 0));
    EXPECT_THAT(player.files.text_of("errors"), HasSubstr("32x64 SDR"));

    run_ffmpeg({"-i", folder / "wide.mp4", "-f", "lavfi", "-i", "color=lime:s=64x32:d=1", "-map", "0", "-map",
                "1", "-c:v", "mpeg4", folder / "two.mkv"});
    player.run("playing = false; mpv.command('loadfile', ['two.mkv']); await until(() => playing)");
    EXPECT_EQ(player.run("mpv.setProperty('video-rotate', 90); return hover(0.4, 'two.mkv')"), "4");
    EXPECT_TRUE(shows(player.screen, {x + 280, y + 230}, 255, 0, 0));
    EXPECT_TRUE(shows(player.screen, {x + 220, y + 370}, 255, 255, 255));
    player.run(
        "mpv.command('cycle', ['video']); await until(() => mpv.getProperty('vid', 'string') === '2');"
        "mpv.setProperty('video-rotate', 0)");
    EXPECT_EQ(player.run("return hover(0.4, 'two.mkv')"), "4");
    EXPECT_TRUE(shows(player.screen, {x + 220, y + 230}, 0, 255, 0));

    EXPECT_EQ(player.run("mpv.command('loadfile', ['pq.mkv']); return hover(0.4, 'pq.mkv')"), "4");
    const auto shade = [&](int at) { return static_cast<int>(player.colour(x + at, y + 300) >> 16); };
    EXPECT_TRUE(eventually([&] { return shade(600) > 50 && std::abs(shade(600) - shade(250)) <= 5; }))
        << shade(600) << " " << shade(250);
}

TEST(PreviewLooks, ThePointerMayComeInWhereThereIsNoFrame) {
    const VirtualDisplay display;
    const Screen screen;
    Player player;
    run_ffmpeg({"-f", "lavfi", "-i", "color=s=64x36:r=25:d=20,format=gbrp,geq=r='60+60*gte(T,8)':g=0:b=0",
                "-c:v", "mpeg2video", "-q:v", "2", "-g", "200", player.folder / "film.mpg"});
    player.environment.push_back({"QVUI_MPV_EXTRA", "ao=null;pause=yes"});
    const auto running = platform::start_program(player.command({"film.mpg"})).value();
    const auto [x, y] = screen.place_of(screen.wait_for_window()).origin();
    ASSERT_TRUE(shows(screen, {x + 443, y + 550}, 60, 0, 0));
    DesktopPlayer::xdotool(
        fmt::format("mousemove {} {} sleep 0.03 mousemove {} {}", x + 860, y + 705, x + 443, y + 705));
    EXPECT_TRUE(shows(screen, {x + 443, y + 550}, 120, 0, 0));
}

TEST(PreviewLooks, GoWithThePointerOnAScaledDesktopToo) {
    const VirtualDisplay display;
    const Screen screen;
    Player player;
    run_ffmpeg({"-f", "lavfi", "-i", "color=s=64x36:r=25:d=20,format=gbrp,geq=r='60+60*gte(T,8)':g=0:b=0",
                "-c:v", "mpeg4", "-q:v", "2", player.folder / "film.mp4"});
    player.environment.push_back({"QVUI_MPV_EXTRA", "ao=null;pause=yes"});
    shell("xprop -root -f RESOURCE_MANAGER 8s -set RESOURCE_MANAGER 'Xft.dpi: 120'");
    const auto running = platform::start_program(player.command({"film.mp4"})).value();
    const platform::Rect window = screen.place_of(screen.wait_for_window());
    const platform::Point above{window.x + window.width / 2, window.y + window.height - 120};
    const auto point_at = [&](int y) { DesktopPlayer::xdotool(fmt::format("mousemove {} {}", above.x, y)); };
    ASSERT_TRUE(shows(screen, above, 60, 0, 0));
    point_at(window.y + window.height - 15);
    EXPECT_TRUE(shows(screen, above, 120, 0, 0));
    point_at(window.y + 100);
    EXPECT_TRUE(shows(screen, above, 60, 0, 0));
}

TEST(PreviewLooks, ShowWhatIsThereOfAFilmThatIsStillArriving) {
    DesktopPlayer player("color=blue:s=64x36");
    make_film(player.files.folder / "whole.mkv", "20");
    const std::string whole = player.files.text_of("whole.mkv");
    std::ofstream download(player.files.folder / "part.mkv", std::ios::binary);
    const auto arrive = [&](std::size_t size) {
        const auto arrived = static_cast<std::size_t>(download.tellp());
        download << whole.substr(arrived, size - arrived) << std::flush;
    };
    arrive(whole.size() / 2);
    prepare(player);
    player.run(
        "playing = false; mpv.setProperty('pause', true); mpv.command('loadfile', ['part.mkv']);"
        "await until(() => playing)");
    EXPECT_EQ(player.run("return hover(2, 'part.mkv')"), "20");
    arrive(whole.size() / 2 + 1000);
    EXPECT_EQ(player.run("return hover(18, 'part.mkv')"), R"("this hover: no frame was found there")");
    EXPECT_EQ(player.run("return hover(4, 'part.mkv')"), "40");
    arrive(whole.size());
    EXPECT_EQ(player.run("await hover(18, 'part.mkv'); return hover(18, 'part.mkv')"), "180");

    // Its frames between keyframes are searched for as in whole files.
    run_ffmpeg({"-f", "lavfi", "-i", "color=s=64x36:r=25:d=12", "-c:v", "mpeg2video", "-g", "100",
                player.files.folder / "recording.ts"});
    player.run("playing = false; mpv.command('loadfile', ['recording.ts']); await until(() => playing)");
    EXPECT_EQ(player.run("return hover(6, 'recording.ts')"), "60");
}

// A read from a silent pipe blocks as one from a stalled share does: nothing interrupts it.
struct StalledPreviews : testing::Test {
    // Begins a hover in a film that has `beginning` and then the pipe, and waits until its core reads there.
    void stall(const std::string& beginning) {
        const auto path = player.files.folder / "pipe";
        ASSERT_EQ(::mkfifo(path.c_str(), 0600), 0);
        player.files.write("list.ffconcat", "ffconcat version 1.0\n" + beginning + "file pipe\nduration 2\n");
        prepare(player);
        player.run("globalThis.answer = hover(5, 'list.ffconcat')");
        ASSERT_TRUE(eventually([&] {
            pipe = platform::Descriptor(::open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
            return static_cast<bool>(pipe);
        }));
    }

    DesktopPlayer player{"color=blue:s=64x36"};
    platform::Descriptor pipe;
};

TEST_F(StalledPreviews, AnOpeningDoesNotHoldUpTheEndOfPlayback) {
    ASSERT_NO_FATAL_FAILURE(stall(""));
    EXPECT_EQ(player.run("mpv.destroy(); setTimeout(ui.close, 0); return answer"),
              R"("playback opened another file")");
    EXPECT_EQ(player.wait_for_exit(), 0);
}

TEST_F(StalledPreviews, ASeekDoesNotHoldUpTheNextFilm) {
    ASSERT_NO_FATAL_FAILURE(stall("file film.mkv\nduration 2\nfile film.mkv\nduration 2\n"));
    EXPECT_EQ(player.run("mpv.command('loadfile', ['film.mkv']); return answer"),
              R"("this hover: the preview core was closed")");
    EXPECT_THAT(player.files.text_of("errors"),
                HasSubstr("a preview core did not close within 2 s: playback goes on"));
    pipe = {};
    EXPECT_EQ(player.run("return hover(1)"), "10");
}

struct Previews : ScriptedPlayer {
    Previews() {
        run_ffmpeg({"-f", "lavfi", "-i", counting_film, "-c:v", "mpeg4", player.folder / "film.mkv"});
    }

    platform::Finished run_hovers(const std::string& script) {
        return run(std::string(hovering) + R"(
            const init = () => mpv.init([["idle", true], ["pause", true], ["ao", "null"]], []);
            init();
            await play("film.mkv");
        )" + script +
                   "; ui.close();");
    }
};

TEST_F(Previews, RefusalsSayWhy) {
    player.write("text.mkv", "no film");
    const auto done = run_hovers(R"(
        for (const source of ["text.mkv", "text.mkv", "ftp://host/film", "http://127.0.0.1:1/other"])
            console.log(await hover(1, source));
        console.log(await hover(NaN));
        console.log(await hover(1), await hover(-0.5), await hover(99));
        await mpv.thumbShow("film.mkv", 1, false, 1, []).catch((error) => console.log(error.message));
    )");
    EXPECT_EQ(done.output,
              "the preview core could not open the file: unrecognized file format\n"
              "the preview core could not open this file\n"
              "the preview core opens local files and links only\n"
              "playback opened another file\n"
              "this hover: the position is not finite\n"
              "10 0 19\n"
              "the picture is not shown as HDR\n")
        << done.errors;
}

TEST_F(Previews, EveryRequestIsAnsweredWhateverEndsTheFilm) {
    const auto done = run_hovers(R"(
        const endings = [() => play("film.mkv"), () => { mpv.destroy(); init(); return play("film.mkv"); }];
        for (const end of endings) {
            for (const [open, ms] of [[false, 0], [false, 10], [false, 40], [true, 0], [true, 2]]) {
                if (open) await hover(0.2);
                const answer = hover(1.3);
                await sleep(ms);
                await end();
                await answer;
            }
        }
        console.log(await hover(0.9));
        await play("film.mkv");
        hover(1);
        await sleep(10);
    )");
    EXPECT_EQ(done.output, "9\n") << done.errors;
    EXPECT_EQ(done.exit_code, 0) << done.errors;
}

TEST_F(Previews, AHoverJustBeforeTheNextFilmDoesNotHoldItUp) {
    const auto done = run_hovers(R"(
        for (let i = 0; i < 5; ++i) {
            const answer = hover(1);
            mpv.command("loadfile", ["film.mkv"]);
            await answer;
        }
    )");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    EXPECT_THAT(done.errors, testing::Not(HasSubstr("a preview core did not close")));
}

TEST_F(Previews, ABurstIsAnsweredWhereSeeksLandFarFromTheirTarget) {
    run_ffmpeg({"-f", "lavfi", "-i", "color=s=64x36:r=25:d=20", "-c:v", "mpeg2video", "-g", "200",
                player.folder / "sparse.mpg"});
    const auto done = run_hovers(R"(
        await play("sparse.mpg");
        await hover(0, "sparse.mpg");
        for (let burst = 0; burst < 3; ++burst) {
            let last;
            for (const time of [4, 5, 6, 7, 8, 9]) {
                last = hover(time, "sparse.mpg");
                await sleep(5);
            }
            console.log(typeof await last);
        }
        console.log(await hover(19, "sparse.mpg"));  // behind the last keyframe
    )");
    EXPECT_EQ(done.output, "number\nnumber\nnumber\nthis hover: no frame was found there\n") << done.errors;
}

TEST_F(Previews, ALinkIsOpenedWithPlaybacksSettings) {
    StandInService server;
    const std::string film = player.text_of("film.mkv");
    server.answer("/unseekable.mkv", http_answer(200, film));
    server.answer_with("/film.mkv", [&](const std::string& request) {
        const std::size_t from = std::stoul(request.substr(request.find("bytes=") + 6));
        return http_answer(
            206, film.substr(from),
            fmt::format("Content-Range: bytes {}-{}/{}\r\n", from, film.size() - 1, film.size()));
    });
    const auto done = run_hovers(fmt::format(R"(
        mpv.setProperty("user-agent", "the viewer's");
        for (const link of ["{0}/film.mkv", "{0}/unseekable.mkv"]) {{
            await play(link);
            console.log(await hover(1.4, link));
        }}
    )",
                                             server.url()));
    EXPECT_EQ(done.output, "14\nthis hover: the link allows no seeking\n") << done.errors;
    EXPECT_THAT(server.requests(),
                testing::AllOf(testing::SizeIs(testing::Ge(2)), testing::Each(HasSubstr("the viewer's"))));
}

TEST_F(Previews, ALinksFrameFromElsewhereIsNoPreview) {
    test::make_film(player.folder / "film.mkv", "60");
    run_ffmpeg({"-i", player.folder / "film.mkv", "-c", "copy", "-cues_to_front", "1",
                player.folder / "long.mkv"});  // or mpv reads on behind its index, at the end
    run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=1/50:d=200", "-c:v", "mpeg4",
                player.folder / "slides.mkv"});
    StandInService server;
    const auto serve = [&](const std::string& name, bool refuses) {
        server.answer_with("/" + name, [refuses, film = player.text_of(name)](const std::string& request) {
            const std::size_t from = std::stoul(request.substr(request.find("bytes=") + 6));
            const bool is_inside = from > film.size() / 20 && from < film.size() / 20 * 19;  // not its index
            if (refuses && is_inside) return http_answer(503);
            return http_answer(
                206, film.substr(from),
                fmt::format("Content-Range: bytes {}-{}/{}\r\n", from, film.size() - 1, film.size()));
        });
    };
    serve("long.mkv", true);
    serve("slides.mkv", false);
    run_ffmpeg({"-i", player.folder / "long.mkv", "-c:v", "mpeg2video", "-f", "hls", "-hls_time", "6",
                "-hls_playlist_type", "vod", player.folder / "part.m3u8"});
    for (const char* name : {"part.m3u8", "part0.ts", "part9.ts"})  // the others are refused
        server.answer(fmt::format("/{}", name), http_answer(200, player.text_of(name)));
    const auto done =
        run_hovers(fmt::format(R"(
        await play("{0}");
        console.log(await hover(50, "{0}"));
        console.log(await hover(10, "{0}"));
        await play("{1}");
        console.log(await hover(10, "{1}"));
        await mpv.thumbGet("{1}", 10, true).catch((error) => console.log(error.message));
        await play("{2}");
        console.log(await hover(10, "{2}"));
        await mpv.thumbGet("{2}", 10, false).catch((error) => console.log(error.message));
    )",
                               server.url("/long.mkv"), server.url("/slides.mkv"), server.url("/part.m3u8")));
    EXPECT_EQ(done.output,
              "500\nthis hover: the link's server refuses the seek\n"
              "500\nthis hover: the link's server refuses the seek\n"
              "the link's server refuses the seek\n")
        << done.errors;
}

TEST_F(Previews, AreThereForAnHlsLinkWhoseSegmentsAreMp4) {
    run_ffmpeg({"-f", "lavfi", "-i", "color=s=64x36:r=10:d=60", "-c:v", "libx264", "-g", "20", "-f", "hls",
                "-hls_list_size", "0", "-hls_segment_type", "fmp4", player.folder / "film.m3u8"});
    StandInService server;
    for (const auto& file : std::filesystem::directory_iterator(player.folder))
        if (file.is_regular_file())
            server.answer("/" + file.path().filename().native(),
                          http_answer(200, player.text_of(file.path().filename())));
    const auto done = run_hovers(fmt::format(R"(
        await play("{0}");
        for (const time of [50, 33.3, 0]) console.log(await hover(time, "{0}"));
        console.log((await mpv.thumbGet("{0}", 50, false)).length > 0);
    )",
                                             server.url("/film.m3u8")));
    EXPECT_EQ(done.output, "500\n333\n0\ntrue\n") << done.errors;
}

TEST_F(Previews, OfALiveEventCountFromWherePlaybackCameIn) {
    run_ffmpeg({"-f", "lavfi", "-i", "color=s=64x36:r=25:d=120", "-c:v", "mpeg2video", "-f", "hls",
                "-hls_time", "10", "-hls_playlist_type", "event", player.folder / "event.m3u8"});
    std::string list = player.text_of("event.m3u8");
    list.resize(list.find("#EXT-X-ENDLIST"));
    const std::string beginning = list.substr(0, list.rfind("#EXTINF", list.find("event3.ts")));
    StandInService server;
    server.answer_with("/event.m3u8", [&](const std::string& request) {
        return http_answer(200, request.contains("an hour later") ? list : beginning);
    });
    for (int i = 0; i < 12; ++i) {
        const std::string segment = fmt::format("event{}.ts", i);
        server.answer("/" + segment, http_answer(200, player.text_of(segment)));
    }
    std::atomic_bool playback_asked = false;
    server.answer_with("/rest.m3u8", [&](const std::string&) {
        if (!playback_asked.exchange(true)) std::this_thread::sleep_for(std::chrono::seconds(1));
        return http_answer(
            200, "#EXTM3U\n#EXT-X-TARGETDURATION:10\n" + list.substr(beginning.size()) + "#EXT-X-ENDLIST\n");
    });
    const auto done = run_hovers(fmt::format(R"(
        await play("{0}");
        mpv.setProperty("user-agent", "an hour later");
        console.log(await hover(5, "{0}"));
        play("{1}");
        const path = () => {{ try {{ return mpv.getProperty("path", "string"); }} catch {{ return null; }} }};
        while (path() !== "{1}") await sleep(10);
        console.log(await hover(5, "{1}"));  // while playback still waits for the server
    )",
                                             server.url("/event.m3u8"), server.url("/rest.m3u8")));
    EXPECT_EQ(done.output, "50\n50\n") << done.errors;
}

TEST_F(Previews, ASlowKindStaysOffAfterARestart) {
    player.environment.push_back({"QVUI_PREVIEW_AUTO_SLOW", "5000"});
    EXPECT_EQ(
        run_hovers("for (const time of [0.1, 0.5, 0.9]) console.log(await hover(time, 'film.mkv', false))")
            .output,
        "1\n5\n9\n");
    EXPECT_THAT(player.text_of("data/preview-verdicts.json"), HasSubstr("mpeg4 720p 8-bit"));
    EXPECT_EQ(
        run_hovers("console.log(await hover(1, 'film.mkv', false)); console.log(await hover(1))").output,
        "auto: the exact frame is off for this kind of file\n10\n");
}

TEST_F(Previews, TheSelfTestReportsAndLeavesPictures) {
    EXPECT_EQ(player.run({"--preview-selftest", "--tune"}).exit_code, 2);
    EXPECT_EQ(player.run({"--preview-selftest", "out", "--adapter=1"}).exit_code, 1);
    EXPECT_EQ(player.run({"--preview-selftest", "out", "missing.mkv"}).exit_code, 1);
    player.environment.push_back({"QVUI_RENDERER", "opengl"});
    const auto done = player.run({"--preview-selftest", "out", "--display=hdr", "--hwdec=no", "--sessions=1",
                                  "--cycles=1", "film.mkv"});
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    EXPECT_THAT(done.output, HasSubstr("64x36 PQ"));
    EXPECT_THAT(done.output, HasSubstr("over 12 hovers"));
    EXPECT_THAT(done.output, HasSubstr("after the first was asked (frame 0.900)"));
    EXPECT_THAT(player.text_of("out/f0-sw-0.27.png"), testing::StartsWith("\x89PNG"));
}

}  // namespace
}  // namespace qv::test
