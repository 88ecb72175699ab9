#include "src/home/logs/log_masking.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

namespace qv::home {
namespace {

bool is_private(std::string_view source, platform::Links) {
    return source.starts_with("/secret/") || source.starts_with("https://secret.example/");
}

TEST(LogMasking, HidesWhatMpvLogsOfPrivateFilms) {
    const std::string log =
        "[   0.1][v][cplayer] Done loading scripts.\n"
        "[   0.2][d][cplayer] Run command: loadfile, args=[url=\"/secret/Night.mkv\", flags=\"replace\"]\n"
        "[   0.3][v][cplayer] Running hook: ytdl_hook/on_load\n"
        "[   0.4][v][file] Opening /secret/Night.mkv\n"
        "[   0.5][i][display-tags]  Title: A Night\n"
        "Night\n"
        "\n"
        "[   0.6][v][cplayer] finished playback, success (reason 0)\n"
        "[   0.7][v][file] Opening /open/Day.mkv\n"
        "[   0.8][i][display-tags]  Title: A Day\n"
        "[   0.9][v][cplayer] 16/9, and/or\n"
        "[   1.0][d][ffmpeg] Opening 'https://secret.example/Night.srt' for reading\n"
        "[   1.1][i][cplayer]  (+) Subs  --sid=1 'Night.srt'";
    std::string hidden =
        "[   0.1][v][cplayer] Done loading scripts.\n"
        "[   0.2][d][cplayer] Run command: loadfile, args=[url=\"************************************\n"
        "[   0.3][v][cplayer] Running hook: ytdl_hook/on_load\n"
        "[   0.4][v][file] Opening******************\n"
        "[   0.5][i][display-tags] ***************\n"
        "*****\n"
        "\n"
        "[   0.6][v][cplayer] finished playback, success (reason 0)\n"
        "[   0.7][v][file] Opening /open/Day.mkv\n"
        "[   0.8][i][display-tags]  Title: A Day\n"
        "[   0.9][v][cplayer] 16/9, and/or\n"
        "[   1.0][d][ffmpeg] Opening***********************************************\n"
        "[   1.1][i][cplayer] ******************************";
    std::vector<ByteRange> found;
    PrivateFilmFinder(is_private).find(log, found);
    std::string masked = log;
    mask(masked, found);
    EXPECT_EQ(masked, hidden);

    // A film that was masked while it played is still private afterwards. One whose address is masked is not.
    const std::string address = "[1][v][ffmpeg] Opening '*****\n[1][v][lavf] Title: A Day";
    found.clear();
    PrivateFilmFinder(is_private).find(address, found);
    EXPECT_TRUE(found.empty());
    const std::string more = "\n[   1.2][i][display-tags]  Title: A Night";
    found.clear();
    PrivateFilmFinder(is_private).find(hidden + more, found);
    hidden += more;
    mask(hidden, found);
    EXPECT_TRUE(hidden.ends_with("[display-tags] ***************"));
}

TEST(LogMasking, HidesWhatYtdlpTellsBeforeAPrivateFilmOpens) {
    const auto masked = [](std::string log) {
        std::vector<ByteRange> found;
        PrivateFilmFinder(is_private).find(log, found);
        mask(log, found);
        return log;
    };
    const std::string hidden = masked(
        "[1][v][ytdl_hook] full hook\n"
        "[1][d][ytdl_hook] Running: yt-dlp -- https://secret.example/watch\n"
        "[2][d][cplayer] Set property: file-local-options/force-media-title=\"A Night\"\n");
    EXPECT_TRUE(hidden.starts_with("[1][v][ytdl_hook] full hook\n[1][d][ytdl_hook] ***")) << hidden;
    EXPECT_FALSE(hidden.contains("Night")) << hidden;
    // mpv may write on behind what has been masked.
    const std::string later =
        "[3][v][ytdl_hook] format selection: Night\n"
        "[4][v][cplayer] finished playback, success (reason 0)\n"
        "[5][d][ytdl_hook] Running: yt-dlp -- https://site/watch\n"
        "[6][d][cplayer] Set property: file-local-options/force-media-title=\"A Day\"\n";
    const std::string again = masked(hidden + later);
    EXPECT_FALSE(again.contains("Night")) << again;
    EXPECT_TRUE(again.ends_with(later.substr(later.find("[4]")))) << again;
}

TEST(LogMasking, ReadsTheArgumentsOfCommandsAsMpvWritesThem) {
    const std::string log =
        R"([1][d][cplayer] Run command: loadfile, args=[url="/open/A \"Night\"\\.mkv", options=""])";
    std::vector<ByteRange> found;
    PrivateFilmFinder([](std::string_view source, platform::Links) {
        return source == R"(/open/A "Night"\.mkv)";
    }).find(log, found);
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found[0].begin, log.find("/open"));
}

TEST(LogMasking, JudgesRelativeNamesAsWholePaths) {
    const std::string log =
        "[1][d][cplayer] Run command: loadfile, args=[url=\"magnet:?dn=Night\", options=\"\"]\n"
        "[2][d][cplayer] Run command: loadfile, args=[url=\"Night.mkv\", options=\"\"]\n"
        "[3][v][playlist_parser] Parsing playlist file file:a/Night.m3u...";
    std::vector<ByteRange> found;
    PrivateFilmFinder([](std::string_view source, platform::Links) {
        return source == "magnet:?dn=Night" || source == std::filesystem::current_path() / "Night.mkv" ||
               source == "file:a/Night.m3u";
    }).find(log, found);
    ASSERT_EQ(found.size(), 3U);
    EXPECT_EQ(found[0].begin, log.find("magnet:"));
    EXPECT_EQ(found[1].begin, log.find("Night.mkv"));
}

TEST(LogMasking, JudgesALongLineInLinearTime) {
    std::string line = "[1][i][display-tags]  Comment:";
    while (line.size() < 100'000) line += " /";
    const std::size_t film = line.size() + 1;
    line += " /secret/Night.mkv";
    static std::size_t judged;
    static std::size_t followed;
    judged = followed = 0;
    std::vector<ByteRange> found;
    PrivateFilmFinder([](std::string_view source, platform::Links links) {
        judged += source.size();
        followed += links == platform::Links::follow ? 1 : 0;
        return is_private(source, links);
    }).find(line, found);
    EXPECT_LT(judged, 10 * line.size());
    EXPECT_LT(followed, 1000U);  // each asks the disk
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found[0].begin, film);
}

TEST(LogMasking, TakesNoTagForTheWordsOfThePlayer) {
    std::string log =
        "[1][i][display-tags] Opening*\n"
        "[1][v][lavf] A Day\n"
        "[2][v][file] Opening /secret/a.mkv\n"
        "[3][i][display-tags] finished playback\n"
        "[3][i][cplayer] finished playback, in the second line of a track's title\n"
        "[3][v][lavf] A Night\n";
    std::vector<ByteRange> found;
    PrivateFilmFinder(is_private).find(log, found);
    mask(log, found);
    EXPECT_TRUE(log.contains("A Day")) << log;
    EXPECT_FALSE(log.contains("A Night")) << log;
}

}  // namespace
}  // namespace qv::home
