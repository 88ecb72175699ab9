// Plays films in the real program and looks at its window from outside.
#include <fmt/core.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/json.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/screen.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_display.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;
using platform::Picture;
using platform::Size;

class PictureTest : public testing::Test {
protected:
    static constexpr Size size{640, 360};

    void make(const std::string& name, std::vector<std::string> arguments) const {
        arguments.push_back(folder_ / name);
        test::run_ffmpeg(std::move(arguments));
    }

    // Opens a film in the player with its own interface, in a window of `size`.
    void start(const std::string& name) {
        platform::Command command{.program = platform::program_path().value().parent_path() / "quorvane2",
                                  .arguments = {folder_ / name}};
        const std::string socket = folder_ / "socket";
        command.environment = {{"QVUI_DATA_DIR", (folder_ / "data").native()},
                               // Messages would lie on the picture.
                               {"QVUI_MPV_EXTRA",
                                "ao=null;osd-color=#00000000;osd-border-size=0;"
                                "input-ipc-server=" +
                                    socket}};
        command.environment.insert(command.environment.end(), switches_.begin(), switches_.end());
        player_ = platform::start_program(command).value();
        window_ = screen_.wait_for_window();
        screen_.resize(window_, size);
        mpv_ = std::make_unique<test::MpvRemote>(socket);
        ASSERT_TRUE(becomes("vo-configured", true));
        ASSERT_TRUE(becomes("playlist-count", opens_film_ ? 1 : 0));
    }
    // Runs this script in place of the player's own interface. It leaves opening films to the test.
    void use_interface(const std::string& script) {
        std::ofstream(folder_ / "interface.js") << script;
        opens_film_ = false;
        switches_.push_back({"QVUI_PAYLOAD", (folder_ / "interface.js").native()});
    }
    bool becomes(const char* property, const Json& value) {
        return test::eventually([&] { return mpv_->property(property) == value; });
    }
    // Opens a film and stops at its first picture.
    void open(const std::string& name) {
        mpv_->set("pause", true);
        load(name);
        mpv_->wait_for("playback-restart");
    }
    // Opens what cannot be played and returns mpv's word for how that ended.
    std::string failure_of(const std::string& name) {
        load(name);
        return mpv_->wait_for("end-file").find("reason")->text();
    }
    void load(const std::string& name) {
        const Json entry = mpv_->command({"loadfile", (folder_ / name).native()});
        while (*mpv_->wait_for("start-file").find("playlist_entry_id") != *entry.find("playlist_entry_id")) {
        }
    }

    // The film's picture at a time, as ffmpeg makes it, fitted into the window.
    Picture wanted(const std::string& name, const std::string& at, Size window = size) const {
        auto done = platform::run_program(
            {.program = "/usr/bin/ffmpeg",
             .arguments = {"-v", "error", "-i", folder_ / name, "-ss", at, "-frames:v", "1", "-vf",
                           fmt::format("scale=iw*sar:ih,setsar=1,scale={0}:{1}:force_original_aspect_ratio="
                                       "decrease,pad={0}:{1}:-1:-1,format=bgra",
                                       window.width, window.height),
                           "-f", "rawvideo", "-"}});
        if (done->output.empty()) throw std::runtime_error("ffmpeg: " + done->errors);
        const auto* bytes = reinterpret_cast<const std::byte*>(done->output.data());
        return {window, platform::PixelFormat::bgra8, {bytes, bytes + done->output.size()}};
    }

    // The player adds filters of its own once it knows the film, and then draws the picture anew.
    bool is_filtered_by(const std::string& name) {
        const bool is_filtered = test::eventually([&] {
            return mpv_->command({"expand-text", "${vf}"}).text().contains(name);
        });
        std::this_thread::sleep_for(500ms);
        return is_filtered;
    }

