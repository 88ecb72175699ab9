// Thumbnails, posters and probes as an interface gets them from the real program.
#include <gmock/gmock.h>

#include "tests/app/scripted_player.h"
#include "tests/support/episode.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/process_status.h"
#include "tests/support/silent_disk.h"
#include "tests/support/silent_server.h"

namespace qv::test {
namespace {

using testing::HasSubstr;

class MediaCommands : public ScriptedPlayer {
protected:
    MediaCommands() { make_film(player.folder / "film.mkv", "4"); }

    // Returns what the script has told, one JSON text a line.
    std::string run(const std::string& body) {
        const auto done = ScriptedPlayer::run(R"(
            const film = here + "/film.mkv";
            const tell = (...values) => console.log(JSON.stringify(values));
            const message = (error) => error.message;
            const time = (picture) =>
                picture[8] === 0xff && new DataView(picture.buffer, picture.byteOffset).getFloat64(0, true);
            const files = async (name) => (await mpv.folderEntries(`${here}/data/cache/${name}/x`).catch(() => []))
                .filter((file) => !file.endsWith(".tmp")).length;
            try {)" + body + "} catch (error) { tell(error.message); } ui.close();");
        return done.output;
    }
};

TEST_F(MediaCommands, ThumbnailsKeepTheOrderOfTheirCallsAndGoWithTheFilm) {
    EXPECT_EQ(run(R"(
        const calls = [];
        for (let round = 0; round < 10; ++round) {
            calls.push(mpv.thumbStart(film, 240), mpv.thumbGet(film, 2, false).then(time),
                       mpv.thumbStart(film, 4), mpv.thumbGet(film, 2, false).then(time));
            mpv.thumbStop();
        }
        tell((await Promise.all(calls)).join("") === "28".repeat(10), await files("thumbs"));
        tell(time(await mpv.thumbGet(film, 1.01, true)), mpv.thumbLayered(film));

        await mpv.thumbStart(film, 4);
        await until(() => files("thumbs"));
        mpv.setPrivatePaths([film], false, [], false, "");
        tell(await mpv.forgetPrivateThumbs(), await files("thumbs"));
        mpv.setPrivatePaths([], false, [], false, "");

        await mpv.thumbStart(here + "/none.mkv", 4);
        await mpv.thumbStart("file://" + film, 4);
        await until(() => files("thumbs"));
        await mpv.trashFile(film);
        tell(await files("thumbs"), await mpv.thumbGet(film, 0, false).catch(message));
    )"),
              "[true,0]\n[1.04,false]\n[1,0]\n[0,\"open: No such file or directory\"]\n");
}

TEST_F(MediaCommands, PostersComeFromTheFileOrTheScreen) {
    EXPECT_EQ(run(R"(
        const stale = mpv.cacheEpoch();
        mpv.forgetPoster("a");
        tell(time(await mpv.posterFrame(film, 0, "a", stale)),
             await mpv.posterSaved("a", 0).catch(message));
        await mpv.posterFrameWide(film, 0, 960, "a", -1);
        tell(time(await mpv.posterSaved("a", 320)));

        mpv.init([["pause", true], ["ao", "null"]], []);
        mpv.command("loadfile", [film]);
        const shot = mpv.posterFramePath();
        await until(() => {
            try {
                mpv.command("screenshot-to-file", [shot, "video"]);
                return true;
            } catch {}  // no frame yet
        });
        tell(await mpv.posterFrameReady(), await mpv.posterFromFrame("b", film),
             await mpv.pathsExist([shot]));
        tell(await mpv.purgeLinkPosters(), await mpv.prunePosters(["b"]), await files("posters"));
        tell(await mpv.clearThumbCache(), await files("posters"));
    )"),
              "[0,\"no saved poster\"]\n[0]\n[true,true,[false]]\n[0,1,1]\n[null,0]\n");
}

TEST_F(MediaCommands, ProbesAnswerInTheirShapes) {
    run_ffmpeg({"-f", "lavfi", "-i", "color=gray:s=64x32:r=1:d=4,pad=64:48:0:8", "-c:v", "ffv1", "-g", "1",
                "-metadata", "title=Bars", "-metadata", "track=2", player.folder / "bars.mkv"});
    player.write("cover.png", "png");
    Episode(1, 900).play(7, 50, 60).write(player.folder / "1.wav");
    Episode(2, 900).play(7, 90, 60).write(player.folder / "2.wav");
    EXPECT_EQ(run(R"(
        const bars = here + "/bars.mkv", both = [bars, "/none"];
        tell(await mpv.cropDetect(bars), await mpv.cropDetect(film, null), await mpv.pictureShape(bars));
        tell(await mpv.containerTitles(both), await mpv.audioTrackNumbers(both), await mpv.audioDurations(both));
        const step = await mpv.frameStepProbe(bars, 0.5);
        tell({ ...step, ram: step.ram > 0 }, (await mpv.coverArt(bars)).length);
        const intro = await mpv.introFind("file://" + here + "/1.wav", here + "/2.wav");
        tell(Math.round(intro.start / 10), Math.round(intro.end / 10), await files("intro"));
        tell(await mpv.introFind(film, bars), await mpv.creditsFind(film, [], []));
        await mpv.forgetThumbs(here + "/1.wav");
        tell(await files("intro"), await mpv.forgetThumbsUnder(here), await files("intro"));
    )"),
              R"([{"x":0,"y":8,"w":64,"h":32},null,[64,48]]
[["Bars",null],[[1,2],null],[4,null]]
[{"start":0,"next":1,"prev":null,"longest":1,"ram":true},3]
[5,11,2]
[null,null]
[1,0,0]
)");
}

TEST_F(MediaCommands, AForgetBeatsWhatWasCalledBeforeItAndStillWaits) {
    RUN_IN_OWN_NETWORK();
    SilentDisk share(player.folder / "share");
    share.fall_silent();
    // Those that wait for the disk take up all workers for posters, so the last begin after the forgets.
    EXPECT_EQ(run(R"(
        const silent = here + "/share/film.mkv", posters = [];
        for (let i = 0; i < 32; ++i) {
            posters.push(mpv.posterFrame(silent, 0, "", -1), mpv.posterFrameWide(silent, 0, 0, "", -1));
        }
        posters.push(mpv.posterFrame(film, 0, "a", -1), mpv.posterFrameWide(film, 0, 0, "b", -1));
        mpv.forgetPoster("a");
        mpv.forgetPoster("b");
        tell((await Promise.allSettled(posters)).filter(({ value }) => value).length, await files("posters"));
    )"),
              "[2,0]\n");
}

TEST_F(MediaCommands, PostersFromASilentDiskHoldUpNeitherOtherCommandsNorTheEnd) {
    RUN_IN_OWN_NETWORK();
    SilentDisk share(player.folder / "share");
    share.fall_silent();
    EXPECT_EQ(run(R"(
        const poster = () => mpv.posterFrame(here + "/share/film.mkv", 0, "", -1).catch(message);
        const posters = Array.from({ length: 5000 }, poster);
        tell(await Promise.race([...posters, mpv.pathsExist([film])]));
    )"),
              "[[true]]\n");
}

TEST_F(MediaCommands, HoveringOverASilentServerLeavesWorkersForAForget) {
    const SilentServer server;
    EXPECT_EQ(run("const link = '" + server.url("/film.mkv") + R"(';
        for (let i = 0; i < 100; ++i) mpv.thumbGet(link, i, false).catch(message);
        let forgotten = false;
        mpv.clearThumbCache().then(() => forgotten = true);
        await until(() => forgotten);
    )"),
              "");
}

TEST_F(MediaCommands, AFullDiskCostsNoAnswerAndLeavesNoFile) {
    RUN_IN_OWN_NETWORK();
    const std::string cache = player.folder / "data/cache";
    configure_network(fmt::format(
        "mkdir -p {0}; mount -t tmpfs -o size=4k tmpfs {0}; head -c 4096 /dev/zero >{0}/filler", cache));
    EXPECT_EQ(run(R"(
        await mpv.thumbStart(film, 4);
        tell(time(await mpv.thumbGet(film, 2, false)), time(await mpv.posterFrameWide(film, 0, 0, "a", -1)));
        await mpv.thumbGet(here + "/none.mkv", 0, false).catch(message);  // saves the cells
    )"),
              "[8,0]\n");
    for (const char* name : {"/thumbs", "/posters"}) EXPECT_TRUE(std::filesystem::is_empty(cache + name));
    configure_network("umount " + cache);
}

TEST_F(MediaCommands, ClosingEndsTheReadsThatAreUnderWay) {
    const SilentServer server;
    EXPECT_EQ(run("const link = '" + server.url("/film.mkv") + R"(';
        mpv.thumbStart(link, 100);
        mpv.thumbGet(link, 0, false);
        mpv.cropDetect(link);
        mpv.frameStepProbe(link, 0);
        mpv.containerTitles([link, link]);
        mpv.creditsFind(link, [], []);
        await mpv.pictureShape(film);
    )"),
              "");
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which bring heaps of their own
TEST_F(MediaCommands, WhatLargeFilmsTookGoesBackToTheSystemOnceTheyAreClosed) {
    make_h264_film(player.folder / "large.mkv", "1", "3840x2160");
    auto running = start(command(R"(
        const turn = async (name) => {
            console.log(name);
            await until(async () => (await mpv.pathsExist([`${here}/${name}`]))[0]);
        };
        const large = here + "/large.mkv";
        mpv.init([["ao", "null"], ["keep-open", true]], []);
        ui.place("video", { x: 0, y: 0, width: 320, height: 240 });
        await play(here + "/film.mkv");
        await turn("before");
        await play(large);
        await sleep(1000);
        await play(here + "/film.mkv");
        await turn("film");
        await Promise.all(Array.from({ length: 8 }, () => mpv.posterFrameWide(large, 0, 0, "", -1)));
        await turn("posters");
        ui.close();
    )"));
    const ProcessStatus status(running.process.id());
    EXPECT_EQ(running.output.next_line(), "before");
    const double enough = status.megabytes() + 150;
    player.write("before", "");
    for (const char* cause : {"film", "posters"}) {
        EXPECT_EQ(running.output.next_line(), cause);
        EXPECT_TRUE(eventually([&] { return status.megabytes() < enough; }))
            << cause << ": " << status.megabytes() << " MB";
        player.write(cause, "");
    }
}
#endif

TEST_F(MediaCommands, TheSelfTestReportsOnEachFilm) {
    EXPECT_EQ(player.run({"--thumb-selftest"}).exit_code, 2);
    run_ffmpeg({"-i", player.folder / "film.mkv", "-an", "-c:v", "ffv1", "-color_trc", "smpte2084",
                player.folder / "hdr.mkv"});
    const auto sdr = player.run({"--thumb-selftest", "out", "film.mkv"});
    EXPECT_EQ(sdr.exit_code, 0) << sdr.errors;
    EXPECT_THAT(sdr.output,
                HasSubstr("   duration 4.00 s, grid 0.250 s x 16 cells, thumb 64x48, hdr none\n"));
    EXPECT_THAT(sdr.output, HasSubstr("   reopen: 16 cells from disk"));
    EXPECT_TRUE(player.has("out/f0-grid-2.00.jpg"));

    const auto hdr = player.run({"--thumb-selftest", "out", "none.mkv", "hdr.mkv"});
    EXPECT_EQ(hdr.exit_code, 1);
    EXPECT_THAT(hdr.errors, HasSubstr("none.mkv: cannot open\n"));
    EXPECT_THAT(hdr.output, HasSubstr("   PQ cells: 16 of 16"));
    EXPECT_TRUE(player.has("out/f1-pq-exact-2.00.jpg"));
}

}  // namespace
}  // namespace qv::test
