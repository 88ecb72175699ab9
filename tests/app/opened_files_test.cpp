// What the player's own interface makes of the files that a viewer opens.
#include <gmock/gmock.h>

#include "tests/app/playback_fixture.h"
#include "tests/support/plugin_package.h"
#include "tests/support/stand_in_service.h"

namespace qv {
namespace {

using test::eventually;

struct OpenedFiles : test::Playback {
    OpenedFiles() {
        // Only an installed copy hands what is opened later to the window that is there.
        player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
        for (const char* film : {"season/1.mkv", "season/2.mkv", "long.mkv"}) {
            std::filesystem::create_directories((player.folder / film).parent_path());
            test::make_film(player.folder / film, "120");
        }
        for (const char* file : {"season/0.txt", "season/1.srt", "season/2.srt", "a:b,%3%.srt", "c.srt"})
            player.write(file, "1\n00:00:01,000 --> 00:02:00,000\nWords\n");
    }
    static bool says(test::MpvRemote& mpv, const std::string& question, const std::string& answer) {
        return eventually([&] { return mpv.command({"expand-text", question}).text() == answer; });
    }
};

TEST_F(OpenedFiles, OfAFolderAreFilmsAloneAndSubtitlesGoWithTheirFilm) {
    auto mpv = start({"season"});
    EXPECT_TRUE(says(mpv, "${playlist-count} ${filename} ${track-list/2/external}", "2 1.mkv yes"));
    EXPECT_EQ(player.run({"a:b,%3%.srt", "long.mkv", "c.srt"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${playlist-count} ${filename} ${track-list/count}", "1 long.mkv 4"));
    EXPECT_THAT(player.text_of("errors"), testing::Not(testing::HasSubstr("is not played")));
}

TEST_F(OpenedFiles, OfACamerasCardAreFilmsAlone) {
    for (const char* file : {"INDEX.BDM", "PLAYLIST/0.MPL", "CLIPINF/0.CPI", "AVCHDTN/THUMB.TDT",
                             "STREAM/0.MTS", "STREAM/0.LRV", "STREAM/1.HEIC", "STREAM/1.AAE"})
        player.write("card/" + std::string(file), "HDMV0100");
    std::filesystem::rename(player.folder / "long.mkv", player.folder / "card/STREAM/0.MTS");
    auto mpv = start({"card"});
    EXPECT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "1 0.MTS"));
    EXPECT_THAT(player.text_of("errors"), testing::Not(testing::HasSubstr("is not played")));
}

TEST_F(OpenedFiles, OfAFolderAreCoversOnlyWhereItHasNoFilms) {
    std::filesystem::create_directory(player.folder / "photos");
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2", "-frames:v", "1", player.folder / "photos/1.jpg"});
    for (const char* picture :
         {"photos/Cover.JPG", "season/cover.jpg", "season/1-thumb.JPG", "season/3.jpeg"})
        std::filesystem::copy(player.folder / "photos/1.jpg", player.folder / picture);
    player.write("photos/0.txt", "");
    player.write("data/config/mpv.conf", "image-display-duration=inf\n");
    auto mpv = start({"season/cover.jpg"});
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "1 cover.jpg"));
    quit_with_capital_q();  // mpv keeps a place in the picture, too

    mpv = start({"season"});
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "3 1.mkv"));
    mpv.command({"playlist-next"});
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "2.mkv"));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    quit_with_capital_q();
    mpv = start({"season"});
    EXPECT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "3 2.mkv"));
    EXPECT_TRUE(plays_within(mpv, 60, 110));

    EXPECT_EQ(player.run({"photos"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "2 1.jpg"));
}

