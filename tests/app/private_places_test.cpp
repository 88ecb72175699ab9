// The places in private films, which nobody must find, and those in the films beside them.
#include <fmt/printf.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <string>
#include <thread>
#include <utility>

#include "platform/files.h"
#include "tests/app/playback_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/silent_disk.h"

namespace qv::app {
namespace {

using test::eventually;
using testing::HasSubstr;
using testing::IsEmpty;

namespace fs = std::filesystem;

constexpr int killed = 128 + SIGKILL;  // as an exit code

class PrivatePlaces : public test::Playback {
protected:
    // Scripts find these. `signal` and `waitFor` talk with other windows, and with the test, which asks
    // `player.has(sign)` and answers with `player.write(sign, "")`.
    platform::Finished run(const std::string& script, int exit_code = 0) {
        return Playback::run("const here = '" + player.folder.native() + R"(';
            const begin = (...options) => mpv.init([["pause", true], ["save-position-on-quit", true],
                                                    ["watch-later-directory", "~~/places"], ...options], []);
            const hide = (...paths) => mpv.setPrivatePaths(paths, false, [], false, "");
            const hideAll = (all = true) => mpv.setPrivatePaths([], all, [], false, "");
            const seek = (seconds) => mpv.command("seek", [seconds, "absolute+exact"]);
            const tellPlace = () => console.log(mpv.getProperty("time-pos", "double"));
            const crash = async () => {
                mpv.command("run", ["kill", "-KILL", String(mpv.getProperty("pid", "int64"))]);
                await until(() => false);
            };
            const signal = (sign) => mpv.command("run", ["touch", `${here}/${sign}`]);
            const waitFor = (sign) => until(async () => (await mpv.pathsExist([`${here}/${sign}`]))[0]);
            )" + script,
                             exit_code);
    }

    // Where mpv keeps private places for as long as a film plays.
    void use_own_session() {
        const fs::path session = player.folder / "session";
        fs::create_directory(session);
        fs::permissions(session, fs::perms::owner_all);
        set("XDG_RUNTIME_DIR", session);
    }

    // In a network of its own (RUN_IN_OWN_NETWORK).
    void put_places_on_disk_without_labels() const {
        const std::string folder = player.folder / "data/mpv-home/places";
        test::configure_network("mkdir -p " + folder + "; mount -t ramfs ramfs " + folder);
    }

    // The files that mpv has kept, in a folder of their own or not.
    std::vector<platform::FolderEntry> places(const fs::path& folder = "") const {
        return platform::readable_entries(player.folder / "data/mpv-home/places" / folder);
    }
};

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

TEST_F(PrivatePlaces, KeepsThePlaceFromBeforeEverythingWasPrivateWhereTwoWindowsPlayTheFilm) {
    const std::string open = R"(
        begin();
        await play("film.mkv");)";
    const std::string hide = "hideAll();";
    run(open + "seek(1);");
    std::jthread first([&] {
        run(hide + open + R"(
            seek(0.5);
            mpv.command("write-watch-later-config", []);
            signal("first plays");
            await waitFor("second ended");)");
    });
    EXPECT_TRUE(eventually([&] { return player.has("first plays"); }));
    run(hide + open);
    player.write("second ended", "");
    first.join();
    EXPECT_EQ(run(open + "tellPlace();").output, "1\n");
}

TEST_F(PrivatePlaces, KeepsThePlaceFromBeforeWhereEverythingBecomesPrivateWhileTwoWindowsPlayTheFilm) {
    const std::string open = R"(
        begin();
        await play("film.mkv");)";
    const std::string leave_as_private = R"(
        hideAll();
        seek(0.5);)";
    run(open + "seek(1);");
    std::jthread first([&] {
        run(open + R"(
            signal("first plays");
            await waitFor("second plays");)" +
            leave_as_private);
        player.write("first ended", "");
    });
    EXPECT_TRUE(eventually([&] { return player.has("first plays"); }));
    run(open + R"(
        signal("second plays");
        await waitFor("first ended");)" +
        leave_as_private);
    first.join();
    EXPECT_EQ(run(open + "tellPlace();").output, "1\n");
}

