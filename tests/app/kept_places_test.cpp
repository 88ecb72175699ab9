// The places in films that mpv keeps ("watch later"), in the real program.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <regex>
#include <string>
#include <thread>
#include <vector>

#include "base/digest.h"
#include "base/text.h"
#include "platform/files.h"
#include "tests/app/playback_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/network_namespace.h"
#include "tests/support/shell.h"
#include "tests/support/silent_disk.h"
#include "tests/support/silent_server.h"
#include "tests/support/stand_in_service.h"

namespace qv::app {
namespace {

using test::eventually;
using KeptPlaces = test::Playback;
using test::shell;
using testing::HasSubstr;

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInTheFilmWhereACapitalQQuits) {
    test::make_film(player.folder / "long.mkv", "120");
    player.write("data/mpv-home/input.conf", "x quit now\n");  // mpv rejects it
    for (const int place : {0, 60}) {
        test::MpvRemote mpv = start({"long.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_GE(mpv.number("time-pos"), place);
        EXPECT_EQ(mpv.number("sub-delay"), place == 0 ? 0 : 2);  // kept with the place, unlike a pause
        EXPECT_EQ(mpv.property("pause"), Json(false));
        mpv.command({"seek", 60, "absolute+exact"});
        mpv.set("sub-delay", 2);
        mpv.set("pause", true);
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key x");
        quit_with_capital_q();
    }
    // The player's folder may have been made by the viewer, and others may look into it.
    const std::filesystem::path places = player.folder / "data/mpv-home/watch_later";
    EXPECT_EQ(std::filesystem::status(places).permissions(), std::filesystem::perms::owner_all);

    // A film that has ended begins anew.
    test::MpvRemote mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 119, "absolute+exact"});
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    quit_with_capital_q();
    EXPECT_THAT(platform::readable_entries(places), testing::IsEmpty());
    mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_LT(mpv.number("time-pos"), 60);
}

// As by a double click where one click opens already.
TEST_F(KeptPlaces, OwnInterfaceGoesOnWithAFilmThatIsOpenedTwiceAtOnce) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "long.mkv", "120");
    {
        test::MpvRemote mpv = start({"long.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 60, "absolute+exact"});
        quit_with_capital_q();
    }
    for (int evening = 0; evening < 9; ++evening) {
        const auto click = platform::start_program(player.command({"long.mkv"})).value();
        std::this_thread::sleep_for(std::chrono::milliseconds(15));
        test::MpvRemote mpv = start({"long.mkv"});
        // Whichever comes first plays, and the other one ends.
        ASSERT_TRUE(eventually([&] {
            return click.process.wait_before(std::chrono::seconds(0)) == 0 ||
                   running->process.wait_before(std::chrono::seconds(0)) == 0;
        }));
        EXPECT_TRUE(plays_within(mpv, 60, 90)) << evening;
        quit_with_capital_q();
        EXPECT_EQ(click.process.wait(), 0);
    }
}

TEST_F(KeptPlaces, OwnInterfaceKeepsEachFilmsOwnThroughQuickChanges) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    const std::map<std::string, double> places = {{"a.mkv", 60}, {"b.mkv", 120}, {"c.mkv", 180}};
    for (const auto& [film, place] : places) {
        test::make_film(player.folder / film, "240");
        test::MpvRemote mpv = start({film});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", place, "absolute+exact"});
        quit_with_capital_q();
    }
    const std::filesystem::path kept = player.folder / "data/mpv-home/watch_later";
    std::filesystem::copy(kept, player.folder / "places");
    const std::vector<std::string> orders[] = {{"a", "b", "a"}, {"c", "b", "c"}, {"a", "c", "c", "b"}};
    for (int round = 0; round < 15; ++round) {
        std::filesystem::remove_all(kept);
        std::filesystem::copy(player.folder / "places", kept);
        std::vector<platform::Started> openings;
        for (const std::string& film : orders[round % 3]) {
            openings.push_back(platform::start_program(player.command({film + ".mkv"})).value());
            std::this_thread::sleep_for(std::chrono::milliseconds(15 * round % 200));
        }
        ASSERT_TRUE(eventually([&] {
            std::erase_if(openings, [](const platform::Started& opening) {
                return opening.process.wait_before(std::chrono::seconds(0)) == 0;
            });
            return openings.size() == 1;
        }));
        running = std::move(openings[0]);
        test::MpvRemote mpv(player.folder / "socket");
        // Any of them may have come last.
        EXPECT_TRUE(eventually([&] {
            const auto place = places.find(mpv.command({"expand-text", "${?time-pos:${filename}}"}).text());
            return place != places.end() && mpv.number("time-pos") >= place->second &&
                   mpv.number("time-pos") < place->second + 50;
        })) << round;
        quit_with_capital_q();
    }
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInAFilmThatIsOpenedAgainWhereMpvHasYetToLeaveAnother) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    std::filesystem::create_directory(player.folder / "alone");
    test::make_film(player.folder / "alone/long.mkv", "120");
    player.write("list.m3u", "alone/long.mkv\n");
    player.write("data/mpv-home/scripts/slow.lua", R"(
        mp.add_hook("on_unload", 50, function(hook)
            hook:defer()
            mp.add_timeout(0.5, function() hook:cont() end)
        end))");
    for (const std::string source : {"alone/long.mkv", "alone", "list.m3u"}) {
        test::MpvRemote mpv = start({source});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 60, "absolute+exact"});
        ASSERT_TRUE(plays_within(mpv, 60, 90));
        player.run({"film.mkv"});
        ASSERT_TRUE(eventually([&] {
            return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == "film.mkv";
        }));
        player.run({source});
        quit_with_capital_q();
        mpv = start({source});
        EXPECT_TRUE(plays_within(mpv, 60, 90)) << source;
        quit_with_capital_q();
    }
}

TEST_F(KeptPlaces, OwnInterfaceClosesAtOnceWhereAListHasLedToASilentLink) {
    RUN_IN_OWN_NETWORK();
    const test::SilentServer server;
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "long.mkv", "120");
    player.write("list.m3u", server.url("/live.ts") + "\n");
    test::MpvRemote mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 90));
    player.run({"list.m3u"});
    ASSERT_TRUE(eventually([&] { return server.has_client(); }));
    const auto begin = std::chrono::steady_clock::now();
    quit_with_capital_q();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2));
}

