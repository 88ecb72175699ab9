#include "src/windows/playback/preview_request.h"

#include <gtest/gtest.h>

#include <limits>
#include <memory>
#include <string>

#include "src/windows/playback/core.h"
#include "src/windows/playback/properties.h"
#include "tests/support/event_recorder.h"
#include "tests/support/no_window.h"

namespace qv::windows {
namespace {

class Previews final : public PreviewHost {
public:
    Result<double> show(const PreviewRequest& request, const LayerTarget& target, Mpv&) override {
        if (target.kind != LayerKind::hdr10) return fail("wrong colours");
        return request.position - 0.04;
    }
    void set_option(const std::string& name, const std::string& value) override {
        heard += name + "=" + value + " ";
    }
    std::stop_token film() override { return {}; }
    void release() override { heard += "release "; }

    std::string heard;
};

TEST(PreviewRequest, IsAnsweredOnceWhateverHappens) {
    test::NoWindow window;
    const auto player = new_player_state(libmpv_path(), true, OutputRoute::ux_layer);
    player->window = &window;
    test::EventRecorder events;
    const auto ask = [&](double id, const std::shared_ptr<PlayerState>& whom) {
        start_preview_thread(whom, {.id = id, .source = "film.mkv", .position = 61.4});
        return events.next("mpv", "preview");
    };

    EXPECT_EQ(
        ask(1, std::make_shared<PlayerState>("", true, OutputRoute::split)),
        R"({"id":1.0,"ok":false,"error":"the preview core is shown on the composition-layer route only"})");
    EXPECT_EQ(ask(std::numeric_limits<double>::infinity(), player),
              R"({"id":null,"ok":false,"error":"mpv is not initialized"})");
    ASSERT_TRUE(create_mpv_core(*player, {}, {}));
    EXPECT_EQ(ask(3, player), R"({"id":3.0,"ok":false,"error":"the window's display is not known yet"})");

    player->display.set(host::DisplayInfo{.known = true, .hdr = true});
    player->preview_host = std::make_shared<Previews>();
    EXPECT_EQ(ask(4, player), R"({"id":4.0,"ok":true,"value":61.36})");
    player->picture.in_memory = true;
    EXPECT_EQ(ask(5, player), R"({"id":5.0,"ok":false,"error":"wrong colours"})");
    // Else the last request's thread may end the core while the process ends.
    destroy_mpv_core(*player);
}

TEST(PreviewHost, FollowsWhatPlays) {
    test::NoWindow window;
    const auto previews = std::make_shared<Previews>();
    PlayerState player{libmpv_path(), true, OutputRoute::ux_layer};
    player.window = &window;
    player.preview_host = previews;
    EXPECT_FALSE(run_mpv_command(player, "stop", {}));  // nothing plays
    ASSERT_TRUE(create_mpv_core(player, {}, {}));
    EXPECT_TRUE(set_mpv_property(player, "contrast", 5));
    EXPECT_TRUE(set_mpv_property(player, "hwdec", "auto"));
    EXPECT_TRUE(set_mpv_property(player, "pause", true));
    EXPECT_FALSE(run_mpv_command(player, "seek", {10}));
    EXPECT_EQ(previews->heard, "contrast=5 ");
    EXPECT_TRUE(run_mpv_command(player, "loadfile", {"film.mkv"}));
    destroy_mpv_core(player);
    EXPECT_EQ(previews->heard, "contrast=5 release release ");
}

}  // namespace
}  // namespace qv::windows
