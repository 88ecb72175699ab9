// Conversions and preparations with the real ffmpeg.
#include "src/cast/convert/conversions.h"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <set>

#include "net/runtime.h"
#include "platform/files.h"
#include "src/cast/convert/preparations.h"
#include "src/media/decode/media_input.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::cast {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

struct Converting : testing::Test {
    // Each picture shows its own number: the left half the units of base 25, the right half the rest.
    void make_numbered_film(const std::string& rate, int frames) const {
        test::run_ffmpeg({"-f", "lavfi", "-i",
                          "color=s=32x16:r=" + rate +
                              ",format=yuv420p,geq='20+8*if(lt(X,16),mod(N,25),floor(N/25))':128:128",
                          "-frames:v", std::to_string(frames), "-c:v", "libx264", "-qp", "1", film});
    }

    // Without those that are shown before their predecessor.
    std::set<int> numbers_shown(const fs::path& playlist) const {
        constexpr std::size_t frame_size = 32 * 16 * 3 / 2;
        test::run_ffmpeg({"-i", playlist, "-vf", "select='isnan(prev_selected_t)+gt(t,prev_selected_t)'",
                          "-fps_mode", "passthrough", "-f", "rawvideo", folder / "frames"});
        const std::string frames = platform::read_file(folder / "frames").value();
        const auto digit = [&](std::size_t at) { return (static_cast<std::uint8_t>(frames[at]) - 16) / 8; };
        std::set<int> numbers;
        for (std::size_t at = 0; at < frames.size(); at += frame_size)
            numbers.insert(digit(at + 4) + 25 * digit(at + 28));
        return numbers;
    }

    test::TemporaryFolder folder;
    const fs::path film = folder / "film.mkv";
};

// Here, as at 23.976 frames a second, each segment's first frame has another distance from its start.
TEST_F(Converting, RunsJoinWithoutALostFrameAtARateThatDoesNotFitTheSegments) {
    make_numbered_film("91/5", 350);
    // ffmpeg seeks in it to any frame, here far from its keyframes.
    const fs::path broadcast = folder / "film.ts";
    test::run_ffmpeg({"-i", film, "-c:v", "libx264", "-qp", "1", "-g", "150", broadcast});
    Conversions conversions(std::make_shared<CastCache>(folder / "cast"));
    for (const fs::path& source : {film, broadcast}) {
        ASSERT_OK(conversions.run_conversion_job({source, ConvertTarget::hls, 16}, conversions.supersede()));
        const auto job = conversions.current().value().job;
        for (const std::uint64_t segment : {3, 0, 1, 2})
            ASSERT_EQ(net::block_on(job->wait_for_segment(segment, media::Restart::allowed)),
                      media::SegmentWait::ready);
        // In MPEG-TS, ffmpeg takes this rate for 109/6 and drops one frame.
        const std::size_t dropped = source == broadcast ? 1 : 0;
        EXPECT_THAT(numbers_shown(job->settings().output_dir / "index.m3u8"), testing::SizeIs(350 - dropped));
    }
    conversions.close().clean_up();
}

// As a recorded screen, or a lecture. ffmpeg takes the rate of a film's start for that of the whole.
TEST_F(Converting, AFilmThatStartsSlowlyKeepsItsPicturesWhereItMoves) {
    make_numbered_film("30", 500);
    const fs::path recording = folder / "recording.mp4";
    Conversions conversions(std::make_shared<CastCache>(folder / "cast"));
    for (const char* times : {"if(lt(N,100),N/5,20+(N-100)/30)/TB", "if(lt(N,100),N/12,9+(N-100)/60)/TB"}) {
        test::run_ffmpeg({"-i", film, "-vf", fmt::format("setpts='{}'", times), "-fps_mode", "vfr",
                          "-enc_time_base", "1/60", "-c:v", "libx264", "-qp", "1", recording});
        for (const auto& [target, output] : {std::pair(ConvertTarget::ts, media::stream_file_name),
                                             std::pair(ConvertTarget::hls, std::string_view("index.m3u8"))}) {
            ASSERT_OK(conversions.run_conversion_job({recording, target}, conversions.supersede()));
            const auto job = conversions.current().value().job;
            ASSERT_TRUE(test::eventually([&] { return !job->progress().running; }));
            // ffmpeg, as the reader, may take the first few of a slow stream for late ones.
            EXPECT_THAT(numbers_shown(job->settings().output_dir / output), testing::SizeIs(testing::Gt(490)))
                << output << ' ' << times;
        }
    }
    conversions.close().clean_up();
}

