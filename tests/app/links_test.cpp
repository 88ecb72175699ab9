// Films from servers, whole and broken off, in the real program.
#include <fcntl.h>
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/text_parsing.h"
#include "platform/descriptor.h"
#include "tests/app/playback_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/network_namespace.h"
#include "tests/support/screen.h"
#include "tests/support/shell.h"
#include "tests/support/stand_in_service.h"

namespace qv::app {
namespace {

using test::eventually;
using Links = test::Playback;
using testing::HasSubstr;

TEST_F(Links, OwnInterfaceSaysWhyALinkStandsStill) {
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

TEST_F(Links, ForgetsThePlacesInLinksThatAreHiddenLater) {
    RUN_IN_OWN_NETWORK();
    test::StandInService server;
    for (const char* path : {"/Nights/1.mkv", "/Nights/2.mkv", "/Nights3.mkv", "/Day.mkv"})
        server.serve_file(path, player.folder / "film.mkv");
    const std::string begin =
        "const here = '" + player.folder.native() + "', site = '" + server.url("") + R"(';
        mpv.init([["pause", true], ["save-position-on-quit", true], ["watch-later-directory", "~~/places"]], []);
        const places = async () => (await mpv.folderEntries(`${here}/data/mpv-home/places/any`)).length;)";
    const std::string hide = begin + R"(
        const links = ["Nights/1.mkv", "Nights/2.mkv", "Nights3.mkv", "Day.mkv"].map((link) => `${site}/${link}`);
        for (const film of [...links, "film.mkv"]) await play(film);
        mpv.setPrivatePaths([`${site}/nights/`, `${site}/Day.mkv`], false, [], false, "");
        await mpv.forgetPrivateThumbs();
        console.log(await places());
        mpv.setPrivatePaths([], false, [here], false, "");  // the film lies there
        await mpv.forgetPrivateThumbs();
        console.log(await places());)";
    EXPECT_EQ(run(hide).output, "1\n0\n");
    const auto places = [&] { return platform::readable_entries(player.folder / "data/mpv-home/places"); };
    EXPECT_EQ(places().size(), 1);

    run(begin + "await play(`${site}/Day.mkv`);");
    for (const auto& place : places()) {  // a copy that has lost what tells whose it is
        const std::string content = platform::read_file(place.path).value();
        std::filesystem::remove(place.path);
        ASSERT_TRUE(platform::create_file(place.path, content));
    }
    EXPECT_EQ(places().size(), 2);
    run(begin +
        "mpv.setPrivatePaths([`${site}/Day.mkv`], false, [], false, ''); await mpv.forgetPrivateThumbs();");
    EXPECT_EQ(places().size(), 1);

    test::configure_network("mount -t ramfs ramfs " + (player.folder / "data/mpv-home/places").native());
    EXPECT_EQ(run(hide).output, "1\n0\n") << "on a disk without labels";
}

TEST_F(Links, TellsWhyALinkDoesNotOpen) {
    RUN_IN_OWN_NETWORK();
    test::StandInService site;
    site.answer("/watch", test::http_answer(200, "<html></html>", "Content-Type: text/html\r\n"));
    site.answer(
        "/film.m3u8",
        test::http_answer(200, "#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\n1.ts\n#EXT-X-ENDLIST\n"));
    player.write("yt-dlp",
                 "#!/bin/sh\ncase $* in --version) echo 2023.03.04; exit ;;\n"
                 "*watch*) echo 'ERROR: [site] ID: Not available; please report "
                 "this issue on https://yt-dl.org/bug' >&2 ;;\n"
                 "*) echo 'ERROR: [site] ID: Unable to download webpage: <urlopen error>' >&2 ;;\n"
                 "esac\nexit 1\n");
    std::filesystem::permissions(player.folder / "yt-dlp", std::filesystem::perms::owner_all);
    const auto done = run(fmt::format(R"(
        const folder = "{}";
        const page = "{}";
        let end = null;
        mpv.on("event", (payload) => {{ if (payload.event === "end-file") end = payload; }});
        const init = (ytdlp) =>
            mpv.init([["ao", "null"], ["idle", true], ["script-opts", `ytdl_hook-ytdl_path=${{folder}}/${{ytdlp}}`]], []);
        const load = async (source) => {{
            end = null;
            mpv.command("loadfile", [source]);
            await until(() => end);
            console.log(end.cause);
        }};
        init("yt-dlp");
        for (const source of [page, page, page.replace("watch", "gone"), "http://127.0.0.1:9/a", "gone.mkv"])
            await load(source);
        const segments = page.replace("watch", "film.m3u8");
        mpv.setPrivatePaths([page, segments], false, [], false, "");
        for (const source of [page, segments]) await load(source);
        mpv.setPrivatePaths([], false, [], false, "");
        mpv.destroy();
        init("none");
        await load(page);)",
                                      player.folder.native(), site.url("/watch")));
    EXPECT_EQ(done.output,
              "yt-dlp: Not available\nyt-dlp: Not available\nHTTP error 404 X\nConnection "
              "refused\nundefined\nundefined\n"
              "none of its segments can be played\n"
              "web videos need yt-dlp, which is not installed\n")
        << done.errors;
}

