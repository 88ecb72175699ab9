#include "src/windows/preview_request.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <limits>
#include <memory>
#include <string>

#include "host/event_sink.h"
#include "src/windows/core.h"
#include "tests/support/no_window.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;

class Answer final : public host::EventSink {
public:
    void emit(std::string_view, std::string_view event, Json payload) override {
        if (event == "preview") text_.set_value(write_json(payload));
    }
    std::string text() {
        auto text = text_.get_future();
        return text.wait_for(10s) == std::future_status::ready ? text.get() : "no answer";
    }

private:
    std::promise<std::string> text_;
};

TEST(PreviewRequest, IsAnsweredOnceWhateverHappens) {
    test::NoWindow window;
    const auto player = new_player_state(libmpv_path(), true, OutputRoute::ux_layer);
    player->window = &window;
    const auto ask = [&](double id, const std::shared_ptr<PlayerState>& whom) {
        const auto answer = std::make_shared<Answer>();
        host::set_event_sink(answer);
        start_preview_thread(whom, {.id = id, .source = "film.mkv", .position = 61.4});
        auto text = answer->text();
        host::set_event_sink(nullptr);
        return text;
    };

    EXPECT_EQ(ask(1, std::make_shared<PlayerState>("", true, OutputRoute::split)),
              R"({"id":1.0,"ok":false,"error":"the preview core is shown on the layer route only"})");
    EXPECT_EQ(ask(std::numeric_limits<double>::infinity(), player),
              R"({"id":null,"ok":false,"error":"mpv is not initialized"})");
    ASSERT_TRUE(create_mpv_core(*player, {}, {}));
    EXPECT_EQ(ask(3, player), R"({"id":3.0,"ok":false,"error":"the window's display is not known yet"})");

    player->display.set(host::DisplayInfo{.known = true, .hdr = true});
    player->preview_host = [](const PreviewRequest& request, const LayerTarget& target,
                              Mpv&) -> Result<double> {
        if (target.kind != LayerKind::hdr10) return fail("wrong colours");
        return request.position - 0.04;
    };
    EXPECT_EQ(ask(4, player), R"({"id":4.0,"ok":true,"value":61.36})");
}

}  // namespace
}  // namespace qv::windows
