// What mpv's log and the caches keep of private films, however they are opened and whatever they contain.
#include <gmock/gmock.h>

#include <sys/stat.h>

#include <filesystem>

#include "base/digest.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "src/home/clipboard_picture.h"
#include "tests/app/cast_script.h"
#include "tests/app/scripted_player.h"
#include "tests/support/dvd.h"
#include "tests/support/eventually.h"
#include "tests/support/ffmpeg_stub.h"
#include "tests/support/film.h"
#include "tests/support/matroska.h"
#include "tests/support/network_namespace.h"
#include "tests/support/plugin_package.h"
#include "tests/support/results.h"
#include "tests/support/silent_disk.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/swarm.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

const std::string start_core = R"(
    mpv.init([["log-file", await mpv.mpvLogPath()], ["ao", "null"], ["pause", true], ["idle", true]], []);
    const keepPrivate = (folder) => mpv.setPrivatePaths([`${here}/${folder}`], false, [], false, "");
)";

struct PrivateFilms : ScriptedPlayer {
    PrivateFilms() {
        fs::create_directories(player.folder / "secret");
        fs::create_directories(player.folder / "open");
        fs::create_directory_symlink("secret", player.folder / "shortcut");
    }

    // The tags are lines such as "title=A Night".
    void make_tagged_film(const std::string& path, const std::string& tags) const {
        player.write("tags.txt", ";FFMETADATA1\n" + tags + "\n");
        run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:d=0.2", "-i",
                    (player.folder / "tags.txt").native(), "-map_metadata", "1", "-c:v", "mpeg4",
                    (player.folder / path).native()});
    }
    std::string log() const { return player.text_of("data/cache/logs/mpv.log"); }

    static void expect_masked(const std::string& log) {
        EXPECT_THAT(log, HasSubstr("[cplayer]"));
        const std::size_t at = log.find("Night");
        EXPECT_EQ(at, std::string::npos) << log.substr(log.rfind('\n', at) + 1, 200);
    }
};

// The file in which mpv keeps the place in a film.
std::string place_of(const fs::path& film) { return ascii_upper(hex(md5(film.native()))); }

TEST_F(PrivateFilms, AreMaskedHoweverTheyAreNamed) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    fs::create_symlink("../secret/Night.mkv", player.folder / "open/Day.mkv");
    const std::pair<const char*, const char*> folders_and_sources[] = {
        {"secret", "`${here}/open/../secret/Night.mkv`"},
        {"secret", "`${here}/shortcut/Night.mkv`"},
        {"secret", "`${here}/open/Day.mkv`"},
        {"secret", "'secret/Night.mkv'"},
        {"shortcut", "mpv.takePendingFiles()[0]"},
    };
    for (const auto& [folder, source] : folders_and_sources) {
        SCOPED_TRACE(source);
        const auto done = run(start_core + "keepPrivate('" + folder + "'); const source = " + source + R"(;
            console.log(await play(source), await mpv.releaseHash(source).catch((error) => error.message));
            console.log((await mpv.diagMpvTail()).tail);
            ui.close();
        )",
                              {"shortcut/Night.mkv"});
        EXPECT_TRUE(done.output.starts_with("true private\n")) << done.output.substr(0, 60) << done.errors;
        expect_masked(done.output);
        expect_masked(log());
    }
}

TEST_F(PrivateFilms, LeaveNeitherNameNorPlaceWhenTheyAreHiddenLater) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("open/Day.mkv", "title=A Day");
    const fs::path places = player.folder / "places";
    const std::string start =
        "mpv.init([['log-file', await mpv.mpvLogPath()], ['watch-later-directory', `${here}/places`]], []);";
    run(start + R"(
        for (const source of [`${here}/secret/Night.mkv`, `lavf://${here}/secret/Night.mkv`, `${here}/open/Day.mkv`]) {
            await play(source);
            mpv.command("write-watch-later-config", []);
        }
        ui.close();
    )");
    EXPECT_EQ(platform::readable_entries(places).size(), 3);
    run(start + R"(
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        await mpv.forgetPrivateThumbs();
        ui.close();
    )");
    EXPECT_FALSE(player.has("data/cache/logs/mpv.prev.log"));
    EXPECT_EQ(platform::readable_entries(places).size(), 1);
}

// As in a folder that was copied from elsewhere: nothing but their names tells what the places are of.
TEST_F(PrivateFilms, LeaveNoPlaceThatBearsNoLabelWhenTheyAreHidden) {
    for (const char* film : {"secret/more/Night.mkv", "open/Dusk.mkv", "open/Day.mkv"})
        player.write(film, "");
    const fs::path gone = player.folder / "secret/Gone.mkv";
    const auto keep = [this](const fs::path& film, const std::string& place = "start=1\n") {
        player.write("places/" + place_of(film), place);
    };
    for (const char* film : {"secret", "secret/", "secret/more/Night.mkv", "open/Dusk.mkv", "open/Day.mkv"})
        keep(player.folder / film);
    keep(gone, "# " + gone.native() + "\nstart=1\n");
    run(R"(
        mpv.init([["watch-later-directory", `${here}/places`]], []);
        mpv.setPrivatePaths([`${here}/secret`, `${here}/open/Dusk.mkv`], false, [], false, "");
        await mpv.forgetPrivateThumbs();
        ui.close();
    )");
    const auto places = platform::readable_entries(player.folder / "places");
    ASSERT_EQ(places.size(), 1);
    EXPECT_EQ(places[0].name(), place_of(player.folder / "open/Day.mkv"));
}

// There mpv leaves an empty file, which has no room for the film's label. The other one is empty as well, and
// tells where the viewer has left a list of broadcasts.
TEST_F(PrivateFilms, LeaveNoPlaceFromAFullDiskWhenTheyAreHiddenUnderAnotherName) {
    const std::string film = place_of(player.folder / "open/Night.mkv");
    const std::string broadcast = place_of("udp://127.0.0.1:1234");
    for (const std::string& place : {film, broadcast}) player.write("places/" + place, "");
    ASSERT_TRUE(platform::set_label(player.folder / "places" / film, "place-unnamed", ""));
    ASSERT_TRUE(
        platform::set_label(player.folder / "places" / broadcast, "place-in-link", "0123456789abcdef "));
    player.write("secret/Night.mkv", "");
    run(R"(
        mpv.init([["watch-later-directory", `${here}/places`]], []);
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        await mpv.forgetPrivateThumbs();
        ui.close();
    )");
    const auto places = platform::readable_entries(player.folder / "places");
    ASSERT_EQ(places.size(), 1);
    EXPECT_EQ(places[0].name(), broadcast);
}