    // Which share of two pictures differs. Squares of 4 by 4 pixels are compared by their mean colour, so
    // that neither noise nor the ways to draw an edge count, but whatever lies a pixel beside its place does.
    static double difference(const Picture& one, const Picture& other) {
        constexpr int side = 4;
        const auto [width, height] = one.size;
        int differing = 0;
        for (int y = 0; y + side <= height; y += side) {
            for (int x = 0; x + side <= width; x += side) {
                std::array<int, 3> sums{};
                for (int i = 0; i < side * side; ++i) {
                    const int pixel = (y + i / side) * width + x + i % side;
                    for (std::size_t channel = 0; channel < 3; ++channel) {
                        const std::size_t at = static_cast<std::size_t>(pixel) * 4 + channel;
                        sums[channel] +=
                            std::to_integer<int>(one.pixels[at]) - std::to_integer<int>(other.pixels[at]);
                    }
                }
                differing +=
                    std::ranges::any_of(sums, [](int sum) { return std::abs(sum) > 16 * side * side; });
            }
        }
        return differing * side * side / static_cast<double>(width * height);
    }

    void expect_window_shows(const Picture& wanted_picture) const {
        double differing = 1;
        for (const platform::Deadline deadline = 20s; differing > 0.005 && !deadline.passed();
             std::this_thread::sleep_for(20ms)) {
            const Picture shown = screen_.picture(window_);
            if (shown.size != wanted_picture.size) continue;
            differing = difference(shown, wanted_picture);
        }
        EXPECT_LE(differing, 0.005);
    }

    const test::VirtualDisplay display_;
    const test::Screen screen_;
    const test::TemporaryFolder folder_;
    std::vector<platform::EnvironmentChange> switches_;
    bool opens_film_ = true;
    std::optional<platform::Started> player_;
    std::unique_ptr<test::MpvRemote> mpv_;
    xcb_window_t window_ = 0;
};

std::vector<std::string> film(const std::string& shape, std::vector<std::string> further = {}) {
    // Without halved colours, whose way back has no one right answer.
    std::vector<std::string> arguments{"-f",   "lavfi",   "-i",       "testsrc2=d=1:s=" + shape,
                                       "-c:v", "libx264", "-pix_fmt", "yuv444p"};
    arguments.insert(arguments.end(), further.begin(), further.end());
    return arguments;
}

// Films of every shape, one after the other in the same window.
TEST_F(PictureTest, IsTheFilmsOwn) {
    const std::pair<std::string, std::vector<std::string>> films[] = {
        {"plain.mkv", film("640x360")},
        {"other matrix.mkv",
         film("640x360", {"-vf", "scale=out_color_matrix=bt709", "-colorspace", "bt709"})},
        {"ten bits.mkv", film("640x360", {"-pix_fmt", "yuv444p10le"})},
        {"anamorphic.mkv", film("480x360", {"-vf", "setsar=4/3"})},
        {"tall.mkv", film("240x360")},
        {"turned.mp4", {"-i", folder_ / "tall.mkv", "-c:v", "copy", "-metadata:s:v", "rotate=90"}},
    };
    for (const auto& [name, arguments] : films) {
        SCOPED_TRACE(name);
        make(name, arguments);
        if (!mpv_) start(name);
        open(name);
        for (const char* at : {"0.52", "0.2"}) {
            mpv_->command({"seek", at, "absolute+exact"});
            expect_window_shows(wanted(name, at));
        }
    }
}