// A joined film's clock starts anew, here after a part that is too short to be noticed before.
TEST_F(Converting, AConversionReachesTheFilmsEndOrSaysWhatItLacks) {
    const auto make_part = [&](const std::string& seconds) {
        test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=20:d=" + seconds, "-c:v", "libx264",
                          folder / "part.ts"});
        return platform::read_file(folder / "part.ts").value();
    };
    const std::string plain = make_part("240");
    ASSERT_OK(platform::create_file(folder / "plain.ts", plain));
    ASSERT_OK(platform::create_file(folder / "joined.ts", make_part("10") + plain));
    ASSERT_OK(platform::create_file(folder / "longer.ts", make_part("1") + plain));
    ASSERT_OK(platform::create_file(folder / "fits.ts", make_part("1") + make_part("238")));

    Conversions conversions(std::make_shared<CastCache>(folder / "cast"));
    const auto convert = [&](const char* name, ConvertTarget target) {
        EXPECT_OK(conversions.run_conversion_job({folder / name, target}, conversions.supersede()));
        const auto job = conversions.current().value().job;
        EXPECT_TRUE(test::eventually([&] { return !job->progress().running; }, std::chrono::minutes(2)));
        return job;
    };
    const auto count_frames = [&](const char* name, ConvertTarget target, std::string_view list) {
        auto converted = media::open_media_input(convert(name, target)->settings().output_dir / list).value();
        int frames = 0;
        while (converted.read_packet().value()) ++frames;
        return frames;
    };
    EXPECT_EQ(count_frames("joined.ts", ConvertTarget::ts, media::stream_file_name), 5000);
    EXPECT_EQ(count_frames("fits.ts", ConvertTarget::hls, "ffmpeg.m3u8"), 4780);  // in the announced segments
    const auto shortfall_of = [&](const char* name, ConvertTarget target) {
        return convert(name, target)->progress().shortfall.value_or("");
    };
    EXPECT_EQ(shortfall_of("plain.ts", ConvertTarget::ts), "");
    EXPECT_EQ(shortfall_of("plain.ts", ConvertTarget::hls), "");
    for (const char* name : {"joined.ts", "longer.ts"})
        EXPECT_EQ(shortfall_of(name, ConvertTarget::hls),
                  "the film goes on after 00:04:00, where its conversion ends");
    // ffmpeg shows the last picture for as long as those before it, here a second after the film's end.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=10:d=24", "-vf",
                      "select=lt(t\\,20)+not(mod(n\\,10))", "-fps_mode", "vfr", folder / "slower.mkv"});
    EXPECT_EQ(shortfall_of("slower.mkv", ConvertTarget::hls), "");

    // One picture is dated far ahead.
    test::run_ffmpeg({"-i", folder / "plain.ts", "-c", "copy", "-bsf:v",
                      R"(setts=pts=PTS+if(eq(N\,99)\,9000000\,0))", folder / "damaged.ts"});
    EXPECT_THAT(shortfall_of("damaged.ts", ConvertTarget::ts),
                testing::StartsWith("the film's times are damaged: "));
    // ffmpeg drops pictures also where the frame rate rises, but never many in a row.
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:r=60:d=60", "-vf",
                      "select=gt(t\\,20)+not(mod(n\\,2))", "-fps_mode", "vfr", folder / "faster.mp4"});
    EXPECT_EQ(shortfall_of("faster.mp4", ConvertTarget::ts), "");
    conversions.close().clean_up();
}