TEST_F(Links, OwnInterfaceSaysWhyAnMp4FromAServerWithoutRangesIsNotPlayed) {
    // Its index lies at the end, further from the start than mpv's buffer reaches.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=640x360:d=6", "-c:v", "mjpeg", "-q:v", "1",
                      player.folder / "film.mp4"});
    // The song's cover lies in the index.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2", "-frames:v", "1", player.folder / "cover.jpg"});
    test::run_ffmpeg({"-f", "lavfi", "-i", "anoisesrc=d=60", "-i", player.folder / "cover.jpg", "-c:a",
                      "alac", "-c:v", "copy", "-disposition:v", "attached_pic", player.folder / "song.m4a"});
    test::StandInService server;
    auto mpv = start({});
    for (const std::string name : {"film.mp4", "song.m4a"}) {
        const std::string link = server.url("/" + name);
        server.answer("/" + name, test::http_answer(200, player.text_of(name)));
        mpv.command({"loadfile", link});
        mpv.set("pause", false);  // mpv has paused at the end of the one before
        const std::string text =
            link + " is not played: it cannot be read from front to back, and its server allows no seeking";
        EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains(text); }))
            << player.text_of("errors");
    }
}

TEST_F(Links, ALinkEndsWhoseSoundIsSwitchedOnWhenAllOfItHasCome) {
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

TEST_F(Links, InHlsLinksWhoseSegmentsAreMp4MpvSeeks) {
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

TEST_F(Links, AnHlsLinkPlaysWhosePlaylistOfSoundIsEmpty) {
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

TEST_F(Links, ALiveStreamGoesOnWhenItsServerIsBackAndEndsWhenThatStaysAway) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", player.folder / "part.ts"});
    test::StandInService server;
    std::atomic<int> requests = 0;
    server.answer("/part.ts", test::http_answer(200, player.text_of("part.ts")));
    server.answer_with("/live.m3u8", [&](const std::string&) {
        const int number = ++requests;
        if ((number > 2 && number < 7) || number > 9) return test::http_answer(503);
        return test::http_answer(200, fmt::format("#EXTM3U\n#EXT-X-TARGETDURATION:1\n"
                                                  "#EXT-X-MEDIA-SEQUENCE:{}\n#EXTINF:1,\npart.ts\n",
                                                  number));
    });
    auto mpv = start({server.url("/live.m3u8")});
    const auto has_ended = [&] { return mpv.command({"expand-text", "${eof-reached}"}).text() == "yes"; };
    ASSERT_TRUE(eventually(has_ended, std::chrono::minutes(1)));
    EXPECT_GT(requests, 9);
    EXPECT_LT(requests, 40);
}

TEST_F(Links, ALiveEventBeginsAtOnceWhereMpvWouldWaitForAPlaceThatWasKept) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-c:a", "aac", player.folder / "part.ts"});
    test::StandInService server;
    server.serve_file("/part.ts", player.folder / "part.ts");
    server.answer("/live.m3u8", test::http_answer(200,
                                                  "#EXTM3U\n#EXT-X-TARGETDURATION:2\n"
                                                  "#EXT-X-PLAYLIST-TYPE:EVENT\n#EXTINF:2,\npart.ts\n"));
    auto mpv = start({});
    mpv.command({"loadfile", server.url("/live.m3u8"), "replace", "start=600"});
    EXPECT_TRUE(plays_within(mpv, 0.1, 10));
}

TEST_F(Links, ALiveStreamEndsAlsoWhereAFilterReadsIt) {
    test::run_ffmpeg({"-i", player.folder / "film.mkv", player.folder / "part.ts"});
    player.write("live.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\npart.ts\n");
    auto mpv = start({"av://lavfi:movie=live.m3u8"});
    mpv.wait_for("playback-restart");
    std::filesystem::remove(player.folder / "live.m3u8");
    EXPECT_TRUE(eventually([&] { return mpv.command({"expand-text", "${eof-reached}"}).text() == "yes"; }));
}

TEST_F(Links, AChannelGoesOnWhenItsServerWasAwayButNoSongIsHeardTwice) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "anoisesrc=d=2", player.folder / "song.mp3"});
    for (const std::string time : {"100", "102"})
        test::run_ffmpeg(
            {"-i", player.folder / "film.mkv", "-output_ts_offset", time, player.folder / (time + ".ts")});
    test::StandInService server;
    // Neither has a length, nor comes faster than it plays.
    const auto send = [&](const std::string& file, const std::string& header = "") {
        std::this_thread::sleep_for(std::chrono::seconds(4));
        return "HTTP/1.1 200 OK\r\nicy-name: X\r\nConnection: close\r\n" + header + "\r\n" +
               player.text_of(file);
    };
    // Its server has converted it by the second time, and then knows its length.
    std::atomic<int> songs = 0;
    server.answer_with("/song", [&](const std::string&) {
        const auto size = player.text_of("song.mp3").size();
        return send("song.mp3", ++songs == 1 ? "" : fmt::format("Content-Length: {}\r\n", size));
    });
    std::atomic<int> requests = 0;
    server.answer_with("/channel", [&](const std::string&) {
        const int number = ++requests;
        return number == 2 ? test::http_answer(404) : send(number == 1 ? "100.ts" : "102.ts");
    });
    auto mpv = start({});
    mpv.command({"loadfile", server.url("/song")});
    mpv.command({"loadfile", server.url("/channel"), "append"});
    mpv.command({"loadfile", (player.folder / "film.mkv").native(), "append"});
    double heard = 0;
    ASSERT_TRUE(eventually([&] {
        heard = std::max(heard, std::stod(mpv.command({"expand-text", "${=time-pos:0}"}).text()));
        return mpv.property("playlist-pos") == Json(1);
    }));
    EXPECT_EQ(songs, 2);
    EXPECT_LT(heard, 3);
    EXPECT_TRUE(plays_within(mpv, 2.5, 4));
    EXPECT_EQ(mpv.property("playlist-pos"), Json(1));
}