// The launch opens a window of its own then.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInTheFilmThatIsSeenWhereQFollowsAtOnceOnALaunchWithAnother) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "long.mkv", "120");
    for (const char* subtitles : {"long.de.srt", "long.en.srt"})
        player.write(subtitles, "1\n00:00:01,000 --> 00:02:00,000\nWords\n");
    for (const int delay_ms : {0, 10, 200}) {
        std::optional<platform::Started> launch;
        do {  // until Q comes soon enough
            test::MpvRemote mpv = start({"long.mkv"});
            ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
            mpv.command({"seek", 60, "absolute+exact"});
            mpv.set("sid", 2);
            ASSERT_TRUE(plays_within(mpv, 60, 90));
            launch = platform::start_program(player.command({"film.mkv"})).value();
            ASSERT_TRUE(eventually([&] {
                return mpv.command({"expand-text", "${filename}"}).text() == "film.mkv";
            }));
            std::this_thread::sleep_for(std::chrono::milliseconds(delay_ms));
            quit_with_capital_q();
        } while (launch->process.wait_before(std::chrono::seconds(1)) == 0);
        running = std::move(launch);
        quit_with_capital_q();
        test::MpvRemote mpv = start({"long.mkv"});
        EXPECT_TRUE(plays_within(mpv, 60, 90)) << delay_ms;
        EXPECT_EQ(mpv.property("sid"), Json(2)) << delay_ms;
        quit_with_capital_q();
        std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
    }
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInALinkThatHasBrokenOffBeforeTheNextFilm) {
    test::make_film(player.folder / "long.mkv", "60");
    player.write("data/config/mpv.conf", "stream-lavf-o=reconnect_delay_max=1\n");
    const std::string whole = test::http_answer(200, player.text_of("long.mkv"));
    test::StandInService server;
    for (const std::string next : {"film.mkv", "gone.mkv"}) {
        server.answer("/long.mkv", whole.substr(0, whole.size() / 2));
        test::MpvRemote mpv = start({server.url("/long.mkv"), next});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        ASSERT_TRUE(
            eventually([&] { return mpv.number("demuxer-cache-time") > 29; }));  // it cannot be sought in
        mpv.command({"seek", 24, "absolute+exact"});
        ASSERT_TRUE(eventually([&] {
            const std::string place = mpv.command({"expand-text", "${playlist-pos} ${idle-active}"}).text();
            return place == "1 no" || place.ends_with("yes");
        }));
        std::this_thread::sleep_for(std::chrono::seconds(1));  // the viewer reads why
        quit_with_capital_q();
        server.serve_file("/long.mkv", player.folder / "long.mkv");
        mpv = start({server.url("/long.mkv")});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_GT(mpv.number("time-pos"), 20) << next;
        quit_with_capital_q();
        std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
    }
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceBehindALinkThatHasBrokenOffWhereSomethingUnplayableFollows) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "long.mkv", "60");
    test::make_film(player.folder / "next.mkv", "120");
    player.write("paper.pdf", "no film");
    player.write("data/config/mpv.conf", "stream-lavf-o=reconnect_delay_max=1\n");
    const std::string whole = test::http_answer(200, player.text_of("long.mkv"));
    test::StandInService server;
    server.answer("/long.mkv", whole.substr(0, whole.size() / 2));
    test::MpvRemote mpv = start({"next.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    quit_with_capital_q();
    mpv = start({server.url("/long.mkv"), "next.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    ASSERT_TRUE(eventually([&] { return mpv.number("demuxer-cache-time") > 29; }));  // it cannot be sought in
    mpv.command({"seek", 24, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    EXPECT_EQ(player.run({"paper.pdf"}).exit_code, 0);
    ASSERT_TRUE(eventually([&] { return mpv.property("idle-active") == Json(true); }));
    quit_with_capital_q();
    server.serve_file("/long.mkv", player.folder / "long.mkv");
    for (const std::string& film : {server.url("/long.mkv"), std::string("next.mkv")}) {
        mpv = start({film});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_GT(mpv.number("time-pos"), 20) << film;
        quit_with_capital_q();
    }
}

TEST_F(KeptPlaces, OwnInterfaceBeginsAShorterRecordingThatHasTheNameOfALongerOne) {
    for (const std::string type : {"mkv", "ts"}) {
        const std::string today = "news/1." + type;
        const std::string next = "news/2." + type;
        for (const std::string& source : {today, std::string("news")}) {
            std::filesystem::create_directory(player.folder / "news");
            for (const std::string& film : {next, today}) {
                test::make_film(player.folder / film, "120");
                test::MpvRemote mpv = start({film});
                ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
                mpv.command({"seek", film == today ? 100 : 60, "absolute+exact"});
                ASSERT_TRUE(plays_within(mpv, 60, 110));
                quit_with_capital_q();
            }
            test::make_film(player.folder / today, "50");
            test::MpvRemote mpv = start({source});
            EXPECT_TRUE(plays_within(mpv, 1, 20)) << source << " " << type;
            EXPECT_EQ(mpv.command({"expand-text", "${filename}"}).text(), "1." + type) << source;
            if (source == "news") {  // the next one has its own place still
                mpv.command({"playlist-next"});
                EXPECT_TRUE(plays_within(mpv, 60, 80)) << type;
            }
            quit_with_capital_q();
            std::filesystem::remove_all(player.folder / "news");
            std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
        }
    }
}

TEST_F(KeptPlaces, OwnInterfaceBeginsWithTheFirstOfTwoShorterRecordingsHoweverBusyTheMachineIs) {
    const std::string late = R"(native("mpv").on("event", ({ event }) => {
        if (event === "end-file") for (const end = performance.now() + 600; performance.now() < end;);
    });)";
    player.install(late + platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    std::filesystem::create_directory(player.folder / "news");
    for (const char* film : {"news/1.ts", "news/2.ts", "news/3.ts"})
        test::make_film(player.folder / film, "120");
    for (const char* film : {"news/1.ts", "news/2.ts"}) {
        test::MpvRemote mpv = start({film});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 100, "absolute+exact"});
        ASSERT_TRUE(plays_within(mpv, 100, 119));
        quit_with_capital_q();
        test::make_film(player.folder / film, "50");
    }
    test::MpvRemote mpv = start({"news"});
    std::this_thread::sleep_for(std::chrono::seconds(4));  // mpv goes to and fro
    EXPECT_TRUE(plays_within(mpv, 1, 20));
    EXPECT_EQ(mpv.command({"expand-text", "${filename}"}).text(), "1.ts");
}

// Who opens it meanwhile sees its beginning.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInARecordingThatIsBeingCopiedAgain) {
    std::filesystem::create_directory(player.folder / "news");
    for (const char* film : {"news/1.ts", "news/2.ts"}) test::make_film(player.folder / film, "120");
    const std::string whole = player.text_of("news/1.ts");
    for (const std::string source : {"news", "news/1.ts"}) {
        test::MpvRemote mpv = start({source});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 100, "absolute+exact"});
        ASSERT_TRUE(plays_within(mpv, 100.5, 110));
        quit_with_capital_q();
        player.write("news/1.ts", whole.substr(0, whole.size() / 3));
        mpv = start({source});
        EXPECT_TRUE(plays_within(mpv, 1, 15)) << source;
        quit_with_capital_q();
        player.write("news/1.ts", whole);
        mpv = start({source});
        EXPECT_TRUE(plays_within(mpv, 100, 119)) << source;
        quit_with_capital_q();
    }
}