// Players in browsers refuse it otherwise. Here the first part's sound ends after its picture.
TEST_F(Converting, SoundNeverStepsBackWhereRecordingsWereJoined) {
    const fs::path part = folder / "part.ts", joined = folder / "joined.ts";
    std::string recording;
    for (const char* seconds : {"0.4", "12"}) {
        test::run_ffmpeg({"-f", "lavfi", "-i", fmt::format("testsrc2=s=64x48:r=25:d={}", seconds), "-f",
                          "lavfi", "-i", fmt::format("sine=r=48000:d={}", seconds), "-c:a", "aac", part});
        recording += platform::read_file(part).value();
    }
    ASSERT_OK(platform::create_file(joined, recording));
    const auto check_sound = [](const fs::path& playlist) {
        auto converted = media::open_media_input(playlist).value();
        std::int64_t last = -1;
        int packets = 0;
        while (const AVPacket* packet = converted.read_packet().value()) {
            if (converted.streams()[packet->stream_index]->codecpar->codec_type != AVMEDIA_TYPE_AUDIO)
                continue;
            ++packets;
            EXPECT_GT(packet->pts, last);
            last = packet->pts;
        }
        EXPECT_GT(packets, 500);
    };
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    const auto package = preparations.segment_hls_for_cast({.path = joined}, preparations.slot.take_ticket());
    ASSERT_OK(package);
    check_sound(*package);
    Conversions conversions(std::make_shared<CastCache>(folder / "cast"));
    ASSERT_OK(conversions.run_conversion_job({joined, ConvertTarget::hls}, conversions.supersede()));
    const auto job = conversions.current().value().job;
    ASSERT_TRUE(test::eventually([&] { return !job->progress().running; }));
    check_sound(job->settings().output_dir / "index.m3u8");
    conversions.close().clean_up();
}

// ffmpeg alone loses or disorders these pictures, and calls that a success.
TEST_F(Converting, APictureIsCopiedWholeAndInOrderOrNotAtAll) {
    make_numbered_film("25", 50);
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    const auto frames_of = [&](const Result<fs::path>& made) {
        return made ? std::to_string(numbers_shown(*made).size()) : made.error().message();
    };
    const auto copies = [&](const std::string& name, std::vector<std::string> encoder) {
        const fs::path source = folder / name;
        encoder.insert(encoder.begin(), {"-i", film});
        encoder.push_back(source);
        test::run_ffmpeg(std::move(encoder));
        const auto ticket = preparations.slot.take_ticket();
        return std::vector{
            frames_of(preparations.prepare_copy({source}, ticket)),
            frames_of(preparations.segment_hls_for_cast({source}, ticket)),
            frames_of(preparations.segment_hls_for_cast({.path = source, .fmp4 = true}, ticket))};
    };
    const std::string no_times = "the film does not say when its frames are shown";
    EXPECT_THAT(copies("a.avi", {"-c:v", "mpeg4", "-bf", "2", "-q:v", "1"}), ElementsAre("50", "50", "50"));
    EXPECT_THAT(copies("a.mkv", {"-c:v", "mpeg4", "-bf", "2", "-q:v", "1"}), ElementsAre("50", "50", "50"));
    EXPECT_THAT(copies("b.avi", {"-c:v", "libx264"}), ElementsAre(no_times, no_times, no_times));
    EXPECT_THAT(copies("p.avi", {"-c:v", "libxvid", "-bf", "2"}), ElementsAre(no_times, no_times, no_times));
    EXPECT_THAT(copies("p.mkv", {"-fflags", "+genpts", "-i", folder / "p.avi", "-map", "1", "-c", "copy"}),
                ElementsAre(no_times, no_times, no_times));
    // ffmpeg would search the sound after the last picture for hours.
    for (const char* sound : {"libmp3lame", "pcm_u8"})
        EXPECT_THAT(copies("d.avi", {"-f", "lavfi", "-i", "anullsrc=r=48000:cl=mono:d=330", "-c:v", "mpeg4",
                                     "-bf", "2", "-c:a", sound}),
                    ElementsAre(no_times, no_times, no_times));
    EXPECT_THAT(copies("f.vob", {"-f", "lavfi", "-i", "anullsrc=r=48000:d=200", "-c:v", "mpeg2video", "-bf",
                                 "2", "-c:a", "pcm_dvd"}),
                ElementsAre(no_times, no_times, no_times));
    // Says that its sound is 13 minutes longer, which is 58 s.
    EXPECT_THAT(copies("e.avi", {"-f", "lavfi", "-i", "sine=d=60", "-c:v", "mpeg4", "-bf", "2", "-q:v", "1",
                                 "-r", "50", "-c:a", "libmp3lame", "-seekable", "0"}),
                ElementsAre("50", "50", "50"));
    EXPECT_THAT(copies("c.webm", {"-c:v", "libvpx-vp9", "-lossless", "1"}),
                ElementsAre("50", "MPEG-TS cannot hold vp9", "50"));
}

