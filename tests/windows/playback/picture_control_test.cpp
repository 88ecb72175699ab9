#include "src/windows/playback/picture_control.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/descriptor.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/properties.h"
#include "src/windows/render/mpv_renderer.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/no_window.h"
#include "tests/support/temporary_folder.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;
using test::eventually;

const host::DisplayInfo sdr_display{.known = true, .refresh = 59.94F};
const host::DisplayInfo hdr_display{
    .known = true, .hdr = true, .sdr_white_nits = 240.0F, .peak_nits = 600.4F, .refresh = 120.0F};

// The green of a pixel near the middle, as drawn last.
std::atomic<int> drawn_green = 0;

// Draws mpv's frames in memory until the core ends.
void draw_in_memory(const CoreTask& task, std::promise<Result<>> started) {
    const auto renderer = MpvRenderer::create(task.mpv, task.player.render_signal, nullptr).value();
    started.set_value({});
    constexpr std::size_t stride = 64 * 4;
    std::vector<std::byte> pixels(64 * stride);
    const platform::Canvas canvas{.size = {64, 64}, .pixels = pixels, .stride = stride};
    while (!task.stop.stop_requested()) {
        task.player.render_signal.wait(5ms);
        if (!renderer->has_new_frame()) continue;
        if (renderer->draw(canvas, platform::PixelFormat::bgra8) == Drawn::frame) {
            drawn_green = std::to_integer<int>(pixels[32 * stride + 32 * 4 + 1]);
        }
        renderer->shown();
    }
}

// Skips them, with a render context that adds no filters.
void skip_frames(const CoreTask& task, std::promise<Result<>> started) {
    mpv_render_context* context = nullptr;
    std::string api = MPV_RENDER_API_TYPE_SW;
    mpv_render_param parameters[] = {{MPV_RENDER_PARAM_API_TYPE, api.data()}, {}};
    const LibMpv& lib = task.mpv.lib();
    ASSERT_GE(lib.mpv_render_context_create(&context, task.mpv.handle(), parameters), 0);
    started.set_value({});
    int yes = 1;
    mpv_render_param skip[] = {{MPV_RENDER_PARAM_SKIP_RENDERING, &yes}, {}};
    while (!task.stop.stop_requested()) {
        task.player.render_signal.wait(5ms);
        if (lib.mpv_render_context_update(context) != 0) lib.mpv_render_context_render(context, skip);
    }
    lib.mpv_render_context_free(context);
}

class PictureControl : public testing::Test {
protected:
    PictureControl() {
        player.threads.render = skip_frames;
        player.threads.control = watch_video_params;
        player.window = &window;
    }

    void play(const std::string& film) {
        ASSERT_TRUE(run_mpv_command(player, "loadfile", {(folder.path() / film).native()}));
    }
    bool option_becomes(const char* name, const std::string& value) {
        return eventually([&] { return lock_mpv_core(player).value()->text(name) == value; });
    }
    bool size_becomes(platform::Size size) {
        return eventually([&] { return player.picture.size.load() == size; });
    }

    test::TemporaryFolder folder;
    test::NoWindow window;
    PlayerState player{libmpv_path(), true, OutputRoute::ux_layer};
};

TEST_F(PictureControl, FollowsSizeAndLayout) {
    test::make_film(folder.path() / "film.mkv", "1");
    ASSERT_TRUE(create_mpv_core(player, {{"pause", true}, {"panscan", 0.25}}, {}));
    play("film.mkv");
    EXPECT_TRUE(size_becomes({64, 48}));
    ASSERT_TRUE(set_mpv_property(player, "video-rotate", 90));
    EXPECT_TRUE(size_becomes({48, 64}));
    EXPECT_EQ(player.picture.layout.get().panscan, 0.25);

    ASSERT_TRUE(set_mpv_property(player, "video-unscaled", "downscale-big"));
    EXPECT_TRUE(eventually(
        [&] { return player.picture.layout.get().unscaled == VideoLayout::Unscaled::downscale_big; }));
    ASSERT_TRUE(run_mpv_command(player, "set", {"keepaspect", "no"}));
    EXPECT_FALSE(player.picture.layout.get().keepaspect);

    ASSERT_TRUE(run_mpv_command(player, "stop", {}));
    EXPECT_TRUE(size_becomes({0, 0}));
    EXPECT_FALSE(player.picture.layout.get().keepaspect);
}