// mpv's software renderer aborts the process on a frame that it would have to rotate.
TEST_F(PictureTest, StaysRotatedHoweverTheFiltersChange) {
    switches_.push_back({"QVUI_RENDERER", "sw"});
    make("tall.mkv", film("240x360"));
    make("turned.mp4", {"-i", folder_ / "tall.mkv", "-c:v", "copy", "-metadata:s:v", "rotate=90"});
    make("mirrored.mkv", {"-i", folder_ / "turned.mp4", "-vf", "vflip", "-c:v", "ffv1"});
    const Picture plain = wanted("turned.mp4", "0");
    const Picture mirrored = wanted("mirrored.mkv", "0");
    start("turned.mp4");
    open("turned.mp4");
    expect_window_shows(plain);
    const std::pair<JsonArray, const Picture*> changes[] = {
        {{"change-list", "vf", "set", "hflip"}, &mirrored},
        {{"no-osd", "vf", "clr", ""}, &plain},
        {{"vf", "add", "hflip"}, &mirrored},
        {{"set", "options/vf", ""}, &plain},
        {{"loadfile", (folder_ / "turned.mp4").native(), "replace", "vf=hflip"}, &mirrored},
        {{"loadfile", (folder_ / "turned.mp4").native()}, &plain},
        {{"loadfile", (folder_ / "tall.mkv").native(), "replace", "vf=[hflip,format=rotate=270]"}, &mirrored},
    };
    for (const auto& [command, picture] : changes) {
        SCOPED_TRACE(write_json(command));
        mpv_->command(command);
        expect_window_shows(*picture);
    }

    // While it plays, and faster than the filters can follow.
    open("turned.mp4");
    mpv_->set("loop-file", "inf");
    mpv_->set("pause", false);
    for (int i = 0; i < 40; ++i) {
        mpv_->set("video-rotate", i % 4 * 90);
        mpv_->command({"vf", "set", i % 2 == 0 ? "hflip" : ""});
        std::this_thread::sleep_for(i * 1ms);
    }
    mpv_->set("video-rotate", 0);
    open("tall.mkv");
    expect_window_shows(wanted("tall.mkv", "0"));
}

TEST_F(PictureTest, OfAPhotoFollowsItsExifOrientation) {
    make("plain.jpg",
         {"-f", "lavfi", "-i", "testsrc2=s=360x640", "-frames:v", "1", "-q:v", "2", "-pix_fmt", "yuvj444p"});
    make("upright.png", {"-i", folder_ / "plain.jpg", "-vf", "transpose=clock"});
    using namespace std::string_literals;
    const std::string orientation_6 =
        "\xff\xe1\0\x22"
        "Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0"s;
    std::ofstream(folder_ / "photo.jpg", std::ios::binary)
        << platform::read_file(folder_ / "plain.jpg").value().insert(2, orientation_6);
    start("photo.jpg");
    expect_window_shows(wanted("upright.png", "0"));

    // The same as the cover of a song.
    make("song.mp3", {"-f", "lavfi", "-i", "sine=d=30", "-i", folder_ / "photo.jpg", "-map", "0", "-map", "1",
                      "-c:v", "copy"});
    make("tall.mkv", film("240x360"));
    open("tall.mkv");
    expect_window_shows(wanted("tall.mkv", "0"));
    load("song.mp3");
    mpv_->set("pause", false);
    expect_window_shows(wanted("upright.png", "0"));
}

// mpv alone would show that of the next keyframe, and with HEVC grey until then.
TEST_F(PictureTest, OfABroadcastIsThatOfThePlaceJumpedTo) {
    for (const std::string codec : {"x264", "x265"}) {
        SCOPED_TRACE(codec);
        const std::string name = codec + ".ts";
        make(name, {"-f",
                    "lavfi",
                    "-i",
                    "testsrc2=s=640x360:r=25:d=8",
                    "-f",
                    "lavfi",
                    "-i",
                    "sine=d=8",
                    "-pix_fmt",
                    "yuv444p",
                    "-c:v",
                    "lib" + codec,
                    "-preset",
                    "ultrafast",
                    "-g",
                    "75",
                    "-" + codec + "-params",
                    "open-gop=1",
                    "-c:a",
                    "mp2"});
        if (!mpv_) start(name);
        open(name);
        for (const auto& [to, how, lands_at] : {std::tuple{"5.9", "absolute+exact", "5.9"},
                                                {"1.7", "absolute+exact", "1.7"},
                                                {"4.9", "absolute+keyframes", "3"},
                                                {"-1", "relative+keyframes", "0"},
                                                {"5.9", "absolute+exact", "5.9"},
                                                {"0", "absolute", "0"},
                                                {"9", "absolute+exact", "7.96"}}) {
            SCOPED_TRACE(to);
            mpv_->command({"seek", to, how});
            expect_window_shows(wanted(name, lands_at));
        }
    }
}