// HLS would show them on their side, and with what was cut away.
TEST_F(Converting, OnlyAnMp4CopyOfATurnedOrTrimmedFilmIsMade) {
    const fs::path plain = folder / "plain.mp4", turned = folder / "turned.mp4", cut = folder / "cut.mp4";
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:d=3", "-c:v", "libx264", plain});
    test::run_ffmpeg({"-i", plain, "-c", "copy", "-metadata:s:v", "rotate=90", turned});
    test::run_ffmpeg({"-ss", "1", "-i", plain, "-c", "copy", cut});
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    const auto ticket = preparations.slot.take_ticket();
    EXPECT_OK(preparations.segment_hls_for_cast({.path = plain, .fmp4 = true}, ticket));
    for (const fs::path& source : {turned, cut}) {
        for (const auto& package : {preparations.segment_hls_for_cast({.path = source}, ticket),
                                    preparations.segment_hls_for_cast({.path = source, .fmp4 = true}, ticket),
                                    preparations.segment_hls_for_airplay(source, {}, 0, ticket)})
            EXPECT_EQ(test::failure_of(package), "HLS cannot turn or trim the film: convert it instead");
        EXPECT_OK(preparations.prepare_copy({source}, ticket));
    }
}

// An MP4 file that was cut without encoding still holds the sound before its start.
TEST_F(Converting, CopiedSoundOfATrimmedFilmBeginsWithThePicture) {
    const fs::path plain = folder / "plain.mp4", cut = folder / "cut.mp4";
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:d=4", "-f", "lavfi", "-i", "sine=d=4", "-c:v",
                      "libx264", "-c:a", "aac", plain});
    test::run_ffmpeg({"-ss", "2", "-i", plain, "-c", "copy", cut});
    Conversions conversions(std::make_shared<CastCache>(folder / "cast"));
    ASSERT_OK(conversions.run_conversion_job({cut, ConvertTarget::ts}, conversions.supersede()));
    const auto job = conversions.current().value().job;
    ASSERT_TRUE(test::eventually([&] { return !job->progress().running; }));
    const auto converted = media::open_media_input(job->settings().output_dir / media::stream_file_name);
    ASSERT_OK(converted);
    const auto start_of = [&](AVMediaType type) {
        return media::stream_start_time(*converted->best_stream(type));
    };
    EXPECT_NEAR(start_of(AVMEDIA_TYPE_AUDIO), start_of(AVMEDIA_TYPE_VIDEO), 0.05);
    conversions.close().clean_up();
}

// As in many HEVC films, some frames are shown before the keyframe that they follow in the file.
TEST_F(Converting, FramesAtTheStartOfASegmentKeepTheirTimes) {
    make_numbered_film("5", 100);
    const fs::path source = folder / "reordered.mkv";
    test::run_ffmpeg({"-i", film, "-c:v", "mpeg4", "-bf", "2", "-g", "10", source});
    const auto count_times = [](const fs::path& playlist) {
        auto package = media::open_media_input(playlist).value();
        std::set<std::int64_t> times;
        while (const AVPacket* packet = package.read_packet().value()) times.insert(packet->pts);
        return times.size();
    };
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    const auto ticket = preparations.slot.take_ticket();
    const auto package = preparations.segment_hls_for_cast({.path = source, .fmp4 = true}, ticket);
    EXPECT_EQ(count_times(package.value()), 100);
    const auto for_airplay = preparations.segment_hls_for_airplay(source, {}, 0, ticket);
    EXPECT_EQ(count_times(for_airplay.value() / "video.m3u8"), 100);
}

TEST_F(Converting, PictureAndSoundForAirPlayKeepTheirTimes) {
    make_numbered_film("25", 50);
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    const auto package = preparations.segment_hls_for_airplay(film, {}, 0, preparations.slot.take_ticket());
    ASSERT_OK(package);
    const auto picture = media::open_media_input(*package / "video.m3u8");
    ASSERT_OK(picture);
    EXPECT_LT(picture->start_time(), 0.01);
}

TEST_F(Converting, SoundOfABroadcastIsCopiedForAirPlay) {
    const fs::path broadcast = folder / "film.ts";
    test::run_ffmpeg(
        {"-f", "lavfi", "-i", "testsrc2=d=1", "-f", "lavfi", "-i", "sine=d=1", "-c:a", "aac", broadcast});
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    EXPECT_OK(preparations.segment_hls_for_airplay(broadcast, {.audio = {TrackSource()}}, 0,
                                                   preparations.slot.take_ticket()));
}