TEST_F(PrivatePlaces, TakesUpNoPlaceThatAKeyHasKeptInAnotherPrivateWindowButThatOfAPublicOne) {
    const std::string hide = "hideAll();";
    const std::string open = R"(
        begin();
        await play("film.mkv");)";
    const std::string tell = "tellPlace();";
    std::jthread first([&] {
        run(hide + open + R"(
            seek(0.5);
            mpv.command("write-watch-later-config", []);
            await sleep(1200);
            signal("first plays");
            await waitFor("others ended");)");
    });
    EXPECT_TRUE(eventually([&] { return player.has("first plays"); }));
    EXPECT_EQ(run(hide + open + tell).output, "0\n");
    EXPECT_THAT(places(), IsEmpty());
    run(open + "seek(1);");
    EXPECT_EQ(run(hide + open + tell).output, "1\n");
    player.write("others ended", "");
    first.join();
    EXPECT_EQ(run(open + tell).output, "1\n");
}

TEST_F(PrivatePlaces, ForgetsThePlaceFromBeforeEverythingWasPrivateWhereAnotherWindowHidesTheFilmMeanwhile) {
    const std::string start = "const film = '" + (player.folder / "film.mkv").native() + R"(';
        begin();)";
    const std::string open = "await play(film);";
    const std::string hide_all = "hideAll();";
    for (const std::string& begin : {hide_all + open, open + hide_all + "await sleep(200);"}) {
        run(start + open + "seek(1);");
        std::jthread first([&] {
            run(start + begin + R"(
                signal("first plays");
                await waitFor("film is hidden");)");
        });
        EXPECT_TRUE(eventually([&] { return player.has("first plays"); }));
        run(start + "hide(film); await mpv.forgetPrivateThumbs();");
        player.write("film is hidden", "");
        first.join();
        EXPECT_THAT(places(), IsEmpty()) << begin;
        for (const char* sign : {"first plays", "film is hidden"}) fs::remove(player.folder / sign);
    }
}

// As where a list on a silent disk was being opened: the player ends without mpv then, after a while. The
// viewer may have opened the film again by then.
TEST_F(PrivatePlaces, KeepsThePlaceFromBeforeEverythingWasPrivateWhereMpvHangs) {
    ASSERT_EQ(::mkfifo((player.folder / "silent.m3u").c_str(), 0600), 0);
    const std::string open = R"(
        begin();
        await play("film.mkv");)";
    const std::string tell_place = "tellPlace();";
    run(open + "seek(1);");
    std::jthread first([&] {
        run(open + R"(
            hideAll();
            await sleep(200);
            signal("all is hidden");
            try { mpv.command("loadlist", ["lavf://silent.m3u"]); } catch {})",
            1);
        player.write("first ended", "");
    });
    EXPECT_TRUE(eventually([&] { return player.has("all is hidden"); }));
    EXPECT_EQ(run(open + tell_place).output, "1\n");
    EXPECT_FALSE(player.has("first ended"));
    first.join();
    EXPECT_EQ(run(open + tell_place).output, "1\n");
}

// The next start takes up what the player has left whose mpv hung.
TEST_F(PrivatePlaces, KeepsANewPlaceWhileMpvHangsInTheFilmElsewhereOnADiskWithoutLabels) {
    RUN_IN_OWN_NETWORK();
    put_places_on_disk_without_labels();
    ASSERT_EQ(::mkfifo((player.folder / "silent.m3u").c_str(), 0600), 0);
    const std::string open = R"(
        begin();
        await play("film.mkv");)";
    run(open + "seek(1);");
    std::jthread first([&] {
        run(R"(hideAll();)" + open + R"(
            signal("first plays");
            try { mpv.command("loadlist", ["lavf://silent.m3u"]); } catch {})",
            1);
        player.write("first ended", "");
    });
    EXPECT_TRUE(eventually([&] { return player.has("first plays"); }));
    run(open + "seek(1.2);");
    EXPECT_FALSE(player.has("first ended"));
    first.join();
    run("await sleep(200);");
    EXPECT_EQ(run(open + "tellPlace();").output, "1.2\n");
}

