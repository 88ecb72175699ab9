// The languages in which a series and other films play, in the real program.
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <tuple>

#include "tests/app/playback_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/shell.h"

namespace qv::app {
namespace {

// A series with two languages and two subtitles, of which the third episode has one more; and other films.
class KeptTracks : public test::Playback {
protected:
    void SetUp() override {
        Playback::SetUp();
        player.write("lines.srt", "1\n00:00:00,000 --> 00:01:00,000\nA line\n");
        test::make_film(player.folder / "plain.mkv", "60");
        test::shell("cd " + player.folder.native() + R"(
            ffmpeg -v error -i plain.mkv -i lines.srt -map 0:v -map 0:a -map 0:a -map 1 -map 1 \
                -c:v copy -c:a copy -disposition:s:0 default 1.mkv
            cp 1.mkv 2.mkv
            ffmpeg -v error -i 1.mkv -i lines.srt -map 0 -map 1 -c copy -c:s srt 3.mkv
            mkdir next && cp 1.mkv next/4.mkv
            ffmpeg -v error -i plain.mkv -i lines.srt -map 0:v -map 0:a -map 1 -c:v copy -c:a copy \
                -disposition:s:0 default other.mkv
            ffmpeg -v error -i plain.mkv -vn song.flac)");
    }

    // `source` may be its folder.
    static void play(test::MpvRemote& mpv, const std::string& film, const std::string& source) {
        mpv.command({"loadfile", source});
        plays(mpv, film);
    }
    static void play(test::MpvRemote& mpv, const std::string& film) { play(mpv, film, film); }
    static void plays(test::MpvRemote& mpv, const std::string& film) {
        const auto has_begun = [&] {
            return mpv.command({"expand-text", "${?time-pos:${filename}}"}) == Json(film);
        };
        ASSERT_TRUE(test::eventually(has_begun)) << film;
    }
};

TEST_F(KeptTracks, HoldForTheSeriesOnAnotherEveningAndNotForOtherFilms) {
    {
        test::MpvRemote mpv = start({"1.mkv"});
        plays(mpv, "1.mkv");
        mpv.set("aid", 2);
        mpv.set("sid", 2);
        quit_with_capital_q();
    }
    test::MpvRemote mpv = start({"1.mkv"});
    plays(mpv, "1.mkv");
    EXPECT_EQ(mpv.property("aid"), Json(2));
    EXPECT_EQ(mpv.property("sid"), Json(2));
    for (const auto& [film, source, sound, subtitles] :
         {std::tuple("2.mkv", "2.mkv", Json(2), Json(2)), std::tuple("3.mkv", "3.mkv", Json(2), Json(2)),
          std::tuple("4.mkv", "next", Json(2), Json(2)),
          std::tuple("other.mkv", "other.mkv", Json(1), Json(1)),
          std::tuple("2.mkv", "2.mkv", Json(1), Json(1)),
          std::tuple("song.flac", "song.flac", Json(1), Json(false))}) {
        SCOPED_TRACE(film);
        play(mpv, film, source);
        EXPECT_EQ(mpv.property("aid"), sound);
        EXPECT_EQ(mpv.property("sid"), subtitles);
    }
}

TEST_F(KeptTracks, AreForgottenWhereTheyHaveGoneAndOffForTheirFilmAlone) {
    test::MpvRemote mpv = start({"other.mkv"});
    plays(mpv, "other.mkv");
    mpv.command({"sub-add", "lines.srt"});
    ASSERT_EQ(mpv.property("sid"), Json(2));
    quit_with_capital_q();
    mpv = start({"other.mkv"});
    plays(mpv, "other.mkv");
    EXPECT_EQ(mpv.property("sid"), Json(1)) << "the added subtitles are no longer there";

    play(mpv, "1.mkv");
    mpv.set("aid", 2);
    mpv.set("vid", "no");
    quit_with_capital_q();
    mpv = start({"other.mkv"});
    plays(mpv, "other.mkv");
    mpv.set("sid", "no");
    mpv.set("sid", 1);
    play(mpv, "1.mkv");
    EXPECT_EQ(mpv.property("aid"), Json(2)) << "mpv forgets it behind a choice among other tracks";
    quit_with_capital_q();

    // Its place is taken up, but not the film.
    std::filesystem::remove(player.folder / "1.mkv");
    mpv = start({"1.mkv", "other.mkv"});
    plays(mpv, "other.mkv");
    EXPECT_EQ(mpv.property("vid"), Json(1)) << "the picture was off in the film before";
}

TEST_F(KeptTracks, AreTheViewersAlsoWhereTheConfigurationNamesOthers) {
    for (const auto& [choice, chosen] : {std::tuple("1", Json("no")), std::tuple("no", Json(2))}) {
        SCOPED_TRACE(choice);
        player.write("data/config/mpv.conf", "sid=" + std::string(choice) + "\n");
        test::MpvRemote mpv = start({"1.mkv"});
        plays(mpv, "1.mkv");
        mpv.set("sid", chosen);
        play(mpv, "4.mkv", "next");
        EXPECT_EQ(mpv.property("sid"), chosen == Json(2) ? Json(2) : Json(false));
        mpv.command({"quit"});
        running->process.wait();
    }
}

}  // namespace
}  // namespace qv::app
