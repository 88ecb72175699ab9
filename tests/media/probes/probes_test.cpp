#include <chrono>
#include <future>

#include "src/media/probes/cover_art.h"
#include "src/media/probes/crop_detection.h"
#include "src/media/probes/keyframe_groups.h"
#include "src/media/probes/media_tags.h"
#include "tests/media/media_fixture.h"
#include "tests/support/fresh_process.h"
#include "tests/support/silent_disk.h"
#include "tests/support/stand_in_service.h"

namespace qv::media {
namespace {

using test::failure_of;
using Probes = MediaFixture;

TEST_F(Probes, FindBlackBars) {
    const auto crop_of = [&](const std::string& filters, std::vector<double> positions = {}) {
        const auto crop = detect_crop(
            render("bars.mkv", "color=gray:r=2:d=5:" + filters, {"-c:v", "ffv1", "-g", "1"}), positions);
        return crop ? crop_text(*crop) : crop.error().message();
    };
    const std::string letterbox = "Some(Rect { x: 0, y: 40, w: 320, h: 160 })";
    EXPECT_EQ(crop_of("s=320x160,pad=320:240:0:40"), letterbox);
    EXPECT_EQ(crop_of("s=320x160,pad=320:240:0:40,format=yuv420p10le"), letterbox);
    EXPECT_EQ(crop_of("s=320x160,pad=320:240:0:40,drawbox=t=fill:c=white:enable='eq(n,1)'"), letterbox);
    EXPECT_EQ(crop_of("s=320x160,pad=320:240:0:40", {1, 2}), "None");
    EXPECT_EQ(crop_of("s=258x236,format=yuv444p,pad=320:240:31:2"),
              "Some(Rect { x: 32, y: 0, w: 256, h: 240 })");
    EXPECT_EQ(crop_of("s=320x60,pad=320:240:0:90"), "None");
    EXPECT_EQ(crop_of("s=320x240"), "None");
    EXPECT_EQ(crop_of("s=320x240,format=bgr0"), "unsupported pixel format bgr0");
}

TEST_F(Probes, FindTheKeyframesAroundAPosition) {
    const std::string broadcast = film("a.ts");
    const std::string wrapped = folder / "b.ts";  // its clock starts anew after half a second
    test::run_ffmpeg({"-i", broadcast, "-c", "copy", "-output_ts_offset", "95441.75", wrapped});
    for (const std::string& path : {film("a.mkv"), film("a.mpg"), broadcast, wrapped}) {
        const auto around = [&](double position) {
            const KeyframeSpacing found = probe_frame_step(path, position).value();
            return std::vector{found.previous.value_or(-1), found.start, found.next.value_or(-1),
                               found.longest};
        };
        const auto near = [](std::vector<double> times) {
            return testing::Pointwise(testing::DoubleNear(1e-6), times);
        };
        EXPECT_THAT(around(0.5), near({-1, 0, 1, 1})) << path;
        EXPECT_THAT(around(1.9996), near({1, 2, 3, 1})) << path;
        EXPECT_THAT(around(2.5), near({1, 2, 3, 1})) << path;
        EXPECT_THAT(around(3.5), near({2, 3, -1, 1})) << path;
    }
    const std::string one_group = render("b.mkv", "color=s=16x16:r=1:d=130", {"-c:v", "mpeg4", "-g", "500"});
    EXPECT_EQ(failure_of(probe_frame_step(one_group, 1)), "the group runs past the scan's limit");
    EXPECT_EQ(failure_of(probe_frame_step(render("a.wav", "sine=d=1"), 0)), "no video stream");
}

TEST_F(Probes, ReadTheShapeAsItIsShown) {
    const std::string wide = render("wide.mp4", "color=s=144x108:d=0.1,setsar=4/3");
    test::run_ffmpeg({"-i", wide, "-c", "copy", "-metadata:s:v", "rotate=90", folder / "turned.mp4"});
    EXPECT_EQ(read_picture_shape(wide), (ImageSize{192, 108}));
    EXPECT_EQ(read_picture_shape(folder / "turned.mp4"), (ImageSize{108, 192}));
    EXPECT_EQ(read_picture_shape(render("tall.mkv", "color=s=64x48:d=0.1,setsar=1/2")), (ImageSize{64, 96}));
    EXPECT_EQ(read_picture_shape("file://" + wide), std::nullopt);
}

TEST_F(Probes, ReadTagsAndDurations) {
    const auto song = [&](const std::string& name, const std::string& tag, const std::string& other = "x=y") {
        return render(name, "sine=d=2", {"-metadata", tag, "-metadata", other});
    };
    EXPECT_EQ(read_container_title(song("a.flac", "title= Film ")), "Film");
    EXPECT_EQ(read_container_title(song("a.flac", "title=  ")), std::nullopt);
    EXPECT_EQ(read_track_number(song("a.flac", "track=7/12")), (TrackNumber{1, 7}));
    EXPECT_EQ(read_track_number(song("a.ogg", "track=03", "disc=2/2")), (TrackNumber{2, 3}));
    EXPECT_EQ(read_track_number(song("a.flac", "track=A1")), std::nullopt);
    EXPECT_EQ(read_duration(folder / "a.flac"), 2);
    EXPECT_NEAR(read_duration(render("headerless.ac3", "sine=d=2")).value(), 2, 0.1);
    EXPECT_EQ(read_duration("file:" + (folder / "a.flac").native()), std::nullopt);
}

TEST_F(Probes, ALinkThatFallsSilentIsAnErrorAndNoHalfAnswer) {
    const std::string bytes = platform::read_file(render("a.mkv", "testsrc2=r=10:d=20:s=160x120",
                                                         {"-c:v", "mpeg4", "-q", "1", "-g", "10"}))
                                  .value();
    const std::string whole = test::http_answer(200, bytes);
    const net::RawServer server([&](net::RawPeer& peer, int) {
        peer.read_head();
        peer.send(whole.substr(0, whole.size() / 2));
        peer.read_to_end();
    });
    const ProbeLimits limits{.idle_timeout = std::chrono::milliseconds(300)};
    EXPECT_EQ(failure_of(detect_crop(server.url("/a.mkv"), {}, limits)), "the link took too long");
    EXPECT_EQ(failure_of(probe_frame_step(server.url("/a.mkv"), 15, limits)), "the link took too long");
}

// A list of durations takes up one thread, and whoever asked for it keeps what it says.
TEST_F(Probes, ASilentDiskHoldsUpNoCoverAndCostsNoDuration) {
    test::run_in_fresh_process([this] {
        const std::string song = render("share/song.flac", "sine=d=2");
        test::SilentDisk share(folder / "share");
        share.fall_silent();
        auto duration = std::async(std::launch::async, [&] { return read_duration(song); });
        auto picture = std::async(std::launch::async, [&] {
            auto shape = std::async(std::launch::async, read_picture_shape, song);
            return !read_cover_art(song).empty() || shape.get();
        });
        EXPECT_EQ(picture.wait_for(std::chrono::seconds(30)), std::future_status::ready);
        share.answer();
        EXPECT_FALSE(picture.get());
        EXPECT_EQ(duration.get(), 2);
    });
}

TEST_F(Probes, ALinkThatKeepsSendingIsNotIdle) {
    ReadGuard guard({.idle_timeout = std::chrono::seconds(0)});
    EXPECT_FALSE(guard.should_stop());
    guard.note_bytes_read(1);
    EXPECT_FALSE(guard.should_stop());
    guard.note_packet();
    EXPECT_FALSE(guard.should_stop());
    guard.note_bytes_read(1);
    EXPECT_TRUE(guard.should_stop());
}

TEST_F(Probes, ChooseTheCover) {
    const std::vector<std::pair<std::vector<std::string>, std::string>> cases{
        {{"cover.jpg", "SONG.jpg"}, "SONG.jpg"},
        {{"back.png", "Folder.JPG"}, "Folder.JPG"},
        {{"front.png", "cover_large.webp"}, "cover_large.webp"},
        {{"back.png", ".cover.jpg", "cover.gif", "cover.jpg/inside"}, "back.png"},
        {{"back.png", "disc.png"}, ""}};
    for (const auto& [pictures, chosen] : cases) {
        std::filesystem::remove_all(folder / "album");
        for (const std::string& name : pictures) write("album/" + name, name);
        EXPECT_EQ(ByteView(read_cover_art(folder / "album/song.flac")).text(), chosen);
    }
    const std::string picture = render("album/cover.png", "color=s=8x8", {"-frames:v", "1"});
    const std::string song =
        render("song.mp3", "sine=d=1", {"-i", picture, "-map", "0", "-map", "1", "-c:v", "copy"});
    write("song.jpg", "beside it");
    EXPECT_EQ(ByteView(read_cover_art(song)).text(), platform::read_file(picture).value());
    EXPECT_EQ(read_picture_shape(song), std::nullopt);
}

}  // namespace
}  // namespace qv::media