TEST_F(KeptPlaces, OwnInterfacePlaysAnAudioBookThatWasLeftWithItsSoundOff) {
    test::make_song(player.folder / "book.mp3", "1500");
    test::run_ffmpeg({"-i", player.folder / "book.mp3", "-vn", "-c", "copy", player.folder / "bare.mp3"});
    const std::vector<std::string> books[] = {{"bare.mp3"}, {"book.mp3"}, {"book.mp3", "bare.mp3"}};
    for (const auto& parts : books) {
        for (const bool is_paused : {false, true}) {
            test::MpvRemote mpv = start(parts);
            ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
            mpv.set("pause", is_paused);
            const int place = is_paused ? 700 : 1400;
            mpv.command({"seek", place, "absolute+exact"});
            ASSERT_TRUE(eventually([&] { return std::abs(mpv.number("time-pos") - place) < 5; }));
            std::this_thread::sleep_for(std::chrono::milliseconds(500));  // the viewer hears where he is
            mpv.command({"keypress", "#"});                               // the next track: there is none
            ASSERT_TRUE(eventually([&] { return mpv.property("aid") == Json(false); }));
            quit_with_capital_q();
            mpv = start(parts);
            EXPECT_TRUE(plays_within(mpv, place - 2, place + 60)) << parts.size() << parts[0] << place;
            EXPECT_EQ(mpv.property("filename"), Json(parts[0]));
            quit_with_capital_q();
        }
    }
}

TEST_F(KeptPlaces, OwnInterfaceGoesOnWithABookThatMadeRoomForAFilmInItsLastMinute) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_song(player.folder / "book.mp3", "1500");
    test::MpvRemote mpv = start({"book.mp3"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 1445, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 1445, 1460));
    for (const std::string source : {"film.mkv", "book.mp3"}) {
        player.run({source});
        ASSERT_TRUE(eventually([&] {
            return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == source;
        }));
    }
    EXPECT_TRUE(plays_within(mpv, 1444, 1500));
}

TEST_F(KeptPlaces, OwnInterfaceGoesOnWithTheEpisodeWhereACapitalQQuits) {
    const std::vector<std::string> episodes = {"1.mkv", "2 %31 \"#?ü.mkv ", "3.mkv"};
    test::make_film(player.folder / episodes[0], "120");
    for (const std::size_t i : {1, 2})
        std::filesystem::copy_file(player.folder / episodes[0], player.folder / episodes[i]);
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

    // Its end is not that of the series.
    player.write("data/config/mpv.conf", "keep-open=always\n");
    for (const bool has_ended : {false, true}) {
        test::MpvRemote mpv = start(episodes);
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_EQ(mpv.number("playlist-pos"), 1);
        if (has_ended) break;
        mpv.command({"seek", 119, "absolute+exact"});
        ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
        quit_with_capital_q();
    }
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInAPortableCopyThatIsRenamedMeanwhile) {
    test::make_film(player.folder / "long.mkv", "120");
    const std::string interface = platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value();
    player.install("localStorage.setItem('seen', (localStorage.getItem('seen') ?? '') + 'x');" + interface,
                   "stick/current");
    player.write("stick/Update.exe", "");
    player.write("stick/.portable", "");
    player.environment.push_back({"QVUI_DATA_DIR", {}});
    player.environment.push_back({"APPDATA", {}});
    test::MpvRemote mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    std::filesystem::rename(player.folder / "stick", player.folder / "player");
    quit_with_capital_q();
    player.program = player.folder / "player/current/quorvane2";
    mpv = start({"long.mkv"});
    EXPECT_TRUE(plays_within(mpv, 60, 110));
    quit_with_capital_q();
    EXPECT_THAT(player.text_of("player/Quorvane2-data/localStorage.json"), HasSubstr(R"(["seen","xx"])"));
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInAFilmThatBreaksOff) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "whole.mkv", "60");
    const std::string whole = player.text_of("whole.mkv");
    const auto play_to_break = [&] {
        player.write("film.mkv", whole.substr(0, whole.size() / 2));  // it is still being copied
        test::MpvRemote mpv = start({"film.mkv"});
        EXPECT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 28, "absolute+exact"});
        EXPECT_TRUE(
            eventually([&] { return player.text_of("errors").contains("film.mkv ends here, before"); }));
        return mpv;
    };
    test::MpvRemote mpv = play_to_break();
    player.write("film.mkv", whole);
    EXPECT_EQ(player.run({"film.mkv"}).exit_code, 0);  // the viewer opens it again
    EXPECT_TRUE(plays_within(mpv, 27, 60));
    quit_with_capital_q();

    std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
    mpv = play_to_break();
    quit_with_capital_q();
    mpv = start({"film.mkv"});  // too early
    EXPECT_TRUE(plays_within(mpv, 0, 20));
    quit_with_capital_q();
    player.write("film.mkv", whole);
    mpv = start({"film.mkv"});
    EXPECT_TRUE(plays_within(mpv, 27, 60));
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

// Behind a jump there, mpv reads a single picture of an Ogg film: hardly more than where the disk has gone.
TEST_F(KeptPlaces, OwnInterfaceBeginsAnOggFilmAnewThatWasSentToItsEnd) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=10:d=90", "-f", "lavfi", "-i", "sine=d=90",
                      "-c:v", "libtheora", "-c:a", "libvorbis", player.folder / "film.ogv"});
    test::MpvRemote mpv = start({"film.ogv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 30, "absolute"});
    ASSERT_TRUE(plays_within(mpv, 32, 40));
    mpv.command({"seek", 100, "absolute-percent+exact"});
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    quit_with_capital_q();
    mpv = start({"film.ogv"});
    EXPECT_TRUE(plays_within(mpv, 0, 20));
    quit_with_capital_q();
}

TEST_F(KeptPlaces, OwnInterfaceGoesOnBehindTheEndOfACopyThatLacksLittleMoreThanItsCredits) {
    test::make_film(player.folder / "film.mkv", "400");
    const std::string whole = player.text_of("film.mkv");
    player.write("film.mkv", whole.substr(0, whole.size() * 91 / 100));
    test::MpvRemote mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 358, "absolute+exact"});
    EXPECT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    quit_with_capital_q();
    player.write("film.mkv", whole);
    mpv = start({"film.mkv"});
    EXPECT_TRUE(plays_within(mpv, 360, 399));
    quit_with_capital_q();
}

// Such files do not say how long they will be.
TEST_F(KeptPlaces, OwnInterfaceGoesOnBehindTheEndOfARecordingUnlessThatWasWholeByThen) {
    struct Case {
        std::string film;
        std::size_t arrived;  // in percent, when it is opened: 5 more come while it plays
    };
    for (const auto& [film, arrived] : {Case{"film.ts", 50}, Case{"film.flv", 50}, Case{"film.flv", 95}}) {
        test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=25:d=60", "-f", "lavfi", "-i",
                          "sine=d=60", "-c:v", "libx264", "-preset", "ultrafast", "-flvflags",
                          "no_duration_filesize", player.folder / film});
        const std::string whole = player.text_of(film);
        const std::size_t begin = whole.size() * arrived / 100;
        player.write(film, whole.substr(0, begin));
        test::MpvRemote mpv = start({film});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        const std::string more = whole.substr(begin, whole.size() / 20 + 1);
        ASSERT_TRUE(platform::append_to_file(player.folder / film, more));
        mpv.set("speed", 10);
        EXPECT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
        mpv.set("speed", 1);
        quit_with_capital_q();
        player.write(film, whole);
        mpv = start({film});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_TRUE(arrived == 50 ? mpv.number("time-pos") > 30 : plays_within(mpv, 0, 20)) << film;
        quit_with_capital_q();
    }
}

