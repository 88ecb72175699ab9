#include "src/windows/playback/picture_control.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "src/windows/playback/core.h"
#include "src/windows/playback/properties.h"
#include "tests/support/film.h"
#include "tests/support/no_window.h"
#include "tests/support/temporary_folder.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;

// Takes mpv's frames until the core ends, to skip them or to draw them.
void render(
    const CoreTask& task, std::promise<Result<>> started, std::span<mpv_render_param> how,
    const std::function<void()>& after_each = [] {}) {
    mpv_render_context* context = nullptr;
    std::string api = MPV_RENDER_API_TYPE_SW;
    mpv_render_param parameters[] = {{MPV_RENDER_PARAM_API_TYPE, api.data()}, {}};
    const LibMpv& lib = task.mpv.lib();
    ASSERT_GE(lib.mpv_render_context_create(&context, task.mpv.handle(), parameters), 0);
    started.set_value({});
    lib.mpv_render_context_set_update_callback(context, RenderSignal::render_update_callback,
                                               &task.player.render_signal);
    while (!task.stop.stop_requested()) {
        task.player.render_signal.wait(5ms);
        if (lib.mpv_render_context_update(context) == 0) continue;
        lib.mpv_render_context_render(context, how.data());
        after_each();
    }
    lib.mpv_render_context_set_update_callback(context, nullptr, nullptr);
    lib.mpv_render_context_free(context);
}

void skip_frames(const CoreTask& task, std::promise<Result<>> started) {
    int yes = 1;
    mpv_render_param skip[] = {{MPV_RENDER_PARAM_SKIP_RENDERING, &yes}, {}};
    render(task, std::move(started), skip);
}

// The green of a pixel near the middle, as drawn last.
std::atomic<int> drawn_green = 0;

void draw_in_memory(const CoreTask& task, std::promise<Result<>> started) {
    task.player.picture.in_memory = true;
    int size[] = {64, 64};
    std::string format = "rgb0";
    std::size_t stride = 64 * 4;
    std::vector<std::uint8_t> pixels(64 * stride);
    mpv_render_param draw[] = {{MPV_RENDER_PARAM_SW_SIZE, size},
                               {MPV_RENDER_PARAM_SW_FORMAT, format.data()},
                               {MPV_RENDER_PARAM_SW_STRIDE, &stride},
                               {MPV_RENDER_PARAM_SW_POINTER, pixels.data()},
                               {}};
    render(task, std::move(started), draw, [&] { drawn_green = pixels[32 * stride + 32 * 4 + 1]; });
}

bool soon(const std::function<bool()>& test) {
    for (const auto end = platform::Clock::now() + 10s; platform::Clock::now() < end;) {
        if (test()) return true;
        std::this_thread::sleep_for(1ms);
    }
    return false;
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
        return soon([&] { return lock_mpv_core(player).value()->text(name) == value; });
    }
    bool size_becomes(platform::Size size) {
        return soon([&] { return player.picture.size.load() == size; });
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
    EXPECT_TRUE(
        soon([&] { return player.picture.layout.get().unscaled == VideoLayout::Unscaled::downscale_big; }));
    ASSERT_TRUE(run_mpv_command(player, "set", {"keepaspect", "no"}));
    EXPECT_FALSE(player.picture.layout.get().keepaspect);

    ASSERT_TRUE(run_mpv_command(player, "stop", {}));
    EXPECT_TRUE(size_becomes({0, 0}));
    EXPECT_FALSE(player.picture.layout.get().keepaspect);
}

// mpv ends the process when it has to turn a frame in memory itself.
TEST_F(PictureControl, RotatesFramesBeforeTheyAreDrawnInMemory) {
    test::make_film(folder.path() / "film.mkv", "3");
    player.threads.render = draw_in_memory;
    ASSERT_TRUE(create_mpv_core(player, {{"loop", "inf"}}, {}));
    play("film.mkv");
    ASSERT_TRUE(size_becomes({64, 48}));
    ASSERT_TRUE(set_mpv_property(player, "video-rotate", 90));
    EXPECT_TRUE(size_becomes({48, 64}));

    // The interface's own filters take nothing away.
    ASSERT_TRUE(set_mpv_property(player, "vf", "crop=32:48"));
    EXPECT_TRUE(size_becomes({32, 48}));
    ASSERT_TRUE(run_mpv_command(player, "set", {"vf", "crop=16:48"}));
    EXPECT_TRUE(size_becomes({16, 48}));
    ASSERT_TRUE(run_mpv_command(player, "vf", {"clr", ""}));
    EXPECT_TRUE(size_becomes({48, 64}));
    ASSERT_TRUE(set_mpv_property(player, "video-rotate", 0));
    EXPECT_TRUE(size_becomes({64, 48}));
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
    EXPECT_TRUE(soon([] { return std::abs(drawn_green - 143) <= 3; })) << drawn_green;
    // As if somebody drew a slider to its end.
    for (int contrast = 0; contrast >= -100; contrast -= 5) {
        ASSERT_TRUE(set_mpv_property(player, "contrast", contrast));
    }
    EXPECT_TRUE(soon([] { return drawn_green == 0; })) << drawn_green;
}

const host::DisplayInfo sdr_display{.known = true, .refresh = 59.94F};
const host::DisplayInfo hdr_display{
    .known = true, .hdr = true, .sdr_white_nits = 240.0F, .peak_nits = 600.4F, .refresh = 120.0F};

TEST_F(PictureControl, DrawsInTheColoursOfTheDisplay) {
    ASSERT_TRUE(create_mpv_core(player, {{"target-trc", "srgb"}}, {}));
    const auto drawn_as = [&](LayerKind kind) {
        return soon([&] { return player.picture.confirmed_mpv_target.get().kind == kind; });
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
    EXPECT_TRUE(soon([&] { return mapping().request.has_value(); }));
    EXPECT_EQ(mapping().source_path, folder / "hdr.mkv");
    EXPECT_EQ(mapping().request->target_max, 600);
    EXPECT_EQ(tone_map_mismatch(*mapping().request), std::nullopt);
    ASSERT_TRUE(mapping().table);
    EXPECT_FALSE(mapping().table->get().lut.empty());

    ASSERT_TRUE(set_mpv_property(player, "tone-mapping", "mobius"));
    EXPECT_TRUE(soon([&] { return tone_map_mismatch(*mapping().request) == "tone-mapping=mobius"; }));
    EXPECT_FALSE(mapping().table);
    ASSERT_TRUE(set_mpv_property(player, "target-colorspace-hint", "no"));
    EXPECT_TRUE(soon([&] { return !mapping().request; }));
}

TEST_F(PictureControl, KnowsWhenFramesAreBlended) {
    ASSERT_TRUE(create_mpv_core(player, {{"interpolation", true}}, {}));
    display_change_hook(player, 1, sdr_display);
    const auto mixed = [&](bool on) {
        return soon([&] { return player.picture.frame_blending_active == on; });
    };
    EXPECT_TRUE(mixed(true));
    ASSERT_TRUE(set_mpv_property(player, "video-sync", "audio"));
    EXPECT_TRUE(mixed(false));
}

}  // namespace
}  // namespace qv::windows