TEST_F(Links, OwnInterfaceSaysWhenALinkBreaksOff) {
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

TEST_F(Links, OwnInterfaceKeepsThePlaceInAFilmWhoseServerIsAwayShortlyBeforeItsCredits) {
    test::make_film(player.folder / "long.mkv", "400");
    player.write("data/config/mpv.conf", "stream-lavf-o=reconnect_delay_max=0\n");
    const std::string film = player.text_of("long.mkv");
    const std::string range = fmt::format("Content-Range: bytes 0-{}/{}\r\n", film.size() - 1, film.size());
    const std::string whole = test::http_answer(206, film, range);
    test::StandInService server;
    server.answer_with("/long.mkv", [&](const std::string& request) {
        return request.contains("bytes=0-") ? whole.substr(0, whole.size() * 91 / 100)
                                            : test::http_answer(503);
    });
    auto mpv = start({server.url("/long.mkv")});
    ASSERT_TRUE(eventually([&] { return mpv.number("demuxer-cache-time") > 362; }));
    mpv.command({"seek", 345, "absolute+exact"});
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains("sends no more of it"); }));
    quit_with_capital_q();
    server.serve_file("/long.mkv", player.folder / "long.mkv");
    mpv = start({server.url("/long.mkv")});
    EXPECT_TRUE(plays_within(mpv, 340, 399));
}

TEST_F(Links, OwnInterfaceKeepsThePlaceInAnHlsFilmWhoseLinkHasExpired) {
    test::make_film(player.folder / "film.mkv", "60");
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-c:a", "aac", "-g", "25", "-hls_time", "10",
                      "-hls_playlist_type", "vod", player.folder / "film.m3u8"});
    test::StandInService server;
    const auto serve = [&](int parts) {
        for (int i = 0; i < 6; ++i) {
            const std::string part = fmt::format("film{}.ts", i);
            server.answer("/" + part,
                          i < parts ? test::http_answer(200, player.text_of(part)) : test::http_answer(403));
        }
    };
    server.answer("/film.m3u8", test::http_answer(200, player.text_of("film.m3u8")));
    serve(3);
    auto mpv = start({server.url("/film.m3u8")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 25, "absolute"});
    EXPECT_TRUE(
        eventually([&] { return player.text_of("errors").contains("/film.m3u8 ends here, before"); }));
    mpv.command({"seek", 5});  // the viewer tries to go on
    std::this_thread::sleep_for(std::chrono::seconds(1));
    quit_with_capital_q();

    // The server gives the list, but none of its pieces.
    serve(0);
    mpv = start({server.url("/film.m3u8")});
    EXPECT_TRUE(eventually(
        [&] { return player.text_of("errors").contains("/film.m3u8 is not played: HTTP error 403"); }));
    quit_with_capital_q();
    EXPECT_FALSE(player.text_of("errors").contains(".ts is not played"));

    // mpv tries each piece as a film then. The viewer leaves just in that moment.
    player.write("leave.lua", R"(
        local function leave() mp.command("quit-watch-later") end
        mp.add_hook("on_load", 50, function()
            if mp.get_property("path"):find("%.ts$") then leave() end
        end)
        mp.register_event("end-file", function()  -- the interface may have been quicker
            mp.register_event("idle", leave)
        end))");
    player.write("data/config/mpv.conf", "script=" + (player.folder / "leave.lua").native());
    mpv = start({server.url("/film.m3u8")});
    EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
    player.write("data/config/mpv.conf", "");

    // Nothing lies behind the place, so the film is begun anew. Whoever leaves it soon keeps the place.
    serve(3);
    mpv = start({server.url("/film.m3u8")});
    EXPECT_TRUE(plays_within(mpv, 0, 15));
    quit_with_capital_q();

    // Its link expires before it is begun anew. FFmpeg asks twice.
    std::atomic<int> questions = 0;
    server.answer_with("/film.m3u8", [&](const std::string&) {
        return ++questions <= 2 ? test::http_answer(200, player.text_of("film.m3u8"))
                                : test::http_answer(404);
    });
    mpv = start({server.url("/film.m3u8")});
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("/film.m3u8 is not played"); }));
    quit_with_capital_q();

    server.answer("/film.m3u8", test::http_answer(200, player.text_of("film.m3u8")));
    serve(6);
    mpv = start({server.url("/film.m3u8")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_GT(mpv.number("time-pos"), 20);
}

// As yt-dlp names web videos.
TEST_F(Links, OwnInterfaceGoesBackToWhereAnHlsFilmBrokeOffWhosePictureAndSoundAreLinksOfTheirOwn) {
    test::make_film(player.folder / "film.mkv", "60");
    test::StandInService server;
    std::string film = "edl://";
    for (const std::string track : {"v", "a"}) {
        const std::string list = track + ".m3u8";
        test::run_ffmpeg({"-i", player.folder / "film.mkv", "-map", "0:" + track, "-c:a", "aac", "-g", "25",
                          "-hls_time", "10", "-hls_playlist_type", "vod", player.folder / list});
        server.answer("/" + list, test::http_answer(200, player.text_of(list)));
        for (int i = 0; i < 6; ++i) {
            const std::string part = fmt::format("{}{}.ts", track, i);
            server.answer("/" + part,
                          i < 3 ? test::http_answer(200, player.text_of(part)) : test::http_answer(403));
        }
        const std::string link = server.url("/" + list);
        film += fmt::format("!new_stream;!no_clip;!no_chapters;%{}%{};", link.size(), link);
    }
    auto mpv = start({film, "film.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 25, "absolute"});
    const auto plays = [&](const char* place) {
        return eventually([&] { return mpv.command({"expand-text", "${playlist-pos}"}) == Json(place); });
    };
    ASSERT_TRUE(plays("1"));
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("ends here, before"); }));
    mpv.command({"playlist-prev"});
    ASSERT_TRUE(plays("0"));
    EXPECT_TRUE(plays_within(mpv, 20, 31));
}