TEST_F(PrivatePlaces, KeepsThePlaceOfAPublicWindowWhereAPrivateOneIsLeftLaterOnADiskWithoutLabels) {
    RUN_IN_OWN_NETWORK();
    put_places_on_disk_without_labels();
    const std::string open = R"(
        begin();
        await play("film.mkv");)";
    std::jthread first([&] {
        run("hideAll();" + open + R"(
            seek(0.5);
            signal("first plays");
            await waitFor("second ended");
            mpv.command("quit-watch-later", []);)");
    });
    EXPECT_TRUE(eventually([&] { return player.has("first plays"); }));
    run(open + "seek(1);");
    player.write("second ended", "");
    first.join();
    EXPECT_EQ(places().size(), 1);
    EXPECT_EQ(run(open + "tellPlace();").output, "1\n");
    EXPECT_THAT(kept_places(), testing::Not(HasSubstr("film.mkv")));
}

// Another window plays an episode that has a place from before everything was private there.
TEST_F(PrivatePlaces, BeginsAFolderWithTheEpisodeThatIsPrivateInAnotherWindow) {
    for (const char* episode : {"series/1.mkv", "series/2.mkv"})
        player.write(episode, player.text_of("film.mkv"));
    const std::string start = R"(
        begin();
        const tell = () => console.log(mpv.getProperty("filename", "string"), mpv.getProperty("time-pos", "double"));)";
    run(start + "await play('series/2.mkv'); seek(1);");
    std::jthread first([&] {
        run(R"(hideAll();)" + start + R"(
            await play("series");
            seek(0.5);
            mpv.command("write-watch-later-config", []);
            signal("first plays");
            await waitFor("second ended");)");
    });
    EXPECT_TRUE(eventually([&] { return player.has("first plays"); }));
    EXPECT_EQ(run(start + "await play('series'); tell();").output, "2.mkv 1\n");
    player.write("second ended", "");
    first.join();
    EXPECT_EQ(run(start + "await play('series'); tell();").output, "2.mkv 1\n");
}

TEST_F(PrivatePlaces, OpensAFilmAtItsPlaceFromBeforeEverythingWasPrivateWhereAnotherWindowHasCrashedInIt) {
    const std::string open = R"(
        await play("film.mkv");
        tellPlace();)";
    const std::string start = R"(
        mpv.init([["idle", true], ["pause", true], ["save-position-on-quit", true],
                  ["watch-later-directory", "~~/places"]], []);)";
    run(start + open + "seek(1);");
    std::jthread crash([&] {
        EXPECT_TRUE(eventually([&] { return player.has("other window is open"); }));
        run(start + "hideAll();" + open + R"(
            seek(0.5);
            mpv.command("write-watch-later-config", []);
            await crash();)",
            killed);
        player.write("crashed", "");
    });
    const auto done = run(start + R"(
        signal("other window is open");
        await waitFor("crashed");)" +
                          open);
    EXPECT_EQ(done.output, "1\n") << done.errors;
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

// The viewer has opened others since, but mpv closes the film until its disk answers.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmAsItWasLeftThoughOthersArePrivateOrNotBeforeItsDiskLetsItGo) {
    RUN_IN_OWN_NETWORK();
    player.write("share/film.mkv", player.text_of("film.mkv"));
    player.write("secret/list.m3u", (player.folder / "share/film.mkv").native());
    test::SilentDisk disk(player.folder / "share");
    const std::string open = "begin(); await play(`${here}/share/film.mkv`);";
    const struct {
        std::string hide, source, hide_later, place;
    } cases[]{{"hideAll()", "share/film.mkv", "hideAll(false)", "1"},
              {"hideAll(false)", "share/film.mkv", "hideAll()", "0.6"},
              {"hide(`${here}/secret`)", "secret/list.m3u", "hideAll()", "0.6"}};
    for (const auto& [hide, source, hide_later, place] : cases) {
        run(open + "seek(1);");
        const std::jthread sleeper([&] {
            EXPECT_TRUE(eventually([&] { return player.has("film plays"); }));
            disk.fall_silent();
            player.write("disk sleeps", "");
            EXPECT_TRUE(eventually([&] { return player.has("list has changed"); }));
            disk.answer();
        });
        run(hide + "; begin(); await play(`${here}/" + source + R"(`);
            seek(0.6);
            signal("film plays");
            await waitFor("disk sleeps");
            const next = play("film.mkv");
            await sleep(200);
            mpv.command("loadfile", ["film.mkv"]);
            await sleep(200);
)" + hide_later +
            R"(;
            await sleep(200);
            signal("list has changed");
            await next;)");
        EXPECT_EQ(run(open + "tellPlace();").output, place + "\n") << hide;
        for (const char* sign : {"film plays", "disk sleeps", "list has changed"})
            fs::remove(player.folder / sign);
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