// mpv alone would take the brightest light that a film states for another white.
TEST_F(PictureTest, OfAnHdrFilmIsAsBrightWhateverPeakItStates) {
    switches_.push_back({"QVUI_RENDERER", "sw"});
    const auto hdr = [](const std::string& peak) {
        return std::vector<std::string>{
            "-f",           "lavfi",
            "-i",           "color=gray:s=640x360:d=1",
            "-pix_fmt",     "yuv420p10le",
            "-c:v",         "libx265",
            "-x265-params", "log-level=none:colorprim=bt2020:transfer=smpte2084:colormatrix=bt2020nc" + peak};
    };
    make("none.mkv", hdr(""));
    make("1000.mkv", hdr(":max-cll=1000,400:master-display="
                         "G(13250,34500)B(7500,3000)R(34000,16000)WP(15635,16450)L(10000000,1)"));
    start("none.mkv");
    open("none.mkv");
    ASSERT_TRUE(is_filtered_by("lutyuv"));
    const Picture none = screen_.picture(window_);
    const std::uint32_t colour = screen_.colour(window_, {320, 180});
    load("1000.mkv");
    for (int i = 0; i < 100; ++i) {  // nor does it flash when it begins
        const std::uint32_t shown = screen_.colour(window_, {320, 180});
        EXPECT_TRUE(shown == colour || shown == 0) << std::hex << shown;
        std::this_thread::sleep_for(5ms);
    }
    EXPECT_NEAR(mpv_->number("video-params/sig-peak"), 1000 / 203.0, 0.01);
    expect_window_shows(none);

    // The viewer's colours and filters do not hold the picture up.
    for (const char* change : {"contrast", "vf"}) {
        const std::uint32_t before = screen_.colour(window_, {320, 180});
        mpv_->set(change, change == std::string("vf") ? Json("lavfi=[negate]") : Json(-40));
        EXPECT_TRUE(test::eventually(
            [&] {
                return screen_.colour(window_, {320, 180}) != before;
            },
            1500ms))
            << change;
    }
    mpv_->set("contrast", 0);
    mpv_->set("vf", "");

    // One that is over before the player knows that it is HDR.
    make("short.mkv", {"-i", folder_ / "none.mkv", "-frames:v", "1", "-c", "copy"});
    mpv_->command({"stop"});
    EXPECT_TRUE(test::eventually([&] { return screen_.colour(window_, {320, 180}) == 0; }));
    mpv_->set("pause", false);
    load("short.mkv");
    expect_window_shows(none);
}

TEST_F(PictureTest, OfAPhotoKeepsItsBlackAndWhiteWithMoreContrast) {
    switches_.push_back({"QVUI_RENDERER", "sw"});
    make("photo.jpg", {"-f", "lavfi", "-i", "color=white:s=640x360,drawbox=w=320:color=black:t=fill",
                       "-frames:v", "1", "-pix_fmt", "yuvj444p"});
    start("photo.jpg");
    mpv_->set("contrast", 1);
    ASSERT_TRUE(is_filtered_by("lutyuv"));
    EXPECT_EQ(screen_.colour(window_, {100, 180}), 0);
    EXPECT_EQ(screen_.colour(window_, {500, 180}), 0xFFFFFF);
}

// mpv alone would begin it a hundred times a second.
TEST_F(PictureTest, OfALoopingPhotoStandsStillAlsoWhereFilmsAreDeinterlaced) {
    make("photo.jpg", {"-f", "lavfi", "-i", "testsrc2=s=640x360", "-frames:v", "1"});
    start("photo.jpg");
    mpv_->set("deinterlace", true);
    mpv_->set("loop-file", "inf");
    load("photo.jpg");
    const auto see_it_begin_often = [&] {
        for (int i = 0; i < 20; ++i) mpv_->wait_for("seek", 1s);
    };
    EXPECT_THROW(see_it_begin_often(), std::runtime_error);
    // Whoever leaves it with Q has the next film deinterlaced as before.
    EXPECT_FALSE(mpv_->command({"expand-text", "${watch-later-options}"}).text().contains("deinterlace"));
}

class PictureOnEachRoad : public PictureTest, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, PictureOnEachRoad, testing::Values("sw", "opengl"));

