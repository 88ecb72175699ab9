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

// Films whose tracks have languages, also in files beside them.
class LanguagesOfFilms : public test::Playback {
protected:
    void SetUp() override {
        Playback::SetUp();
        player.write("lines.srt", "1\n00:00:00,000 --> 00:01:00,000\nA line\n");
        test::make_film(player.folder / "plain.mkv", "60");
    }

    // With sound in the languages of `sound`, subtitles of its own in those of `inside`, each of which may be
    // "=default", and others beside it, such as "de.srt".
    void make_film(const std::string& name, const std::string& sound, const std::string& inside,
                   const std::string& beside) const {
        test::shell("cd " + player.folder.native() + "; name=" + name + " sound='" + sound + "' inside='" +
                    inside + "' beside='" + beside + R"('
            set -- -map 0:v
            n=0; for language in $sound; do
                set -- "$@" -map 0:a -metadata:s:a:$n language=$language; n=$((n + 1)); done
            n=0; for track in $inside; do
                default=0; case $track in *=default) default=default;; esac
                set -- "$@" -map 1 -metadata:s:s:$n language=${track%=*} -disposition:s:$n $default
                n=$((n + 1)); done
            ffmpeg -v error -i plain.mkv -i lines.srt "$@" -c:v copy -c:a copy -c:s srt $name.mkv
            for file in $beside; do cp lines.srt $name.$file; done)");
    }

    static void plays(test::MpvRemote& mpv, const std::string& film) {
        const auto has_begun = [&] {
            return mpv.command({"expand-text", "${?time-pos:${filename}}"}) == Json(film + ".mkv");
        };
        ASSERT_TRUE(test::eventually(has_begun)) << film;
    }
    static std::string sound(test::MpvRemote& mpv) {
        return mpv.command({"expand-text", "${current-tracks/audio/lang:none}"}).text();
    }
    static std::string subtitles(test::MpvRemote& mpv) {
        return mpv.command({"expand-text", "${current-tracks/sub/title:${current-tracks/sub/lang:none}}"})
            .text();
    }
};

TEST_F(LanguagesOfFilms, StayThroughASeriesAlsoWhereAnEpisodeLacksThemOrHasMore) {
    struct Episode {
        const char* name;
        const char* sound;
        const char* inside;
        const char* beside;
        const char* plays;
        const char* shows;
        bool ends_evening = false;
    };
    constexpr Episode episodes[] = {
        {"1", "ger eng", "", "de.srt en.srt", "eng", "1.en.srt"},
        {"2", "ger fre eng", "", "cs.srt de.srt en.srt", "eng", "2.en.srt", true},
        {"3", "ger", "", "de.srt", "ger", "3.de.srt"},
        {"4", "ger eng", "eng", "cs.srt en.srt", "eng", "4.en.srt"},
    };
    for (const Episode& episode : episodes)
        make_film(episode.name, episode.sound, episode.inside, episode.beside);
    auto mpv = start({"1.mkv"});
    plays(mpv, "1");
    mpv.set("aid", 2);
    mpv.set("sid", 2);
    for (const Episode& episode : episodes) {
        if (&episode != episodes) mpv.command({"loadfile", std::string(episode.name) + ".mkv"});
        plays(mpv, episode.name);
        EXPECT_EQ(sound(mpv), episode.plays) << episode.name;
        EXPECT_EQ(subtitles(mpv), episode.shows) << episode.name;
        if (!episode.ends_evening) continue;
        quit_with_capital_q();
        mpv = start({std::string(episode.name) + ".mkv"});
        plays(mpv, episode.name);
    }
}