// mpv tells no more at its end than behind a jump to where nothing is.
TEST_F(KeptPlaces, OwnInterfaceSeesAnHlsFilmOnTheDiskToItsEndOrToWhatIsMissing) {
    test::make_film(player.folder / "film.mkv", "57.4");
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-c:a", "aac", "-g", "25", "-hls_time", "10",
                      "-hls_playlist_type", "vod", player.folder / "film.m3u8"});
    const auto leave_at = [&](double place) {
        test::MpvRemote mpv = start({"film.m3u8"});
        EXPECT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", place, "absolute+exact"});
        EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") > place + 0.5; }));
        return mpv;
    };
    const auto has_ended = [](test::MpvRemote& mpv) {
        return eventually([&] { return mpv.property("eof-reached") == Json(true); });
    };
    for (const int place : {20, 53}) {
        leave_at(place);
        quit_with_capital_q();
        test::MpvRemote mpv = start({"film.m3u8"});
        ASSERT_TRUE(plays_within(mpv, place, 57));
        if (place == 20) mpv.command({"seek", 57, "absolute+exact"});
        ASSERT_TRUE(has_ended(mpv));
        std::this_thread::sleep_for(std::chrono::milliseconds(1500));  // the interface looks at the end
        EXPECT_GT(mpv.number("time-pos"), 56) << place;
        EXPECT_FALSE(player.text_of("errors").contains("film.m3u8"));
        quit_with_capital_q();
    }

    const std::string last_parts = player.text_of("film4.ts");  // it is still being copied
    for (const char* part : {"film4.ts", "film5.ts"}) std::filesystem::remove(player.folder / part);
    test::MpvRemote mpv = leave_at(38);
    ASSERT_TRUE(has_ended(mpv));
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("film.m3u8 ends here, before"); }));
    quit_with_capital_q();
    player.write("film4.ts", last_parts);
    mpv = start({"film.m3u8"});
    EXPECT_TRUE(plays_within(mpv, 37, 50));
}

TEST_F(KeptPlaces, OwnInterfaceStaysWithAnEpisodeThatBreaksOff) {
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
    for (const int place : {100, 150}) {
        break_off_first(mpv, place);
        if (place == 150) {  // the viewer tries to go on
            mpv.command({"seek", 5});
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
        quit_with_capital_q();
        player.write("1.mkv", whole);
        mpv = start(episodes);
        EXPECT_TRUE(plays_within(mpv, place, place + 20));
        EXPECT_EQ(mpv.number("playlist-pos"), 0);
    }

    // The viewer may go on to the next one, as mpv does where an episode ends.
    break_off_first(mpv, 200);
    mpv.command({"playlist-next"});
    EXPECT_TRUE(plays_within(mpv, 1, 20));
    player.write("1.mkv", whole);
    mpv.command({"playlist-prev"});
    ASSERT_TRUE(eventually([&] {  // the one that is left still has a time for a moment
        return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == "1.mkv";
    }));
    ASSERT_TRUE(plays_within(mpv, 1, 20));
    mpv.command({"seek", 298, "absolute+exact"});
    EXPECT_TRUE(eventually([&] { return mpv.number("playlist-pos") == 1; }));
    EXPECT_TRUE(plays_within(mpv, 1, 20));
    quit_with_capital_q();
}

TEST_F(KeptPlaces, AListGoesOnAtItsPlaceAfterItsDiskWasAway) {
    const std::vector<std::string> films = {"films.m3u"};
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-c:v", "mpeg4", "-q:v", "2",
                      player.folder / "1.mkv"});
    for (const std::string film : {"disk/1.mkv", "disk/b/2.mkv"}) player.write(film, player.text_of("1.mkv"));
    player.write("films.m3u", "disk/1.mkv\ndisk/b/2.mkv\n");
    test::MpvRemote mpv = start(films);
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"playlist-next"});
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${path}"}).text().ends_with("2.mkv");
    }));
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 100, "absolute"});
    ASSERT_TRUE(plays_within(mpv, 100, 110));
    quit_with_capital_q();

    std::filesystem::rename(player.folder / "disk", player.folder / "unplugged");
    mpv = start(films);
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains("2.mkv is not played"); }));
    quit_with_capital_q();

    std::filesystem::rename(player.folder / "unplugged", player.folder / "disk");
    mpv = start(films);
    EXPECT_TRUE(plays_within(mpv, 98, 120));
    quit_with_capital_q();

    // That one has gone for good: the list begins there once more, and then no longer.
    std::filesystem::remove_all(player.folder / "disk/b");
    mpv = start(films);
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains("2.mkv is not played"); }));
    quit_with_capital_q();
    mpv = start(films);
    EXPECT_TRUE(plays_within(mpv, 0, 20));
    quit_with_capital_q();
}

TEST_F(KeptPlaces, OwnInterfaceGoesOnWithASeriesWhoseDiskWasAwayDuringAJumpOrAStepToTheNextEpisode) {
    const std::vector<std::string> episodes = {"1.mkv", "2.mkv", "3.mkv"};
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-c:v", "mpeg4", "-q:v", "2",
                      player.folder / "1.mkv"});
    const std::string whole = player.text_of("1.mkv");
    for (const std::string key : {"Left", "greater"}) {
        for (const std::string& episode : episodes) player.write(episode, whole);
        test::MpvRemote mpv = start(episodes);
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 100, "absolute"});
        ASSERT_TRUE(plays_within(mpv, 102, 110));
        mpv.set("pause", true);
        for (const std::string& episode : episodes) {
            std::filesystem::resize_file(player.folder / episode, 0);
            std::filesystem::remove(player.folder / episode);
        }
        test::shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key " + key);
        ASSERT_TRUE(eventually([&] { return mpv.property("idle-active") == Json(true); }));
        std::this_thread::sleep_for(std::chrono::seconds(1));  // the viewer reads why
        for (const std::string& episode : episodes) player.write(episode, whole);
        quit_with_capital_q();
        mpv = start(episodes);
        EXPECT_TRUE(plays_within(mpv, 98, 120)) << key;
        EXPECT_EQ(mpv.number("playlist-pos"), 0);
        quit_with_capital_q();
        std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
    }
}

TEST_F(KeptPlaces, OwnInterfaceBeginsAnEpisodeAnewThatAJumpEndedBeforeOneThatCannotBePlayed) {
    test::make_film(player.folder / "long.mkv", "60");
    player.write("broken.mkv", std::string(10000, 'x'));
    const std::vector<std::string> episodes = {"long.mkv", "broken.mkv"};
    test::MpvRemote mpv = start(episodes);
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 50, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 52, 59));
    mpv.command({"seek", 60});
    ASSERT_TRUE(eventually([&] { return mpv.property("idle-active") == Json(true); }));
    quit_with_capital_q();
    mpv = start(episodes);
    EXPECT_TRUE(plays_within(mpv, 0, 20));
    quit_with_capital_q();
}

