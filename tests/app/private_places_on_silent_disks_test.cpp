// The places in private films whose disks, or those of others, fall silent.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>
#include <utility>

#include "tests/app/private_places.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/silent_disk.h"

namespace qv::app {
namespace {

using test::eventually;
using test::PrivatePlaces;
using testing::IsEmpty;

namespace fs = std::filesystem;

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