TEST_P(PictureOnEachRoad, GoesWithItsFilm) {
    switches_.push_back({"QVUI_RENDERER", GetParam()});
    make("film.mkv", film("640x360"));
    const Picture first = wanted("film.mkv", "0");
    const Picture black{size, first.format, std::vector<std::byte>(first.pixels.size())};
    use_interface(R"(
        native("mpv").init([["force-window", true]], []);
        ui.place("video", { x: 0, y: 0, width: 640, height: 360 });)");
    start("film.mkv");
    EXPECT_EQ(mpv_->property("force-window"), Json(true));
    for (const bool forced : {true, false}) {
        mpv_->set("force-window", forced);
        open("film.mkv");
        expect_window_shows(first);
        mpv_->command({"stop"});
        expect_window_shows(black);
        EXPECT_TRUE(becomes("vo-configured", forced));
    }
}

TEST_P(PictureOnEachRoad, OfAnHlgFilmHasTheSameWhite) {
    switches_.push_back({"QVUI_RENDERER", GetParam()});
    make("film.mkv",
         {"-f", "lavfi", "-i", "color=0xBFBFBF:s=640x360:d=1", "-pix_fmt", "yuv420p10le", "-c:v", "libx265",
          "-x265-params", "log-level=none:colorprim=bt2020:transfer=arib-std-b67:colormatrix=bt2020nc"});
    start("film.mkv");
    open("film.mkv");
    const auto is_white = [&] {
        return std::abs(static_cast<int>(screen_.colour(window_, {320, 180}) & 0xFF) - 234) < 9;
    };
    EXPECT_TRUE(test::eventually(is_white)) << std::hex << screen_.colour(window_, {320, 180});
}

TEST_F(PictureTest, FillsTheWindowByItselfInTheRouteLayer) {
    switches_.push_back({"QVUI_ROUTE", "layer"});
    use_interface(R"(
        native("mpv").init([["force-window", true]], []);
        ui.on("resize", ({ width }) => width === 500 && ui.place("video", { x: 9, y: 9, width: 99, height: 99 }));)");
    make("film.mkv", film("640x360"));
    start("film.mkv");
    open("film.mkv");
    expect_window_shows(wanted("film.mkv", "0"));
    screen_.resize(window_, {500, 500});
    expect_window_shows(wanted("film.mkv", "0", {500, 500}));
}

TEST_F(PictureTest, FollowsTheWindow) {
    make("film.mkv", film("640x360"));
    start("film.mkv");
    open("film.mkv");
    expect_window_shows(wanted("film.mkv", "0"));
    for (const Size larger : {Size{800, 450}, Size{500, 500}}) {
        screen_.resize(window_, larger);
        expect_window_shows(wanted("film.mkv", "0", larger));
    }
    mpv_->set("fullscreen", true);
    expect_window_shows(wanted("film.mkv", "0", {1920, 1080}));
    mpv_->set("fullscreen", false);
    expect_window_shows(wanted("film.mkv", "0", {500, 500}));

    // What happens to the film while nobody sees it has happened afterwards.
    screen_.become_desktop();
    screen_.minimise(window_);
    std::this_thread::sleep_for(50ms);
    mpv_->command({"seek", 0.52, "absolute+exact"});
    std::this_thread::sleep_for(300ms);
    screen_.restore(window_);
    expect_window_shows(wanted("film.mkv", "0.52", {500, 500}));
}

TEST_F(PictureTest, ComesBackAfterWhatCannotBePlayed) {
    make("film.mkv", film("640x360"));
    const Picture first = wanted("film.mkv", "0");
    std::ofstream(folder_ / "text.mkv") << "Once upon a time";
    std::filesystem::copy_file(folder_ / "film.mkv", folder_ / "half.mkv");
    std::filesystem::resize_file(folder_ / "half.mkv", std::filesystem::file_size(folder_ / "half.mkv") / 2);
    start("film.mkv");
    EXPECT_EQ(failure_of("text.mkv"), "error");
    open("half.mkv");
    expect_window_shows(first);
    EXPECT_EQ(failure_of("missing.mkv"), "error");
    open("film.mkv");
    expect_window_shows(first);

    // A film that loses its end while it plays.
    std::filesystem::resize_file(folder_ / "film.mkv", 0);
    mpv_->set("pause", false);
    open("half.mkv");
    expect_window_shows(first);
}

}  // namespace
}  // namespace qv::windows