TEST_F(KeptPlaces, OwnInterfaceBeginsAListAnewWhoseEpisodeWasDeletedBeforeOneThatCannotBePlayed) {
    test::make_film(player.folder / "long.mkv", "60");
    player.write("broken.mkv", std::string(10000, 'x'));
    const std::vector<std::string> episodes = {"film.mkv", "long.mkv", "broken.mkv"};
    test::MpvRemote mpv = start(episodes);
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"playlist-play-index", 1});
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == "long.mkv";
    }));
    mpv.command({"seek", 30, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 31, 59));
    std::filesystem::remove(player.folder / "long.mkv");
    mpv.command({"playlist-next"});
    ASSERT_TRUE(eventually([&] { return mpv.property("idle-active") == Json(true); }));
    std::this_thread::sleep_for(std::chrono::seconds(1));  // the viewer reads why
    quit_with_capital_q();
    mpv = start(episodes);
    EXPECT_TRUE(comes_to_know(mpv, "time-pos"));
    quit_with_capital_q();
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceBeforeAJumpToWhatTheDiskNoLongerGives) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-f", "lavfi", "-i", "sine=d=300",
                      "-c:v", "mpeg4", "-q:v", "2", player.folder / "whole.mkv"});
    test::run_ffmpeg({"-i", player.folder / "whole.mkv", "-an", "-c:v", "mjpeg", player.folder / "mute.mkv"});
    enum Way { leaves_at_once, reads_why, knew_it };
    const std::pair<std::string, Way> cases[] = {{"whole.mkv", leaves_at_once},
                                                 {"whole.mkv", reads_why},
                                                 {"whole.mkv", knew_it},
                                                 {"mute.mkv", leaves_at_once}};
    for (const auto& [whole, way] : cases) {
        std::filesystem::copy_file(player.folder / whole, player.folder / "film.mkv",
                                   std::filesystem::copy_options::overwrite_existing);
        test::MpvRemote mpv = start({"film.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 100, "absolute"});
        ASSERT_TRUE(plays_within(mpv, 102, 110));
        std::filesystem::resize_file(player.folder / "film.mkv", 0);  // as if it had been unplugged
        std::filesystem::remove(player.folder / "film.mkv");
        const auto is_said = [&](const char* text) {
            return eventually([&] { return player.text_of("errors").contains(text); });
        };
        EXPECT_TRUE(way != knew_it || is_said("film.mkv ends here, before"));
        mpv.command({"seek", 10});
        EXPECT_TRUE(way == leaves_at_once ? eventually([&] { return mpv.property("pause") == Json(true); })
                                          : is_said("film.mkv cannot go on there: its disk"));
        quit_with_capital_q();
        std::filesystem::copy_file(player.folder / whole, player.folder / "film.mkv");
        mpv = start({"film.mkv"});
        EXPECT_TRUE(plays_within(mpv, 100, 120)) << whole << way;
        quit_with_capital_q();
        std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
    }
}

TEST_F(KeptPlaces, OwnInterfaceStaysOpenWhenAKeySequenceOfTheViewersEndsInQ) {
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

TEST_F(KeptPlaces, OwnInterfaceKeepsNoPlaceInAFilmThatHasEndedHoweverAKeyIsToldToKeepIt) {
    player.write("data/config/mpv.conf", "input-conf=" + (player.folder / "input.conf").native() + "\n");
    for (const std::string line :
         {"Q no-osd quit-watch-later", "Q run touch 'more; done'; osd-msg quit_watch_later",
          "x ignore\nx-Q show-text \"bye; \"; raw async quit-watch-later", "MBTN_MID quit-watch-later"}) {
        player.write("input.conf", line + "\n");
        auto mpv = start({"film.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
        shell(
            "xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync "
            "mousemove --window %1 200 500 sleep 0.5 key x " +  // mpv's controller shows there
            std::string(line.starts_with("MBTN") ? "click 2" : "key Q"));
        EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
        shell("xdotool keyup Q");
        EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/watch_later"),
                    testing::IsEmpty())
            << line;
    }
    EXPECT_TRUE(eventually([&] { return player.has("more; done"); }));
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInHalfACopyWhereQFollowsAtOnceOnAJumpBehindIt) {
    const std::string late = R"(native("mpv").on("event", ({ event }) => {
        if (event === "seek") for (const end = performance.now() + 600; performance.now() < end;);
    });)";
    player.install(late + platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "whole.mkv", "120");
    const std::string whole = player.text_of("whole.mkv");
    player.write("half.mkv", whole.substr(0, whole.size() / 2));
    auto mpv = start({"half.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 40, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 41, 50));
    mpv.command({"seek", 100, "absolute+exact"});
    quit_with_capital_q();
    EXPECT_FALSE(std::filesystem::is_empty(player.folder / "data/mpv-home/watch_later"));
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceHoweverLongAButtonThatQuitsIsHeld) {
    test::make_film(player.folder / "long.mkv", "120");
    player.write("data/mpv-home/input.conf", "MBTN_MID quit-watch-later\n");
    auto mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    shell("xdotool search --sync --onlyvisible --name Quorvane mousemove --window %1 200 100 mousedown 2");
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
    shell("xdotool mouseup 2");
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/watch_later").size(), 1);
}

// Whether mpv tells its end there differs from time to time.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInAFilmWhoseEndWasJumpedPastOnlyIfTheViewerGoesOn) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=25:d=100", "-f", "lavfi", "-i", "sine=d=100",
                      "-c:v", "libx264", "-preset", "ultrafast", "-g", "500", "-sc_threshold", "0",
                      player.folder / "film.mkv"});
    enum Way { stays, goes_back, goes_a_little_back, plays };
    for (int i = 0; i < 12; ++i) {
        const Way way = std::array{stays, goes_back, goes_a_little_back, plays}[i % 4];
        auto mpv = start({"film.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 60});
        for (const int seconds : {60, std::array{60, -60, -5, 60}[way]}) {
            std::this_thread::sleep_for(std::chrono::milliseconds(700));
            mpv.command({"seek", seconds});
            EXPECT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(700));
        if (way == plays) {
            mpv.set("pause", false);
            EXPECT_TRUE(plays_within(mpv, 82, 99));
        }
        quit_with_capital_q();
        const auto places = platform::readable_entries(player.folder / "data/mpv-home/watch_later");
        EXPECT_EQ(places.size(), way == stays ? 0 : 1) << way;
        std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
    }
}

// mpv has no new picture there, either, but sound.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceOfWhoPausesBehindTheLastKeyframe) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=100", "-f", "lavfi", "-i", "sine=d=100",
                      "-c:v", "libx264", "-preset", "ultrafast", "-g", "250", "-sc_threshold", "0",
                      player.folder / "film.mkv"});
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 60, "absolute+exact"});
    std::this_thread::sleep_for(std::chrono::seconds(1));
    mpv.set("pause", true);
    mpv.command({"seek", 5});
    std::this_thread::sleep_for(std::chrono::milliseconds(700));
    quit_with_capital_q();
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/watch_later").size(), 1);
}