// Both its render thread and its control thread wait for it, and go on when the disk answers.
TEST_F(PictureControl, ACoreThatHangsOnASilentDiskLeavesThePictureToTheNextOne) {
    test::make_film(folder.path() / "film.mkv", "1");
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=s=32x32:r=25:d=1", folder / "next.mkv"});
    const std::string pipe = folder / "films.m3u";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    ASSERT_TRUE(create_mpv_core(player, {{"pause", true}, {"keep-open", true}}, {}));
    play("film.mkv");
    ASSERT_TRUE(size_becomes({64, 48}));
    ASSERT_FALSE(run_mpv_command(player, "loadlist", {"lavf://" + pipe}));
    display_change_hook(player, 1, sdr_display);
    std::this_thread::sleep_for(100ms);  // the control thread asks mpv about it
    std::jthread ending([&] { destroy_mpv_core(player); });

    ASSERT_TRUE(eventually([&] { return create_mpv_core(player, {{"pause", true}}, {}).has_value(); }));
    play("next.mkv");
    ASSERT_TRUE(size_becomes({32, 32}));
    EXPECT_EQ(player.cores, 2);
    static_cast<void>(platform::Descriptor(::open(pipe.c_str(), O_WRONLY | O_NONBLOCK)));
    ending.join();
    EXPECT_EQ(player.cores, 1);
    EXPECT_EQ(player.picture.size.load(), platform::Size(32, 32));
}

TEST_F(PictureControl, RotatesFramesInMemoryBehindTheInterfacesFilters) {
    test::make_film(folder.path() / "film.mkv", "3");
    player.threads.render = draw_in_memory;
    ASSERT_TRUE(create_mpv_core(player, {{"loop", "inf"}}, {}));
    play("film.mkv");
    ASSERT_TRUE(size_becomes({64, 48}));
    ASSERT_TRUE(set_mpv_property(player, "video-rotate", 90));
    EXPECT_TRUE(size_becomes({48, 64}));

    // The interface neither sees these filters nor takes them away.
    ASSERT_TRUE(set_mpv_property(player, "vf", "lavfi=[crop=32:48,null],hflip"));
    EXPECT_TRUE(size_becomes({48, 32}));
    EXPECT_TRUE(eventually([&] { return lock_mpv_core(player).value()->text("vf")->contains("transpose"); }));
    EXPECT_EQ(get_mpv_property(player, "vf", "string").value().text(),
              "lavfi=graph=%15%crop=32:48,null,hflip");
    const auto refused = set_mpv_property(player, "vf", "no-such-filter");
    ASSERT_FALSE(refused);
    EXPECT_TRUE(refused.error().message().contains("to 'no-such-filter'")) << refused.error().message();

    ASSERT_TRUE(run_mpv_command(player, "vf", {"clr", ""}));
    ASSERT_TRUE(set_mpv_property(player, "video-rotate", 45));
    EXPECT_TRUE(size_becomes({79, 79}));
    ASSERT_TRUE(set_mpv_property(player, "video-rotate", 0));
    EXPECT_TRUE(size_becomes({64, 48}));
}

TEST_F(PictureControl, FollowsTheChoiceOfSdrHoweverItIsMade) {
    ASSERT_TRUE(create_mpv_core(player, {}, {}));
    for (const bool sdr : {true, false, true}) {
        ASSERT_TRUE(run_mpv_command(player, "set", {"target-colorspace-hint", sdr ? "no" : "yes"}));
        EXPECT_TRUE(eventually([&] { return player.picture.sdr_output_chosen == sdr; }));
    }
}

TEST_F(PictureControl, DrawsInMemoryWithTheBrightnessOfFilmAndViewer) {
    // 51 nits, a quarter of SDR's white.
    test::run_ffmpeg({"-f", "lavfi", "-i",
                      "color=s=64x48:r=25:d=2,format=yuv420p10,geq=lum=451:cb=512:cr=512", "-c:v", "ffv1",
                      "-color_trc", "smpte2084", "-color_primaries", "bt2020", "-colorspace", "bt2020nc",
                      (folder / "hdr.mkv").native()});
    player.threads.render = draw_in_memory;
    ASSERT_TRUE(create_mpv_core(player, {{"loop", "inf"}}, {}));
    play("hdr.mkv");
    EXPECT_TRUE(eventually([] { return std::abs(drawn_green - 143) <= 3; })) << drawn_green;
    // As if somebody drew a slider to its end.
    for (int contrast = 0; contrast >= -100; contrast -= 5) {
        ASSERT_TRUE(set_mpv_property(player, "contrast", contrast));
    }
    EXPECT_TRUE(eventually([] { return drawn_green == 0; })) << drawn_green;
}