// Has yt-dlp answer this for each web video. "$search" in it is the number of the search.
void install_ytdlp(const test::Player& player, const std::string& answer) {
    const std::string program = "data/bin/yt-dlp.exe";
    const std::string searches = (player.folder / "searches").native();
    player.write(program, fmt::format("#!/bin/sh\necho >>{0}\nsearch=$(wc -l <{0})\ncat <<END\n{1}\nEND\n",
                                      searches, answer));
    std::filesystem::permissions(player.folder / program, std::filesystem::perms::owner_all);
}

// mpv would play the sound alone.
TEST_F(Links, OwnInterfaceOpensAWebVideoAnewWhosePictureBreaksOffBeforeItsSound) {
    player.write("data/config/mpv.conf", "stream-lavf-o=reconnect_delay_max=0\n");
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=25:d=60", "-g", "25", "-movflags",
                      "faststart", player.folder / "picture.mp4"});
    test::run_ffmpeg({"-i", player.folder / "picture.mp4", "-t", "4", "-c", "copy", "-movflags", "faststart",
                      player.folder / "short.mp4"});
    test::run_ffmpeg(
        {"-f", "lavfi", "-i", "sine=d=60", "-movflags", "faststart", player.folder / "sound.mp4"});
    std::atomic<bool> has_refused = false;
    std::atomic<bool> is_away = true;
    test::StandInService server;
    for (const char* path : {"/short.mp4", "/sound.mp4"})
        server.serve_file(path, player.folder.native() + path);
    const auto film = [&](const char* picture) {
        std::string edl = "edl://";
        for (const std::string& link : {server.url(picture), server.url("/sound.mp4")})
            edl += fmt::format("!new_stream;!no_clip;!no_chapters;%{}%{};", link.size(), link);
        return edl;
    };
    install_ytdlp(player, fmt::format(R"({{"title": "A film", "requested_formats": [
        {{"url": "{}?$search", "protocol": "http", "vcodec": "h264", "acodec": "none"}},
        {{"url": "{}", "protocol": "http", "vcodec": "none", "acodec": "aac"}}]}})",
                                      server.url("/picture.mp4"), server.url("/sound.mp4")));
    auto mpv = start({film("/short.mp4")});
    EXPECT_TRUE(plays_within(mpv, 10, 20)) << "a picture that is shorter than its sound";

    const std::string whole = player.text_of("picture.mp4");
    const std::string range = fmt::format("Content-Range: bytes 0-{}/{}\r\n", whole.size() - 1, whole.size());
    const std::string answer = test::http_answer(206, whole, range);
    const std::string part = answer.substr(0, answer.size() / 8);
    server.answer("/watch", test::http_answer(200, "<html></html>"));
    for (const bool is_paused : {false, true}) {
        // Its server is still away when the film is opened anew.
        has_refused = false;
        is_away = true;
        server.answer_with("/picture.mp4", [&, is_paused](const std::string& request) {
            if (!request.contains(is_paused ? "?3 " : "?1 ")) {
                server.serve_file("/picture.mp4", player.folder / "picture.mp4");
                is_away = false;
            } else if (request.contains("bytes=0-")) {
                return part;
            } else {
                std::this_thread::sleep_for(std::chrono::seconds(5));
                has_refused = true;
            }
            return test::http_answer(503);
        });
        // Meanwhile mpv has read nearly as much as it keeps.
        if (is_paused) mpv.set("demuxer-max-bytes", fmt::format("{}", part.size() * 12 / 5));
        mpv.command({"loadfile", server.url(is_paused ? "/watch?paused" : "/watch")});
        mpv.command({"loadfile", (player.folder / "film.mkv").native(), "append"});
        if (is_paused) {
            ASSERT_TRUE(plays_within(mpv, 1.2, 5));
            mpv.set("pause", true);
            ASSERT_TRUE(eventually([&] { return has_refused.load(); }));
            mpv.set("pause", false);
        }
        ASSERT_TRUE(eventually([&] { return !is_away; }));
        EXPECT_TRUE(plays_within(mpv, 7, 60));
        EXPECT_NE(mpv.number("avsync"), 0) << "the sound plays alone";
    }
}

TEST_F(Links, OwnInterfaceOpensAWebVideoAnewWhoseLinkHasExpired) {
    player.write("data/config/mpv.conf", "stream-lavf-o=reconnect_delay_max=0\n");
    test::make_film(player.folder / "long.mkv", "60");
    const std::string film = player.text_of("long.mkv");
    test::StandInService server;
    server.answer("/watch", test::http_answer(200, "<html></html>"));
    server.answer_with("/long.mkv", [&](const std::string& request) {
        if (!request.contains("?1 ")) {
            server.serve_file("/long.mkv", player.folder / "long.mkv");
        } else if (request.contains("bytes=0-")) {
            const std::string range =
                fmt::format("Content-Range: bytes 0-{}/{}\r\n", film.size() - 1, film.size());
            return test::http_answer(206, film, range).substr(0, film.size() / 6);
        }
        return test::http_answer(request.contains("?1 ") ? 410 : 503);
    });
    install_ytdlp(player, fmt::format(R"({{"title": "A film", "url": "{}?$search", "protocol": "http"}})",
                                      server.url("/long.mkv")));
    auto mpv = start({server.url("/watch"), "film.mkv"});
    EXPECT_TRUE(plays_within(mpv, 12, 60));
    EXPECT_FALSE(player.text_of("errors").contains("breaks off"));
}