TEST_F(PrivatePlaces, KeepsThePlaceFromBeforeWhereItsDiskSleepsAsEverythingIsHiddenAndThePlayerEnds) {
    RUN_IN_OWN_NETWORK();
    fs::create_directories(player.folder / "data/mpv-home/places");
    test::SilentDisk disk(player.folder / "data/mpv-home/places");
    run("begin(); await play('film.mkv', 'replace', 'start=1');");
    const std::jthread sleeper([&] {
        EXPECT_TRUE(eventually([&] { return player.has("film plays"); }));
        disk.fall_silent();
        player.write("disk sleeps", "");
        std::this_thread::sleep_for(std::chrono::seconds(2));
        disk.answer();
    });
    run("begin(); await play('film.mkv'); signal('film plays'); await waitFor('disk sleeps'); hideAll();");
    EXPECT_EQ(run("begin(); await play('film.mkv'); tellPlace();").output, "1\n");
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

TEST_F(PrivatePlaces, LeavesAPrivateFilmAtOnceWhereTheDiskOfOtherPrivateFoldersIsSilent) {
    RUN_IN_OWN_NETWORK();
    fs::create_directory(player.folder / "share");
    test::SilentDisk disk(player.folder / "share");
    const std::jthread sleeper([&] {
        EXPECT_TRUE(eventually([&] { return player.has("film plays"); }));
        disk.fall_silent();
        EXPECT_TRUE(eventually([&] { return player.has("film is left"); }));
        disk.answer();
    });
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        const film = `${folder}/film.mkv`;
        mpv.setPrivatePaths([film, ...[1, 2, 3, 4, 5].map((i) => `${folder}/share/${i}`)], false, [], false, "");
        mpv.init([["pause", true]], []);
        await play(film);
        mpv.command("run", ["touch", `${folder}/film plays`]);
        await sleep(2500);
        const start = Date.now();
        mpv.destroy();
        // Asking for those folders takes 3 s.
        console.log(Date.now() - start < 2500 || Date.now() - start);
        mpv.init([], []);
        mpv.command("run", ["touch", `${folder}/film is left`]);
        await sleep(100);)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
}

TEST_F(PrivatePlaces, KeepsNoPlaceInAFilmThatALinkHidesWhereTheDiskOfOtherPrivateFoldersIsSilent) {
    RUN_IN_OWN_NETWORK();
    player.write("secret/film.mkv", player.text_of("film.mkv"));
    fs::create_directory_symlink("secret", player.folder / "link");
    fs::create_directory(player.folder / "share");
    test::SilentDisk disk(player.folder / "share");
    disk.fall_silent();
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        const hidden = ["share/1", "share/2", "share/3", "secret"];
        mpv.setPrivatePaths(hidden.map((name) => `${folder}/${name}`), false, [], false, "");
        for (const film of ["film.mkv", "link/film.mkv"]) {
            mpv.init([["save-position-on-quit", true], ["watch-later-directory", `~~/places/${film}`]], []);
            await play(`${folder}/${film}`);
            mpv.command("quit", []);
            mpv.destroy();
        })");
    EXPECT_EQ(places("film.mkv").size(), 1) << done.errors;
    EXPECT_THAT(places("link/film.mkv"), IsEmpty()) << done.errors;
}

