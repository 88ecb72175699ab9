#include "src/media/credits/credits.h"

#include "src/media/credits/dark_run.h"
#include "tests/media/media_fixture.h"
#include "tests/support/episode.h"

namespace qv::media {
namespace {

using namespace std::string_view_literals;
using Cues = std::vector<SubtitleCue>;

TEST(SubtitleCues, AreReadFromEveryFormat) {
    const std::vector<std::pair<std::string_view, Cues>> cases{
        {"\xef\xbb\xbf"
         "1\r\n00:01:02,500 --> 01:00:00,000\r\n<i>Hello</i>\r\n\r\n2\r\n0:01 --> 0:02\r\n[music]",
         {{62.5, 3600}}},
        {"WEBVTT\n\n00:01.000 --> 00:04.000 align:start\n{\\an8}Hi\n0:05 --> 0:06\n5\n0:07 -->\nlost",
         {{1, 4}, {5, 6}}},
        {"Dialogue: 0,0:00:01.00,0:00:02.50,S,,0,0,0,,(a),b\nDialogue: 0,0:03,0:04,text\nComment: "
         "0,0:05,0:06,,,,,,,x",
         {{1, 2.5}}},
        {"0:01 --> 0:02\n♪ la la ♪\n\n0:03 --> 0:04\n-\\N...\n\n12.5 --> 0:20\nwords\n\n0:05 --> "
         "0:06\n\xff)こ",
         {{5, 6}}},
        {"\xfe\xff\0"
         "0\0:\0"
         "1\0-\0-\0>\0"
         "0\0:\0"
         "2\0\n\0x"sv,
         {{1, 2}}},
        {"\xff\xfe", {}}};
    for (const auto& [content, cues] : cases) EXPECT_EQ(parse_subtitle_cues(content), cues) << content;
    for (const std::string_view malformed : {"\xff\xfex", "\xff\xfex\xd8", "\xfe\xff\xdcx"})
        EXPECT_FALSE(parse_subtitle_cues(malformed));
    EXPECT_EQ(read_subtitle_cues("https://example.org/a.srt"), Cues());
}

// One character for every three seconds backwards from 999; "#" is dark.
std::vector<DarkSample> samples_of(std::string_view pictures) {
    std::vector<DarkSample> samples;
    for (const char picture : pictures)
        samples.push_back({999 - 3 * static_cast<double>(samples.size()), picture == '#'});
    return samples;
}

TEST(DarkRuns, NeedFifteenSecondsNearTheEnd) {
    const std::vector<std::tuple<std::string_view, std::optional<TimeRange>, bool>> cases{
        {"######...", TimeRange{984, 999}, true},     {"######..", TimeRange{984, 999}, false},
        {"..###..###...", TimeRange{972, 993}, true}, {"##...######", TimeRange{969, 984}, false},
        {"#####...........", std::nullopt, true},     {"................######", std::nullopt, true}};
    for (const auto& [pictures, credits, final] : cases) {
        const DarkRun run = find_dark_run(samples_of(pictures), 1000);
        EXPECT_EQ(run.credits, credits) << pictures;
        EXPECT_EQ(run.final, final) << pictures;
    }
}

TEST(DarkRuns, BeginAfterTheLastDialogue) {
    const std::vector<std::pair<Cues, std::optional<double>>> cases{
        {{{800, 900}, {NAN, 950}, {950, NAN}}, 900},
        {{{898, 905}}, 906},
        {{{940, 945}}, 900},
        {{{950, 955}, {898, 905}}, 906},
        {{{898, 905}, {920, 925}}, 927},
        {{{910, 990}}, std::nullopt},
        {{{910, INFINITY}}, std::nullopt}};
    for (const auto& [cues, start] : cases)
        EXPECT_EQ(start_after_speech({900, 999}, samples_of(std::string(34, '#')), cues), start);
}

class Credits : public MediaFixture {
protected:
    std::optional<TimeRange> find(const CreditsRequest& request) {
        return find_credits_start(media.fingerprints, request, 0).value();
    }
};

TEST_F(Credits, AreDarkPicturesWithoutDialogue) {
    const std::string pictures =
        "color=s=64x48:r=1:d=960,drawbox=w=12:h=8:t=fill:c=white,drawbox=t=fill:c=gray:enable='lt(t,870)'";
    const std::string path = render("a.mkv", pictures, {"-c:v", "mpeg4", "-g", "1"});
    const std::string subtitles =
        write("a.srt",
              "1\n00:14:23,000 --> 00:14:40,000\nBye.\n\n2\n00:14:45,000 --> 00:14:55,000\n<b>[music]</b>\n");
    EXPECT_EQ(find({path, {}, {path, "/none"}}), (TimeRange{872, 960}));
    EXPECT_EQ(find({path, {subtitles}}), (TimeRange{881, 960}));
    EXPECT_EQ(find({path, {subtitles, "/none.srt"}}), std::nullopt);
    for (const auto& [name, codec] :
         {std::pair{"srt.mkv", "srt"}, {"ass.mkv", "ass"}, {"text.mp4", "mov_text"}}) {
        test::run_ffmpeg({"-i", path, "-i",
                          write("b.srt", *platform::read_file(subtitles) +
                                             "\n3\n00:14:56,000 --> 00:14:58,000\n<b>...</b>\n"),
                          "-c:v", "copy", "-c:s", codec, folder / name});
        EXPECT_EQ(find({folder / name}), (TimeRange{881, 960})) << name;
    }
    test::run_ffmpeg({"-i", path, "-c", "copy", "-output_ts_offset", "5", folder / "late.mp4"});
    EXPECT_EQ(find({folder / "late.mp4"}), (TimeRange{877, 965}));  // mpv counts from 0
    const auto in_broadcast = find({render("a.ts", pictures, {"-c:v", "mpeg4", "-g", "10"})});
    EXPECT_NEAR(in_broadcast.value_or(TimeRange()).start, 870, 1e-6);
    EXPECT_EQ(find({film()}), std::nullopt);
}

TEST_F(Credits, BeginWithTheEndingThatANeighbourShares) {
    const auto episode = [&](unsigned seed, double tune_start) {
        return test::Episode(seed, 900)
            .play(9, tune_start, 60)
            .write(folder / (std::to_string(seed) + ".mkv"),
                   {"-f", "lavfi", "-i", "color=gray:s=16x16:r=1:d=900", "-c:v", "mpeg4", "-c:a", "copy"});
    };
    const std::string early = episode(1, 700);
    const std::string late = episode(2, 810);
    EXPECT_NEAR(find({early, {}, {"/none", late}}).value().end, 760, 2);
    const TimeRange credits = find({late, {}, {early}}).value();
    EXPECT_NEAR(credits.start, 810, 2);
    EXPECT_EQ(credits.end, 900);
}

}  // namespace
}  // namespace qv::media