TEST_F(Links, OwnInterfaceJumpsInAWebVideoWhoseLinksHaveExpired) {
    player.write("data/config/mpv.conf", "demuxer-max-bytes=500KiB\n");
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-f", "lavfi", "-i", "sine=d=300",
                      "-c:v", "mpeg4", "-q:v", "2", "-movflags", "faststart", player.folder / "long.mp4"});
    for (const char* copy : {"long.mkv", "long.ts"})
        test::run_ffmpeg({"-i", player.folder / "long.mp4", "-c", "copy", player.folder / copy});
    test::StandInService server;
    install_ytdlp(player, fmt::format(R"({{"title": "A film", "url": "{}/$search", "protocol": "http"}})",
                                      server.url()));
    int searches = 0;
    const auto link = [&] { return fmt::format("/{}", searches); };
    const auto serve_next = [&](const std::string& film) {
        server.answer("/watch", test::http_answer(200, "<html></html>"));
        ++searches;
        server.serve_file(link(), player.folder / film);
    };
    // As from afar: where a server refuses a jump at once, mpv may stand at the end before it can be asked.
    const auto refuse = [&](const std::string& path, int status) {
        server.answer_with(path, [status](const std::string&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            return test::http_answer(status);
        });
    };
    const auto expire = [&](const std::string& film) {
        refuse(link(), 403);
        serve_next(film);
    };
    const auto take_away = [&] {
        for (const std::string& path : {std::string("/watch"), link()}) refuse(path, 503);
    };
    const auto has_searched = [&] {
        return eventually([&] { return player.text_of("searches") == std::string(searches, '\n'); });
    };
    serve_next("long.mp4");
    auto mpv = start({server.url("/watch")});
    ASSERT_TRUE(plays_within(mpv, 1, 60));
    expire("long.mp4");
    mpv.command({"seek", 250, "absolute"});
    EXPECT_TRUE(plays_within(mpv, 251.5, 300));

    expire("long.mp4");
    mpv.set("pause", true);
    mpv.command({"seek", 100, "absolute"});
    EXPECT_TRUE(has_searched());
    EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") == 100; }));
    EXPECT_EQ(mpv.property("pause"), Json(true));

    // mpv would read on from where it was.
    for (const std::string film : {"long.mkv", "long.ts"}) {
        serve_next(film);
        mpv.command({"loadfile", server.url("/watch?back-in-" + film)});
        mpv.set("pause", false);
        ASSERT_TRUE(has_searched());
        ASSERT_TRUE(plays_within(mpv, 0, 10)) << film;
        mpv.command({"seek", 200, "absolute"});
        ASSERT_TRUE(plays_within(mpv, 200.5, 230)) << film;
        expire(film);
        mpv.command({"seek", 100, "absolute"});
        EXPECT_TRUE(plays_within(mpv, 100.5, 130)) << film;
        EXPECT_TRUE(has_searched()) << film;

        server.answer_with(link(), [&](const std::string&) {
            server.serve_file(link(), player.folder / film);
            return test::http_answer(503);
        });
        mpv.command({"seek", 20, "absolute"});
        EXPECT_TRUE(plays_within(mpv, 20.5, 50)) << film << " from a server that fails once";
        EXPECT_TRUE(has_searched()) << film;
    }

    // mpv would go on to the next film.
    serve_next("long.mp4");
    mpv.command({"loadfile", server.url("/watch?first")});
    mpv.command({"loadfile", server.url("/watch?next"), "append"});
    ASSERT_TRUE(has_searched());
    ASSERT_TRUE(plays_within(mpv, 0, 10));
    expire("long.mp4");
    serve_next("long.mp4");
    mpv.command({"seek", 200, "absolute"});
    EXPECT_TRUE(plays_within(mpv, 200.5, 230));
    EXPECT_EQ(mpv.property("playlist-pos"), Json(0));

    // Once the film has been read to its end, mpv would show its last picture.
    for (const std::string film : {"long.mkv", "long.mp4"}) {
        serve_next(film);
        mpv.command({"loadfile", server.url("/watch?" + film)});
        mpv.set("pause", false);
        ASSERT_TRUE(has_searched());
        ASSERT_TRUE(plays_within(mpv, 0, 10)) << film;
        mpv.command({"seek", 298, "absolute"});
        ASSERT_TRUE(eventually([&] { return mpv.number("time-pos") > 299.5; })) << film;
        expire(film);
        mpv.command({"seek", 150, "absolute"});
        EXPECT_TRUE(has_searched()) << film;
        EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") >= 150 && mpv.number("time-pos") < 170; }))
            << film;
    }
    EXPECT_FALSE(player.text_of("errors").contains("its server sends no more"));

    // While the server is away, what has been read is all there is.
    serve_next("long.mp4");
    mpv.command({"loadfile", server.url("/watch?away")});
    mpv.set("pause", false);
    ASSERT_TRUE(has_searched());
    ASSERT_TRUE(plays_within(mpv, 1, 60));
    take_away();
    mpv.command({"seek", 250, "absolute"});
    EXPECT_TRUE(eventually([&] { return player.text_of("errors").contains("cannot go on there: "); }));
    EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") < 60; }));
    EXPECT_TRUE(has_searched());
    quit_with_capital_q();
}