// It kept private places among the others, with the place from before beside each.
TEST_F(PrivateFilms, GiveBackThePlaceFromBeforeWhereAnOlderVersionHasCrashed) {
    const std::string place = "places/" + place_of(player.folder / "Night.mkv");
    player.write(place, "start=2\n");
    player.write(place + ".before", "start=1\n");
    player.write("data/private-places/0123456789abcdef", (player.folder / place).native() + '\0');
    run("setTimeout(() => ui.close(), 300);");
    EXPECT_EQ(player.text_of(place), "start=1\n");
    EXPECT_FALSE(player.has(place + ".before"));
    EXPECT_FALSE(player.has("data/private-places/0123456789abcdef"));
}

TEST_F(PrivateFilms, LeaveNoPlaceWhenTheyAreHiddenWhileAFurtherWindowPlaysThem) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("open/Day.mkv", "title=A Day");
    const fs::path places = player.folder / "places";
    const auto done = run(script_tools + R"(
        const done = async (step) => (await mpv.pathsExist([`${here}/${step}`]))[0];
        const note = (step) => mpv.command("screenshot-to-file", [`${here}/${step}`, "video"]);
        mpv.init([["ao", "null"], ["pause", true], ["idle", true], ["watch-later-directory", `${here}/places`]], []);
        await play(`${here}/open/Day.mkv`);
        if (mpv.isGuest()) {
            mpv.command("write-watch-later-config", []);
            await play(`${here}/secret/Night.mkv`);
            note("open.png");
            await until(() => done("hidden.png"));
            mpv.command("write-watch-later-config", []);
            note("kept.png");
        } else {
            await mpv.openWindow([]);
            await until(() => done("open.png"));
            mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
            await mpv.forgetPrivateThumbs();
            note("hidden.png");
            await until(() => done("kept.png"));
            await until(async () => !(await done("places/)" +
                          place_of(player.folder / "secret/Night.mkv") + R"(")));
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, "") << done.errors;
    EXPECT_EQ(platform::readable_entries(places).size(), 1);
}

TEST_F(PrivateFilms, LeaveNoPlaceWhileTheyPlayOn) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    const auto done = run(R"(
        mpv.init([["pause", true], ["watch-later-directory", `${here}/places`]], []);
        await play(`${here}/secret/Night.mkv`);
        const places = async () => (await mpv.folderEntries(`${here}/places/any`)).length;
        mpv.command("write-watch-later-config", []);
        console.log(await places());
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        await mpv.forgetPrivateThumbs();
        console.log(await places());
        ui.close();
    )");
    EXPECT_EQ(done.output, "1\n0\n") << done.errors;
}

TEST_F(PrivateFilms, LeaveNoNameWhenTheyAreMovedBeforeTheyAreHidden) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("open/Day.mkv", "title=A Day");
    player.write("open/Night.zip", zip_of({{"a.mkv", player.text_of("secret/Night.mkv")}}));
    const std::string start =
        "mpv.init([['log-file', await mpv.mpvLogPath()], ['watch-later-directory', `${here}/places`]], []);";
    run(start + R"(
        for (const source of [`${here}/secret`, `${here}/open/Night.zip`, `${here}/open/Day.mkv`]) {
            await play(source);
            mpv.command("write-watch-later-config", []);
        }
        ui.close();
    )");
    const auto places_in = [this](const std::string& name) {
        return std::ranges::count_if(
            platform::readable_entries(player.folder / "places"), [&](const platform::FolderEntry& place) {
                return platform::read_label(place.path, "place-in").value_or("").contains(name);
            });
    };
    EXPECT_EQ(places_in("/secret"), 2);
    EXPECT_GT(places_in("Night.zip"), 0);
    fs::rename(player.folder / "secret", player.folder / "hidden");
    fs::rename(player.folder / "open/Night.zip", player.folder / "hidden/a.zip");
    run(start + R"(
        mpv.setPrivatePaths([`${here}/hidden`], false, [here], false, "");
        await mpv.forgetPrivateThumbs();
        ui.close();
    )");
    EXPECT_EQ(places_in("Day.mkv"), 1);
    EXPECT_EQ(places_in("/secret") + places_in("Night"), 0);
    EXPECT_FALSE(player.has("data/cache/logs/mpv.prev.log"));
}

TEST_F(PrivateFilms, LeaveNoPlaceWhenTheyAreMovedAndHiddenWhileTheyPlay) {
    make_tagged_film("open/Night.mkv", "title=A Night");
    const std::string watch = R"(
        mpv.init([["log-file", await mpv.mpvLogPath()], ["watch-later-directory", `${here}/places`],
                  ["save-position-on-quit", true], ["pause", true]], []);
        await play(`${here}/open/Night.mkv`);
    )";
    run(watch + "ui.close();");
    const auto places = [this] { return platform::readable_entries(player.folder / "places").size(); };
    EXPECT_EQ(places(), 1);
    auto player_with_film = start(command(watch + R"(
        console.log("plays");
        while (!(await mpv.pathsExist([`${here}/secret/Night.mkv`]))[0]) await sleep(10);
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        await mpv.forgetPrivateThumbs();
        ui.close();
    )"));
    EXPECT_EQ(player_with_film.output.next_line(), "plays");
    fs::rename(player.folder / "open/Night.mkv", player.folder / "secret/Night.mkv");
    player_with_film.process.wait();
    EXPECT_EQ(places(), 0);
    expect_masked(log());
}

