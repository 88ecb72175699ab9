// The places in private films, which nobody must find, and those in the films beside them.
#include <fmt/printf.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <string>

#include "platform/files.h"
#include "tests/app/private_places.h"
#include "tests/support/network_namespace.h"

namespace qv::app {
namespace {

using test::killed;
using test::PrivatePlaces;
using testing::HasSubstr;
using testing::IsEmpty;

namespace fs = std::filesystem;

TEST_F(PrivatePlaces, LeavesNoTraceOfAPrivateFilmThatCannotBeOpened) {
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        let hasEnded = false;
        mpv.on("event", ({ event }) => (hasEnded ||= event === "end-file"));
        hide(folder);
        mpv.init([["idle", true], ["watch-later-directory", "~~/places"]], []);
        mpv.command("loadfile", ["gone.mkv", "replace", "start=1"]);
        await until(() => hasEnded);
        console.log(hasEnded);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
    EXPECT_THAT(places(), IsEmpty());
}

// Both films have a place from before. They are watched, and then left while they open.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmButNotInAPrivateOne) {
    player.write("secret/film.mkv", player.text_of("film.mkv"));
    player.write("leave.lua", "mp.add_hook('on_load', 50, function() mp.command('quit') end)");
    const auto done = run("const secret = '" + (player.folder / "secret").native() + R"(';
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        const open = async (film, end, ...options) => {
            begin(...options);
            events = [];
            mpv.command("loadfile", [film]);
            await until(() => events.includes(end));
            if (end === "playback-restart") tellPlace();
            mpv.destroy();
        };
        const films = ["film.mkv", "secret/film.mkv"];
        for (const film of films) await open(film, "playback-restart", ["start", 1]);
        hide(secret);
        for (const film of films) await open(film, "playback-restart");
        for (const film of films) await open(film, "end-file", ["scripts", "leave.lua"]);
        console.log("left");
        for (const film of films) await open(film, "playback-restart");)");
    EXPECT_EQ(done.output, "1\n1\n1\n1\nleft\n1\n0\n") << done.errors;
    EXPECT_EQ(places().size(), 1);
}

TEST_F(PrivatePlaces, KeepsThePlaceFromBeforeEverythingWasPrivateForAWhile) {
    const std::string start = R"(
        begin();
        const open = async (film, ...options) => {
            await play(film, "replace", ...options);
            tellPlace();
        };
)";
    player.write("other.mkv", player.text_of("film.mkv"));
    const auto evenings = {
        "await open('film.mkv', 'start=1');",
        "hideAll(true); await open('film.mkv'); seek(0.5);"
        "await open('other.mkv'); await open('film.mkv');",
        "hideAll(true); await open('film.mkv'); await sleep(200);"
        "await crash();",
        "await sleep(200); await open('film.mkv'); hideAll(true); mpv.command('seek', [0.5, "
        "'absolute+exact']);"
        "await open('other.mkv');",
        "await open('film.mkv'); hideAll(true); seek(0.5);"
        "mpv.command('quit', []);",
        "await open('film.mkv');",
        "hideAll(true); await open('film.mkv'); hideAll(false); mpv.setProperty('pause', false);"
        "await until(() => mpv.getProperty('idle-active', 'flag'));",
        "await open('film.mkv');"};
    std::string seen;
    for (const std::string evening : evenings)
        seen += run(start + evening, evening.contains("crash") ? killed : 0).output;
    EXPECT_EQ(seen, "1\n1\n0\n1\n1\n1\n0\n1\n1\n1\n0\n");
    EXPECT_EQ(places().size(), 1);
}

// The interface leaves it in the moment that changes this.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmAsItIsPrivateOrNotAtTheEnd) {
    const auto done = run("const film = '" + (player.folder / "film.mkv").native() + R"(';
        for (const [before, after, keeps] of [[[], [film], false], [[film], [], true]]) {
            hide(...before);
            mpv.init([["pause", true], ["save-position-on-quit", true],
                      ["watch-later-directory", `~~/places/${keeps}`]], []);
            await play(film);
            hide(...after);
            mpv.command("quit", []);
            mpv.destroy();
        })");
    EXPECT_THAT(places("false"), IsEmpty()) << done.errors;
    EXPECT_EQ(places("true").size(), 1) << done.errors;
}