TEST_F(Links, OwnInterfaceOpensALiveChannelOnlyOnce) {
    test::make_film(player.folder / "long.mkv", "60");
    test::run_ffmpeg({"-i", player.folder / "long.mkv", player.folder / "long.ts"});
    test::StandInService server;
    server.answer("/channel.ts", "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + player.text_of("long.ts"));
    auto mpv = start({server.url("/channel.ts")});
    ASSERT_TRUE(comes_to_know(mpv, "duration"));
    ASSERT_TRUE(plays_within(mpv, 0.1, 60));
    test::shell(
        "eval $(xdotool search --onlyvisible --name Quorvane getwindowgeometry --shell)\n"
        "for x in 2 3 4; do xdotool mousemove --window $WINDOW $((WIDTH*x/8)) $((HEIGHT-9)) sleep 0.5; done");
    EXPECT_EQ(server.requests().size(), 1);
}

TEST_F(Links, OfADamagedDashListNothingIsPrintedButThatItIsNotPlayed) {
    player.write("secret.mpd", "<MPD profiles=\"urn:mpeg:dash:profile:isoff-live:2011\"><Period id");
    for (const char* open : {"mpv.thumbGet(film, 0, false).catch(() => {})",
                             "(mpv.init([], []), mpv.command('loadfile', [film]), until(() => hasEnded))"}) {
        const auto done = run(fmt::format(R"(
            const film = "{}";
            let hasEnded = false;
            mpv.on("event", ({{ event }}) => (hasEnded ||= event === "end-file"));
            await {};)",
                                          (player.folder / "secret.mpd").native(), open));
        EXPECT_FALSE(done.errors.contains("secret.mpd")) << done.errors;
    }
}

TEST_F(Links, OwnInterfaceNamesAnHlsFilmWhoseServerGivesItsListAlone) {
    test::make_film(player.folder / "film.mkv", "60");
    for (const std::string type : {"fmp4", "mpegts"})
        test::run_ffmpeg({"-i", player.folder / "film.mkv", "-c:a", "aac", "-g", "25", "-hls_time", "10",
                          "-hls_segment_type", type, "-hls_playlist_type", "vod",
                          player.folder / (type + ".m3u8")});
    test::StandInService server;
    server.answer("/mpegts.m3u8", test::http_answer(200, player.text_of("mpegts.m3u8")));
    std::string fmp4 = player.text_of("fmp4.m3u8");  // with addresses that mpv resolves otherwise than FFmpeg
    for (std::size_t at = 0; (at = fmp4.find("\nfmp4", at)) != fmp4.npos; ++at) fmp4.insert(at + 1, "/");
    server.answer("/fmp4.m3u8", test::http_answer(200, fmp4));
    const std::string variant = "#EXT-X-STREAM-INF:BANDWIDTH=300000\n";
    server.answer("/lists.m3u8",
                  test::http_answer(200, "#EXTM3U\n" + variant + "1.m3u8\n" + variant + "2.m3u8\n"));
    for (const std::string refused : {"/1.m3u8", "/2.m3u8", "/init.mp4"})
        server.answer(refused, test::http_answer(403));
    for (int i = 0; i < 6; ++i)
        server.answer(fmt::format("/mpegts{}.ts", i), test::http_answer(200, "<html>Log in</html>"));
    auto mpv =
        start({server.url("/lists.m3u8"), server.url("/fmp4.m3u8"), server.url("/mpegts.m3u8"), "film.mkv"});
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${path}"}).text().ends_with("film.mkv");
    }));
    EXPECT_THAT(player.text_of("errors"),
                testing::AllOf(HasSubstr("/lists.m3u8 is not played: HTTP error 403"),
                               HasSubstr("/fmp4.m3u8 is not played: HTTP error 403"),
                               HasSubstr("/mpegts.m3u8 is not played: none of its segments can be played"),
                               testing::Not(HasSubstr("0.ts is")), testing::Not(HasSubstr("0.m4s is"))));
}

// mpv takes each of these lists for one of films.
TEST_F(Links, OwnInterfacePlaysWhatAnHlsListNamesBesideARefusedFilm) {
    test::make_film(player.folder / "film.mkv", "20");
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-c:a", "aac", "-g", "25", "-hls_time", "10",
                      "-hls_playlist_type", "vod", player.folder / "film.m3u8"});
    test::StandInService server;
    const std::string film = player.text_of("film.m3u8");
    std::string oddly_named = film;
    for (std::size_t at = 0; (at = oddly_named.find(".ts", at)) != std::string::npos;)
        oddly_named.replace(at, 3, ".png");
    const std::string variant = "#EXT-X-STREAM-INF:BANDWIDTH=300000\n";
    const std::string channel = "#EXTINF:-1,A channel\n" + server.url("/film.m3u8") + "\n";
    const std::pair<std::string, std::string> lists[] = {
        {"film", film},
        {"film/refused", film},
        {"qualities", "#EXTM3U\n" + variant + "film.m3u8\n" + variant + "film/refused.m3u8\n"},
        {"oddly_named", oddly_named},
        {"channels", "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:0\n" + channel + channel},
        {"mixed", "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:10,\nfilm0.ts\n" + channel},
        {"page", "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:10,\nlogin.ts\n#EXTINF:10,\nfilm.mkv\n"}};
    server.answer("/login.ts", test::http_answer(200, "<html>Log in</html>"));
    server.serve_file("/film.mkv", player.folder / "film.mkv");
    for (const auto& [name, content] : lists)
        server.answer("/" + name + ".m3u8", test::http_answer(200, content));
    for (const std::string part : {"film0", "film1"})
        for (const char* ending : {".ts", ".png"})
            server.answer("/" + part + ending, test::http_answer(200, player.text_of(part + ".ts")));
    for (const std::string list :
         {"/qualities.m3u8", "/oddly_named.m3u8", "/channels.m3u8", "/mixed.m3u8", "/page.m3u8"}) {
        auto mpv = start({server.url(list)});
        EXPECT_TRUE(comes_to_know(mpv, "time-pos")) << list;
        mpv.set("pause", true);
        const Json films = list == "/qualities.m3u8" ? 1 : 2;
        EXPECT_TRUE(eventually([&] { return mpv.property("playlist-count") == films; })) << list;
        EXPECT_FALSE(player.text_of("errors").contains(list + " is not played")) << list;
        running->process.ask_to_end();
        EXPECT_EQ(running->process.wait(), 0);
    }
}