TEST_F(PrivateFilms, LeaveNoStoryboardThatIsKeptAfterTheyWereMoved) {
    for (const char* film : {"open/Night.mkv", "open/Day.mkv"}) make_tagged_film(film, "title=A Film");
    auto player_with_board = start(command(R"(
        await mpv.thumbStart(`${here}/open/Night.mkv`, 20);
        mpv.thumbStop();
        await mpv.thumbGet(`${here}/open/Night.mkv`, 0, false);
        console.log("made");
        while (!(await mpv.pathsExist([`${here}/secret/Night.mkv`]))[0]) await sleep(10);
        await mpv.thumbStart(`${here}/open/Day.mkv`, 20);  // keeps the last one
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        console.log(await mpv.forgetPrivateThumbs());
        ui.close();
    )"));
    EXPECT_EQ(player_with_board.output.next_line(), "made");
    fs::rename(player.folder / "open/Night.mkv", player.folder / "secret/Night.mkv");
    EXPECT_EQ(player_with_board.output.next_line(), "1");
    player_with_board.process.wait();
}

TEST_F(PrivateFilms, LeaveNothingThatWasStillBeingMadeWhenAnotherFilmTookTheirName) {
    player.write("ffmpeg",
                 "#!/bin/sh\ncd \"${0%/*}\" && /usr/bin/ffmpeg \"$@\" && touch read\n"
                 "until [ -e go.png ]; do sleep 0.05; done\n");
    fs::permissions(player.folder / "ffmpeg", fs::perms::owner_all);
    for (const std::string hide_first : {"true", "false"}) {
        for (const char* film : {"open/Night.mkv", "open/Day.mkv", "open/Dusk.mkv"})
            make_tagged_film(film, "title=A Film");
        auto in_folder = command(cast_script("castStatus") + R"(
            const film = `${here}/open/Night.mkv`;
            const there = async (file) => (await mpv.pathsExist([`${here}/${file}`]))[0];
            const hide = async () => {
                mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
                await mpv.forgetPrivateThumbs();
            };
            await mpv.thumbStart(film, 20);
            mpv.thumbStop();
            await mpv.thumbGet(film, 0, false);
            const copy = ask("castPrepare", { path: film, audio_index: 0, transcode_audio: false, cap_bytes: 1e9 });
            await until(() => there("read"));
            console.log("begun");
            await until(() => there("replaced"));
            mpv.init([["ao", "null"], ["pause", true]], []);
            await play(film);
            if ()" + hide_first + R"() await hide();
            await mpv.thumbStart(`${here}/open/Dusk.mkv`, 20);  // keeps the last one
            mpv.command("screenshot-to-file", [`${here}/go.png`, "video"]);
            console.log(await mpv.pathsExist([await copy]));
            await hide();
            ui.close();
        )");
        in_folder.environment.push_back({"QVUI_FFMPEG", (player.folder / "ffmpeg").native()});
        auto started = start(std::move(in_folder));
        ASSERT_EQ(started.output.next_line(), "begun");
        fs::rename(player.folder / "open/Night.mkv", player.folder / "secret/Night.mkv");
        fs::rename(player.folder / "open/Day.mkv", player.folder / "open/Night.mkv");
        player.write("replaced", "");
        EXPECT_EQ(started.output.next_line(), "[true]");
        EXPECT_EQ(started.process.wait(), 0);
        for (const auto& entry : fs::recursive_directory_iterator(player.folder / "data/cache"))
            EXPECT_FALSE(entry.path().extension() == ".ktb" || entry.path().extension() == ".mp4")
                << entry.path() << ", hidden first: " << hide_first;
        for (const char* file : {"read", "replaced", "go.png"}) fs::remove(player.folder / file);
    }
}

TEST_F(PrivateFilms, LeaveNoNameInThePlayersOwnLogsWhenTheyAreHiddenLater) {
    player.install("");
    for (const char* broken : {"secret/Night.mkv", "open/Day.mkv"}) player.write(broken, "no film");
    const auto run_unseen = [this](const std::string& script) {
        player.environment.push_back(command(script + "ui.close();").environment.back());
        EXPECT_EQ(player.run_unseen(), 0);
    };
    const std::string make_posters = R"(
        for (const film of ["secret/Night.mkv", "shortcut/Night.mkv", "open/Day.mkv"])
            await mpv.posterFrame(`${here}/${film}`, 0, "", 0).catch(() => {});
    )";
    run_unseen(make_posters);
    run_unseen(make_posters +
               "mpv.setPrivatePaths([`${here}/secret/Night.mkv`], false, [], false, '');"
               "await mpv.forgetPrivateThumbs();");
    EXPECT_FALSE(player.has("data/quorvane.prev.log"));
    EXPECT_THAT(player.text_of("data/quorvane.log"), Not(HasSubstr("Night")));
    EXPECT_THAT(player.text_of("data/quorvane.log"), HasSubstr("/open/Day.mkv: Never"));
}

TEST_F(PrivateFilms, AreMaskedInWhatTheInterfacePrints) {
    const std::string print = R"(
        keepPrivate("secret");
        console.error(`${here}/secret/Night.mkv is not played: no film\n${here}/open/Day.mkv: no film`);
        console.log(`this is ${here}/secret/Night.mkv`);
        mpv.setPrivatePaths([`${here}/open/Night.mkv`], false, [], false, "");
        console.error(`${here}/open/Night.mkv is hidden, ${here}/open/Day.mkv is not`);
        for (const subtitles of ["open/Night.de.srt", "open/English night 2.lrc", "open/subs/Night_ger.srt", "open/Night.utf", "Night.2.srt"])
            console.error(`${here}/${subtitles} is not shown: its subtitles cannot be read`);
        mpv.setPrivatePaths([`${here}/open/Night.mkv`, `${here}/open/Part 1.mkv`], false, [], false, "");
        for (const open of ["open/Part 10.srt", "Nightingale.srt"]) console.error(`${here}/${open} is shown`);
        mpv.command("script-message", [JSON.stringify({ menu: [`${here}/open/Night.mkv`, "A Film"] })]);
        mpv.setPrivatePaths(["http://ada:secret@site/Night.mkv?id=7&token=123", "http://ada:secret@site/Nights/",
                             "http://tv/ada/secret/12.ts?a=1&b=Night.1", `${here}/open/Night.mkv`], false, [], false, "");
        for (const link of ["site/Night.mkv?id=7&token=…", "site/Nights/1.mkv", "**********@site/Night.mkv?**************",
                            "tv/…/12.ts?a=1&b=Night.1"])
            console.error(`http://${link} is not played: HTTP error 403`);
        console.error("http://site/Day.mkv?token=… is played");
        ui.close();
    )";
    const auto done = run(start_core + print);
    EXPECT_THAT(done.errors,
                AllOf(Not(HasSubstr("Night.")), Not(HasSubstr("Nights")), Not(HasSubstr("night "))));
    for (const char* open_film :
         {"/open/Day.mkv: no film", "/open/Part 10.srt", "/Nightingale.srt", "//site/Day.mkv?token=…"})
        EXPECT_THAT(done.errors, HasSubstr(open_film));
    EXPECT_THAT(done.output, HasSubstr("Night"));
    player.install("");
    player.environment.push_back(command(start_core + print).environment.back());
    EXPECT_EQ(player.run_unseen(), 0);
    EXPECT_THAT(player.text_of("data/quorvane.log"),
                AllOf(Not(HasSubstr("Night.")), HasSubstr("this is ****")));
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedAlsoWhenTheyWereSoForAWhileOnly) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("open/Day.mkv", "title=A Day");
    run(start_core + R"(
        mpv.setPrivatePaths([], true, [], false, "");
        await play("secret/Night.mkv");
        mpv.setPrivatePaths([], false, [], false, "");
        await play(`${here}/open/Day.mkv`);
        ui.close();
    )");
    expect_masked(log());
    EXPECT_THAT(log(), HasSubstr("A Day"));
}

TEST_F(PrivateFilms, AreMaskedWhenTheInterfaceDoesNotStart) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    const auto done = run(R"(
        mpv.init([["log-file", `${here}/data/cache/logs/mpv.log`], ["ao", "null"]], []);
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        mpv.command("loadfile", [`${here}/secret/Night.mkv`]);
        for (const start = Date.now(); Date.now() - start < 500;);
        throw new Error("a mistake");
    )",
                          {}, 2);
    EXPECT_THAT(done.errors, HasSubstr("a mistake"));
    expect_masked(log());
}