TEST_F(PrivatePlaces, KeepsNoPlaceInAPrivateFilmThatPlaysWhileTheInterfaceBeginsToKeepPlaces) {
    player.write("secret.mkv", player.text_of("film.mkv"));
    const auto done = run("const secret = '" + (player.folder / "secret.mkv").native() + R"(';
        const open = async (film) => {
            await play(film);
        };
        hide(secret);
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
    EXPECT_THAT(places("none"), IsEmpty());
    for (const char* way : {"0", "1"}) EXPECT_EQ(places(way).size(), 1) << done.errors;
}

// mpv keeps a place at once then, and the film's list with it. One core has to end before the player hears
// more than that the film begins.
TEST_F(PrivatePlaces, KeepsNoPlaceInAPrivateFilmThatIsLeftAsSoonAsItBegins) {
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
        hide(secret);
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
TEST_F(PrivatePlaces, LeavesNoPlaceInAPrivateFilmAfterACrash) {
    use_own_session();
    struct {
        std::string changes;
        bool keeps;
        std::string ignores_folders = "no";  // as mpv names the places from the middle of the film on
        std::string source = "film.mkv";
    } const cases[]{{"hidden(film), hidden(film)", false},
                    {"hidden(film), hidden(film)", false, "yes"},
                    {"hidden(), hidden(film)", false},
                    {"hidden(film), hidden()", true},
                    {"hidden(), allowed('/elsewhere')", false},
                    {"hidden(film), hidden(film, '/elsewhere')", false, "no", "list.m3u"},
                    {"hidden(secret), hidden(secret)", true, "no", "secret/list.m3u"},
                    {"hidden(), hidden(secret)", true, "no", "secret/list.m3u"},
                    {"hidden(secret), hidden(secret, film)", false, "no", "secret/list.m3u"}};
    player.write("list.m3u", "#EXTM3U\nfilm.mkv\n");
    player.write("secret/list.m3u", "#EXTM3U\n../film.mkv\n");
    for (const auto& [changes, keeps, ignores_folders, source] : cases) {
        run(R"(
            const [film, secret] = [`${here}/film.mkv`, `${here}/secret`];
            const hidden = (...films) => [films, false, [], false, ""];
            const allowed = (folder) => [[], false, [folder], false, ""];
            const [before, after] = [)" +
                changes + R"(];
            mpv.setPrivatePaths(...before);
            mpv.init([["pause", true], ["watch-later-directory", "~~/places"]], []);
            await play(")" +
                source + R"(");
            mpv.setPrivatePaths(...after);
            mpv.setProperty("ignore-path-in-watch-later-config", ")" +
                ignores_folders + R"(");
            await sleep(100);
            mpv.command("write-watch-later-config", []);
            await crash();)",
            killed);
        EXPECT_EQ(places().size(), keeps) << changes << ignores_folders;
        fs::remove_all(player.folder / "data/mpv-home/places");
    }
    const auto count_left = [&] {
        return std::ranges::count_if(
            platform::readable_entries(player.folder / "session/quorvane2/places"),
            [](const platform::FolderEntry& entry) { return entry.is(platform::FileKind::folder); });
    };
    EXPECT_EQ(count_left(), 1);
    run("await sleep(300);");  // the next start does not wait for it
    EXPECT_EQ(count_left(), 0);
}

// Somebody cleans up while the film plays, or a session ends before the player does.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmWhereTheFoldersForPlacesAreClearedWhileItPlays) {
    use_own_session();
    for (const char* folder : {"session/quorvane2", "data/mpv-home/places"}) {
        run("begin(); await play('film.mkv', 'replace', 'start=1'); mpv.command('run', ['rm', '-r', "
            "`${here}/" +
            std::string(folder) + "`]); await sleep(300);");
        EXPECT_EQ(run("begin(); await play('film.mkv'); tellPlace();").output, "1\n") << folder;
    }
}

TEST_F(PrivatePlaces, LeavesNoTraceOfAHiddenFolderInThoseAboveIt) {
    player.write("films/secret/film.mkv", player.text_of("film.mkv"));
    run("hide(`${here}/films/secret`); begin(); await play(`${here}/films/secret`);");
    EXPECT_THAT(places(), IsEmpty());
}

TEST_F(PrivatePlaces, LeavesThePlaceInAFilmThatMpvIsToldToIgnore) {
    run("begin(); await play('film.mkv', 'replace', 'start=1');");
    run("begin(['resume-playback', false], ['save-position-on-quit', false]); await play('film.mkv'); "
        "tellPlace();");
    EXPECT_EQ(run("begin(); await play('film.mkv'); tellPlace();").output, "1\n");
}

