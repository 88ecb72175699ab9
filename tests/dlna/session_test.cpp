// Loads on renderers that refuse what the packaged ones take.
#include "src/dlna/state/session.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "net/runtime.h"
#include "src/dlna/state/dlna_state.h"
#include "tests/support/stand_in_service.h"

namespace qv::dlna {
namespace {

struct StubbornRenderer : testing::Test {
    // It refuses the requests that contain `refused`, and from the load on answers all others with `values`.
    // Returns the error.
    std::string load(const std::string& refused, const std::string& values, double position = 0) {
        const auto is_loaded = std::make_shared<std::atomic<bool>>(false);
        device.answer_with("/av", [=](const std::string& request) {
            if (request.contains("#SetAVTransportURI")) *is_loaded = true;
            return request.contains(refused)
                       ? test::http_answer(500, "<e><errorCode>701</errorCode></e>")
                       : test::http_answer(200, "<e>" + (*is_loaded ? values : "") + "</e>");
        });
        const auto loaded =
            net::block_on(load_on_renderer(session, loads.take_ticket(), {.mime = "video/mp4"}, position));
        return loaded ? "" : loaded.error().message();
    }

    const std::string playing =
        "<CurrentTransportState>PLAYING</CurrentTransportState><RelTime>0:00:01</RelTime>";
    test::StandInService device;
    cast::LoadQueue loads;
    const SharedSession session =
        std::make_shared<DlnaSession>(DeviceClient(true), DlnaDeviceInfo{.control_url = device.url("/av")});
};

TEST_F(StubbornRenderer, ARefusedPlayIsJudgedByTheTransportState) {
    EXPECT_EQ(load("#Play", "<CurrentTransportStatus>ERROR_OCCURRED</CurrentTransportStatus>"),
              "refused:play:video/mp4:renderer reported ERROR_OCCURRED");
    EXPECT_EQ(session->status.get().error, "load_failed");
    EXPECT_EQ(load("#Play", playing), "");
    EXPECT_EQ(session->status.get().state, "buffering");
}

TEST_F(StubbornRenderer, GetsTheNextFilmWhenTheFormerOneHasStopped) {
    std::string requests;  // one at a time
    int transport_questions = 0;
    device.answer_with("/av", [&](const std::string& request) {
        const std::size_t action = request.find("#") + 1;
        requests += request.substr(action, request.find('"', action) - action) + " ";
        if (request.contains("#GetTransportInfo")) ++transport_questions;
        const char* state = transport_questions < 3   ? "TRANSITIONING"
                            : transport_questions < 6 ? "PLAYING"
                                                      : "STOPPED";
        return test::http_answer(
            200, fmt::format("<e><CurrentTransportState>{}</CurrentTransportState></e>", state));
    });
    EXPECT_TRUE(net::block_on(load_on_renderer(session, loads.take_ticket(), {.mime = "video/mp4"}, 0)));
    EXPECT_EQ(requests,
              "GetTransportInfo GetTransportInfo GetTransportInfo Stop GetTransportInfo "
              "GetTransportInfo GetTransportInfo GetPositionInfo SetAVTransportURI Play ");
}

TEST_F(StubbornRenderer, ASeekTriesBothUnitsAndItsRefusalDoesNotFailTheLoad) {
    EXPECT_EQ(load("#Seek", playing, 65), "");
    EXPECT_TRUE(device.requests().back().contains("<Unit>ABS_TIME</Unit><Target>0:01:05</Target>"));
}

TEST_F(StubbornRenderer, ALoadPlaysByItselfAndEndsWhereTheViewerHasSoughtMeanwhile) {
    std::atomic<bool> is_loaded = false;
    std::atomic<int> plays = 0;
    const auto control = [&](const char* action, double value = 0) {
        EXPECT_TRUE(net::block_on(control_renderer(session, action, value)));
    };
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Play")) ++plays;
        if (request.contains("#SetAVTransportURI")) {
            control("play");
            EXPECT_FALSE(net::block_on(control_renderer(session, "pause", {})));
            EXPECT_EQ(plays, 0);
            control("seek", 65);
            is_loaded = true;
        }
        if (request.contains("#Seek")) {
            EXPECT_TRUE(request.contains("<Target>0:01:05</Target>"));
            control("play");  // the viewer may have paused it
        }
        return test::http_answer(200, "<e>" + (is_loaded ? playing : "") + "</e>");
    });
    EXPECT_TRUE(net::block_on(load_on_renderer(session, loads.take_ticket(), {.mime = "video/mp4"}, 0)));
    EXPECT_EQ(plays, 2);
}