TEST_F(PrivateFilms, CannotEndTheMaskingWithTagsOfTheirOwn) {
    make_tagged_film("secret/Night.mkv", "comment=x\\\nfinished playback, success (reason 0)\\\nA Night");
    run(start_core + "keepPrivate('secret'); await play(`${here}/secret/Night.mkv`); ui.close();");
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedWithAnyNameAndBehindAnyProtocol) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("secret/x\nfinished playback\n.mkv", "title=A Night");
    for (const std::string source : {"${here}/secret/x\\nfinished playback\\n.mkv",
                                     "lavf://${here}/secret/Night.mkv", "edl://${here}/secret/Night.mkv"}) {
        SCOPED_TRACE(source);
        const auto done =
            run(start_core + "keepPrivate('secret'); console.log(await play(`" + source + "`)); ui.close();");
        EXPECT_EQ(done.output, "true\n");
        expect_masked(log());
    }
}

TEST_F(PrivateFilms, AreNotNamedInMpvsLogByWhatIsOnlyReadOfThem) {
    player.write("secret/list.ffconcat", "ffconcat version 1.0\nfile 'A Night.mkv'\n");
    const auto done = run(start_core + R"(
        keepPrivate("secret");
        mpv.setPrivatePaths([`${here}/secret`], false, [], true, "");
        console.log(await mpv.containerTitles(["http://night.invalid/a.mkv", `${here}/secret/list.ffconcat`]));
        ui.close();
    )");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    expect_masked(log());
    EXPECT_THAT(log(), Not(HasSubstr("night.invalid")));
}

TEST_F(PrivateFilms, AreNotNamedByTheLibrariesOfDiscs) {
    player.write("secret/Night.iso", "no disc");
    const auto done = run(start_core + R"(
        keepPrivate("secret");
        for (const disc of [`dvd:///${here}/secret/Night.iso`, `bd:///${here}/secret/Night.iso`,
                            `cdda://${here}/secret/Night.cue`])
            console.log(await play(disc));
        ui.close();
    )");
    EXPECT_EQ(done.output, "false\nfalse\nfalse\n");
    EXPECT_THAT(done.errors, Not(HasSubstr("Night")));
}

// libdvdcss names a folder after each disc.
TEST_F(PrivateFilms, LeaveNoKeysOfTheirDiscs) {
    player.write("libdvdcss.so.2", platform::read_file(QV_DVDCSS).value());
    player.write("secret/Night.iso", "no disc");
    player.write("open/Day.iso", "no disc");
    player.environment.push_back({"LD_LIBRARY_PATH", player.folder.native()});
    const std::string script = start_core + R"(
        keepPrivate("secret");
        for (const disc of ["open/Day", "secret/Night", "open/Day"]) await play(`dvd:///${here}/${disc}.iso`);
        ui.close();
    )";
    EXPECT_THAT(run(script).errors, HasSubstr("keys: <>\nkeys: <off>\nkeys: <>\n"));
    player.environment.push_back({"DVDCSS_CACHE", "/keys"});  // the viewer's own choice
    EXPECT_THAT(run(script).errors, HasSubstr("keys: </keys>\nkeys: </keys>\nkeys: </keys>\n"));
}

// The viewer opens the disc's folder, and has hidden something in it.
TEST_F(PrivateFilms, LeaveNothingOfADiscWhoseFilesAreHidden) {
    for (const char* disc : {"Night", "Day"}) make_dvd(player.folder / disc, "1");
    for (const char* hidden : {"Night/VIDEO_TS", "Night/VIDEO_TS/VTS_01_1.VOB"}) {
        SCOPED_TRACE(hidden);
        const auto done = run(script_tools + start_core + "const hidden = '" + hidden + R"(';
            mpv.setProperty("watch-later-directory", `${here}/places`);
            const night = [`${here}/Night`, `${here}/Night/VIDEO_TS/VIDEO_TS.IFO`, `dvd:///${here}/Night`];
            const posters = async (sources) => {
                const kept = [];
                for (const source of sources) {
                    expect([source, await play(source)], [source, true]);
                    mpv.command("screenshot-to-file", [await mpv.posterFramePath(), "video"]);
                    kept.push(await mpv.posterFromFrame(source, source));
                    mpv.command("write-watch-later-config", []);
                }
                return kept.join();
            };
            console.log(await posters([...night, `${here}/Day`]));
            keepPrivate(hidden);
            await mpv.forgetPrivateThumbs();
            const isKept = (id) => mpv.posterSaved(id, 0).then(() => true, () => false);
            console.log((await Promise.all([...night, `${here}/Day`].map(isKept))).join());
            console.log(await posters([...night, `${here}/Day`]));
            ui.close();
        )");
        EXPECT_EQ(done.output, "true,true,true,true\nfalse,false,false,true\nfalse,false,false,true\n")
            << done.errors;
        const auto places = platform::readable_entries(player.folder / "places");
        ASSERT_EQ(places.size(), 1);
        EXPECT_EQ(places[0].name(), place_of(player.folder / "Day"));
        expect_masked(log());
    }
}

TEST_F(PrivateFilms, LeaveNoPosterBehindAnyProtocol) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("open/Day.mkv", "title=A Day");
    const auto done = run(start_core + R"(
        keepPrivate("secret");
        for (const source of [`lavf://${here}/open/Day.mkv`, `edl://${here}/secret/Night.mkv`,
                              "slice://0@lavf://shortcut/Night.mkv"]) {
            await play(source);
            mpv.command("screenshot-to-file", [await mpv.posterFramePath(), "video"]);
            console.log(await mpv.posterFromFrame("poster", source));
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, "true\nfalse\nfalse\n") << done.errors;
    expect_masked(log());
}

TEST_F(PrivateFilms, LeaveNoScreenshotThatWasToBecomeAPoster) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    const std::string take_screenshot = start_core + R"(
        keepPrivate("secret");
        await play(`${here}/secret/Night.mkv`);
        const screenshot = mpv.posterFramePath();
        mpv.command("screenshot-to-file", [screenshot, "video"]);
        await mpv.posterFrameReady();
        mpv.command("screenshot-to-file", [mpv.screenshotClipPath(), "video"]);
        console.log(screenshot);
        console.log(mpv.screenshotClipPath());
    )";
    const auto done = run(take_screenshot + "ui.close();");
    EXPECT_THAT(done.output, AllOf(HasSubstr("/poster-frame-"), HasSubstr("/qvui-clipboard.png\n")));
    for (const std::string_view file : split(trim(done.output), '\n')) EXPECT_FALSE(fs::exists(file)) << file;

    auto started = start(command(take_screenshot));
    const fs::path screenshot = started.output.next_line().value_or("");
    const fs::path for_clipboard = started.output.next_line().value_or("");
    started.process.kill();
    started.process.wait();
    EXPECT_TRUE(fs::exists(screenshot) && fs::exists(for_clipboard));
    // Another player's may be on its way to the clipboard.
    const fs::path of_other = home::clipboard_picture().value();
    ASSERT_OK(platform::create_file(of_other, "a picture"));
    const fs::path of_earlier_version = platform::temporary_folder().value() / "qvui-clipboard.png";
    ASSERT_OK(platform::replace_file(of_earlier_version, "a picture"));
    run("const left = ['" + for_clipboard.native() + "', '" + of_earlier_version.native() + R"('];
        await until(async () => !(await mpv.pathsExist(left)).includes(true));
        ui.close();
    )");
    EXPECT_FALSE(fs::exists(screenshot));
    EXPECT_TRUE(fs::exists(of_other));
    home::remove_own_clipboard_picture();
}