TEST_F(OpenedFiles, OfADownloadedFolderFollowNoLinksToItsMakersPage) {
    test::StandInService page;
    for (const char* file : {"season/0 read first.url", "season/1.www.url", "season/9 visit us.url"})
        player.write(file, "[InternetShortcut]\r\nURL=" + page.url("/advert.mkv") + "\r\n");
    player.write("season/9.torrent", "d4:infode");
    auto mpv = start({"season"});
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "2 1.mkv"));
    mpv.command({"playlist-next"});
    EXPECT_TRUE(says(mpv, "${?time-pos:${filename}}", "2.mkv"));
    EXPECT_EQ(player.run({"season/0 read first.url", "season/1.mkv"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "1 1.mkv"));
    player.write("line.srt", "1\n00:00:01,000 --> 00:02:00,000\nA line\n");
    EXPECT_EQ(player.run({"season/0 read first.url", "line.srt"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${filename} ${track-list/3/title}", "1.mkv line.srt"));
    EXPECT_THAT(page.request_lines(), testing::IsEmpty());

    // Radio stations are kept that way, too.
    std::filesystem::create_directory(player.folder / "stations");
    std::filesystem::rename(player.folder / "season/1.www.url", player.folder / "stations/1.url");
    test::run_ffmpeg(
        {"-f", "lavfi", "-i", "testsrc2", "-frames:v", "1", player.folder / "stations/cover.jpg"});
    EXPECT_EQ(player.run({"stations"}).exit_code, 0);
    EXPECT_TRUE(eventually([&] { return !page.request_lines().empty(); }));
}

TEST_F(OpenedFiles, OfAPrivateFolderFollowNoLinksInListsBesideItsFilms) {
    player.write("program/interface.js", "native('mpv').setPrivatePaths([], true, [], false, '');" +
                                             player.text_of("program/interface.js"));
    test::StandInService page;
    const std::string advert = page.url("/advert.mkv");
    const std::string list = "#EXTM3U\n" + advert + "\n";
    std::string wide_list = "\xff\xfe";
    for (const char c : list) wide_list += {c, '\0'};
    const std::pair<const char*, std::string> lists[] = {
        {"season/0 read first.m3u", list},
        {"season/1 again.mkv", list},
        {"season/1 in parts.mkv",
         "#EXTM3U\n#EXT-X-TARGETDURATION:5\n#EXTINF:5,\n" + advert + "\n#EXT-X-ENDLIST\n"},
        {"season/1 wide.mkv", wide_list},
        {"season/2 more/visit us.edl", "# mpv EDL v0\n" + advert + ",0,5\n"},
        {"season/3.pls", "[playlist]\nFile1=" + advert + "\n"},
        {"season/3 and more.mkv", "#EXTM3U\n" + std::string(17 << 20, '#') + "\n" + advert + "\n"},
        {"season/4.zip", test::zip_of({{"visit us.m3u", list}})},
        {"season/own.m3u", "file://" + (player.folder / "long.mkv").native() + "\n"},
    };
    for (const auto& [name, text] : lists) player.write(name, text);
    auto mpv = start({"season"});
    for (const char* film : {"1.mkv", "2.mkv", "long.mkv"}) {
        ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", film));
        mpv.command({"seek", 100, "absolute-percent"});
    }
    EXPECT_TRUE(says(mpv, "${playlist-count} ${filename} ${eof-reached}", "3 long.mkv yes"));
    EXPECT_EQ(player.run({"season/0 read first.m3u", "season/1.mkv"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "1 1.mkv"));
    for (const char* next : {"season/0 read first.m3u", "season/2.mkv"})
        mpv.command({"loadfile", (player.folder / next).native(), "append"});
    mpv.command({"playlist-play-index", 2});
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "2.mkv"));
    mpv.command({"playlist-prev"});
    EXPECT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "2 1.mkv"));

    // Where all of a folder is chosen, its folders are among that.
    player.write("season/0 visit us/0.m3u", list);
    EXPECT_EQ(player.run({"season/0 visit us", "season/1.mkv"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "1 1.mkv"));
    EXPECT_THAT(page.request_lines(), testing::IsEmpty());

    // What the viewer opens by itself plays, and so does a folder of radio stations.
    const auto follow = [&] { return eventually([&] { return !page.request_lines().empty(); }); };
    EXPECT_EQ(player.run({"season/3.pls"}).exit_code, 0);
    EXPECT_TRUE(follow());
    player.write("stations/1.m3u", list);
    player.write("stations/2.m3u", list);
    EXPECT_EQ(player.run({"stations"}).exit_code, 0);
    EXPECT_TRUE(follow());

    // So does a film in parts that are encrypted.
    const auto key = player.folder / "key.ts";
    player.write("key.ts", "0123456789abcdef");
    player.write("keys.txt", key.native() + "\n" + key.native() + "\n");
    test::run_ffmpeg({"-i", player.folder / "long.mkv", "-hls_key_info_file", player.folder / "keys.txt",
                      player.folder / "encrypted.m3u8"});
    EXPECT_EQ(player.run({"encrypted.m3u8"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${?time-pos:${filename}}", "encrypted.m3u8"));
}

TEST_F(OpenedFiles, OfAPrivateFilmFollowNoLinksInWhatComesWithIt) {
    test::StandInService page;
    page.answer("/words.srt", test::http_answer(200, player.text_of("c.srt")));
    const std::string list = "# mpv EDL v0\n" + page.url("/advert.srt") + "\n";
    for (const char* file : {"season/1.srt", "season/1.pt-BR.srt", "season/2.srt"}) player.write(file, list);
    player.write("season/1.en.srt", player.text_of("c.srt"));
    // A usual setting for lists of streams.
    player.write("data/config/mpv.conf", "demuxer-lavf-o=protocol_whitelist=[file,http,tcp,crypto,data]\n");
    player.write("season/1.fr.srt", "#EXTM3U\n#EXT-X-TARGETDURATION:5\n#EXTINF:5,\n" +
                                        page.url("/advert.ts") + "\n#EXT-X-ENDLIST\n");
    const std::string tracks = "${?time-pos:${filename} ${track-list/count} ${track-list/2/title}}";
    {
        auto mpv = start({"season/1.mkv"});
        EXPECT_TRUE(eventually([&] { return !page.request_lines().empty(); }));  // as in mpv
        quit_with_capital_q();
    }
    page.request_lines();
    player.write("program/interface.js", "native('mpv').setPrivatePaths([], true, [], false, '');" +
                                             player.text_of("program/interface.js"));
    auto mpv = start({"season/1.mkv"});
    EXPECT_TRUE(says(mpv, tracks, "1.mkv 3 1.en.srt"));
    mpv.command({"sub-add", page.url("/words.srt")});
    EXPECT_TRUE(says(mpv, tracks, "1.mkv 4 1.en.srt"));
    EXPECT_EQ(page.request_lines(), std::vector<std::string>{"GET /words.srt"});

    // Chosen by the viewer, with the film and later.
    EXPECT_EQ(player.run({"season/2.mkv", "season/2.srt", "c.srt"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, tracks, "2.mkv 3 c.srt"));
    for (const char* file : {"season/1.srt", "season/1.en.srt"}) EXPECT_EQ(player.run({file}).exit_code, 0);
    EXPECT_TRUE(says(mpv, tracks, "2.mkv 4 c.srt"));

    test::run_ffmpeg({"-f", "lavfi", "-i", "sine=d=60", player.folder / "song.m4a"});
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2", "-frames:v", "1", player.folder / "song.jpg"});
    player.write("cover.jpg", list);
    EXPECT_EQ(player.run({"song.m4a"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${?time-pos:${track-list/1/title}}", "song.jpg"));
    // A list of the film's parts, one of which is a list itself.
    player.write("parts.mkv", "# mpv EDL v0\nlong.mkv,0,9\nadvert.dat,0,9\n");
    player.write("advert.dat", list);
    EXPECT_EQ(player.run({"parts.mkv"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${?time-pos:${filename}}", "parts.mkv"));
    player.write("more.zip", test::zip_of({{"1.mkv", list}}));
    EXPECT_EQ(player.run({"more.zip"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${idle-active}", "yes"));
    EXPECT_THAT(page.request_lines(), testing::IsEmpty());
}

TEST_F(OpenedFiles, HaveTheSubtitlesThatWereDownloadedForThemBehindTheOthers) {
    for (const char* file : {"long.pt-BR.srt", "long.en (2).srt", "long 2.srt"})
        player.write(file, "1\n00:00:01,000 --> 00:02:00,000\nWords\n");
    const std::string tracks =
        "${?time-pos:${track-list/count} ${track-list/2/title} ${track-list/3/title} ${=sid}}";
    {
        auto mpv = start({"long.mkv"});
        EXPECT_TRUE(says(mpv, tracks, "4 long.en (2).srt long.pt-BR.srt 1"));
        EXPECT_EQ(mpv.property("track-list/3/lang"), Json("pt-BR"));
        mpv.set("sid", 2);
        quit_with_capital_q();
    }
    player.write("long.en.srt", "1\n00:00:01,000 --> 00:02:00,000\nWords\n");
    auto mpv = start({"long.mkv"});
    EXPECT_TRUE(says(mpv, tracks, "5 long.en.srt long.en (2).srt 3")) << "the one that was chosen";
}

TEST_F(OpenedFiles, GoOnWhereTheyWereWhenTheyAreOpenedAgainAfterOthers) {
    auto mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    EXPECT_EQ(player.run({"season/1.mkv"}).exit_code, 0);
    EXPECT_TRUE(plays_within(mpv, 0, 59));
    EXPECT_EQ(player.run({"long.mkv"}).exit_code, 0);
    EXPECT_TRUE(plays_within(mpv, 60, 110));
    EXPECT_EQ(player.run({"long.mkv", "c.srt"}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${track-list/count}", "3"));
    EXPECT_TRUE(plays_within(mpv, 60, 110));

    test::run_ffmpeg({"-f", "lavfi", "-i", "sine=d=700", player.folder / "book.m4a"});
    EXPECT_EQ(player.run({"book.m4a"}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${filename}", "book.m4a"));
    mpv.command({"seek", 500, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 500, 600));
    EXPECT_EQ(player.run({"season"}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${filename}", "1.mkv"));
    EXPECT_EQ(player.run({"book.m4a"}).exit_code, 0);
    EXPECT_TRUE(plays_within(mpv, 500, 600));
}

TEST_F(OpenedFiles, GoOnWhereTheyWereLastAlsoWhereThatWasAmongOthers) {
    auto mpv = start({"season/1.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 40, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 40, 60));
    for (const char* next : {"long.mkv", "season"}) EXPECT_EQ(player.run({next}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "2 1.mkv"));
    mpv.command({"seek", 80, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 82, 100));
    mpv.command({"playlist-next"});
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "2.mkv"));
    EXPECT_EQ(player.run({"season/1.mkv"}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "1 1.mkv"));
    EXPECT_TRUE(plays_within(mpv, 80, 110));

    EXPECT_EQ(player.run({"long.mkv"}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "long.mkv"));
    EXPECT_EQ(player.run({"season/1.mkv", "season/2.mkv"}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "2 1.mkv"));
    EXPECT_TRUE(plays_within(mpv, 80, 119));
}

TEST_F(OpenedFiles, HaveTheSubtitlesThatFollowThemWhileASlowDiskClosesTheLastFilm) {
    player.write("data/mpv-home/scripts/slow.lua", R"(
        mp.add_hook("on_unload", 50, function(hook)
            hook:defer()
            mp.add_timeout(1, function() hook:cont() end)
        end))");
    auto mpv = start({"season/2.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    for (const char* next : {"long.mkv", "c.srt"}) EXPECT_EQ(player.run({next}).exit_code, 0);
    EXPECT_TRUE(says(mpv, "${?time-pos:${filename} ${track-list/2/title}}", "long.mkv c.srt"));
}

TEST_F(OpenedFiles, GoOnIfTheyAreOpenedAgainWhileTheyPlay) {
    auto mpv = start({"season"});
    ASSERT_TRUE(says(mpv, "${playlist-count} ${filename}", "2 1.mkv"));
    mpv.command({"playlist-next"});
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "2.mkv"));
    EXPECT_EQ(player.run({"season"}).exit_code, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_TRUE(says(mpv, "${filename}", "2.mkv"));

    // Also where something else was to be opened in between, and was not.
    player.write("broken.torrent", "");
    EXPECT_EQ(player.run({"broken.torrent"}).exit_code, 0);
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains("The torrent is not played"); }));
    EXPECT_EQ(player.run({"season"}).exit_code, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_TRUE(says(mpv, "${filename}", "2.mkv"));

    // One without a length, of which mpv knows as much as it has read.
    test::run_ffmpeg(
        {"-i", player.folder / "long.mkv", "-c", "copy", "-live", "1", player.folder / "live.mkv"});
    EXPECT_EQ(player.run({"live.mkv"}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "live.mkv"));
    ASSERT_TRUE(plays_within(mpv, 3, 60));
    mpv.set("pause", true);
    EXPECT_EQ(player.run({"live.mkv"}).exit_code, 0);
    ASSERT_TRUE(plays_within(mpv, 0, 60));
    EXPECT_GE(mpv.number("time-pos"), 3);
}

TEST_F(OpenedFiles, OfASeriesGoOnWithTheEpisodeWhoseDiskWasPulled) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=320x180:r=5:d=300", "-c:v", "mpeg4", "-q:v", "2",
                      player.folder / "season/2.mkv"});
    const std::string whole = player.text_of("season/2.mkv");
    auto mpv = start({"season"});
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "1.mkv"));
    mpv.command({"playlist-next"});
    ASSERT_TRUE(says(mpv, "${?time-pos:${filename}}", "2.mkv"));
    mpv.command({"seek", 100, "absolute"});
    ASSERT_TRUE(plays_within(mpv, 102, 110));
    std::filesystem::resize_file(player.folder / "season/2.mkv", 0);
    std::filesystem::resize_file(player.folder / "season/2.mkv", whole.size());
    ASSERT_TRUE(eventually([&] { return player.text_of("errors").contains("2.mkv breaks off: its disk"); }));
    player.write("season/2.mkv", whole);
    EXPECT_EQ(player.run({"season"}).exit_code, 0);
    EXPECT_TRUE(plays_within(mpv, 100, 130));
    EXPECT_TRUE(says(mpv, "${filename}", "2.mkv"));
}

TEST_F(OpenedFiles, AreNamedWhereTheirFolderHasGone) {
    auto mpv = start({"season"});
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "2 1.mkv"));
    std::filesystem::rename(player.folder / "season", player.folder / "season 1");
    mpv.command({"playlist-next"});
    EXPECT_TRUE(
        eventually([&] { return player.text_of("errors").contains("/season/2.mkv is not played: "); }));
}

TEST_F(OpenedFiles, KeepThePlaceInTheFilmBeforeThemWhereTheViewerWantsItKept) {
    player.write("data/config/mpv.conf", "save-position-on-quit=yes\n");
    auto mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    EXPECT_EQ(player.run({"season/1.mkv", "season/2.mkv"}).exit_code, 0);
    ASSERT_TRUE(says(mpv, "${playlist-count} ${?time-pos:${filename}}", "2 1.mkv"));
    quit_with_capital_q();
    mpv = start({"long.mkv"});
    EXPECT_TRUE(plays_within(mpv, 60, 110));
}

}  // namespace
}  // namespace qv
