#include "src/media/decode/frame_source.h"

#include <fmt/core.h>

#include "src/media/color/jpeg.h"
#include "src/media/probes/keyframe_groups.h"
#include "src/media/probes/media_tags.h"
#include "tests/media/media_fixture.h"

namespace qv::media {
namespace {

class Frames : public MediaFixture {
protected:
    static double time_after(FrameSource& source, const Result<>& moved) {
        EXPECT_OK(moved);
        return source.convert_frame(WithPq::no).value().time;
    }

    static FramePictures first_pictures(const std::string& path) {
        auto source = open_video_for_frames(path).value();
        EXPECT_OK(source.go_to_exact(0));
        return source.convert_frame(WithPq::yes).value();
    }

    static double mean_difference(const RgbImage& image, ByteView expected) {
        double sum = 0;
        for (std::size_t i = 0; i < expected.size(); ++i) sum += std::abs(image.pixels.at(i) - expected[i]);
        return sum / static_cast<double>(expected.size());
    }
};

TEST_F(Frames, AreFoundByTheirTimeFromTheFilmsStart) {
    // The clock of MPEG-TS starts anew after 95443.7 s.
    for (const auto& [name, offset] : {std::pair{"late.mkv", "10"}, {"late.ts", "95425"}}) {
        const std::string path = render(
            name, "testsrc2=s=64x48:r=10:d=30",
            {"-c:v", "mpeg4", "-g", "100", "-sc_threshold", "1000000000", "-output_ts_offset", offset});
        auto source = open_video_for_frames(path).value();
        for (const auto& [asked, found] :
             {std::pair{12.0, 12.0}, {12.55, 12.6}, {3, 3}, {-4, 0}, {99, 29.9}, {15, 15}}) {
            EXPECT_NEAR(time_after(source, source.go_to_exact(asked)), found, 1e-6) << name;
        }
        EXPECT_NEAR(time_after(source, source.go_to_near(14, 5)), 10, 1e-6) << name;
        EXPECT_NEAR(time_after(source, source.go_to_near(15, 5)), 15, 1e-6) << name;
        EXPECT_NEAR(time_after(source, source.go_to_near(16, 5)), 16, 1e-6) << name;
    }
}

TEST_F(Frames, KeepTheirPlaceWhenTheSoundBeginsFirst) {
    constexpr double encoder_delay = 0.01;  // of the sound, at most
    for (const char* name : {"a.mp4", "a.mkv", "a.ts"}) {
        const std::string path =
            render(name, "testsrc2=s=64x48:r=10:d=8,setpts=PTS+2/TB[out0];sine=d=10[out1]",
                   {"-c:v", "mpeg4", "-c:a", "ac3", "-fps_mode", "vfr"});
        auto source = open_video_for_frames(path).value();
        for (const auto& [asked, found] : {std::pair{0.0, 2.0}, {5, 5}, {99, 9.9}})
            EXPECT_NEAR(time_after(source, source.go_to_exact(asked)), found, encoder_delay) << name;
        EXPECT_NEAR(time_after(source, source.go_to_near(0, 5)), 2, encoder_delay) << name;
        EXPECT_NEAR(probe_frame_step(path, 0).value().start, 2, encoder_delay) << name;
    }
    // In MP4 mpv counts from 0, whatever begins there.
    const std::string late =
        render("late.mp4", "testsrc2=s=64x48:r=10:d=8", {"-c:v", "mpeg4", "-output_ts_offset", "5"});
    auto late_source = open_video_for_frames(late).value();
    for (const auto& [asked, found] : {std::pair{0, 5}, {7, 7}})
        EXPECT_NEAR(time_after(late_source, late_source.go_to_exact(asked)), found, 1e-6);
    // In Matroska mpv counts from the first packet, here one of the picture.
    const std::string film =
        render("b.mkv", "testsrc2=s=64x48:r=10:d=4[out0];sine=d=4[out1]", {"-c:v", "libx264", "-c:a", "aac"});
    const std::string cover = render("cover.jpg", "testsrc2=s=64x48:r=1:d=1", {});
    const std::string with_cover = folder / "with cover.mkv";
    test::run_ffmpeg(
        {"-i", film, "-attach", cover, "-metadata:s:t", "mimetype=image/jpeg", "-c", "copy", with_cover});
    for (const std::string& path : {film, with_cover}) {
        auto source = open_video_for_frames(path).value();
        EXPECT_EQ(time_after(source, source.go_to_exact(0)), 0) << path;
    }
}

TEST_F(Frames, LookLikeFfmpegsOwn) {
    struct Case {
        std::string input, format, matrix, range;
        ImageSize size;
    };
    int number = 0;
    for (const Case& film : {Case{"s=640x360", "yuv420p", "bt709", "tv", {320, 180}},
                             {"s=640x360", "yuv420p", "smpte170m", "pc", {320, 180}},
                             {"s=640x360", "yuv420p10le", "bt709", "tv", {320, 180}},
                             {"s=720x576,setsar=64/45", "yuv420p", "smpte170m", "tv", {320, 180}}}) {
        const std::string path =
            render(fmt::format("{}.mkv", number++),
                   fmt::format("smptebars=d=0.1:{},gblur=sigma=4,format={}", film.input, film.format),
                   {"-c:v", "ffv1", "-colorspace", film.matrix, "-color_range", film.range});
        test::run_ffmpeg({"-i", path, "-frames:v", "1", "-s",
                          fmt::format("{}x{}", film.size.width, film.size.height), "-pix_fmt", "rgb24",
                          path + ".rgb"});
        const std::string expected = platform::read_file(path + ".rgb").value();
        const FramePictures pictures = first_pictures(path);
        const RgbImage image = decode_jpeg(pictures.jpeg).value();
        ASSERT_EQ(image.size, film.size);
        EXPECT_LT(mean_difference(image, expected), 3) << path;
        EXPECT_TRUE(pictures.pq_jpeg.empty());
    }
}

TEST_F(Frames, StandUprightAsFfmpegTurnsThem) {
    for (const char* transfer : {"bt709", "smpte2084"}) {
        const std::string lying =
            render("lying.mp4", "color=black:s=64x48:d=0.1,drawbox=0:0:32:16:white:fill,format=yuv420p10le",
                   {"-c:v", "libx264", "-color_trc", transfer, "-color_primaries", "bt2020"});
        for (const char* angle : {"90", "180", "270"}) {
            const std::string path = folder / "turned.mp4";
            test::run_ffmpeg(
                {"-i", lying, "-c", "copy", "-metadata:s:v", fmt::format("rotate={}", angle), path});
            test::run_ffmpeg({"-i", path, "-frames:v", "1", "-pix_fmt", "rgb24", path + ".rgb"});
            const std::string expected = platform::read_file(path + ".rgb").value();
            const FramePictures pictures = first_pictures(path);
            EXPECT_EQ(pictures.pq_jpeg.empty(), transfer == std::string("bt709"));
            for (const Bytes& jpeg : {pictures.jpeg, pictures.pq_jpeg}) {
                if (jpeg.empty()) continue;
                const RgbImage image = decode_jpeg(jpeg).value();
                EXPECT_EQ(image.size, read_picture_shape(path));
                EXPECT_LT(mean_difference(image, expected), 3) << transfer << " " << angle;
            }
        }
    }
}

TEST_F(Frames, TakeTheAspectRatioOfTheContainer) {
    test::run_ffmpeg({"-i", film(), "-c", "copy", "-aspect", "8:3", folder / "wide.mkv"});
    EXPECT_EQ(open_video_for_frames(folder / "wide.mkv").value().picture_size(), (ImageSize{128, 48}));
}

TEST_F(Frames, OfHdrAreToneMappedAndKeptAsPq) {
    // 203 cd/m², which is 58 % in PQ and, by a gamma of 1.2 on each channel, 75 % in HLG.
    for (const auto& [transfer, luma] : {std::pair{"smpte2084", 573}, {"arib-std-b67", 721}}) {
        const FramePictures pictures = first_pictures(
            render("hdr.mkv", fmt::format("color=s=64x48:d=0.1,format=yuv420p10le,geq={}:512:512", luma),
                   {"-c:v", "ffv1", "-color_trc", transfer, "-color_primaries", "bt2020"}));
        EXPECT_NEAR(decode_jpeg(pictures.jpeg).value().pixels[100], 193, 2) << transfer;
        EXPECT_NEAR(decode_jpeg(pictures.pq_jpeg).value().pixels[100], 148, 2) << transfer;
    }
}

TEST_F(Frames, KeepTheirSizeWhenTheVideoChangesIts) {
    const std::string second = render("b.ts", "testsrc2=s=128x96:r=10:d=4",
                                      {"-c:v", "libx264", "-g", "10", "-output_ts_offset", "4"});
    const std::string first = render("a.ts", "testsrc2=s=64x48:r=10:d=4", {"-c:v", "libx264", "-g", "10"});
    auto source =
        open_video_for_frames(write("both.ts", *platform::read_file(first) + *platform::read_file(second)))
            .value();
    for (const double time : {0, 6}) {
        ASSERT_OK(source.go_to_exact(time));
        EXPECT_EQ(source.frame().width, time == 0 ? 64 : 128);
        EXPECT_EQ(jpeg_size(source.convert_frame(WithPq::no).value().jpeg), source.picture_size());
    }
}

// HLS playlists often round the durations.
TEST_F(Frames, AreExactWhereAPlaylistIsNot) {
    std::string playlist = *platform::read_file(
        render("exact.m3u8", "testsrc2=s=64x48:r=10:d=20",
               {"-c:v", "mpeg2video", "-g", "10", "-hls_time", "2", "-hls_list_size", "0"}));
    for (std::size_t at = 0; (at = playlist.find("F:2.0", at)) != playlist.npos;)
        playlist.replace(at, 5, "F:1.9");
    auto source = open_video_for_frames(write("rounded.m3u8", playlist)).value();
    EXPECT_NEAR(time_after(source, source.go_to_exact(15.5)), 15.5, 1e-6);
}

// FFmpeg looks for the size in the first seconds alone.
TEST_F(Frames, HaveTheirSizeWhenARecordingWasCutLongBeforeAKeyframe) {
    const std::string whole = *platform::read_file(
        render("whole.ts", "testsrc2=s=64x48:r=10:d=22",
               {"-c:v", "mpeg2video", "-g", "100", "-bf", "0", "-sc_threshold", "1000000000"}));
    auto source = open_video_for_frames(write("cut.ts", whole.substr(whole.size() / 10))).value();
    ASSERT_OK(source.go_to_exact(12));
    EXPECT_EQ(jpeg_size(source.convert_frame(WithPq::no).value().jpeg), (ImageSize{64, 48}));
}

// As broadcasts do between programmes. The bars are black, the picture is white.
TEST_F(Frames, KeepTheirShapeWhenTheVideoChangesIts) {
    const auto part = [&](const std::string& name, const std::string& aspect, const std::string& offset) {
        return *platform::read_file(
            render(name, "color=white:s=64x48:r=25:d=4",
                   {"-c:v", "mpeg2video", "-g", "5", "-aspect", aspect, "-output_ts_offset", offset}));
    };
    const std::string path = write("both.ts", part("a.ts", "4:3", "0") + part("b.ts", "16:9", "4"));
    auto source = open_video_for_frames(path).value();
    const auto picture_at = [&](double time) {
        EXPECT_OK(source.go_to_exact(time));
        return decode_jpeg(source.convert_frame(WithPq::no).value().jpeg).value();
    };
    const auto white_rows = [](const RgbImage& image) {
        int rows = 0;
        for (std::size_t y = 0; y < image.size.height; ++y) rows += image.pixels[y * image.stride()] > 128;
        return rows;
    };
    for (const auto& [time, height] : {std::pair{1, 48}, {6, 36}, {2, 48}}) {
        const RgbImage image = picture_at(time);
        EXPECT_EQ(image.size, (ImageSize{64, 48}));
        EXPECT_EQ(white_rows(image), height) << time;
    }
    const Picture poster = media.poster_maker.capture_wide_poster({.source = path, .position = 6}, 0).value();
    EXPECT_EQ(jpeg_size(poster.jpeg), (ImageSize{84, 46}));
}

TEST_F(Frames, AKeyframeDecodedAloneIsTheSamePicture) {
    for (const char* structure : {"keyint=10:scenecut=0", "keyint=10:scenecut=0:open-gop=1"}) {
        auto source =
            open_video_for_frames(render("a.mkv", "testsrc2=s=64x48:r=10:d=4", {"-x264-params", structure}))
                .value();
        ASSERT_OK(source.go_to_near(2.5, 5));
        const FramePictures alone = source.convert_frame(WithPq::no).value();
        EXPECT_NEAR(time_after(source, source.go_to_exact(2.3)), 2.3, 1e-6);
        ASSERT_OK(source.go_to_exact(2));
        EXPECT_EQ(source.convert_frame(WithPq::no), alone);
    }
}

// MPEG-TS, in which television and Blu-ray bring HEVC.
TEST_F(Frames, AreNotGreyWhereAContainerSeeksBetweenKeyframes) {
    auto source = open_video_for_frames(render("red.ts", "color=red:s=64x48:r=50:d=8",
                                               {"-c:v", "libx265", "-x265-params", "keyint=50:scenecut=0"}))
                      .value();
    const auto expect_red = [&](double from, double to) {
        const FramePictures pictures = source.convert_frame(WithPq::no).value();
        EXPECT_GT(decode_jpeg(pictures.jpeg).value().pixels[0], 200) << to;
        EXPECT_GE(pictures.time, from);
        EXPECT_LE(pictures.time, to + 1e-3);
    };
    for (const double time : {6.5, 2.3, 0.4, 7.9, 0.0}) {
        ASSERT_OK(source.go_to_near(time, 10));
        expect_red(0, time);
        ASSERT_OK(source.go_to_exact(time));
        expect_red(time - 1e-3, time);
    }
}

// Decoding stops after 900 frames, so it has to begin at the last keyframe, not at any before.
TEST_F(Frames, AreFoundFarBehindAKeyframe) {
    const std::string pictures = "testsrc2=s=64x48:r=50:d=25";
    for (const std::string& film :
         {render("a.ts", pictures, {"-c:v", "libx264", "-preset", "ultrafast", "-g", "600"}),
          render("a.mpg", pictures, {"-c:v", "mpeg2video", "-g", "300", "-f", "vob"})}) {
        auto source = open_video_for_frames(film).value();
        EXPECT_NEAR(time_after(source, source.go_to_exact(23.5)), 23.5, 0.02) << film;
    }
}

TEST_F(Frames, NeedVideoOrAStillPicture) {
    auto still = open_video_for_frames(render("still.jpg", "testsrc2=s=640x480", {"-frames:v", "1"})).value();
    for (const double time : {0, 5}) EXPECT_EQ(time_after(still, still.go_to_exact(time)), 0);
    EXPECT_EQ(test::failure_of(open_video_for_frames(render("a.wav", "sine=d=1"))), "no video stream");
}

}  // namespace
}  // namespace qv::media