// Between its jumps mpv has read nothing there, as where a film breaks off.
TEST_F(KeptPlaces, OwnInterfaceFindsNoFaultInASilentFilmAtWhoseEndAKeyIsHeld) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=25:d=100", "-c:v", "libx264", "-preset",
                      "ultrafast", player.folder / "film.mkv"});
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(plays_within(mpv, 2, 50));
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(4);
    while (std::chrono::steady_clock::now() < end) {
        mpv.command({"seek", 60});
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    quit_with_capital_q();
    EXPECT_FALSE(player.text_of("errors").contains("its disk gives no more of it"));
    EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/watch_later"), testing::IsEmpty());
}

// libmpv quits twice then, and it is a matter of time what it still knows of the film. Without its picture it
// would leave a film that has no sound.
TEST_F(KeptPlaces, KeepsThePlaceInTheFilmAtMpvsEndWhereItIsToldTo) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-an", "-c", "copy", player.folder / "mute.mkv"});
    run(R"(
        for (let i = 0; i < 20; ++i) {
            mpv.init([["pause", true], ["save-position-on-quit", true],
                      ["watch-later-directory", `~~/places/${i}`]], []);
            await play(i % 2 ? "film.mkv" : "mute.mkv");
            for (let n = 0; n < i % 3; ++n) mpv.command("quit", []);
            mpv.destroy();
        })");
    for (int i = 0; i < 20; ++i) {
        const auto places =
            platform::readable_entries(player.folder / "data/mpv-home/places" / std::to_string(i));
        ASSERT_EQ(places.size(), 1);
        EXPECT_THAT(platform::read_file(places[0].path).value(), HasSubstr("start="));
    }
}