TEST_F(PictureControl, DrawsInTheColoursOfTheDisplay) {
    ASSERT_TRUE(create_mpv_core(player, {{"target-trc", "srgb"}}, {}));
    const auto drawn_as = [&](LayerKind kind) {
        return eventually([&] { return player.picture.confirmed_mpv_target.get().kind == kind; });
    };
    display_change_hook(player, 1, sdr_display);
    EXPECT_TRUE(drawn_as(LayerKind::sdr));
    EXPECT_TRUE(option_becomes("target-trc", "srgb"));
    EXPECT_TRUE(option_becomes("override-display-fps", "59.940000"));

    // The swap chain must follow first; this one does so at once.
    player.picture.render_chain_kind = LayerKind::hdr10;
    display_change_hook(player, 1, hdr_display);
    EXPECT_TRUE(drawn_as(LayerKind::hdr10));
    const auto mpv = lock_mpv_core(player).value();
    EXPECT_EQ(mpv->text("target-trc"), "pq");
    EXPECT_EQ(mpv->text("target-prim"), "bt.2020");
    EXPECT_EQ(mpv->text("target-peak"), "600");

    // Nobody confirms the next one: mpv draws in the new colours all the same.
    ASSERT_TRUE(set_mpv_property(player, "target-colorspace-hint", "no"));
    EXPECT_TRUE(drawn_as(LayerKind::sdr));
    EXPECT_EQ(mpv->text("target-peak"), "auto");
    ASSERT_TRUE(set_mpv_property(player, "target-colorspace-hint", "auto"));
    EXPECT_TRUE(drawn_as(LayerKind::hdr10));
}

TEST_F(PictureControl, KeepsHowHdrFilmsAreMapped) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=s=64x48:r=25:d=1", "-c:v", "ffv1", "-pix_fmt", "yuv420p10",
                      "-color_trc", "smpte2084", "-color_primaries", "bt2020", "-colorspace", "bt2020nc",
                      (folder / "hdr.mkv").native()});
    ASSERT_TRUE(create_mpv_core(player, {{"pause", true}}, {}));
    player.picture.render_chain_kind = LayerKind::hdr10;
    display_change_hook(player, 1, hdr_display);
    play("hdr.mkv");
    const auto mapping = [&] { return player.picture.cell_tone_map_state.get(); };
    EXPECT_TRUE(eventually([&] { return mapping().request.has_value(); }));
    EXPECT_EQ(mapping().source_path, folder / "hdr.mkv");
    EXPECT_EQ(mapping().request->target_max, 600);
    EXPECT_FLOAT_EQ(mapping().request->source_max_luma, 10'000);
    EXPECT_EQ(tone_map_mismatch(*mapping().request), std::nullopt);
    ASSERT_TRUE(mapping().table);
    EXPECT_FALSE(mapping().table->get().lut.empty());

    ASSERT_TRUE(set_mpv_property(player, "tone-mapping", "mobius"));
    EXPECT_TRUE(eventually([&] { return tone_map_mismatch(*mapping().request) == "tone-mapping=mobius"; }));
    EXPECT_FALSE(mapping().table);
    ASSERT_TRUE(set_mpv_property(player, "target-colorspace-hint", "no"));
    EXPECT_TRUE(eventually([&] { return !mapping().request; }));
}

TEST_F(PictureControl, KnowsWhenFramesAreBlended) {
    ASSERT_TRUE(create_mpv_core(player, {{"interpolation", true}}, {}));
    display_change_hook(player, 1, sdr_display);
    const auto mixed = [&](bool on) {
        return eventually([&] { return player.picture.frame_blending_active == on; });
    };
    EXPECT_TRUE(mixed(true));
    ASSERT_TRUE(set_mpv_property(player, "video-sync", "audio"));
    EXPECT_TRUE(mixed(false));
}

}  // namespace
}  // namespace qv::windows