TEST_F(PrivatePlaces, BeginsAListWithTheFilmThatHasAPlaceAlsoDuringAPrivateFilmAndAfterIt) {
    for (const char* film : {"1.mkv", "2.mkv", "secret.mkv"}) player.write(film, player.text_of("film.mkv"));
    player.write("list.m3u", "1.mkv\n2.mkv\n");
    for (const std::string end : {"", "mpv.command('stop', []); await sleep(200);"}) {
        run("begin(); await play('2.mkv', 'replace', 'start=1');");
        const auto done =
            run("hide(`${here}/secret.mkv`); begin(); await play('secret.mkv'); await sleep(200);" + end + R"(
            const film = () => { try { return mpv.getProperty("filename", "string"); } catch { return ""; } };
            mpv.command("loadlist", ["list.m3u"]);
            await until(() => ["1.mkv", "2.mkv"].includes(film()));
            console.log(film());)");
        EXPECT_EQ(done.output, "2.mkv\n") << end;
    }
}

// The interface may set the list of what is private in several steps.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmThatWasHiddenForAMomentUnlessItWasForgotten) {
    for (const bool is_forgotten : {false, true}) {
        run("begin(); await play('film.mkv', 'replace', 'start=1');");
        run("begin(); hide(`${here}/film.mkv`); await play('film.mkv'); seek(0.5); await sleep(200);" +
            std::string(is_forgotten ? "await mpv.forgetPrivateThumbs();" : "") +
            "hideAll(); await sleep(200);");
        EXPECT_EQ(places().size(), is_forgotten ? 0 : 1);
        run("begin(); await play('film.mkv'); mpv.setProperty('save-position-on-quit', false);");
    }
}

TEST_F(PrivatePlaces, KeepsNoPlaceInAPrivateFilmThatIsLeftAsItBeginsAndPublicRightAfterwards) {
    player.write("next.mkv", player.text_of("film.mkv"));
    player.write("wait.lua", R"(
        mp.add_hook('on_load', -50, function(hook)
            if mp.get_property('filename') ~= 'film.mkv' then return end
            hook:defer()
            mp.register_script_message('go on', function() hook:cont() end)
        end))");
    run(R"(
        let hasBegun = false;
        mpv.on("event", ({ event }) => (hasBegun ||= event === "start-file"));
        hideAll();
        begin(["scripts", "wait.lua"]);
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => hasBegun);
        await sleep(100);
        const next = play("next.mkv");
        hideAll(false);
        await sleep(100);
        mpv.command("script-message", ["go on"]);
        await next;
        mpv.setProperty("save-position-on-quit", false);)");
    EXPECT_THAT(places(), IsEmpty());
}

TEST_F(PrivatePlaces, KeepsThePlaceInAFilmThatIsPublicAgainWhileTheSessionsFolderIsFull) {
    RUN_IN_OWN_NETWORK();
    use_own_session();
    const std::string session = player.folder / "session";
    test::configure_network("mount -t tmpfs -o mode=700,nr_inodes=100 tmpfs " + session);
    const std::string open = "begin(); await play('film.mkv');";
    run(open + R"(
        mpv.command("run", ["sh", "-c", `cd ${here}/session; touch $(seq 100) ../full`]);
        await waitFor("full");
        hideAll();
        await sleep(200);
        hideAll(false);
        await sleep(200);
        seek(1);)");
    EXPECT_EQ(run(open + "tellPlace();").output, "1\n");
}

TEST_F(PrivatePlaces, KeepsNoPlaceInAPrivateFilmWhoseNameIsNotUtf8) {
    player.write("secret/caf\xe9.mkv", player.text_of("film.mkv"));
    const auto done = run("const secret = '" + (player.folder / "secret").native() + R"(';
        hide(secret);
        mpv.init([["pause", true], ["save-position-on-quit", true], ["watch-later-directory", "~~/places"],
                  ["write-filename-in-watch-later-config", true]], []);
        for (const film of [secret, "film.mkv"]) {
            await play(film);
            console.log(mpv.getProperty("path", "string").includes(secret));
        }
        mpv.destroy();)");
    EXPECT_EQ(done.output, "true\nfalse\n") << done.errors;
    for (const auto& place : places())
        EXPECT_THAT(platform::read_file(place.path).value(), testing::Not(testing::HasSubstr("caf")));
}