TEST_F(Links, OwnInterfaceBeginsAnHlsFilmWithAnAdvertAnewThatWasSeenToItsEnd) {
    test::make_film(player.folder / "film.mkv", "30");
    test::run_ffmpeg({"-i", player.folder / "film.mkv", "-c:a", "aac", "-g", "25", "-hls_time", "10",
                      "-hls_playlist_type", "vod", player.folder / "film.m3u8"});
    // Two adverts come before it, with clocks of their own.
    std::string list = player.text_of("film.m3u8");
    for (int i = 0; i < 2; ++i)
        list.insert(list.find("#EXTINF"), "#EXTINF:10,\nfilm0.ts\n#EXT-X-DISCONTINUITY\n");
    test::StandInService server;
    for (const char* address : {"/film.m3u8", "/other.m3u8"})
        server.answer(address, test::http_answer(200, list));
    for (const std::string part : {"film0.ts", "film1.ts", "film2.ts"})
        server.answer("/" + part, test::http_answer(200, player.text_of(part)));
    auto mpv = start({server.url("/film.m3u8")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.set("speed", 10);
    ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
    EXPECT_GT(mpv.number("duration"), 38);
    mpv.set("speed", 1);
    quit_with_capital_q();
    mpv = start({server.url("/film.m3u8")});
    EXPECT_TRUE(plays_within(mpv, 1, 20));

    // Nor does "<" lead back to where nothing is left.
    quit_with_capital_q();
    mpv = start({server.url("/other.m3u8"), "film.mkv"});
    mpv.set("speed", 10);
    const auto plays = [&](const std::string& name) {
        return mpv.command({"expand-text", "${filename}"}).text() == name;
    };
    ASSERT_TRUE(eventually([&] { return plays("film.mkv"); }));
    mpv.set("speed", 1);
    mpv.command({"playlist-prev"});
    ASSERT_TRUE(eventually([&] { return plays("other.m3u8"); }));
    EXPECT_TRUE(plays_within(mpv, 3, 20));
    EXPECT_TRUE(plays("other.m3u8"));
}

TEST_F(Links, OwnInterfaceGoesOnWhereALinkBrokeOffThoughTheViewerHasTriedToGoOnBefore) {
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "film.mkv", "60");
    player.write("data/config/mpv.conf", "stream-lavf-o=reconnect_delay_max=1\n");
    const std::string film = player.text_of("film.mkv");
    const auto answer_from = [&](std::size_t begin) {
        return test::http_answer(
            206, film.substr(begin),
            fmt::format("Content-Range: bytes {}-{}/{}\r\n", begin, film.size() - 1, film.size()));
    };
    test::StandInService server;
    server.answer_with("/film.mkv", [&](const std::string& request) {
        const std::size_t begin = request.contains("bytes=0-") ? 0 : film.size() / 2;
        const std::string answer = answer_from(begin);
        return answer.substr(0, answer.size() - film.size() / 2);  // the second half never comes
    });
    auto mpv = start({server.url("/film.mkv")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 25, "absolute+exact"});
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains("/film.mkv breaks off: "); }));
    ASSERT_TRUE(eventually([&] { return mpv.number("time-pos") > 26; }));  // the viewer was there
    for (const int jump : {5, 60}) {
        mpv.command({"seek", jump});
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    server.answer("/film.mkv", answer_from(0));
    EXPECT_EQ(player.run({server.url("/film.mkv")}).exit_code, 0);
    ASSERT_TRUE(plays_within(mpv, 0, 59));
    EXPECT_GT(mpv.number("time-pos"), 20);
}

TEST_F(Links, OwnInterfaceKeepsThePlaceBehindAJumpBackInALinkWhoseServerIsGone) {
    test::StandInService server;
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=25:d=100", "-f", "lavfi", "-i", "sine=d=100",
                      "-movflags", "faststart", player.folder / "sound.mp4"});
    test::run_ffmpeg({"-i", player.folder / "sound.mp4", "-an", "-c", "copy", "-movflags", "faststart",
                      player.folder / "silent.mp4"});
    for (const std::string path : {"/silent.mp4", "/sound.mp4"}) {
        const std::string film = player.folder.native() + path;
        server.serve_file(path, film);
        auto mpv = start({server.url(path)});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        mpv.command({"seek", 60, "absolute+exact"});
        ASSERT_TRUE(eventually([&] { return mpv.number("time-pos") > 60; }));
        quit_with_capital_q();

        mpv = start({server.url(path)});
        ASSERT_TRUE(plays_within(mpv, 60.1, 90));
        std::this_thread::sleep_for(std::chrono::seconds(1));  // mpv reads the rest
        server.answer(path, test::http_answer(403));
        mpv.command({"seek", -50});
        ASSERT_TRUE(eventually([&] { return mpv.property("eof-reached") == Json(true); }));
        quit_with_capital_q();

        server.serve_file(path, film);
        mpv = start({server.url(path)});
        EXPECT_TRUE(plays_within(mpv, 55, 90)) << path;
        quit_with_capital_q();
    }
}

