// The window's effects in the real program, as they are seen on the screen.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <set>

#include "tests/app/desktop_player.h"
#include "tests/support/eventually.h"

namespace qv::app {
namespace {

using platform::Rect;
using test::DesktopPlayer;
using test::eventually;
using testing::HasSubstr;
using testing::MatchesRegex;

constexpr const char* red_film = "color=red:s=64x36:r=10";
constexpr std::uint32_t red = 0xff0000;
constexpr std::uint32_t red_glass = 0xb20000;

bool near(std::uint32_t colour, std::uint32_t wanted) {
    return std::ranges::all_of(std::array{0U, 8U, 16U}, [&](unsigned shift) {
        return std::abs(static_cast<int>(colour >> shift & 255U) - static_cast<int>(wanted >> shift & 255U)) <
               28;
    });
}

bool shows(const DesktopPlayer& player, int x, int y, std::uint32_t wanted) {
    return eventually([&] { return near(player.colour(x, y), wanted); });
}

// Without a frame, paused, and 640 by 360 at 400,300.
void make_small(DesktopPlayer& player) {
    ASSERT_EQ(player.run(R"(mpv.setProperty("pause", true); await ui.frame(false);
        await morph(400, 300, 640, 360, false, 0, 30, false); await sharp(640); heard = [];)"),
              "null");
    ASSERT_EQ(player.bounds(), Rect(400, 300, 640, 360));
}

TEST(WindowEffects, AWindowWithoutAFrameIsSizedByItsEdges) {
    DesktopPlayer player(red_film);
    make_small(player);
    player.run("ui.aspect(16 / 9); follows = false");
    player.xdotool("mousemove 402 480 mousedown 1 mousemove 350 480");
    player.run("mpv.pointerRefresh()");  // ends no pull
    player.xdotool("mousemove 242 470");
    EXPECT_TRUE(eventually([&] { return player.bounds() == Rect(240, 300, 800, 450); }));
    EXPECT_TRUE(shows(player, 1030, 740, red));  // the script has not followed
    player.xdotool("mouseup 1");
    EXPECT_THAT(player.run("await until(() => heard.includes('off')); return heard.join()"),
                MatchesRegex(R"("on,([0-9x]+,)*800x450,off")"));
    EXPECT_TRUE(shows(player, 1030, 740, 0));  // its own place holds again
    EXPECT_TRUE(eventually([&] {
        return player.files.text_of("rz.log").contains("sizing 1 in 240,300,1040,660 out 240,300,1040,750");
    }));
}

TEST(WindowEffects, TheDesktopsDragIsReportedOnceAndAMoveNotAtAll) {
    DesktopPlayer player(red_film);
    const Rect start = player.bounds();
    player.xdotool(fmt::format("mousemove {} {} mousedown 1", start.x + 600, start.y + 10));
    ASSERT_TRUE(eventually([&] {
        player.xdotool("mousemove_relative -- -9 0");
        return player.bounds().x < start.x;
    }));
    player.xdotool("mouseup 1");
    player.run("mpv.windowPlace(500, 100); await until(() => ui.bounds().y === 100)");  // the move is over
    const Rect moved = player.bounds();
    EXPECT_EQ(player.run("return heard"), "[]");

    player.xdotool(fmt::format("mousemove {} {} mousedown 1", moved.right() - 5, moved.bottom() - 2));
    ASSERT_TRUE(eventually([&] {
        player.xdotool("mousemove_relative -- -20 -10");
        return player.bounds().width < moved.width - 50;
    }));
    player.xdotool("mouseup 1");
    EXPECT_EQ(
        player.run(
            "await until(() => heard.includes('off')); return heard.filter((each) => !each.includes('x'))"),
        R"(["on","off"])");
}

TEST(WindowEffects, AMorphReachesItsTargetWithOneResizeUnlessSomebodyElseSizes) {
    DesktopPlayer player(red_film);
    const Rect start = player.bounds();
    EXPECT_EQ(player.run(R"(await ui.frame(false); ui.aspect(16 / 9); heard = [];
        return [await morph(0, 0, 480, 270, true, 16, 300, false), heard])"),
              R"([{"x":1424,"y":794,"width":480,"height":270},["480x270"]])");
    EXPECT_TRUE(eventually([&] { return player.bounds() == Rect(1424, 794, 480, 270); }));
    EXPECT_TRUE(shows(player, 1900, 1060, red));

    EXPECT_EQ(player.run(fmt::format(
                  "await ui.frame(true); heard = []; await morph({}, {}, {}, {}, false, 0, 300, true); "
                  "return heard",
                  start.x, start.y, start.width, start.height)),
              R"(["1280x720"])");
    EXPECT_TRUE(eventually([&] { return player.bounds() == start; }));

    ASSERT_NE(
        player.run(
            "ui.aspect(null); heard = []; return mpv.miniMorph(0, 0, 480, 270, true, 16, 600000, false)"),
        "null");
    EXPECT_EQ(player.run("return [mpv.miniMorphBusy(), mpv.miniMorph(0, 0, 500, 500, false, 0, 300, false)]"),
              "[true,null]");
    player.xdotool("search --onlyvisible --name Quorvane windowsize 700 500");
    EXPECT_EQ(player.run("await until(() => heard.length > 0); return [heard, mpv.miniMorphBusy()]"),
              R"([["700x500"],false])");
}

TEST(WindowEffects, TheTestDrivesPullLikeAHand) {
    DesktopPlayer player(red_film, {{"QVUI_PTR_TEST", "1"}});
    make_small(player);
    player.run(
        "mpv.testPointer(0, 639, 359, 'corner'); mpv.testPointer(1, 639, 359, ''); mpv.testPointer(2, 659, "
        "399, '')");
    EXPECT_EQ(player.run("await until(() => heard.includes('off')); return heard"),
              R"(["on","660x400","off"])");
    EXPECT_TRUE(eventually([&] {
        return player.files.text_of("errors").contains("move corner at 639.0,359.0 cursor size-nwse");
    }));
}

TEST(WindowEffects, ADragEndsAtAMoveWithoutTheButton) {
    DesktopPlayer player(red_film, {{"QVUI_PTR_TEST", "2"}});
    make_small(player);
    EXPECT_EQ(
        player.run(
            R"(mpv.testPointer(1, 639, 359, ""); mpv.testPointer(3, 659, 399, ""); mpv.testPointer(0, 700, 500, "");
        await until(() => heard.includes("off")); return heard)"),
        R"(["on","660x400","off"])");
}

TEST(WindowEffects, TheTracesNoteTheDesktopsChangesAndTheDisplaysRefreshes) {
    DesktopPlayer player(red_film);
    for (const char* change : {"-f RESOURCE_MANAGER 8s -set RESOURCE_MANAGER 'Xft.dpi: 144'",
                               "-f _NET_WORKAREA 32c -set _NET_WORKAREA 0,30,1920,1050"})
        ASSERT_EQ(std::system(fmt::format("xprop -root {}", change).c_str()), 0);
    for (const char* line : {" dpichanged wparam 9437328\n", " displaychange wparam 32\n"})
        EXPECT_TRUE(eventually([&] { return player.files.text_of("fs.log").contains(line); })) << line;
    EXPECT_TRUE(eventually(
        [&] { return player.files.text_of("rz.log").contains("vpresent 1280x720 stats true pc "); }));
}

TEST(WindowEffects, ScriptedDrivesWriteWhatTheyMeet) {
    std::string script;  // it starts with the player, so it goes on until the frame is gone
    for (int round = 0; round < 100; ++round) script += "hit;press:l,3,30;drive;sleep:1000;rect;";
    DesktopPlayer player(red_film,
                         {{"QVUI_NC_DRIVE", script}, {"QVUI_RZ_DRIVE", "at=0,edge=b,steps=3,reps=1"}});
    player.run("await ui.frame(false)");
    for (const char* line : {"nc hit t (px inside the client edge:code) 14:1 ", " 8:1 7:12 ", " 0:10 -1:0 ",
                             "nc press l inset 3 drag -30,0 hit left | press: loop entered | drag: sizing 1",
                             "drive edge b start ", "zoomed false arranged false held 0 work 0,0,1920,1080"})
        EXPECT_TRUE(eventually([&] { return player.files.text_of("rz.log").contains(line); })) << line;
    for (const char* line : {" changing-in ", " changing-out ", " flags 0x0002 rect ", " size wparam 0 "})
        EXPECT_TRUE(eventually([&] { return player.files.text_of("fs.log").contains(line); })) << line;
}

class WithEachRenderer : public testing::TestWithParam<const char*> {
protected:
    static std::vector<platform::EnvironmentChange> renderer() { return {{"QVUI_RENDERER", GetParam()}}; }
};
INSTANTIATE_TEST_SUITE_P(WindowEffects, WithEachRenderer, testing::Values("sw", "opengl"));

TEST_P(WithEachRenderer, ThePictureGlidesIntoFullscreenAndBack) {
    DesktopPlayer player(red_film, renderer());
    make_small(player);
    // The picture's left edge, on a row that all its boxes share.
    const auto left_edge = [&] {
        const auto row = player.screen.picture(player.screen.root(), Rect{0, 480, 500, 1});
        std::size_t x = 0;
        while (x < 500 && std::to_integer<int>(row.pixels[4 * x + 2]) < 128) ++x;
        return x;
    };
    const auto on_its_way = [&] {
        const std::size_t x = left_edge();
        return x > 20 && x < 380;
    };
    // So slow that the busiest machine sees them; both are cut short.
    ASSERT_EQ(
        player.run("const recorded = mpv.fsAnimEnter(40000); await ui.fullscreen(true); return recorded"),
        "true");
    EXPECT_TRUE(eventually(on_its_way));
    ASSERT_EQ(player.run("ui.place('video', null); fill(); await sharp(1920)"), "null");
    EXPECT_TRUE(shows(player, 2, 1077, red));
    EXPECT_TRUE(
        eventually([&] { return player.files.text_of("fs.log").contains(" animated true origin "); }));

    ASSERT_EQ(player.run("return mpv.fsAnimExit(40000)"), "true");
    EXPECT_TRUE(eventually(on_its_way));
    ASSERT_EQ(
        player.run(
            "await ui.fullscreen(false); await until(() => heard.includes('640x360')); await sharp(640)"),
        "null");
    EXPECT_TRUE(shows(player, 402, 302, red));
    EXPECT_TRUE(shows(player, 1037, 657, red));

    ASSERT_EQ(player.run("mpv.fsAnimEnter(220); await ui.fullscreen(true); await sharp(1920)"), "null");
    EXPECT_TRUE(shows(player, 2, 1077, red));
}

TEST_P(WithEachRenderer, GlassAlwaysBelongsToThePictureAroundIt) {
    DesktopPlayer player("color=s=64x36:r=25,format=rgb24,geq=r='255*mod(N,2)':g=0:b='255*(1-mod(N,2))'",
                         renderer());
    make_small(player);
    player.run(
        R"(ui.place("qvui-video-picture", { x: 100, y: 250, width: 400, height: 100, radii: [40, 0, 0, 0],
                                                   clip: { x: 0, y: 0, width: 300, height: 360 } }))");
    // Whether each point of the window has glass of the colour that the picture has in the same frame.
    std::set<bool> colours_seen;
    const auto glass_at = [&](std::vector<platform::Point> points) {
        const auto frame = player.screen.picture(player.screen.root(), Rect{400, 300, 640, 360});
        const auto at = [&](platform::Point point) {
            std::uint32_t colour = 0;
            std::memcpy(&colour, &frame.pixels[static_cast<std::size_t>(point.y * 640 + point.x) * 4], 4);
            return colour;
        };
        const bool is_red = near(at({50, 300}), red);
        colours_seen.insert(is_red);
        std::string found;
        for (const auto point : points) found += near(at(point), is_red ? red_glass : 0xb2) ? 'y' : 'n';
        return found;
    };
    EXPECT_TRUE(eventually([&] {
        return glass_at({{200, 300}, {102, 252}, {102, 348}, {310, 300}}) == "ynyn";
    }));
    player.run("mpv.setProperty('pause', false)");
    for (int look = 0; look < 300 || (colours_seen.size() < 2 && look < 30000); ++look)
        ASSERT_EQ(glass_at({{200, 300}}), "y");
    EXPECT_EQ(colours_seen.size(), 2);
    player.run("ui.place('qvui-video-picture', null)");
    EXPECT_TRUE(eventually([&] { return glass_at({{200, 300}}) == "n"; }));
}