// mpv keeps the place again while it closes the film, and has forgotten the time by then.
TEST_F(KeptPlaces, KeepsThePlaceInAFilmThatIsBeingClosedWhenAnotherFollowsOrThePlayerEnds) {
    RUN_IN_OWN_NETWORK();
    const std::string share = player.folder / "share";
    std::filesystem::create_directory(share);
    test::make_film(share + "/long.mkv", "20");
    player.write("data/config/mpv.conf",
                 "idle=yes\nsave-position-on-quit=yes\nwatch-later-directory=~~/places\n");
    // As on a busy machine, where mpv quits only when the player has stopped listening to it.
    player.write("data/mpv-home/scripts/late.lua", R"(
        mp.add_forced_key_binding("CLOSE_WIN", "late", function()
            mp.add_timeout(0.2, function() mp.command("quit") end)
        end))");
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
            mpv.command({"seek", time, "absolute+exact"});
            ASSERT_TRUE(eventually([&] {
                return std::abs(mpv.number("time-pos") - time) < 0.1 &&
                       mpv.property("seeking") == Json(false);
            }));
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
                std::this_thread::sleep_for(std::chrono::milliseconds(500));  // mpv quits meanwhile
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

// mpv would keep the place again, and has forgotten the time by then.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceOfWhoPressesAnotherKeyOrHoldsItWhileASlowDiskClosesTheFilm) {
    RUN_IN_OWN_NETWORK();
    const std::string share = player.folder / "share";
    std::filesystem::create_directory(share);
    test::make_film(share + "/long.mkv", "120");
    player.write("data/config/mpv.conf", "watch-later-directory=~~/places\n");
    player.write("data/mpv-home/input.conf", "x repeatable quit-watch-later\n");
    test::SilentDisk disk(share);
    for (const auto& [keys, more_keys] :
         {std::pair{"key Q", "key Q"}, {"keydown x", "sleep 0.3 keyup x"}, {"key q", "key Q"}}) {
        auto mpv = start({share + "/long.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 60, "absolute+exact"});
        ASSERT_TRUE(plays_within(mpv, 60, 110));
        disk.fall_silent();
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync " + std::string(keys));
        EXPECT_TRUE(eventually([&] { return std::isnan(mpv.number("time-pos")); }));
        shell("xdotool " + std::string(more_keys));
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        disk.answer();
        EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
        EXPECT_THAT(kept_places(), HasSubstr("start=6")) << keys;
        std::filesystem::remove_all(player.folder / "data/mpv-home/places");
    }
}

// Neither the episode that ended nor the one that was skipped is to begin anew.
TEST_F(KeptPlaces, OwnInterfaceGoesOnWithTheNextEpisodeWhereQIsPressedWhileASlowDiskClosesTheLast) {
    RUN_IN_OWN_NETWORK();
    const std::string share = player.folder / "share";
    std::filesystem::create_directory(share);
    for (const char* episode : {"/1.mkv", "/2.mkv"}) test::make_film(share + episode, "60");
    player.write("data/config/mpv.conf", "watch-later-directory=~~/places\n");
    test::SilentDisk disk(share);
    for (const bool has_ended : {false, true}) {
        auto mpv = start({share});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", has_ended ? 58 : 30, "absolute+exact"});
        ASSERT_TRUE(plays_within(mpv, 30, 60));
        disk.fall_silent();
        if (!has_ended) mpv.command({"keypress", ">"});
        ASSERT_TRUE(eventually([&] { return std::isnan(mpv.number("time-pos")); }));
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Q sleep 0.3");
        disk.answer();
        EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
        mpv = start({share});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        EXPECT_EQ(mpv.property("filename"), Json("2.mkv")) << has_ended;
        quit_with_capital_q();
        std::filesystem::remove_all(player.folder / "data/mpv-home/places");
    }
}

// Neither the first one nor the last is to begin, which was seen before by itself.
TEST_F(KeptPlaces,
       OwnInterfaceGoesOnWithTheSameEpisodeWhereASilentDiskHoldsUpTheNextUntilTheWindowHasClosed) {
    RUN_IN_OWN_NETWORK();
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    const std::string share = player.folder / "share";
    std::filesystem::create_directory(share);
    for (const char* episode : {"/1.mkv", "/2.mkv", "/3.mkv"}) test::make_film(share + episode, "60");
    player.write("data/config/mpv.conf", "watch-later-directory=~~/places\n");
    test::SilentDisk disk(share);
    auto mpv = start({share + "/3.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 30, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 30, 60));
    const auto plays = [&](const std::string& episode) {
        return eventually([&] {
            return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == episode;
        });
    };
    ASSERT_EQ(player.run({share}).exit_code, 0);
    ASSERT_TRUE(plays("1.mkv"));
    mpv.command({"playlist-next"});
    ASSERT_TRUE(plays("2.mkv"));
    disk.fall_silent();
    mpv.command({"playlist-next"});
    ASSERT_TRUE(eventually([&] { return std::isnan(mpv.number("time-pos")); }));
    shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Q");
    EXPECT_TRUE(
        eventually([] { return shell("xdotool search --onlyvisible --name Quorvane || true").empty(); }));
    disk.answer();
    EXPECT_TRUE(running->process.wait_before(std::chrono::seconds(30)));
    mpv = start({share});
    EXPECT_TRUE(plays("2.mkv"));
    quit_with_capital_q();
}

// mpv keeps a place only in the film that it has not left, and can leave neither then. A third film ends the
// player at once.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInTheFilmThatIsSeenWhereTheDiskFallsSilentAtALaunchWithAnother) {
    RUN_IN_OWN_NETWORK();
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    const std::string share = player.folder / "share";
    std::filesystem::create_directory(share);
    test::make_film(share + "/long.mkv", "120");
    for (const std::string& folder : {share, player.folder.native()})
        test::make_film(folder + "/next.mkv", "120");
    player.write("data/config/mpv.conf", "watch-later-directory=~~/places\n");
    test::SilentDisk disk(share);
    for (const bool has_begun_next : {false, true}) {
        auto mpv = start({share + "/long.mkv"});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 60, "absolute+exact"});
        ASSERT_TRUE(plays_within(mpv, 60, 110));
        if (!has_begun_next) disk.fall_silent();
        const std::string next = has_begun_next ? share + "/next.mkv" : "next.mkv";
        const auto launch = platform::start_program(player.command({next})).value();
        if (has_begun_next) {
            ASSERT_TRUE(eventually([&] {
                return mpv.command({"expand-text", "${filename}"}).text() == "next.mkv";
            }));
            disk.fall_silent();
        } else {
            std::this_thread::sleep_for(std::chrono::seconds(1));  // the viewer waits for it
        }
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Q");
        std::this_thread::sleep_for(std::chrono::milliseconds(600));  // or the launch opens a window, too
        auto third = player.command({"film.mkv"});
        third.environment.push_back({"QVUI_MPV_EXTRA", "ao=null"});
        const auto third_launch = platform::start_program(third).value();
        EXPECT_TRUE(eventually([&] { return kept_places().contains("start=6"); })) << has_begun_next;
        disk.answer();
        EXPECT_TRUE(running->process.wait_before(std::chrono::seconds(30)));
        // On a busy machine Q comes so soon behind it that it plays in a window of its own.
        if (!launch.process.wait_before(std::chrono::seconds(5))) launch.process.kill();
        shell("xdotool search --sync --onlyvisible --name film.mkv windowfocus --sync key q");
        EXPECT_TRUE(
            eventually([] { return shell("xdotool search --onlyvisible --name film.mkv || true").empty(); }));
        EXPECT_EQ(third_launch.process.wait_before(std::chrono::seconds(30)), 0);
        mpv = start({share + "/long.mkv"});
        EXPECT_TRUE(plays_within(mpv, 60, 110)) << has_begun_next;
        quit_with_capital_q();
        std::filesystem::remove_all(player.folder / "data/mpv-home/places");
    }
}

// mpv deletes it as it opens the film, and goes there only later. From then on the viewer's new place counts.
TEST_F(KeptPlaces, KeepsThePlaceInAFilmThatIsLeftWhileItOpensOrCannotBeOpened) {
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
TEST_F(KeptPlaces, LeavesThePlaceThatAnotherWindowKeepsWhileTheFilmOpens) {
    player.write("other.lua",
                 "mp.add_hook('on_load', 50, function() mp.command('write-watch-later-config') end)");
    const auto done = run(R"(
        mpv.init([["scripts", "other.lua"], ["watch-later-directory", "~~/places"]], []);
        await play("film.mkv");
        mpv.destroy();)");
    EXPECT_EQ(platform::readable_entries(player.folder / "data/mpv-home/places").size(), 1) << done.errors;
}

// mpv begins a list with the first film that has a place.
TEST_F(KeptPlaces, ReachesThePlaceInAListBehindAFilmThatIsGone) {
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
TEST_F(KeptPlaces, KeepsThePlaceInAListsLinkThatIsLeftBeforeItsFilmIsOpen) {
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
// mpv would begin the list with it for ever. Links that were opened one by one are no list to mpv, and their
// server may be back tomorrow.
TEST_F(KeptPlaces, ForgetsThePlaceInALinkThatCannotBeOpenedOnlyWhereAListWithItGoesOn) {
    RUN_IN_OWN_NETWORK();
    player.write("place.lua", R"(
        mp.add_hook('on_load', -10, function()
            if mp.get_property('path'):find('http') then mp.set_property('file-local-options/start', 1) end
        end))");
    const std::string link = "http://192.0.2.1/film.mkv";
    player.write("away.m3u", link + "\n" + link + "?2\n");
    player.write("list.m3u", link + "\nfilm.mkv\n");
    const std::string one_by_one =
        R"(film.mkv", "append"]); mpv.command("loadfile", [")" + link + R"(", "append-play"]);
            mpv.command("loadfile", ["film.mkv", "append)";
    for (const std::string& source : {one_by_one, std::string("away.m3u"), std::string("list.m3u")}) {
        const auto done = run(R"(
            let events = [];
            mpv.on("event", ({ event }) => events.push(event));
            mpv.init([["idle", true], ["pause", true], ["ytdl", false], ["scripts", "place.lua"],
                      ["watch-later-directory", "~~/places"]], []);
            await until(() => events.includes("idle"));
            events = [];
            mpv.command("loadfile", [")" +
                              source +
                              R"("]);
            await until(() => events.includes("idle") || events.includes("file-loaded"));
            mpv.destroy();)");
        const std::filesystem::path places = player.folder / "data/mpv-home/places";
        const auto kept = platform::readable_entries(places);
        const bool has_place = std::ranges::any_of(kept, [](const platform::FolderEntry& place) {
            return platform::read_file(place.path).value().contains("start=");
        });
        EXPECT_EQ(has_place, source != "list.m3u") << source << done.errors;
        std::filesystem::remove_all(places);
    }
}

// mpv 0.35 would crash: it goes on with the choice, and keeps that of a film without one. Chapters are one
// edition.
TEST_F(KeptPlaces, KeepsThePlaceInAFilmBehindOneWhoseEditionTheViewerHasChosen) {
    player.write("chapters", ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1\nSTART=0\nEND=1\ntitle=One\n");
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-i", player.folder / "chapters", "-map_chapters",
                      "1", "-c", "copy", player.folder / "chapters.mkv"});
    const auto done = run(R"(
        const start = (...options) =>
            mpv.init([["pause", true], ["watch-later-directory", "~~/places"], ...options], []);
        start();
        mpv.setProperty("options/edition", 1);
        for (const film of ["film.mkv", "chapters.mkv"]) {
            await play(film, "replace", "start=1");
            mpv.command("write-watch-later-config", []);
        }
        mpv.destroy();
        start();
        for (const film of ["film.mkv", "chapters.mkv"]) {
            await play(film);
            console.log(mpv.getProperty("time-pos", "double"), mpv.getProperty("options/edition", "string"));
        })");
    EXPECT_EQ(done.output, "1 auto\n1 auto\n") << done.errors;
}

TEST_F(KeptPlaces, KeepsTheEditionWithThePlaceInALinkWhoseServerIsSilent) {
    test::StandInService server;
    server.answer("/film.mkv", test::http_silence);
    const std::string place = "data/mpv-home/places/" + ascii_upper(hex(md5(server.url("/film.mkv"))));
    player.write(place, "start=20\nedition=1\n");
    const auto done = run(R"(
        mpv.init([["watch-later-directory", "~~/places"]], []);
        mpv.command("loadfile", [")" +
                          server.url("/film.mkv") + R"("]);
        await new Promise((resolve) => setTimeout(resolve, 1000));
        mpv.destroy();)");
    EXPECT_THAT(player.text_of(place), testing::AllOf(HasSubstr("start=20"), HasSubstr("edition=1")))
        << done.errors;
}

TEST_F(KeptPlaces, TellsOfAFilmsEndWhileTheDiskWithThePlacesIsSilent) {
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
    EXPECT_TRUE(std::filesystem::is_empty(player.folder / "places"));
}

TEST_F(KeptPlaces, KeepsTheNewPlaceWhereTheViewerListsTheStartAmongWhatIsKept) {
    const auto done = run(R"(
        let shows = false;
        mpv.on("event", ({ event }) => { shows ||= event === "playback-restart"; });
        for (const next of [0.5, 1, 1.5]) {
            mpv.init([["pause", true], ["watch-later-options", "start"], ["watch-later-directory", "~~/places"]], []);
            shows = false;
            mpv.command("loadfile", ["film.mkv"]);
            await until(() => shows);
            console.log(mpv.getProperty("time-pos", "double").toFixed(1));
            shows = false;
            mpv.command("seek", [next, "absolute+exact"]);
            await until(() => shows);
            mpv.command("quit-watch-later", []);
            mpv.destroy();
        })");
    EXPECT_EQ(done.output, "0.0\n0.5\n1.0\n") << done.errors;
}

// As on a memory stick without links, where the fonts' folder cannot be made.
TEST_F(KeptPlaces, KeepsPlacesWithoutTheViewersFonts) {
    player.write("data/mpv-home", "");
    std::filesystem::create_directory(player.folder / "places");
    const auto done = run("const folder = '" + player.folder.native() + R"(';
        mpv.init([["watch-later-directory", `${folder}/places`]], []);
        await play("film.mkv");
        mpv.command("write-watch-later-config", []);)");
    EXPECT_FALSE(std::filesystem::is_empty(player.folder / "places")) << done.errors;
}

TEST_F(KeptPlaces, KeepsTheViewersChoiceToKeepNoPlacesForTheNextFilms) {
    const auto done = run(R"(
        mpv.init([["pause", true], ["save-position-on-quit", true]], []);
        await play("film.mkv");
        mpv.command("set", ["save-position-on-quit", "no"]);
        await play("film.mkv");
        console.log(mpv.getProperty("save-position-on-quit", "string"));)");
    EXPECT_EQ(done.output, "no\n") << done.errors;
}

// mpv has kept it at the key, and quits again while it still waits for the disk to close the film.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceInAFilmThatIsQuitAfterItsDiskHasFallenSilent) {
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

// Where no keyframe follows, mpv pauses at the last one, or says that it is at the end; which, differs from
// time to time.
TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceOfWhoJumpsToWhereNoKeyframeFollowsIfMoreIsLeft) {
    const auto make = [&](const std::string& film, const std::string& rate) {
        test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:d=100:r=" + rate, "-f", "lavfi", "-i",
                          "sine=d=100", "-c:v", "libx264", "-preset", "ultrafast", "-g", "250",
                          "-sc_threshold", "0", "-c:a", "aac", player.folder / film});
    };
    make("whole.mkv", "25");
    make("few keyframes.mp4", "5");
    make("slides.mp4", "1");
    const std::string whole = player.text_of("whole.mkv");
    player.write("part.mkv", whole.substr(0, whole.size() * 9 / 20));  // it is still being copied

    struct Case {
        std::string film;
        int place;
        bool pauses;
        int jump;
        int earliest, latest;  // where it goes on
    };
    for (int i = 0; i < 3; ++i) {
        for (const auto& [film, place, pauses, jump, earliest, latest] :
             {Case{"part.mkv", 20, false, 60, 20, 50}, Case{"few keyframes.mp4", 61, true, 5, 49, 90},
              Case{"slides.mp4", 50, true, 5, 50, 90}, Case{"whole.mkv", 20, false, 90, 0, 10}}) {
            auto mpv = start({film});
            ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
            mpv.command({"seek", place, "absolute+exact"});
            ASSERT_TRUE(plays_within(mpv, place + 2, place + 20));
            if (pauses) mpv.set("pause", true);
            mpv.command({"seek", jump});
            std::this_thread::sleep_for(std::chrono::milliseconds(700));
            ASSERT_TRUE(eventually([&] {
                return mpv.property("seeking") == Json(false) && mpv.property("pause") == Json(true);
            }));
            quit_with_capital_q();
            mpv = start({film});
            ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
            EXPECT_GE(mpv.number("time-pos"), earliest) << film;
            EXPECT_LT(mpv.number("time-pos"), latest) << film;
            running->process.ask_to_end();
            running->process.wait();
            std::filesystem::remove_all(player.folder / "data/mpv-home/watch_later");
        }
    }

    // At its end, each further jump of a held key leads to between the last keyframe and the end, or back.
    auto mpv = start({"whole.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 70, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 71, 99));
    ASSERT_TRUE(eventually([&] {
        mpv.command({"seek", 5});
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        const double place = mpv.number("time-pos");
        return place > 92 && place < 98 && mpv.property("pause") == Json(true);
    }));
    quit_with_capital_q();
    EXPECT_THAT(platform::readable_entries(player.folder / "data/mpv-home/watch_later"), testing::IsEmpty());
}

TEST_F(KeptPlaces, OwnInterfaceKeepsThePlaceBeforeAJumpPastTheEndOfALinkWhoseServerHasYetToAnswer) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-c:v", "mpeg4", "-q:v", "2",
                      "-movflags", "faststart", player.folder / "long.mp4"});
    player.write("data/config/mpv.conf", "demuxer-max-bytes=500KiB\n");
    test::StandInService server;
    server.serve_file("/long.mp4", player.folder / "long.mp4");
    auto mpv = start({server.url("/long.mp4")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 100, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 102, 120));
    server.answer("/long.mp4", test::http_silence);
    mpv.command({"seek", 600});
    ASSERT_TRUE(eventually([&] { return mpv.number("time-pos") > 600; }));
    quit_with_capital_q();
    server.serve_file("/long.mp4", player.folder / "long.mp4");
    mpv = start({server.url("/long.mp4")});
    EXPECT_TRUE(plays_within(mpv, 100, 130));
    quit_with_capital_q();
}

TEST_F(KeptPlaces, OwnInterfaceSaysOnceThatAFilmBreaksOffWhereAKeyIsHeld) {
    test::make_film(player.folder / "whole.mkv", "60");
    const std::string whole = player.text_of("whole.mkv");
    player.write("film.mkv", whole.substr(0, whole.size() / 2));
    auto mpv = start({"film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 28, "absolute+exact"});
    const std::string text = "film.mkv ends here, before";
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains(text); }));
    for (int i = 0; i < 40; ++i) {
        mpv.command({"seek", 5});
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    quit_with_capital_q();
    const std::string errors = player.text_of("errors");
    EXPECT_EQ(errors.find(text), errors.rfind(text)) << errors;
}

}  // namespace
}  // namespace qv::app