TEST_F(StubbornRenderer, GetsNoControlThatWasMeantForTheFilmBefore) {
    const auto take_next_film = [](SharedSession playing_on, net::Mutex::Guard turn) -> net::Task<> {
        const auto last_control = std::move(turn);
        playing_on->status.with([](DlnaStatus& status) {
            status.begin_load("", 0, 0);
            status.accept_load(true);
        });
        co_return;
    };
    auto turn = session->control_lock->try_lock().value();
    net::block_on(net::join(control_renderer(session, "pause", {}), control_renderer(session, "play", {}),
                            control_renderer(session, "seek", 65), take_next_film(session, std::move(turn))));
    EXPECT_TRUE(device.requests().empty());

    std::optional<net::AbortOnDrop> load;
    device.answer_with("/av", [&](const std::string& request) {
        if (!request.contains("REL_TIME")) return test::http_answer(200, "<e/>");
        load.emplace(net::spawn(load_on_renderer(session, loads.take_ticket(), {.mime = "video/mp4"}, 0)));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return test::http_answer(500);
    });
    EXPECT_TRUE(net::block_on(control_renderer(session, "seek", 65)));
    EXPECT_TRUE(device.requests().at(1).contains("ABS_TIME"));
}

TEST_F(StubbornRenderer, GetsControlsInTheOrderOfTheirCalls) {
    device.answer("/av", test::http_answer(200, "<e/>"));
    net::block_on(net::join(control_renderer(session, "seek", 10), control_renderer(session, "seek", 15),
                            control_renderer(session, "seek", 20), control_renderer(session, "pause", {})));
    const auto requests = device.requests();
    ASSERT_EQ(requests.size(), 3);
    EXPECT_TRUE(requests[1].contains("<Target>0:00:20</Target>"));
    EXPECT_TRUE(requests[2].contains("#Pause"));
}

// Behind a load from the beginning. The volume is still being set as the load ends.
TEST_F(StubbornRenderer, GetsTheLastSeekOnceTheFilmRuns) {
    std::atomic<bool> runs = false;
    device.answer_with("/av", [&](const std::string& request) {
        EXPECT_EQ(request.contains("#Seek"), runs && request.contains("<Target>0:00:20</Target>"));
        return test::http_answer(200, "<e/>");
    });
    const auto begin_to_play = [](SharedSession playing_on, net::Mutex::Guard turn,
                                  std::atomic<bool>& has_begun) -> net::Task<> {
        playing_on->status.with([](DlnaStatus& status) {
            status.accept_load(false);
            status.former = PositionInfo();
        });
        { const auto last_control = std::move(turn); }
        co_await net::sleep_for(std::chrono::milliseconds(300));
        has_begun = true;
        playing_on->status.with([](DlnaStatus& status) { status.former.reset(); });
    };
    session->status.with([](DlnaStatus& status) { status.begin_load("", 0, 0); });
    auto turn = session->control_lock->try_lock().value();
    net::block_on(net::join(control_renderer(session, "seek", 10), control_renderer(session, "seek", 20),
                            begin_to_play(session, std::move(turn), runs)));
    EXPECT_EQ(device.requests().size(), 1);
}

TEST(DlnaSessions, TakeTurnsOnARendererThatIsChosenAgain) {
    DlnaState state(nullptr);
    const auto choose = [&](const char* url) {
        state.connect({.control_url = url});
        return state.current_dlna_renderer().value();
    };
    const SharedSession first = choose("http://127.0.0.1:9/a");
    const SharedSession second = choose("http://127.0.0.1:9/a");
    EXPECT_EQ(first->control_lock, second->control_lock);
    EXPECT_EQ(net::block_on(control_renderer(first, "play", {})).error().message(), "not connected");
    EXPECT_NE(choose("http://127.0.0.1:9/b")->control_lock, second->control_lock);
}

TEST_F(StubbornRenderer, ASeekWaitsWhileTheFormerFilmIsToldOf) {
    const net::AbortOnDrop polling(net::spawn(run_dlna_session(session)));
    std::atomic<int> answers = 0;  // since the film was to play
    std::atomic<bool> is_swallowed = false;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Play")) answers = 1;
        const bool runs = answers > 0 && ++answers > 6;
        if (request.contains("#Stop")) answers = 0;
        if (request.contains("#Seek")) is_swallowed = !runs;
        return test::http_answer(200, "<e><CurrentTransportState>" +
                                          std::string(answers > 0 ? "PLAYING" : "STOPPED") +
                                          "</CurrentTransportState><TrackDuration>" +
                                          std::string(runs ? "0:02:00</TrackDuration><RelTime>0:00:00"
                                                           : "0:01:00</TrackDuration><RelTime>0:00:30") +
                                          "</RelTime></e>");
    });
    for (const double position : {65, 0}) {
        is_swallowed = true;
        EXPECT_TRUE(
            net::block_on(load_on_renderer(session, loads.take_ticket(), {.mime = "video/mp4"}, position)));
        if (position == 0) {
            EXPECT_TRUE(net::block_on(control_renderer(session, "seek", 65)));
        }
        EXPECT_FALSE(is_swallowed);
    }
}

}  // namespace
}  // namespace qv::dlna