TEST_F(Links, OwnInterfaceReturnsFromAJumpToWhatALinkNoLongerGives) {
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

    // The next day the viewer jumps before the film has gone on.
    server.serve_file("/long.mp4", player.folder / "long.mp4");
    mpv = start({server.url("/long.mp4")});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    server.answer("/long.mp4", test::http_answer(403, ""));
    mpv.command({"seek", 250, "absolute"});
    EXPECT_TRUE(eventually(ends));
    std::this_thread::sleep_for(std::chrono::milliseconds(500));  // mpv looks for the last picture in vain
    server.serve_file("/long.mp4", player.folder / "long.mp4");
    EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") < 60; }));
    EXPECT_GT(mpv.number("time-pos"), 45);
    EXPECT_FALSE(player.text_of("errors").contains("is not played"));
    quit_with_capital_q();
}

TEST_F(Links, OwnInterfaceStaysOpenWhenAnArchivesServerIsGoneOrItsFileChanges) {
    test::make_film(player.folder / "film.mkv", "30");
    player.write("note", "");
    test::shell("cd " + player.folder.native() +
                "; 7z a film.zip film.mkv; 7z a film.7z film.mkv; 7z a note.7z note");
    player.write("data/config/mpv.conf", "demuxer-max-bytes=500KiB\ndemuxer-seekable-cache=no\n");
    for (const char* copy : {"shrunk.7z", "replaced.7z"})
        std::filesystem::copy_file(player.folder / "film.7z", player.folder / copy);
    const std::string archive = player.text_of("film.zip");
    test::StandInService server;
    for (const char* path : {"/refused.zip", "/stalled.zip"})
        server.serve_file(path, player.folder / "film.zip");

    const auto refuse = [&] { server.answer("/refused.zip", test::http_answer(404)); };
    const auto stall = [&] {
        server.answer_with("/stalled.zip", [&](const std::string& request) {
            if (!request.contains("bytes=0-")) return test::http_silence;
            return test::http_answer(
                206, archive,
                fmt::format("Content-Range: bytes 0-{}/{}\r\n", archive.size() - 1, archive.size()));
        });
    };
    const auto shrink = [&] { std::filesystem::resize_file(player.folder / "shrunk.7z", 1'000'000); };
    const auto replace = [&] { player.write("replaced.7z", player.text_of("note.7z")); };
    struct Case {
        std::string source;
        std::function<void()> change;
        std::vector<int> jumps = {25, 1, 20, 2};
    };
    for (const auto& [source, change, jumps] :
         {Case{server.url("/refused.zip"), refuse},
          Case{server.url("/stalled.zip"), stall, {25}},  // the viewer leaves while mpv waits for an answer
          Case{"shrunk.7z", shrink}, Case{"replaced.7z", replace}}) {
        SCOPED_TRACE(source);
        auto mpv = start({source});
        ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
        change();
        for (const int place : jumps) {
            mpv.send({"seek", place, "absolute"});
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
        }
        quit_with_capital_q();
    }
}

TEST_F(Links, OwnInterfaceSaysOfAFilmAloneThatItStandsStill) {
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
    quit_with_capital_q();  // the server waits for it
}

TEST_F(Links, OwnInterfaceSaysWhenALinkBreaksOffBeforeTheNextFilm) {
    test::make_film(player.folder / "long.mkv", "22");
    // Of its last picture mpv tells nothing until it has left the film, and only then that this has ended.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=1/4:d=80", "-c:v", "libx264", "-g", "1",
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
    const auto is_said_to_break_off = [&](const std::string& film) {
        return eventually([&] { return player.text_of("errors").contains(film + " breaks off: "); });
    };
    // The interface has to look at it in its last two seconds. A busy machine may take one of them.
    ASSERT_TRUE(eventually([&] { return mpv.command({"expand-text", "${filename}"}) == Json("part.mkv"); }));
    mpv.set("speed", 1);
    EXPECT_TRUE(is_said_to_break_off("/part.mkv"));
    mpv.set("speed", 4);
    ASSERT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));  // at the last film's end
    EXPECT_TRUE(is_said_to_break_off("/slides.mkv"));
    EXPECT_FALSE(player.text_of("errors").contains("/whole.mkv breaks off"));

    // A list that comes round to it begins with its beginning, unlike the viewer who goes back.
    for (int film = 0; film < 2; ++film) mpv.command({"playlist-remove", 0});
    mpv.set("loop-playlist", "inf");
    mpv.set("pause", false);
    ASSERT_TRUE(eventually([&] {
        return mpv.command({"expand-text", "${?time-pos:${filename}}"}).text() == "slides.mkv";
    }));
    EXPECT_LT(mpv.number("time-pos"), 20);
    mpv.set("loop-playlist", "no");
    ASSERT_TRUE(eventually([&] { return mpv.property("pause") == Json(true); }));
    server.answer("/slides.mkv", slides);
    mpv.command({"playlist-prev"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    EXPECT_TRUE(eventually([&] { return mpv.number("time-pos") > 20; }));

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