TEST_F(LanguagesOfFilms, AreThereOnAnotherEveningThoughTheirNumbersHaveChanged) {
    make_film("film", "ger", "", "en.srt");
    auto mpv = start({"film.mkv"});
    plays(mpv, "film");
    std::filesystem::copy(player.folder / "lines.srt", player.folder / "film.de.srt");
    mpv.command({"sub-add", "film.de.srt"});
    ASSERT_EQ(mpv.property("sid"), Json(2));
    quit_with_capital_q();
    mpv = start({"film.mkv"});
    plays(mpv, "film");
    EXPECT_EQ(subtitles(mpv), "film.de.srt");

    mpv.set("sid", 2);
    quit_with_capital_q();
    test::shell("sed -i /^oset-metadata/d " + (player.folder / "data/mpv-home/watch_later/*").native());
    mpv = start({"film.mkv"});
    plays(mpv, "film");
    EXPECT_EQ(subtitles(mpv), "film.en.srt") << "kept by an older version, with the number alone";
}

TEST_F(LanguagesOfFilms, StayOffOnAnotherEveningAlsoBehindAFilmWithoutSubtitles) {
    make_film("1", "ger", "eng=default", "");
    make_film("2", "ger", "", "");
    auto mpv = start({"1.mkv"});
    plays(mpv, "1");
    mpv.set("sid", "no");
    mpv.command({"loadfile", "2.mkv"});
    plays(mpv, "2");
    quit_with_capital_q();
    mpv = start({"2.mkv"});
    plays(mpv, "2");
    mpv.command({"loadfile", "1.mkv"});
    plays(mpv, "1");
    EXPECT_EQ(subtitles(mpv), "none");
}

TEST_F(LanguagesOfFilms, StayBehindAFilmThatFoundNoSoundOutput) {
    for (const char* film : {"1", "2", "3"}) make_film(film, "ger eng", "", "");
    player.write("data/config/mpv.conf",
                 "pause\naudio-fallback-to-null=no\ngapless-audio=no\n");  // for each track an output
    const std::filesystem::path output = player.folder / "output/sound.wav";
    std::filesystem::create_directory(output.parent_path());
    auto mpv = start({"1.mkv"}, "pcm;ao-pcm-file=" + output.native());
    const auto is_open = [&] { return std::filesystem::exists(output); };
    ASSERT_TRUE(test::eventually(is_open));
    std::filesystem::remove(output);
    mpv.set("aid", 2);
    ASSERT_TRUE(test::eventually(is_open));
    std::filesystem::remove_all(output.parent_path());
    mpv.command({"loadfile", "2.mkv"});
    plays(mpv, "2");
    EXPECT_TRUE(test::eventually([&] { return sound(mpv) == "none"; }));
    std::filesystem::create_directory(output.parent_path());
    mpv.command({"loadfile", "3.mkv"});
    plays(mpv, "3");
    EXPECT_EQ(sound(mpv), "eng");
}

TEST_F(LanguagesOfFilms, AreChosenAmongFilesWithRegionsAsAmongOthers) {
    struct Case {
        const char* inside;
        const char* beside;
        const char* preferred;
        const char* shows;
    };
    constexpr Case cases[] = {
        {"eng", "pt-BR.srt", "", "pt-BR.srt"},
        {"eng=default", "zh-CN.srt", "", "zh-CN.srt"},
        {"eng", "en-US.vtt", "", "en-US.vtt"},
        {"", "en.srt pt-BR.srt", "slang=pt-BR,pt,de,en", "pt-BR.srt"},
        {"", "en.srt pt-BR.srt zh-CN.srt", "slang=zh,en", "zh-CN.srt"},
        {"", "en.srt pt-BR.srt", "slang=en,pt", "en.srt"},
        {"", "en.srt pt-BR.srt", "", "en.srt"},
        {"eng=default", "pt-BR.srt", "sid=no", "none"},
        {"eng=default", "pt-BR.srt", "sub-auto=no", "eng"},
    };
    for (int i = 0; const Case& film : cases) {
        const std::string name = std::to_string(++i);
        SCOPED_TRACE(name);
        make_film(name, "ger", film.inside, film.beside);
        player.write("data/config/mpv.conf", film.preferred);
        auto mpv = start({name + ".mkv"});
        plays(mpv, name);
        const std::string shown = subtitles(mpv);
        EXPECT_EQ(shown.starts_with(name + ".") ? shown.substr(name.size() + 1) : shown, film.shows);
        mpv.command({"quit"});
        running->process.wait();
    }
}

}  // namespace
}  // namespace qv::app
