// The places in private films while several windows play them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <string>
#include <thread>

#include "tests/app/private_places.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"

namespace qv::app {
namespace {

using test::eventually;
using test::killed;
using test::PrivatePlaces;
using testing::HasSubstr;
using testing::IsEmpty;

namespace fs = std::filesystem;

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

}  // namespace
}  // namespace qv::app
