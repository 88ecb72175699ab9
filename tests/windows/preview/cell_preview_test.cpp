#include "src/windows/preview/cell_preview.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "platform/window.h"
#include "src/media/services/media_services.h"
#include "tests/support/film.h"
#include "tests/support/no_window.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_display.h"
#include "tests/windows/tonemap/bright_film.h"

namespace qv::windows {
namespace {

struct ComposedWindow : test::NoWindow {
    platform::Composition* composition() override { return composed; }
    platform::Composition* composed = nullptr;
};

TEST(CellPreview, ShowsThePartAskedForUnlessANewerRequestCameFirst) {
    const test::VirtualDisplay display;
    const test::TemporaryFolder folder;
    const std::string film = folder / "pq.mkv";
    // Bright above, black below.
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=0xa0a0a0:s=64x24:d=1,pad=64:48", "-c:v", "ffv1",
                      "-color_trc", "smpte2084", film});
    const auto windows = platform::WindowSystem::open().value();
    const auto window = windows->create({.size = {100, 100}}).value();
    const auto composition = platform::Composition::create(*windows, *window).value();
    ComposedWindow host_window;
    host_window.composed = composition.get();
    const auto player = new_player_state({}, true, OutputRoute::ux_layer);
    player->window = &host_window;
    display_change_hook(*player, 1, {.known = true, .hdr = true, .potential_headroom = 4});
    media::MediaServices media(folder / "cache");
    PreviewLayer layer;
    layer.attach({window.get(), composition.get(), &composition->root()});
    layer.place(host::Place{0, 0, 100, 100});

    const auto show = [&](PreviewTicket ticket, std::vector<double> crop) {
        return show_thumb_cell(*player, layer, media.storyboard(),
                               {media.storyboard().request(film), 0.4, ticket, std::move(crop)});
    };
    const auto bright_at = [&](std::size_t y) {
        return std::to_integer<int>(composition->read_picture().value().pixels[(y * 100 + 50) * 4 + 1]) > 100;
    };
    ASSERT_OK(show({6, true}, {}));
    EXPECT_TRUE(bright_at(10));
    EXPECT_FALSE(bright_at(90));
    ASSERT_OK(show({5, true}, {0, 0, 1, 0.25}));
    EXPECT_FALSE(bright_at(90));
    ASSERT_OK(show({7, true}, {0, 0, 1, 0.25}));
    EXPECT_TRUE(bright_at(90));

    // Only the film that plays gets its tone mapping, here to a very dim display.
    CellToneMapRequest dim = bright_film();
    dim.target_max = 5;
    const auto table = std::make_shared<CellToneTable>(build_tonemap_curve(dim));
    for (const std::string& playing : {std::string("other.mkv"), film}) {
        player->picture.cell_tone_map_state.set({.source_path = playing, .table = table});
        ASSERT_OK(show({8, true}, {}));
        EXPECT_EQ(bright_at(10), playing != film);
    }
}

}  // namespace
}  // namespace qv::windows