// Each step begins in the middle of each other one.
TEST_P(WithEachRenderer, EffectsThatMeetComeToRest) {
    auto switches = renderer();
    switches.push_back({"QVUI_PTR_TEST", "1"});
    DesktopPlayer player(red_film, switches);
    make_small(player);
    ASSERT_EQ(player.run(R"(
        ui.place("qvui-video-picture", { x: 50, y: 200, width: 100, height: 50 });
        let full = false;
        let morphs = 0;
        const steps = [
            () => mpv.miniMorph(300, 200, ...(++morphs % 2 ? [800, 450] : [480, 270]), false, 0, 80, morphs % 2 > 0),
            async () => { (full = !full) ? mpv.fsAnimEnter(80) : mpv.fsAnimExit(80); await ui.fullscreen(full); },
            () => { mpv.testPointer(1, 2, 100, ""); mpv.testPointer(3, -20, 100, ""); },
            () => mpv.testPointer(2, 0, 100, ""),
            () => mpv.command("loadfile", ["film.mkv"]),
            () => { ui.place("video", null); setTimeout(fill, 10); },
        ];
        for (const first of steps) {
            for (const second of steps) {
                for (const step of [first, second]) await Promise.resolve(step()).then(() => sleep(25));
            }
        }
        mpv.testPointer(2, 0, 100, "");
        await ui.fullscreen(false);
        const count = (word) => heard.filter((each) => each === word).length;
        await until(() => count("on") === count("off"));
        await until(() => !mpv.miniMorph(1000, 600, 720, 405, false, 0, 30, false) && !mpv.miniMorphBusy() &&
                          ui.size().width === 720);
        await sharp(720))"),
              "null");
    EXPECT_TRUE(eventually([&] { return player.bounds() == Rect(1000, 600, 720, 405); }));
    EXPECT_TRUE(shows(player, 1717, 1002, red));
    EXPECT_TRUE(shows(player, 1100, 825, red_glass));

    // The player goes, and then the window, in the middle of a morph and a glide.
    EXPECT_EQ(player.run(R"(mpv.miniMorph(0, 0, 480, 270, true, 16, 600000, true); mpv.fsAnimEnter(40000);
        await ui.fullscreen(true); await until(() => ui.size().width === 1920);
        setTimeout(() => { mpv.destroy(); ui.fullscreen(false); ui.close(); }))"),
              "null");
    EXPECT_EQ(player.wait_for_exit(), 0);
}