TEST_F(PrivatePlaces, KeepsNoPlaceInAFilmThatALinkHidesAfterItsDiskHasFallenSilent) {
    RUN_IN_OWN_NETWORK();
    for (const char* file : {"secret/film.mkv", "public/film.mkv"})
        player.write("share/" + std::string(file), player.text_of("film.mkv"));
    fs::create_directory_symlink("share", player.folder / "link");
    test::SilentDisk disk(player.folder / "share", player.folder / "link");
    for (const char* kind : {"secret", "public"}) {
        const std::jthread sleeper([&] {
            EXPECT_TRUE(eventually([&] { return player.has("plays"); }));
            disk.fall_silent();
            player.write("silent", "");
        });
        const auto done = run("const folder = '" + player.folder.native() + "', kind = '" + kind + R"(';
            mpv.init([["pause", true], ["save-position-on-quit", true],
                      ["watch-later-directory", `~~/places/${kind}`]], []);
            await play(`${folder}/link/${kind}/film.mkv`);
            mpv.command("run", ["touch", `${folder}/plays`]);
            await waitFor("silent");
            hide(`${folder}/share/secret`);
            mpv.command("quit", []);
            mpv.destroy();)");
        disk.answer();
        EXPECT_EQ(places(kind).size(), kind == std::string("public")) << done.errors;
        for (const char* file : {"plays", "silent"}) fs::remove(player.folder / file);
    }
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

// The public film lies on that disk. While the private one plays, mpv waits for a list there, and does what
// the interface has asked for only when it is back.
TEST_F(PrivatePlaces,
       KeepsThePlaceInAFilmButNotInAPrivateOneWhereADiskSleepsAsTheInterfaceBeginsToKeepPlaces) {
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
        hide(`${folder}/secret.mkv`);
        for (const film of ["share/film.mkv", "secret.mkv"]) {
            mpv.init([["pause", true], ["watch-later-directory", `~~/places/${film}`]], []);
            await play(`${folder}/${film}`);
            mpv.command("run", ["touch", `${folder}/${film.split("/").pop()} plays`]);
            await sleep(500);
            const attempt = (work) => { try { work(); } catch {} };
            if (film === "secret.mkv") attempt(() => mpv.command("loadlist", [`lavf://${folder}/share/list.m3u`, "append"]));
            attempt(() => mpv.setProperty("save-position-on-quit", true));
            await sleep(3000);
            mpv.destroy();
        })");
    EXPECT_EQ(places("share/film.mkv").size(), 1) << done.errors;
    EXPECT_THAT(places("secret.mkv"), IsEmpty()) << done.errors;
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

// Whoever opens the film by its real path does not name the allowed folder.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmOfAnAllowedFolderThatIsALink) {
    player.write("disk/film.mkv", player.text_of("film.mkv"));
    fs::create_directory_symlink(player.folder / "disk", player.folder / "videos");
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        mpv.setPrivatePaths([], false, [`${folder}/videos`], false, "");
        begin();
        await play(`${folder}/disk/film.mkv`);
        mpv.destroy();)");
    EXPECT_EQ(places().size(), 1) << done.errors;
}

// A film in "disk", one in "secret", and an empty folder "share". What is allowed may be a link to "disk".
struct AllowedLinks : PrivatePlaces {
    AllowedLinks() {
        for (const char* film : {"disk/film.mkv", "secret/film.mkv"})
            player.write(film, player.text_of("film.mkv"));
        fs::create_directory(player.folder / "share");
    }

    // Returns the films that were seen, with the places where they began.
    std::string evening(const std::string& script) {
        return run("const folder = '" + player.folder.native() + R"(';
            const allow = (...names) =>
                mpv.setPrivatePaths([], false, names.map((name) => `${folder}/${name}`), false, "");
            begin();
            const see = async (film, ...options) => {
                await play(`${folder}/${film}/film.mkv`, "replace", ...options);
                console.log(film, mpv.getProperty("time-pos", "double"));
            };)" + script +
                   "mpv.destroy();")
            .output;
    }
    void make_link(const std::string& name) const {
        fs::create_directory_symlink(player.folder / "disk", player.folder / name);
    }
    void rename(const std::string& from, const std::string& to) const {
        fs::rename(player.folder / from, player.folder / to);
    }
};

// While the share sleeps, it tells nobody where the allowed folder leads.
TEST_F(AllowedLinks, KeepThePlacesInTheirFilmsWhileTheirShareSleeps) {
    RUN_IN_OWN_NETWORK();
    make_link("share/videos");
    test::SilentDisk share(player.folder / "share");
    const std::string allow = "allow('share/videos');";
    evening(allow + "await see('disk', 'start=1');");
    evening("await see('secret', 'start=1');");
    share.fall_silent();
    evening(allow + "await mpv.forgetPrivateThumbs(); await see('disk');");
    EXPECT_EQ(evening("await see('disk'); await see('secret');"), "disk 1\nsecret 0\n");
    share.answer();
    EXPECT_TRUE(player.has("data/allowed-folders"));
    evening(allow + "await mpv.forgetPrivateThumbs(); allow();");
    EXPECT_FALSE(player.has("data/allowed-folders"));

    // One that is not mounted yet. A film may also have been opened through the link.
    fs::create_directory(player.folder / "nas");
    make_link("nas/videos");
    const std::string allow_on_nas = "allow('nas/videos');";
    evening(allow_on_nas + "await see('disk'); await see('nas/videos', 'start=1');");
    rename("nas", "away");
    evening(allow_on_nas + "await mpv.forgetPrivateThumbs(); await see('disk');");
    rename("away", "nas");
    EXPECT_EQ(evening("await see('disk'); await see('nas/videos');"), "disk 1\nnas/videos 1\n");
    evening("hideAll(); await see('disk');");
    EXPECT_FALSE(player.has("data/allowed-folders"));
}

