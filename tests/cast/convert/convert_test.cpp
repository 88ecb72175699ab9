#include <fmt/format.h>
#include <gmock/gmock.h>

#include "src/cast/convert/conversion_plan.h"
#include "src/cast/convert/copy_names.h"
#include "src/cast/convert/hls_playlists.h"
#include "src/cast/convert/plain_subtitles.h"
#include "src/cast/convert/prepare_arguments.h"
#include "src/media/ffmpeg/subtitle_encoding.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::cast {
namespace {

using testing::EndsWith;

std::string line(const Result<FfmpegArguments>& arguments) {
    return arguments ? fmt::to_string(fmt::join(*arguments, " ")) : arguments.error().message();
}

TEST(PrepareArguments, AreThoseOfEachKindOfCopy) {
    EXPECT_EQ(
        line(copy_arguments({"/f", 2, true, 8, true})),
        "-y -hide_banner -loglevel error -nostats -progress pipe:1 -i /f -map 0:v:0 -map 0:a:2 -c:v copy "
        "-tag:v hvc1 -c:a eac3 -b:a 640k -ac 6 -movflags +faststart -f mp4");
    const auto sound = [](SoundOut out) {
        return line(copy_arguments({.path = "/f", .audio_index = -1, .sound = out}));
    };
    EXPECT_THAT(sound({"ogg", "copy"}), EndsWith("-i /f -map 0:a:0 -vn -sn -dn -c:a copy -f ogg"));
    EXPECT_THAT(sound({"m4a", "aac", 6}),
                testing::ContainsRegex("-c:a aac -b:a 448k -af aformat=.* .faststart -f mp4$"));
    EXPECT_EQ(sound({"m4a", "flac"}), "no flac sound copy in .m4a");
    EXPECT_EQ(sound({"../x", "copy"}), "no sound copy in .../x");

    const TracksArgs tracks{"/f",
                            {{.index = 1, .lang = "de", .transcode = true, .channels = 8}},
                            {{"/s.srt", 0, "en", ""}, {"/f", 1}}};
    EXPECT_THAT(
        line(tracks_arguments(tracks)),
        EndsWith("-i /f -f srt -i /s.srt -map 0:v:0 -map 0:a:1 -map 1:s:0 -map 0:s:1 -c:v copy -c:a:0 eac3 "
                 "-b:a:0 640k -ac:a:0 6 -c:s mov_text -metadata:s:s:0 language=eng -disposition:a 0 "
                 "-disposition:a:0 default -disposition:s 0 -movflags +faststart -f mp4"));
    EXPECT_THAT(
        line(cast_hls_arguments({.path = "/f", .fmp4 = true}, {}, "/5")),
        EndsWith(fmt::format(
            "-map 0:a:0? -c:v copy -c:a aac -b:a 192k -af {} -ac 2 -f hls -hls_time 4 -hls_playlist_type vod "
            "-hls_flags independent_segments -tag:v hvc1 -hls_segment_type fmp4 -hls_segment_options "
            "movflags=+skip_sidx -hls_fmp4_init_filename init.mp4 -hls_segment_filename /5/seg%05d.m4s "
            "/5/index.m3u8",
            media::joined_sound_filter)));
}

// ffmpeg would leave out each line that is not UTF-8, and call that a success.
TEST(PrepareArguments, NameTheEncodingOfOlderSubtitleFiles) {
    const test::TemporaryFolder folder;
    const std::string modern = folder.path() / "modern.srt", older = folder.path() / "older.srt";
    ASSERT_TRUE(platform::create_file(modern, "Déjà vu"));
    // "①こんにちは、こちらへどうぞ。": what ffmpeg knows as "Shift_JIS" lacks the first character.
    ASSERT_TRUE(platform::create_file(older,
                                      "\x87\x40\x82\xb1\x82\xf1\x82\xc9\x82\xbf\x82\xcd\x81\x41\x82\xb1\x82"
                                      "\xbf\x82\xe7\x82\xd6\x82\xc7\x82\xa4\x82\xbc\x81\x42"));
    EXPECT_EQ(line(media::subtitle_encoding_arguments(modern)), "");
    EXPECT_EQ(line(media::subtitle_encoding_arguments(older)), "-sub_charenc CP932");
}

TEST(PrepareArguments, FallBackToWhatFfmpegCanWrite) {
    const auto chosen = [](SoundOut wanted, media::FfmpegCapabilities can) {
        const SoundOut out = choose_prepare_codecs(std::move(wanted), can);
        return out.ext + " " + out.codec;
    };
    EXPECT_EQ(chosen({"flac", "flac"}, {{"flac"}, {"flac"}}), "flac flac");
    EXPECT_EQ(chosen({"flac", "copy"}, {{}, {"mp4"}}), "m4a copy");
    EXPECT_EQ(chosen({"m4a", "alac"}, {{}, {"mp4"}}), "m4a aac");
}

// The digests were worked out apart from this code.
TEST(CopyNames, StayAsTheyAreStored) {
    const platform::FileInfo source{.size = 1000,
                                    .modified = std::chrono::system_clock::from_time_t(1700000000)};
    EXPECT_EQ(prepared_copy_cache_name({"/f", 1, true}, source), "841e3f9624df630d.mp4");
    EXPECT_EQ(
        prepared_copy_cache_name(
            {.path = "/f", .audio_index = 1, .transcode_audio = true, .sound = SoundOut{"m4a", "aac", 6}},
            source),
        "sbacc4fda165c998.m4a");
    EXPECT_EQ(tracks_copy_cache_name({"/f", {{.index = 1, .lang = "de", .channels = 2}}}, source),
              "tee3b76f6bbbfb99.mp4");
}

std::string plain(std::string_view subrip) { return plain_subrip(subrip).value(); }

TEST(PlainSubtitles, LoseNoLineOverOddTimesOrArrows) {
    EXPECT_EQ(plain(R"(1
00:00:01,000 --> 00:00:00,000
Without an end

2
00:00:04,000 --> 00:00:06,000
A --> B
now

3
00:00:08,000 --> 1193:02:53,000
The last one)"),
              R"(1
00:00:01,000 --> 00:00:04,000
Without an end

2
00:00:04,000 --> 00:00:06,000
A -- > B
now

3
00:00:08,000 --> 00:00:18,000
The last one

)");
    // Letters of a sign do not hide what is spoken.
    std::string sign = "1\n00:00:01,000 --> 00:00:09,000\nI must tell you something.\n\n";
    for (char letter = 'a'; letter <= 'z'; ++letter)
        sign += fmt::format("2\n00:00:0{},000 --> 00:00:09,000\n{}\n\n", letter < 'n' ? 2 : 3, letter);
    const std::string shown = plain(sign);
    EXPECT_THAT(shown.substr(shown.rfind("-->")), testing::HasSubstr("I must tell you something."));
}

TEST(PlainSubtitles, ShowAllLinesOfATimeAsTheWindowDoes) {
    EXPECT_EQ(plain(R"(1
00:00:10,000 --> 00:00:12,000
Second

1
00:00:02,000 --> 00:00:07,000
Two
lines

2
00:00:03,000 --> 00:00:04,000
STATION
3
00:00:04,000 --> 00:00:05,000
STATION

4
00:00:11,900 --> 00:00:13,000
Third
)"),
              R"(1
00:00:02,000 --> 00:00:03,000
Two
lines

2
00:00:03,000 --> 00:00:05,000
STATION
Two
lines

3
00:00:05,000 --> 00:00:07,000
Two
lines

4
00:00:10,000 --> 00:00:11,900
Second

5
00:00:11,900 --> 00:00:13,000
Third

)");
}

TEST(PlainSubtitles, HoldNoMarkupThatTelevisionsPrint) {
    const auto text_of = [](const std::string& text) {
        const std::string written = plain("1\n00:00:01,000 --> 00:00:02,000\n" + text);
        return written.empty() ? written : written.substr(32, written.size() - 34);
    };
    EXPECT_EQ(text_of(R"(<font face="A" size="47"><b>{\an8}At <I>the</I>\htop</b></font>)"),
              "<b>At <i>the</i> top</b>");
    EXPECT_EQ(text_of("<i>\n{\\an8}\nI <3 <u>you</u>\n2\n</i>"), "<i>I <3 you\n2</i>");
    EXPECT_EQ(text_of("{Sighs} <Train> {\\ <font"), "{Sighs} <Train> {\\ <font");
    for (const char* nothing : {"<b>{\\an7}m -0.5 0 l 100 0 b 1 2 3 4 5 6</b>", "<i> </i>"})
        EXPECT_EQ(text_of(nothing), "");
}

TEST(MasterPlaylist, TakesNoLinesFromTags) {
    const HlsPlan plan{
        .audio = {{.lang = "en\"\nhttp://evil/", .title = "Say \"hi\"\r\n#EXT"}, {.title = " "}},
        .subs = {{.lang = "de"}},
        .width = 4,
        .height = 2,
        .frame_rate = 24,
        .range = "SDR"};
    EXPECT_EQ(write_hls_master_playlist(plan, 9), R"(#EXTM3U
#EXT-X-VERSION:7
#EXT-X-INDEPENDENT-SEGMENTS
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="aud",NAME="Say 'hi'#EXT",LANGUAGE="en'http://evil/",DEFAULT=YES,AUTOSELECT=YES,URI="a0.m3u8"
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="aud",NAME="Audio 2",DEFAULT=NO,AUTOSELECT=YES,URI="a1.m3u8"
#EXT-X-MEDIA:TYPE=SUBTITLES,GROUP-ID="sub",NAME="de",LANGUAGE="de",DEFAULT=NO,AUTOSELECT=YES,FORCED=NO,URI="s0.m3u8"
#EXT-X-STREAM-INF:BANDWIDTH=9,RESOLUTION=4x2,FRAME-RATE=24.000,AUDIO="aud",SUBTITLES="sub"
video.m3u8
)");
    EXPECT_THAT(write_hls_master_playlist({.audio = {{.title = "Secret"}}, .hidden = true}, 9),
                testing::HasSubstr("NAME=\"Audio 1\""));
}

TEST(ConversionPlan, FollowsTheSource) {
    const media::SourceProbe film{"ac3", 6, 0, 120, 100.02, 1920, 1080};
    const ConversionPlan hls = plan_conversion({"/f", ConvertTarget::hls, 1e9}, film).value();
    EXPECT_EQ(
        write_json(to_json(hls.status)),
        R"({"path":"/f","encoder":"","target":"hls","start":96.0,"duration":100.02,"width":1920,"height":1080,"bitrate":12000,"audio":"aac"})");
    const auto& job = hls.settings;
    EXPECT_EQ(std::tuple(job.segment_count, job.frame_step, job.gop, job.h264_level, job.audio.downmix),
              std::tuple(25, 2, 240, "4.2", true));
    EXPECT_THAT(conversion_playlist(25, 100.02),
                EndsWith("#EXTINF:4.000,\nseg00023.ts\n#EXTINF:4.020,\nseg00024.ts\n#EXT-X-ENDLIST\n"));

    EXPECT_EQ(plan_conversion({"/f", ConvertTarget::ts, 0.9}, film)->status.audio, "copy");
    EXPECT_EQ(plan_conversion({"/f", ConvertTarget::ts, 7.9}, film)->status.audio, "ac3");
    const std::pair<media::SourceProbe, std::string> refusals[] = {
        {{.duration = 9, .width = 1082, .height = 1082}, "too_large"},
        {{.duration = 9, .bit_depth = 10}, "hdr"},
        {{.duration = 0.4}, "no_duration"},
        {{.duration = 1e15}, "no_duration"}};
    for (const auto& [source, reason] : refusals)
        EXPECT_EQ(test::failure_of(plan_conversion({}, source)), reason);
}

}  // namespace
}  // namespace qv::cast