TEST(WindowEffects, CoversHideWhatLiesAtAStalePlace) {
    DesktopPlayer player(red_film, {{"QVUI_GLASS_LOG", "1"}});
    make_small(player);
    player.run("ui.place('qvui-video-picture', { x: 0, y: 200, width: 300, height: 100, opacity: 0.5 })");
    ASSERT_TRUE(shows(player, 500, 550, 0xd80000));
    player.run("ui.place('qvui-video-picture', { x: 0, y: 200, width: 300, height: 100 })");
    ASSERT_TRUE(shows(player, 500, 550, red_glass));
    ASSERT_NE(player.run("return mpv.miniMorph(400, 300, 800, 450, false, 0, 600000, false)"), "null");
    EXPECT_TRUE(shows(player, 500, 550, red));
    player.xdotool("search --onlyvisible --name Quorvane windowsize 720 405");  // ends the morph
    EXPECT_TRUE(shows(player, 500, 550, red_glass));
    EXPECT_TRUE(eventually([&] { return player.files.text_of("rz.log").contains("fit cover off"); }));
    EXPECT_THAT(player.files.text_of("errors"),
                testing::ContainsRegex("present seq [0-9]+ picture [0-9]+ taken true exact "));

    // It lasts 400 ms, which a busy machine may spend elsewhere.
    player.run("follows = false; mpv.pictureCovered(true, '', 0, '#00Ff00')");
    EXPECT_TRUE(eventually([&] {
        player.run("const on = ui.size().width < 1920; mpv.fsDirect(on); await ui.fullscreen(on)");
        return eventually([&] { return player.colour(500, 550) == 0x00ff00; }, std::chrono::seconds(1));
    }));
    EXPECT_TRUE(shows(player, 500, 310, red));
}

TEST(WindowEffects, ASpanScalesTheShadersLengthsOnlyWhileItLasts) {
    DesktopPlayer player(red_film);
    EXPECT_EQ(player.run(R"(await ui.frame(false); await morph(0, 0, 1000, 1000, false, 0, 30, false);
        const options = () => mpv.getProperty("glsl-shader-opts", "string");
        mpv.setProperty("glsl-shader-opts", "glow=1,sun_r=2"); mpv.fsLaidOut(0.75); mpv.fsAnimEnter(200);
        const during = options(); await ui.fullscreen(true); await until(() => options() !== during);
        await sharp(1920); return [during, options()])"),
              R"(["glow=1,sun_r=1.497006","glow=1,sun_r=2"])");
    EXPECT_THAT(player.files.text_of("errors"), HasSubstr("chain 1336x1002 for a measure of 750.0 px"));
}

}  // namespace
}  // namespace qv::app
