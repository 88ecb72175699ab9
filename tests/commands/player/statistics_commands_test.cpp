#include "src/commands/player/statistics_commands.h"

#include <gtest/gtest.h>

#include <memory>

#include "tests/support/interface.h"
#include "tests/support/no_window.h"

namespace qv::commands {
namespace {

class WindowWithVideo final : public test::NoWindow {
public:
    std::optional<host::Place> place_of(std::string_view element) const override {
        if (element != "video") return std::nullopt;
        return host::Place{10, 10, 640.4, 360};
    }
};

TEST(StatisticsCommands, ReportRenderStats) {
    const auto player = windows::new_player_state({}, false, windows::OutputRoute::split);
    Commands commands;
    add_statistics_commands(commands, player);
    test::TestInterface interface(std::move(commands).modules().value());
    interface.run("globalThis.mpv = native('mpv')");
    EXPECT_EQ(interface.run("const s = mpv.producerStats(); return [s.surface, s.overlay.element, s.route]"),
              R"([null,null,"Split"])");
    EXPECT_EQ(interface.run("return mpv.skLayerStats()"),
              R"({"attaches":0,"places":0,"hides":0,"noComposition":false,"display":null})");

    WindowWithVideo window;
    player->window = &window;
    player->display.set(host::DisplayInfo{
        .known = true, .hdr = true, .potential_headroom = 2.5F, .peak_nits = 500.0F, .refresh = 60.0F});
    player->picture.render_stats.presented = 7;
    player->picture.render_stats.swap_chain_size = platform::Size{640, 360};
    EXPECT_EQ(
        interface.run("return mpv.producerStats()"),
        R"({"surface":{"width":640,"height":360,"visible":true,"displayKnown":true,"headroom":2.5,)"
        R"("hdr":true,"refreshHz":60},"presented":7,"busy":0,"presentErrors":0,"renderErrors":0,)"
        R"("skipped":0,"slotTimeouts":0,"ringRebuilds":0,"ringWidth":640,"ringHeight":360,)"
        R"("overlay":{"on":false,"presented":0,"unchanged":0,"busy":0,"made":0,"freed":0,"width":0,)"
        R"("height":0,"element":{"width":0,"height":0,"visible":false}},"route":"Split",)"
        R"("sync":"display-resample","pace":{"turns":0,"lost":0,"late":0,"divisor":1,"blending":false}})");
    EXPECT_EQ(interface.run("return mpv.skLayerStats().display"),
              R"({"hdr":true,"sdrWhite":null,"peak":500,"fullFrame":null,"potentialHeadroom":2.5})");
    player->window = nullptr;
}

TEST(StatisticsCommands, ReportWhatIsBuilt) {
    const auto build_with = [](const std::filesystem::path& libmpv) {
        Commands commands;
        add_statistics_commands(commands, windows::new_player_state(libmpv, false, {}));
        test::TestInterface interface(std::move(commands).modules().value());
        return interface.run(
            "const b = native('mpv').diagBuild();"
            "return [Object.keys(b), b.ffmpeg.replace(/\\d+/g, 'N')]");
    };
    EXPECT_EQ(build_with(windows::libmpv_path()),
              R"([["installed","portable","ffmpeg"],"libavcodec N.N.N"])");
    EXPECT_EQ(build_with("/no/libmpv.so"), R"([["installed","portable","ffmpeg"],"libavcodec unknown"])");
}

}  // namespace
}  // namespace qv::commands
