#include "src/windows/playback/film_tracks.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/text_parsing.h"

namespace qv::windows {
namespace {

// The subtitles of one film: "eng:Songs" is a track with a language and a title, "+de:1.de.srt" a file beside
// the film, and "!eng" has only what is foreign in it.
FilmTracks subtitles(std::string_view film, std::string_view words) {
    JsonArray list;
    for (std::string_view rest = take_word(words); !rest.empty(); rest = take_word(words)) {
        const bool is_external = take_prefix(rest, "+");
        const bool is_forced = take_prefix(rest, "!");
        JsonObject track{
            {"id", list.size() + 1}, {"type", "sub"}, {"external", is_external}, {"forced", is_forced}};
        const std::string_view language = take_until(rest, ':');
        if (language != "-") track.set("lang", language);
        if (!rest.empty()) track.set("title", rest);
        list.emplace_back(std::move(track));
    }
    return read_film_tracks(write_json(list), film);
}

TEST(FilmTracks, AreFoundInAnotherFilmByWhatTheyAre) {
    struct Case {
        const char* chosen_among;
        std::size_t chosen;
        const char* others;
        const char* found;
    };
    constexpr Case cases[] = {
        {"ger eng", 2, "ger fre eng", "3"},
        {"ger eng", 2, "ger fre", "none"},
        {"eng:Full eng:Deaf", 2, "ger:Deaf eng:Deaf eng:Full", "2"},
        {"eng:Full eng:Deaf", 2, "ger:Deaf eng", "2"},
        {"eng:Deaf eng", 2, "eng eng:Deaf", "1"},
        {"eng eng:Comments", 2, "eng eng:Description", "1"},
        {"eng eng", 2, "ger eng eng", "3"},
        {"eng !eng", 2, "eng ger !eng", "3"},
        {"eng !eng", 2, "eng", "none"},
        {"eng +eng:1.eng.srt", 2, "eng ger +eng:2.eng.srt", "3"},
        {"eng +eng:1.eng.srt", 2, "ger eng", "2"},
        {"+en:1.en.srt +en:1.en_(2).srt", 2, "+en:2.en.srt +en:2.en_(1).srt +en:2.en_(2).srt", "3"},
        // The viewer has added it.
        {"+en:1.en.srt +-:1.de.srt", 2, "+de:2.de.srt +en:2.en.srt", "1"},
        {"+-:Lines.srt", 1, "+en:2.en.srt -", "none"},
        // Without languages.
        {"- -", 2, "- - -", "2"},
        {"- -", 2, "-", "none"},
        {"-:Full -:Songs", 2, "-:Full -:Deaf -:Songs", "3"},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(std::string(one.chosen_among) + " | " + one.others);
        const FilmTracks tracks = subtitles("1", one.chosen_among);
        EXPECT_EQ(read_kept_tracks(write_kept_tracks(tracks)), tracks);
        const FilmTracks others = subtitles("2", one.others);
        const FilmTrack* found = find_track(tracks[one.chosen - 1], others);
        EXPECT_EQ(found ? found->number : "none", one.found);
    }
}

TEST(FilmTracks, AreKeptWithoutNamesAndReadWithCare) {
    const std::string kept = write_kept_tracks(subtitles("secret", "+de:secret.de.srt eng:Secret,a=b/c.d"));
    EXPECT_EQ(kept.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789./"), std::string::npos) << kept;
    EXPECT_FALSE(kept.contains("secret")) << kept;
    for (const char* other : {"", "/", "sub.1", "sub.1.0.0.a.b.c"})
        EXPECT_TRUE(read_kept_tracks(other).empty());
}

}  // namespace
}  // namespace qv::windows
