#include "src/windows/playback/core_options.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <string>

#include "platform/environment.h"

namespace qv::windows {
namespace {

// "name=value" for every option in the order in which mpv gets them.
std::string text_of(const CoreOptions& options) {
    std::string text;
    for (const CoreOption& option : options.list) text += fmt::format("{}={} ", option.name, option.value);
    return text;
}

TEST(CoreOptions, ThePlayerHasTheLastWord) {
    const WantedOptions wanted{
        {"vo", "x11"},    {"video-sync", "audio"},   {"wid", 5},        {"deband", true},
        {"sid", nullptr}, {"gpu-context", "x11egl"}, {"gpu-api", "gl"}, {"slang", JsonArray{1, "a"}}};
    PlayerState player({}, true, OutputRoute::ux_layer);
    player.threads.render = [](const CoreTask&, std::promise<Result<>>) {};
    EXPECT_EQ(text_of(core_options(wanted, player)),
              R"(video-sync=audio deband=yes slang=[1,"a"] )"
              "vo=libmpv hdr-compute-peak=no video-sync=display-resample target-trc=auto target-prim=bt.709 "
              "target-peak=auto load-stats-overlay=no ao=null mute=yes volume=0 ");
    PlayerState silent({}, false, {});
    EXPECT_EQ(
        text_of(core_options({{"load-stats-overlay", true}}, silent)),
        "load-stats-overlay=yes vo=null hdr-compute-peak=no video-sync=display-resample target-trc=auto "
        "target-prim=bt.709 target-peak=auto ");
}

TEST(CoreOptions, ChoosesTheCurveOfSdrFrames) {
    PlayerState player({}, false, OutputRoute::ux_layer);
    EXPECT_EQ(core_options({{"target-trc", "srgb"}, {"target-trc", "linear"}}, player).sdr_transfer, "srgb");
    EXPECT_EQ(core_options({{"target-trc", "linear"}}, player).sdr_transfer, "auto");
    platform::set_environment("QVUI_SDR_TRC", "");
    EXPECT_EQ(core_options({{"target-trc", "srgb"}}, player).sdr_transfer, "");
    platform::remove_environment("QVUI_SDR_TRC");
}

TEST(CoreOptions, TakesFurtherOnesFromTheEnvironment) {
    PlayerState player({}, false, OutputRoute::element);
    platform::set_environment("QVUI_MPV_EXTRA", "a=1;;b;c=x=y");
    platform::set_environment("QVUI_SYNC", "audio");
    const std::string text = text_of(core_options({}, player));
    platform::remove_environment("QVUI_MPV_EXTRA");
    platform::remove_environment("QVUI_SYNC");
    EXPECT_TRUE(text.ends_with(" load-stats-overlay=no a=1 c=x=y ")) << text;
    EXPECT_NE(text.find(" video-sync=audio "), std::string::npos) << text;
}

}  // namespace
}  // namespace qv::windows