TEST_F(Converting, SubtitleFilesAreInTimeWholeAndLegible) {
    make_numbered_film("25", 25);
    const fs::path counted = folder / "counted.sub", drawn = folder / "drawn.ass";
    ASSERT_OK(platform::create_file(counted, "{25}{100}D\xe9j\xe0\n{50}{75}vu\n{100}{125}.\n"));
    ASSERT_OK(platform::create_file(
        drawn,
        "[Script Info]\nScriptType: v4.00+\n\n[Events]\n"
        "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
        "Dialogue: 0,0:00:00.00,0:00:01.00,Default,,0,0,0,,{\\p1}m 0 0 l 100 0 100 100{\\p0}\n"));
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    const auto ticket = preparations.slot.take_ticket();
    const auto text_of = [&](const fs::path& file, const char* track) {
        test::run_ffmpeg({"-i", file, "-map", track, "-f", "srt", folder / "text"});
        std::string text = platform::read_file(folder / "text").value();
        std::erase(text, '\r');  // ffmpeg writes some after reading these formats
        return text;
    };
    const std::vector<TrackSource> subs{{counted}, {drawn}};
    const std::string in_time =
        "1\n00:00:01,000 --> 00:00:02,000\nDéjà\n\n2\n00:00:02,000 --> 00:00:03,000\nvu\nDéjà\n\n"
        "3\n00:00:03,000 --> 00:00:04,000\nDéjà\n\n4\n00:00:04,000 --> 00:00:05,000\n.\n\n";
    const auto copy = preparations.prepare_tracks({.path = film, .subs = subs, .cap_bytes = 1e9}, ticket);
    ASSERT_OK(copy);
    EXPECT_EQ(text_of(copy->value(), "0:s:0"), in_time);
    EXPECT_EQ(text_of(copy->value(), "0:s:1"), "");
    const auto package = preparations.segment_hls_for_airplay(film, {.subs = subs}, 0, ticket);
    ASSERT_OK(package);
    EXPECT_EQ(text_of(*package / "s0.vtt", "0:s:0"), in_time);
    EXPECT_TRUE(fs::is_empty(folder / "cast/.subs"));
}

// Other users could read them in ffmpeg's command line, so they take another way.
TEST_F(Converting, TracksHaveTheTitlesOfTheirFilesAndOfTheirFilm) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:d=1", "-f", "lavfi", "-i", "sine=d=1", "-map",
                      "0", "-map", "1", "-map", "1", "-metadata:s:a:0", "title=first", "-metadata:s:a:1",
                      "title=second", film});
    fs::copy(film, folder / "side.mkv");
    const std::string title = "#; = \\ two\nlines \\";
    Preparations preparations(std::make_shared<CastCache>(folder / "cast"));
    const TracksArgs args{
        .path = film,
        .audio = {{.file = folder / "side.mkv", .index = 0, .title = title, .transcode = true},
                  {.file = folder / "side.mkv", .index = 1},
                  {.file = folder / "side.mkv", .index = 0, .title = "third"},
                  {.index = 0, .title = "not asked for"}}};
    const auto copy = preparations.prepare_tracks(args, preparations.slot.take_ticket());
    ASSERT_OK(copy);
    const std::string tags = platform::read_file(**copy).value();
    for (const std::string& expected :
         {title, std::string("first"), std::string("second"), std::string("third")})
        EXPECT_TRUE(tags.contains("name" + expected)) << expected;
    EXPECT_FALSE(tags.contains("not asked for"));
}

TEST_F(Converting, NoNameIsTakenForAPatternAnOptionOrAProtocol) {
    make_numbered_film("25", 25);
    const fs::path odd_film = folder / "-i concat:%d|'a'\n.mkv";
    fs::rename(film, odd_film);
    const auto cache = std::make_shared<CastCache>(folder / "100% %d %v");

    Preparations preparations(cache);
    const auto playlist = preparations.segment_hls_for_cast({odd_film}, preparations.slot.take_ticket());
    ASSERT_OK(playlist);
    EXPECT_THAT(numbers_shown(*playlist), testing::SizeIs(25));

    Conversions conversions(cache);
    EXPECT_OK(conversions.run_conversion_job({odd_film}, conversions.supersede()));
    conversions.close().clean_up();
}

}  // namespace
}  // namespace qv::cast