// Every user of the machine can read those.
TEST_F(PrivateFilms, AreNamedInNoCommandLineWhileTheyPlayOrAreCast) {
    RUN_IN_OWN_NETWORK();
    make_h264_film(player.folder / "secret/Night.mkv", "2");
    player.write("secret/Night.ass",
                 "[Events]\nFormat: Start, End, Text\nDialogue: 0:00:00.00,0:00:01.00,Hi\n");
    player.write("secret/Night.m3u8",
                 "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\nNight.mkv\n#EXT-X-ENDLIST\n");
    StandInService site;
    site.answer("/film", http_answer(200, player.text_of("secret/Night.mkv")));
    // Notes what all processes from this one up to the first tell others, and its own environment.
    const std::string note = R"(
        process=$$
        { while [ $process -gt 1 ]; do
            tr '\0' ' ' </proc/$process/cmdline
            process=$(sed 's/.*) . \([0-9]*\).*/\1/' /proc/$process/stat)
        done; tr '\0' ' ' </proc/$$/environ; } >>"${0%/*}/seen"
        )";
    const fs::path ffmpeg =
        write_ffmpeg_stub(player.folder / "ffmpeg", note + R"(exec /usr/bin/ffmpeg "$@")");
    // A viewer's own shell script would get the link as an argument.
    player.write("yt-dlp",
                 "#!/usr/bin/python3\nimport os, sys\n"
                 "os.execv(os.path.dirname(sys.argv[0]) + '/search', sys.argv)\n");
    fs::permissions(player.folder / "yt-dlp", fs::perms::owner_all);
    write_ffmpeg_stub(player.folder / "search",
                      note + R"(cat >"${0%/*}/link"; echo '{"url": ")" + site.url("/film") + R"("}')");
    player.environment.push_back({"QVUI_FFMPEG", ffmpeg});
    const std::string link = site.url("/Night");
    const auto done = run(cast_script("castStatus") + "const link = '" + link + R"(';
        mpv.init([["ao", "null"], ["script-opts", `ytdl_hook-ytdl_path=${here}/yt-dlp`]], []);
        mpv.setPrivatePaths([], true, [], false, "");
        expect(await play(link), true);
        const film = `${here}/secret/Night.mkv`;
        const args = { path: film, audio_index: 0, transcode_audio: true, cap_bytes: 1e9 };
        const subs = [{ file: `${here}/secret/Night.ass`, index: 0, lang: "en", title: "Night" }];
        const plan = { audio: [], subs, hevcTag: false, width: 64, height: 48, hidden: false };
        const copies = [await ask("castPrepare", args), await ask("castPrepare", { ...args, path: `${here}/secret/Night.m3u8` }),
                        await ask("castPrepareTracks", { path: film, audio: [{ index: 0, transcode: true }], subs, cap_bytes: 1e9 }),
                        await ask("castHlsPrepare", args), await ask("airplayHlsPrepare", film, plan, 2)];
        expect(copies.filter((copy) => !copy.startsWith("/")), []);
        expect((await ask("castConvertStart", [film, "hls"])).encoder, "libx264");
        ui.close();
    )",
                          {"secret/Night.mkv"});
    EXPECT_EQ(done.output, "") << done.errors;
    EXPECT_EQ(player.text_of("link"), link + "\n");
    const std::string seen = player.text_of("seen");
    EXPECT_THAT(seen, AllOf(HasSubstr("quorvane2"), HasSubstr("-i "), HasSubstr("--batch-file")));
    const std::size_t at = seen.find("Night");
    EXPECT_EQ(at, std::string::npos) << seen.substr(at < 200 ? 0 : at - 200, 300);
    EXPECT_THAT(platform::readable_entries(player.folder / "run/quorvane2/inputs"), testing::SizeIs(1));
}

// Files that are not private themselves, and name a film that is.
struct ListsOfPrivateFilms : PrivateFilms {
    ListsOfPrivateFilms() {
        make_h264_film(player.folder / "secret/Night.ts", "1");
        make_tagged_film("open/Day.mkv", "title=A Day");
        player.write("open/a.edl", "# mpv EDL v0\n../secret/Night.ts\n");
        // mpv looks only beside a cue sheet.
        player.write("open/a.cue", "FILE \"a.edl\" WAVE\nTRACK 01 AUDIO\nINDEX 01 00:00:00\n");
        player.write("open/a.m3u8",
                     "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n../secret/Night.ts\n#EXT-X-ENDLIST\n");
        player.write("concat.txt", "ffconcat version 1.0\nfile secret/Night.ts\n");
        player.write("open/parts", "file:secret/Night.ts\n");
    }

    const std::string tools = cast_script("castStatus") + start_core + R"(
        async function keepsPoster(source, id = "poster") {
            expect([source, await play(source)], [source, true]);
            mpv.command("screenshot-to-file", [mpv.posterFramePath(), "video"]);
            return mpv.posterFromFrame(id, source);
        }
    )";
};

TEST_F(ListsOfPrivateFilms, LeaveNoPosterCopyOrName) {
    const auto done = run(tools + R"(
        keepPrivate("secret");
        for (const source of [`${here}/open/a.edl`, `${here}/open/a.cue`, `${here}/open/a.m3u8`, "concat.txt",
                              "lavf://concatf:open/parts", `lavf://${"cache:".repeat(8)}secret/Night.ts`,
                              `memory://#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${here}/secret/Night.ts\n`]) {
            expect([source, await keepsPoster(source)], [source, false]);
        }
        expect(await keepsPoster(`${here}/open/Day.mkv`), true);
        for (const file of ["open/a.m3u8", "concat.txt", "open/Day.mkv"]) {
            const copy = await ask("castPrepare", { path: `${here}/${file}`, audio_index: 0, transcode_audio: false });
            expect(await mpv.pathsExist([copy]), [true]);
            if (file === "open/Day.mkv") console.log(copy);
        }
        ui.close();
    )");
    std::string copies;
    for (const auto& entry : fs::recursive_directory_iterator(player.folder / "data")) {
        if (entry.path().extension() == ".mp4") copies += entry.path().native() + '\n';
    }
    EXPECT_THAT(copies, HasSubstr("/cast/"));
    EXPECT_EQ(done.output, copies) << done.errors;
    expect_masked(log());
    EXPECT_THAT(log(), HasSubstr("A Day"));
}

// A copy for receivers is the whole film, with its title.
TEST_F(ListsOfPrivateFilms, TakeTheirCopiesAlongWhenAFolderBecomesPrivate) {
    for (const char* file : {"secret/a.srt", "open/a.srt"})
        player.write(file, "1\n00:00:00,000 --> 00:00:01,000\nHello\n");
    const auto done = run(tools + R"(
        const copies = [];
        for (const [command, file] of [["castPrepare", "secret/Night.ts"], ["castPrepare", "concat.txt"],
                                       ["castHlsPrepare", "secret/Night.ts"], ["castPrepare", "open/Day.mkv"]]) {
            copies.push(await ask(command, { path: `${here}/${file}`, audio_index: 0, transcode_audio: false, cap_bytes: 1e9 }));
        }
        for (const file of ["secret/a.srt", "open/a.srt"]) {
            copies.push(await ask("castPrepareTracks", { path: `${here}/open/Day.mkv`, audio: [], cap_bytes: 1e9,
                                                         subs: [{ file: `${here}/${file}`, index: 0 }] }));
        }
        expect(await mpv.pathsExist(copies), copies.map(() => true));
        keepPrivate("secret");
        await mpv.forgetPrivateThumbs();
        console.log(await mpv.pathsExist(copies));
        await mpv.trashFile(`${here}/open/Day.mkv`);
        console.log(await mpv.pathsExist(copies));
        ui.close();
    )");
    EXPECT_EQ(done.output, "[false,false,false,true,false,true]\n[false,false,false,false,false,false]\n")
        << done.errors;
}

TEST_F(ListsOfPrivateFilms, AreForgottenThoughTheirFolderWasRenamedFirst) {
    run(tools + R"(
        expect(await keepsPoster(`${here}/secret/Night.ts`), true);
        for (const file of ["secret/Night.ts", "concat.txt", "open/Day.mkv"])
            await ask("castPrepare", { path: `${here}/${file}`, audio_index: 0, transcode_audio: false, cap_bytes: 1e9 });
        ui.close();
    )");
    const auto kept = [this](const std::string& folder) {
        const auto files = fs::recursive_directory_iterator(player.folder / "data/cache" / folder);
        return std::ranges::count_if(files, [](const auto& entry) {
            return entry.path().extension() == ".mp4" || entry.path().extension() == ".qvp";
        });
    };
    EXPECT_EQ(kept("cast"), 3);
    EXPECT_EQ(kept("posters"), 1);
    fs::rename(player.folder / "secret", player.folder / "hidden");
    fs::remove(player.folder / "concat.txt");
    run(start_core + "keepPrivate('hidden'); await mpv.forgetPrivateThumbs(); ui.close();");
    EXPECT_EQ(kept("cast"), 1);
    EXPECT_EQ(kept("posters"), 0);
}

TEST_F(ListsOfPrivateFilms, KeepNoPictureWhenAFolderBecomesPrivate) {
    player.write("a.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\nsecret/Night.ts\n#EXT-X-ENDLIST\n");
    const auto done = run(tools + R"(
        expect([await keepsPoster(`${here}/open/a.edl`, "list"), await keepsPoster(`${here}/open/Day.mkv`, "film")],
               [false, true]);
        await mpv.thumbStart(`${here}/a.m3u8`, 1);
        const storyboards = async () => (await mpv.folderEntries(`${here}/data/cache/thumbs/x`).catch(() => []))
            .filter((file) => file.endsWith(".ktb")).length;
        await until(storyboards);
        expect(await mpv.forgetPrivateThumbs(), 0);
        keepPrivate("secret");
        expect([await mpv.forgetPrivateThumbs(), await storyboards()], [1, 0]);
        console.log(await mpv.posterSaved("film", 0).then(() => "kept", () => "gone"));
        ui.close();
    )");
    EXPECT_EQ(done.output, "kept\n") << done.errors;
}

TEST_F(ListsOfPrivateFilms, AreNotSearchedFor) {
    player.write("open/linked.mkv", matroska_file(linked_chapter()));
    const auto done = run(tools + R"(
        keepPrivate("secret");
        const catalog = native("catalog");
        catalog.coverAllow(true);
        const askSubtitles = askerOf(native("subtitles")), askCatalog = askerOf(catalog);
        for (const source of [`${here}/open/a.edl`, `${here}/open/linked.mkv`]) {
            console.log(await askSubtitles("subsSearch", { path: source, text: "Night" }),
                        await askCatalog("coverSearch", { proxy: "http://127.0.0.1:9", source, kind: "movie", query: "Night", locale: "" }));
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, "!private !cover_private\n!private !cover_private\n") << done.errors;
}

TEST_F(ListsOfPrivateFilms, LeaveNoNameWhenTheyDoNotLoad) {
    fs::remove(player.folder / "secret/Night.ts");
    const auto done = run(tools + R"(
        keepPrivate("secret");
        for (const list of ["a.cue", "a.edl", "a.m3u8", "Gone.mkv"]) expect(await play(`${here}/open/${list}`), false);
        expect(await play("secret/Night.ts"), false);
        try { mpv.command("loadlist", ["secret/Night.m3u"]); } catch {}
        ui.close();
    )");
    EXPECT_EQ(done.output, "") << done.errors;
    expect_masked(log());
    EXPECT_THAT(log(), HasSubstr("Gone.mkv': No such file"));
}

TEST_F(PrivateFilms, AreMaskedWithTheListThatNamesThem) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    player.write("secret/Night.m3u", "Night.mkv\n");
    struct {
        const char* privacy;
        const char* list;
        bool loads = false;
    } const cases[] = {
        {"[`${here}/secret/Night.m3u`, `${here}/secret/Night.mkv`], false, []", "`${here}/secret/Night.m3u`",
         true},
        {"[`${here}/secret`], false, []", "'shortcut/Night, which has gone.m3u'"},
        {"[], true, []", "'secret/Night, which has gone.m3u'"},
        {"[], false, [`${here}/open`]", "'secret/Night.m3u'", true},
        {"[], false, [`${here}/open`]", "'secret/Night, which has gone.m3u'"},
        {"[here], false, []", "'Night, which has gone.m3u'"},
        {"[`${here}/gone`], false, []", "'gone/Night.m3u'"},
    };
    for (const auto& [privacy, list, loads] : cases) {
        SCOPED_TRACE(privacy);
        const auto done = run(start_core + "mpv.setPrivatePaths(" + privacy + R"(, false, '');
            let loads = true;
            try { mpv.command('loadlist', [)" +
                              list + R"(]); } catch { loads = false; }
            console.log(loads);
            ui.close();)");
        EXPECT_EQ(done.output, loads ? "true\n" : "false\n") << done.errors;
        expect_masked(log());
    }
}

TEST_F(PrivateFilms, AreMaskedWhenASingleOneIsHiddenWhoseNameIsNotUtf8) {
    make_tagged_film("open/Day.mkv", "title=A Night");
    fs::rename(player.folder / "open/Day.mkv", player.folder / "open/\xE9 Night.mkv");
    const auto done = run(start_core + R"(
        const [film] = mpv.takePendingFiles();
        mpv.setPrivatePaths([film], false, [], false, "");
        console.log(await play(film));
        ui.close();
    )",
                          {"open/\xE9 Night.mkv"});
    EXPECT_EQ(done.output, "true\n") << done.errors;
    expect_masked(log());
}

TEST_F(PrivateFilms, OnASilentDiskHoldUpNoOtherList) {
    RUN_IN_OWN_NETWORK();
    std::string list;
    for (int i = 0; i < 2'000; ++i) list += "Day.mkv\n";  // takes long enough for a line in the log
    player.write("open/Day.m3u", list);
    fs::create_directory(player.folder / "share");
    SilentDisk share(player.folder / "share");
    share.fall_silent();
    const auto done = run(start_core + R"(
        mpv.setPrivatePaths([`${here}/share/a`, `${here}/share/b`, `${here}/share/c`], false, [], false, "");
        const began = Date.now();
        mpv.command("loadlist", [`${here}/open/Day.m3u`]);
        console.log(Date.now() - began < 2000);
        ui.close();
    )");
    EXPECT_EQ(done.output, "true\n") << done.errors;
}

// The player streams such a film, and its file lies on the disk: it has two names.
struct PrivateFilmsOfTorrents : PrivateFilms {
    // It has arrived already.
    void make_torrent(const std::string& film) {
        make_tagged_film(film + ".mkv", "title=A " + film);
        const TestTorrent torrent(files_of(player.folder, {film + ".mkv"}));
        player.write(film + ".torrent", std::string(ByteView(torrent.torrent_bytes).text()));
        const std::string hash = torrent.info->info_hash.hex();
        const fs::path folder = player.folder / "films" / ("Show [" + hash + "]");
        fs::create_directories(folder);
        fs::rename(player.folder / (film + ".mkv"), folder / (film + ".mkv"));
        hashes += film + ": '" + hash + "', ";
    }
    std::vector<std::string> files_with(const std::string& text) const {
        std::vector<std::string> found;
        for (const auto& entry : fs::recursive_directory_iterator(player.folder / "data")) {
            const std::string file = fs::relative(entry.path(), player.folder).native();
            if (entry.is_regular_file() && !file.starts_with("data/cache/torrents/") &&
                player.text_of(file).contains(text))
                found.push_back(file);
        }
        return found;
    }
    std::string tools() const {
        return cast_script("castStatus") + "const hashes = {" + hashes + R"(};
            const askTorrents = askerOf(native("torrents"));
            const open = async (film) => {
                const torrent = await askTorrents("torrentAdd", `${here}/${film}.torrent`, torrentPrefs);
                return [torrent.files[0].url, `${here}/films/Show [${hashes[film]}]/${film}.mkv`];
            };
            const hide = (source) => mpv.setPrivatePaths([source], false, [], false, `${here}/new films`);
            async function use(sources, isKept) {
                for (const source of sources) {
                    expect([source, await play(source)], [source, true]);
                    mpv.command("screenshot-to-file", [mpv.posterFramePath(), "video"]);
                    expect([source, await mpv.posterFromFrame(source, source)], [source, isKept]);
                    mpv.command("write-watch-later-config", []);
                }
                await ask("castPrepare", { path: sources.at(-1), audio_index: 0, transcode_audio: false, cap_bytes: 1e9 });
            }
            mpv.init([["log-file", await mpv.mpvLogPath()], ["ao", "null"], ["pause", true], ["idle", true],
                      ["watch-later-directory", `${here}/data/places`], ["write-filename-in-watch-later-config", true]],
                     []);
        )";
    }

    std::string hashes;
};

TEST_F(PrivateFilmsOfTorrents, AreHiddenUnderBothNames) {
    RUN_IN_OWN_NETWORK();
    make_torrent("Night");
    make_torrent("Day");
    for (const std::string hidden : {"torrent:${hashes.Night}/", "torrent:${hashes.Night}/0",
                                     "${here}/films/Show [${hashes.Night}]", "${here}/films"}) {
        SCOPED_TRACE(hidden);
        const bool keeps_day = !hidden.ends_with("/films");
        const auto done = run(tools() + R"(
            await askTorrents("torrentSetDir", `${here}/films`);
            await askTorrents("torrentSetDir", `${here}/new films`);
            const night = await open("Night"), day = await open("Day");
            await use(night, true);
            hide(`)" + hidden +
                              R"(`);
            await mpv.forgetPrivateThumbs();
            await use(night, false);
            await use(day, )" +
                              (keeps_day ? "true" : "false") + R"();
            console.log("used");
            ui.close();
        )");
        EXPECT_EQ(done.output, "used\n") << done.errors;
        EXPECT_THAT(files_with("Night"), testing::IsEmpty());
        // Two posters, two places, the copy and the log.
        EXPECT_EQ(files_with("Day").size(), keeps_day ? 6 : 0);
        fs::remove_all(player.folder / "data");
    }
}

TEST_F(PrivateFilmsOfTorrents, LeaveNoNameWhenTheyAreMovedBeforeTheyAreHidden) {
    RUN_IN_OWN_NETWORK();
    make_torrent("Night");
    const std::string start = tools() + "await askTorrents('torrentSetDir', `${here}/films`);";
    run(start + R"(
        expect(await play((await open("Night"))[0]), true);
        mpv.command("write-watch-later-config", []);
        ui.close();
    )");
    EXPECT_EQ(files_with("Night").size(), 2);  // the place and the log
    fs::rename(player.folder / "films", player.folder / "hidden");
    run(start + "hide(`${here}/hidden`); await mpv.forgetPrivateThumbs(); ui.close();");
    EXPECT_THAT(files_with("Night"), testing::IsEmpty());
}

TEST_F(PrivateFilmsOfTorrents, AreHiddenInAFurtherWindowToo) {
    RUN_IN_OWN_NETWORK();
    make_torrent("Night");
    const auto done = run(tools() + R"(
        if (mpv.isGuest()) {
            hide(`torrent:${hashes.Night}/`);
            await use([`${here}/films/Show [${hashes.Night}]/Night.mkv`], false);
            mpv.command("screenshot-to-file", [`${here}/used.png`, "video"]);
        } else {
            await askTorrents("torrentSetDir", `${here}/films`);
            await open("Night");
            await mpv.openWindow([]);
            await until(async () => (await mpv.pathsExist([`${here}/used.png`]))[0]);
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, "") << done.errors;
    EXPECT_TRUE(
        eventually([&] { return platform::readable_entries(player.folder / "data/places").empty(); }));
}

// mpv begins each line of a name anew, so the log cannot be masked.
TEST_F(PrivateFilms, LeaveNoLogWhenTheirFolderHasALineBreak) {
    make_tagged_film("open/Day.mkv", "title=A Night");
    fs::rename(player.folder / "open", player.folder / "a\nb");
    const auto done = run(start_core + R"(
        keepPrivate("a\nb");
        console.log(await play(`${here}/a\nb/Day.mkv`), await mpv.diagMpvTail());
        ui.close();
    )");
    EXPECT_EQ(done.output, "true null\n") << done.errors;
    EXPECT_FALSE(player.has("data/cache/logs/mpv.log"));
}

TEST_F(ListsOfPrivateFilms, LeaveNoLogAfterACrash) {
    for (const std::string loads : {"true", "false"}) {
        auto started =
            start(command(tools + "keepPrivate('secret'); console.log(await play(`${here}/open/a.edl`));"));
        ASSERT_EQ(started.output.next_line(), loads);
        ASSERT_TRUE(eventually([&] { return log().contains("Night"); }));
        started.process.kill();
        started.process.wait();
        run("ui.close();");
        EXPECT_FALSE(log().contains("Night")) << loads;
        fs::remove(player.folder / "secret/Night.ts");
    }
}

TEST_F(PrivateFilms, ThatBecomeSoWhileTheyPlayLeaveNoLogAfterACrash) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    for (const std::string steps :
         {"await play(`${here}/secret/Night.mkv`); keepPrivate('secret');",
          "await play(`${here}/shortcut/Night.mkv`); keepPrivate('secret');",
          "await play(`${here}/secret/Night.mkv`); mpv.setPrivatePaths([], true, [], false, '');"}) {
        auto started = start(command(start_core + steps + "console.log('hidden');"));
        ASSERT_EQ(started.output.next_line(), "hidden");
        ASSERT_TRUE(eventually([&] { return log().contains("Night"); }));
        started.process.kill();
        started.process.wait();
        run("ui.close();");
        EXPECT_FALSE(log().contains("Night")) << steps;
    }
}

TEST_F(PrivateFilms, LeaveNoLogOfAnyOfTwoPlayersThatShareTheirFolder) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    const std::string play_private =
        "keepPrivate('secret'); await play(`${here}/secret/Night.mkv`); console.log('plays');";
    auto first = start(command(start_core + R"(
        console.log("logs");
        while (!(await mpv.pathsExist([`${here}/crashed`]))[0]) await sleep(5);
    )" + play_private + "ui.close();"));
    ASSERT_EQ(first.output.next_line(), "logs");
    auto second = start(command(start_core + play_private));
    ASSERT_EQ(second.output.next_line(), "plays");
    ASSERT_TRUE(eventually([&] { return player.text_of("data/cache/logs/2/mpv.log").contains("Night"); }));
    second.process.kill();
    second.process.wait();
    player.write("crashed", "");
    EXPECT_EQ(first.process.wait(), 0);
    expect_masked(log());

    run("ui.close();");
    for (const char* file : {"mpv.log", "mpv.prev.log", "2/mpv.log", "2/mpv.prev.log"})
        EXPECT_FALSE(player.text_of(std::string("data/cache/logs/") + file).contains("Night")) << file;
}

TEST_F(PrivateFilms, LeaveNoLogAfterACrashThatWasTurnedOnWhileTheyPlayed) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    player.write("secret/Night.srt", "1\n00:00:00,000 --> 00:00:01,000\nA line\n");
    auto started = start(command(R"(
        mpv.init([["ao", "null"], ["pause", true]], []);
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        await play(`${here}/secret/Night.mkv`);
        mpv.setProperty("log-file", await mpv.mpvLogPath());
        mpv.command("sub-add", [`${here}/secret/Night.srt`]);
        console.log("added");
    )"));
    ASSERT_EQ(started.output.next_line(), "added");
    ASSERT_TRUE(eventually([&] { return log().contains("Night"); }));
    started.process.kill();
    started.process.wait();
    run("ui.close();");
    EXPECT_EQ(log(), "");
}

TEST_F(PrivateFilms, AreMaskedAtAnUncleanEndToo) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    // The log is turned on while the core runs.
    auto started = start(command(R"(
        mpv.init([["ao", "null"], ["pause", true], ["idle", true]], []);
        mpv.setProperty("log-file", await mpv.mpvLogPath());
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        console.log(await play(`${here}/secret/Night.mkv`));
        mpv.command("loadfile", [`${here}/secret/Night.mkv`]);
        while (!(await mpv.pathsExist([`${here}/data/localStorage.json`]))[0]) await sleep(5);
        localStorage.setItem("cannot be", "saved");
        ui.close();
    )"));
    ASSERT_EQ(started.output.next_line(), "true");
    fs::create_directory(player.folder / "data/localStorage.json");
    EXPECT_EQ(started.process.wait(), 1);
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedAndThePlayerEndsWhileMpvHangsOnASilentDisk) {
    // FFmpeg's open of a pipe without a writer cannot be interrupted either.
    ASSERT_EQ(::mkfifo((player.folder / "secret/Night.mkv").c_str(), 0600), 0);
    auto started = start(command(start_core + R"(
        keepPrivate("secret");
        mpv.command("loadfile", [`lavf://${here}/secret/Night.mkv`]);
        while (!(await mpv.pathsExist([`${here}/hangs`]))[0]) await sleep(5);
        ui.close();
    )"));
    ASSERT_TRUE(eventually([&] { return log().contains("[ffmpeg] Opening"); }));
    player.write("hangs", "");
    EXPECT_EQ(started.process.wait(), 1);
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedAndAnotherFilmPlaysWhileMpvHangsOnASilentDisk) {
    ASSERT_EQ(::mkfifo((player.folder / "secret/Night.mkv").c_str(), 0600), 0);
    make_film(player.folder / "film.mkv", "1");
    const auto done = run(start_core + R"(
        keepPrivate("secret");
        mpv.command("loadfile", [`lavf://${here}/secret/Night.mkv`]);
        while (!(await mpv.diagMpvTail()).tail.includes("[ffmpeg]")) await sleep(5);
        mpv.destroy();
        mpv.init([["ao", "null"], ["idle", true]], []);
        console.log(await play(`${here}/film.mkv`));
        ui.close();
    )");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedAndTheEndIsCleanWhileADialogWaits) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    // A desktop whose portal never comes up.
    player.write("share/dbus-1/services/org.freedesktop.portal.Desktop.service",
                 "[D-BUS Service]\nName=org.freedesktop.portal.Desktop\nExec=/bin/true\n");
    auto in_session = command(start_core + R"(
        keepPrivate("secret");
        mpv.openDialog(false, false).then(() => console.log("answered"));
        await play(`${here}/secret/Night.mkv`);
        ui.close();
    )",
                              {"--", player.program.native()});
    in_session.program = "/usr/bin/dbus-run-session";
    in_session.environment.push_back({"XDG_DATA_HOME", (player.folder / "share").native()});
    const auto done = platform::run_program(in_session).value();
    EXPECT_EQ(done.output, "");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    expect_masked(log());
}

}  // namespace
}  // namespace qv::test