TEST_F(PrivatePlaces, GoesOnInAFolderOfListsWhereThePublicFilmWasLeft) {
    player.write("secret.mkv", player.text_of("film.mkv"));
    player.write("lists/1.m3u", (player.folder / "secret.mkv").native());
    player.write("lists/2.m3u", (player.folder / "film.mkv").native());
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        hide(`${folder}/secret.mkv`);
        begin();
        for (const list of ["lists/2.m3u", "lists/1.m3u", "lists"]) {
            await play(`${folder}/${list}`);
            console.log(mpv.getProperty("filename", "string"));
        })");
    EXPECT_EQ(done.output, "film.mkv\nsecret.mkv\nfilm.mkv\n") << done.errors;
}

TEST_F(PrivatePlaces, KeepsTheInterfacesLastChoiceForTheNextFilmsAfterOneIsHidden) {
    const auto done = run("const film = '" + (player.folder / "film.mkv").native() + R"(';
        mpv.init([["pause", true]], []);
        await play(film);
        for (const choice of [true, false]) mpv.setProperty("save-position-on-quit", choice);
        hide(film);
        mpv.setProperty("save-position-on-quit", true);
        await play(film);
        hide();
        await sleep(100);
        console.log(mpv.getProperty("save-position-on-quit", "string"));)");
    EXPECT_EQ(done.output, "yes\n") << done.errors;
}

// mpv waits for a list, and obeys the key only later. By then the player has left this core behind, and the
// viewer has kept a place in another.
TEST_F(PrivatePlaces, ForgetsThePlaceThatAKeyKeepsLateInAPrivateFilmAndNoneThatTheViewerHasKeptSince) {
    player.write("secret/film.mkv", player.text_of("film.mkv"));
    player.write("secret/list.m3u", (player.folder / "film.mkv").native());
    ASSERT_EQ(::mkfifo((player.folder / "slow").c_str(), 0600), 0);
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        const open = async (film) => {
            mpv.init([["pause", true], ["watch-later-directory", "~~/places"],
                      ["write-filename-in-watch-later-config", true]], []);
            await play(`${folder}/${film}`);
        };
        const attempt = (...command) => { try { mpv.command(...command); } catch {} };
        hide(`${folder}/secret`);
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
        })");
    EXPECT_THAT(kept_places(), HasSubstr("# " + (player.folder / "film.mkv").native()));
    EXPECT_THAT(kept_places(), testing::Not(HasSubstr("secret")));
}

// A folder or a kind of film may have settings of its own, which mpv takes back when the film has ended.
TEST_F(PrivatePlaces, KeepsNoPlaceInAPrivateFilmWithAFolderForPlacesOfItsOwn) {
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
    EXPECT_THAT(places(), IsEmpty());
}

// The first film of a list is hidden while mpv already begins to open the next one.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmWhoseForerunnerIsHiddenWhileItOpens) {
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
        hide(film);
        await sleep(100);
        mpv.command("script-message", ["go on"]);
        await until(() => events.includes("playback-restart"));
        console.log(mpv.getProperty("playlist-pos", "string"), mpv.getProperty("save-position-on-quit", "string"));)");
    EXPECT_EQ(done.output, "1 yes\n") << done.errors;
}

// One is left while it opens. The other comes out of a private list, whose name mpv would keep too.
TEST_F(PrivatePlaces, KeepsThePlaceInAPublicFilmWhileOthersAndItsListArePrivate) {
    player.write("leave.lua", "mp.add_hook('on_load', 50, function() mp.command('quit') end)");
    player.write("secret/list.m3u", (player.folder / "film.mkv").native());
    const auto done = run("const secret = '" + (player.folder / "secret").native() + R"(';
        let events = [];
        mpv.on("event", ({ event }) => events.push(event));
        hide(secret);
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

TEST_F(PrivatePlaces, KeepsTheLastPlaceInAPublicFilmWhoseListIsHiddenMeanwhile) {
    player.write("secret/list.m3u", (player.folder / "film.mkv").native());
    run(R"(
        begin();
        await play(`${here}/secret/list.m3u`);
        seek(0.6);
        mpv.command("write-watch-later-config", []);
        hide(`${here}/secret`);
        await sleep(200);
        seek(1);)");
    EXPECT_EQ(run("begin(); await play(`${here}/film.mkv`); tellPlace();").output, "1\n");
}

}  // namespace
}  // namespace qv::app