// Until somebody sees where the folder leads, it may be to any film.
TEST_F(AllowedLinks, KeepThePlacesInTheirFilmsWhenTheirShareHasSleptEverSince) {
    RUN_IN_OWN_NETWORK();
    make_link("share/videos");
    evening("await see('disk', 'start=1'); await see('secret', 'start=1');");
    const std::string forget = "allow('share/videos'); await mpv.forgetPrivateThumbs();";
    {
        test::SilentDisk share(player.folder / "share");
        share.fall_silent();
        evening(forget + "await see('disk');");
    }
    rename("share", "away");
    evening(forget + "await see('disk');");
    // It comes back while the player runs, and has gone again the next evening.
    evening(R"(
        allow("share/videos");
        mpv.command("run", ["mv", `${folder}/away`, `${folder}/share`]);
        await sleep(2500);
        await see("disk");)");
    rename("share", "away");
    evening(forget);
    EXPECT_EQ(evening("await see('disk'); await see('secret');"), "disk 1\nsecret 0\n");
}

TEST_F(AllowedLinks, KeepThePlacesInTheirFilmsWhenAFurtherWindowHasAllowedThem) {
    RUN_IN_OWN_NETWORK();
    make_link("share/videos");
    evening("await see('disk', 'start=1'); await see('secret', 'start=1');");
    evening(R"(
        if (mpv.isGuest()) {
            allow("disk", "share/videos");
            mpv.command("run", ["touch", `${folder}/allowed`]);
        } else {
            allow("disk");
            await mpv.openWindow([]);
            await waitFor("allowed");
            allow("disk", "others");
        })");
    EXPECT_TRUE(eventually([&] { return player.text_of("data/allowed-folders").contains("share/videos"); }));
    rename("share", "away");
    evening("allow('share/videos'); await mpv.forgetPrivateThumbs();");
    EXPECT_EQ(evening("await see('disk'); await see('secret');"), "disk 1\nsecret 0\n");
}

// While it sleeps, nobody knows whether the film is private.
TEST_F(PrivatePlaces, KeepsThePlaceInAFilmWhoseDiskHadToWakeUp) {
    RUN_IN_OWN_NETWORK();
    player.write("share/film.mkv", player.text_of("film.mkv"));
    test::SilentDisk disk(player.folder / "share");
    disk.fall_silent();
    const std::jthread later([&] {
        std::this_thread::sleep_for(std::chrono::seconds(3));
        disk.answer();
    });
    const auto done = run("const film = '" + (player.folder / "share/film.mkv").native() + R"(';
        hide("/secret");
        begin();
        await play(film, "replace", "start=1");
        mpv.destroy();)");
    EXPECT_EQ(places().size(), 1);
}

// What is decided for the last film reaches mpv when the disk answers for this one. mpv then works out anew
// what the interface observes: whoever waits for mpv in that moment may never hear that it is done.
TEST_F(PrivatePlaces, OpensEachFilmWhoseForerunnerIsHiddenWhileItsDiskIsSlow) {
    RUN_IN_OWN_NETWORK();
    fs::create_directory(player.folder / "share");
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
        const started = Date.now();
        let film = 0;
        do {
            events = [];
            mpv.command("loadfile", [`${share}/${++film}`]);
            await until(() => events.includes("start-file"));
            hide(`${share}/${film - 1}`);
            await until(() => events.includes("end-file"));
        } while (events.includes("end-file") && Date.now() < started + 6000);
        console.log(events.includes("end-file"));)");
    EXPECT_EQ(done.output, "true\n") << done.errors;
}

}  // namespace
}  // namespace qv::app
