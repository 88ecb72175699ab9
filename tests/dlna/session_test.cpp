// Loads on renderers that refuse what the packaged ones take.
#include "src/dlna/state/session.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <atomic>
#include <sstream>
#include <thread>

#include "net/runtime.h"
#include "src/cast/state/cast_state.h"
#include "src/dlna/state/loads.h"
#include "tests/dlna/television.h"
#include "tests/support/eventually.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::dlna {
namespace {

net::Task<Result<>> load_film(const SharedSession& session, cast::LoadQueue& loads, double start) {
    cast::LoadTicket ticket = loads.take_ticket();
    auto load =
        session->status.with([&](DlnaStatus& status) { return status.expect_film(ticket.number(), start); });
    return load_on_renderer(session, {std::move(ticket), std::move(load)},
                            {.url = "http://10.0.0.9/a.mp4", .mime = "video/mp4"});
}

struct StubbornRenderer : testing::Test {
    // It refuses the requests that contain `refused`, and from the load on answers all others with `values`.
    // Returns the error.
    std::string load(const std::string& refused, const std::string& values, double position = 0) {
        const auto is_loaded = std::make_shared<std::atomic<bool>>(false);
        device.answer_with("/av", [=, this](const std::string& request) {
            if (request.contains("#SetAVTransportURI")) *is_loaded = true;
            return request.contains(refused)
                       ? refusal
                       : test::http_answer(200, "<e>" + (*is_loaded ? values : "") + "</e>");
        });
        const auto loaded = net::block_on(load_film(session, loads, position));
        return loaded ? "" : loaded.error().message();
    }

    net::Task<Result<>> control(std::string action, std::optional<double> value = {}) {
        return control_renderer(session, std::move(action), value, loads.take_ticket());
    }

    const std::string playing =
        "<CurrentTransportState>PLAYING</CurrentTransportState><RelTime>0:00:01</RelTime>";
    std::string refusal = test::http_answer(500, "<e><errorCode>701</errorCode></e>");
    const std::string stopped = "<e><CurrentTransportState>STOPPED</CurrentTransportState></e>";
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
    EXPECT_TRUE(net::block_on(load_film(session, loads, 0)));
    EXPECT_EQ(requests,
              "GetTransportInfo GetTransportInfo GetTransportInfo Stop GetTransportInfo "
              "GetTransportInfo GetTransportInfo GetPositionInfo SetAVTransportURI Play "
              "GetTransportInfo GetPositionInfo ");
}

TEST_F(StubbornRenderer, ASeekTriesBothUnitsAndItsRefusalDoesNotFailTheLoad) {
    refusal = test::http_answer(500, "<e><errorCode>710</errorCode></e>");  // it knows neither
    EXPECT_EQ(load("#Seek", playing, 65), "");
    auto sent = device.requests();
    std::erase_if(sent, [](const std::string& request) { return !request.contains("#Seek"); });
    ASSERT_EQ(sent.size(), 2);
    EXPECT_TRUE(sent.back().contains("<Unit>ABS_TIME</Unit><Target>0:01:05</Target>"));
}

TEST_F(StubbornRenderer, GetsNoControlThatWasMeantForTheFilmBefore) {
    const auto take_next_film = [](SharedSession playing_on, Turn turn) -> net::Task<> {
        const auto last_control = std::move(turn);
        playing_on->status.with([](DlnaStatus& status) {
            status.begin_load(std::make_shared<Film>(Film{.number = 1}), {});
            status.accept_load();
        });
        co_return;
    };
    Turn turn = session->status.get().film->take_turn();
    net::block_on(net::join(control("pause"), control("play"), control("seek", 65),
                            take_next_film(session, std::move(turn))));
    EXPECT_TRUE(device.requests().empty());

    std::optional<net::AbortOnDrop> load;
    device.answer_with("/av", [&](const std::string& request) {
        if (!request.contains("REL_TIME")) return test::http_answer(200, "<e/>");
        load.emplace(net::spawn(load_film(session, loads, 0)));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return test::http_answer(500);
    });
    EXPECT_TRUE(net::block_on(control("seek", 65)));
    EXPECT_TRUE(device.requests().at(1).contains("ABS_TIME"));
}

TEST_F(StubbornRenderer, MayBeStoppedRightBehindALoad) {
    EXPECT_EQ(load("#Play", "<CurrentTransportState>PLAYING</CurrentTransportState>"), "");
    device.answer("/av", test::http_answer(200, stopped));
    net::block_on(poll_into_status(session));
    EXPECT_EQ(session->status.get().state, "stopped");
}

TEST_F(StubbornRenderer, GoesOnAtItsPlaceWhenItsRemoteControlHasStoppedItOrItHasFailed) {
    std::atomic<int> seconds = 300;
    std::atomic<bool> has_sought = false;
    std::string idle;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Stop")) seconds = 0;
        if (request.contains("#Play")) seconds = 1;
        if (request.contains("#Seek")) has_sought = request.contains("<Target>0:05:00</Target>");
        if (seconds == 0) return test::http_answer(200, idle);
        return test::http_answer(200, fmt::format("<e><CurrentTransportState>PLAYING</CurrentTransportState>"
                                                  "<TrackDuration>0:10:00</TrackDuration>"
                                                  "<RelTime>0:{:02}:{:02}</RelTime></e>",
                                                  seconds / 60, seconds % 60));
    });
    const std::string failed = "<e><CurrentTransportState>ERROR_OCCURRED</CurrentTransportState></e>";
    EXPECT_TRUE(net::block_on(load_film(session, loads, 0)));
    for (const std::string& end : {stopped, stopped, failed}) {
        idle = end;
        // The viewer goes back, and watches up to the same place once more.
        EXPECT_TRUE(net::block_on(control("seek", 290)));
        seconds = 300;
        net::block_on(poll_into_status(session));
        seconds = 0;
        net::block_on(poll_into_status(session));
        has_sought = false;
        EXPECT_TRUE(net::block_on(control("play")));
        EXPECT_TRUE(has_sought);
    }
}

TEST_F(StubbornRenderer, GetsAFilmAgainThatItHasForgottenAtItsEnd) {
    std::atomic<bool> has_film = false;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#SetAVTransportURI")) has_film = request.contains("http://10.0.0.9/a.mp4");
        if (has_film)
            return test::http_answer(200, "<e>" + playing + "<TrackURI>http://10.0.0.9/a.mp4</TrackURI></e>");
        return request.contains("#Play") ? refusal : test::http_answer(200, stopped);
    });
    EXPECT_TRUE(net::block_on(load_film(session, loads, 0)));
    has_film = false;
    net::block_on(poll_into_status(session));
    EXPECT_EQ(session->status.get().state, "stopped");
    EXPECT_TRUE(net::block_on(control("play")));
    EXPECT_TRUE(has_film);
}

TEST_F(StubbornRenderer, GoesOnAtItsPlaceWhenPlayIsPressedAgain) {
    std::atomic<bool> plays = false;
    std::atomic<bool> fails = false;
    std::atomic<bool> has_sought = false;
    const std::string failed = "<e><CurrentTransportState>ERROR_OCCURRED</CurrentTransportState></e>";
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Play") && fails) return refusal;
        if (request.contains("#Play")) plays = true;
        if (request.contains("#Stop")) plays = false;
        if (request.contains("#Seek")) has_sought = request.contains("<Target>0:01:40</Target>");
        const std::string idle = fails ? failed : stopped;
        const char* place = has_sought ? "0:01:40" : "0:00:01";
        return test::http_answer(
            200, plays ? fmt::format("<e><CurrentTransportState>PLAYING</CurrentTransportState>"
                                     "<TrackDuration>0:10:00</TrackDuration><RelTime>{}</RelTime></e>",
                                     place)
                       : idle);
    });
    const net::AbortOnDrop polling(net::spawn(run_dlna_session(session)));
    for (const bool fails_first : {true, false}) {
        EXPECT_TRUE(net::block_on(load_film(session, loads, 100)));
        EXPECT_TRUE(test::eventually([&] { return session->status.get().state == "playing"; }));
        plays = false;
        EXPECT_TRUE(test::eventually([&] { return session->status.get().state == "stopped"; }));
        has_sought = false;
        fails = fails_first;
        if (fails_first) {
            EXPECT_FALSE(net::block_on(control("play")));
            fails = false;
            EXPECT_TRUE(net::block_on(control("play")));
        } else {
            net::block_on(net::join(control("play"), control("play")));
        }
        EXPECT_TRUE(test::eventually([&] { return has_sought.load(); })) << fails_first;
    }
}

TEST_F(StubbornRenderer, GetsNothingForAFilmThatAnotherWindowLoadsWhileOursOpens) {
    std::optional<net::JoinHandle<Result<>>> pause;
    std::atomic<int> questions = 0;  // since the film was to play
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#SetAVTransportURI")) pause.emplace(net::spawn(control("pause")));
        if (request.contains("#Play") || (questions > 0 && request.contains("#GetPositionInfo"))) ++questions;
        const char* film = questions < 4 ? "<TrackURI>http://10.0.0.9/a.mp4</TrackURI>"
                                         : "<TrackURI>http://10.0.0.8/b.mp4</TrackURI>";
        return test::http_answer(200, std::string("<e>") + (questions < 4 ? "" : playing) + film + "</e>");
    });
    EXPECT_TRUE(net::block_on(load_film(session, loads, 65)));
    EXPECT_EQ(net::block_on(pause->result()).value().error().message(), "the renderer has another film");
    for (const char* action : {"play", "pause", "seek"}) EXPECT_FALSE(net::block_on(control(action, 400)));
    EXPECT_TRUE(device.requests().back().contains("#Get"));
    EXPECT_EQ(session->status.get().position, 65);
}

// The other window has stopped it, so it refuses at first.
TEST_F(StubbornRenderer, IsNotPausedInAFilmThatAnotherWindowLoadsWhileItRefuses) {
    for (const std::string& afterwards : {stopped, "<e>" + playing + "<TrackURI>theirs</TrackURI></e>"}) {
        int pauses = 0;
        device.answer_with("/av", [&](const std::string& request) {
            if (request.contains("#Pause") && ++pauses == 1) return refusal;
            return test::http_answer(
                200, pauses > 0 ? afterwards : "<e>" + playing + "<TrackURI>ours</TrackURI></e>");
        });
        session->status.with([](DlnaStatus& status) {
            status.begin_load(std::make_shared<Film>(), {.url = "ours"});
            status.accept_load();
        });
        net::block_on(poll_into_status(session));
        const auto paused = net::block_on(control("pause"));
        EXPECT_EQ(paused.error().message() == "the renderer has another film", afterwards != stopped);
        EXPECT_EQ(pauses, 1);
    }
}

// "Stop" is the remote control's, and "…" waits for a poll. Nobody waits for a word with "+".
TEST(Television, ObeysTheViewerAtAnyTime) {
    using namespace std::chrono_literals;
    struct Case {
        const char* words;
        const char* ending;
        std::chrono::milliseconds buffer_time = 0ms;
        bool tells_times = true;
    };
    const std::vector<Case> cases{
        {"load pause", "PAUSED_PLAYBACK 100", 0ms, false},
        {"load … Stop … play+ pause", "PAUSED_PLAYBACK 100"},
        {"load … Stop play", "PLAYING 100"},
        {"load pause … Stop play", "PLAYING 100"},
        {"load … Stop … play … Stop … play", "PLAYING 100"},
        {"load … Stop … seek play", "PLAYING 300"},
        {"load … Stop … seek+ play", "PLAYING 300"},
        {"load … Stop seek play", "PLAYING 300"},
        {"load … seek Stop play", "PLAYING 300"},
        {"load seek pause", "PAUSED_PLAYBACK 300", 1500ms},
        {"load seek … back pause", "PAUSED_PLAYBACK 200", 1500ms},
        {"load … seek pause", "PAUSED_PLAYBACK 300", 1500ms},
    };
    const auto play = [](const Case& wanted) {
        test::Television television({.buffer_time = wanted.buffer_time, .tells_times = wanted.tells_times});
        test::StandInService device;
        device.answer_with("/av", [&](const std::string& request) { return television.answer(request); });
        const auto session = std::make_shared<DlnaSession>(DeviceClient(true),
                                                           DlnaDeviceInfo{.control_url = device.url("/av")});
        cast::LoadQueue loads;
        const auto begin = [&](const std::string& word) {
            if (word == "load") return net::spawn(load_film(session, loads, 100));
            if (word == "back")
                return net::spawn(control_renderer(session, "seek", 200, loads.take_ticket()));
            return net::spawn(control_renderer(session, word, 300, loads.take_ticket()));
        };
        const auto began = net::now();
        std::vector<net::JoinHandle<Result<>>> running;
        std::istringstream words(wanted.words);
        for (std::string word; words >> word;) {
            if (word == "Stop") {
                television.press_stop();
            } else if (word == "…") {
                net::block_on(poll_into_status(session));
            } else if (word.ends_with('+')) {
                word.pop_back();
                running.push_back(begin(word));
            } else {
                EXPECT_TRUE(net::block_on(begin(word).result()).value()) << wanted.words;
            }
        }
        EXPECT_EQ(television.shown(), wanted.ending) << wanted.words;
        EXPECT_LT(net::now() - began, 8s) << wanted.words;
    };
    std::vector<std::jthread> side_by_side;
    for (const Case& wanted : cases) side_by_side.emplace_back(play, wanted);
}

TEST_F(StubbornRenderer, GetsControlsInTheOrderOfTheirCalls) {
    device.answer("/av", test::http_answer(200, "<e/>"));
    auto first = control("seek", 10);
    auto second = control("seek", 15);
    auto third = control("seek", 20);
    auto last = control("pause");
    net::block_on(net::join(std::move(last), std::move(third), std::move(second), std::move(first)));
    const auto requests = device.requests();
    ASSERT_EQ(requests.size(), 2);
    EXPECT_TRUE(requests[0].contains("<Target>0:00:20</Target>"));
    EXPECT_TRUE(requests[1].contains("#Pause"));
}

// It takes a jump and a pause while it still opens the film, and forgets them.
TEST_F(StubbornRenderer, GetsWhatWasAskedForDuringALoadOnceTheFilmRuns) {
    struct Case {
        double start;
        std::vector<std::pair<const char*, double>> controls;
        const char* requests;
    };
    const std::vector<Case> cases{
        {65, {{"pause", 0}}, "Play Seek0:01:05 Pause "},
        {65, {{"seek", 10}, {"seek", 20}, {"pause", 0}}, "Play Seek0:00:20 Pause "},
        {0, {{"seek", 20}, {"pause", 0}}, "Play Seek0:00:20 Pause "},
        {0, {{"pause", 0}, {"play", 0}}, "Play Play "},
        {0, {{"pause", 0}}, "Play Pause "},
    };
    const net::AbortOnDrop polling(net::spawn(run_dlna_session(session)));
    for (const Case& wanted : cases) {
        std::vector<net::JoinHandle<Result<>>> controls;
        std::string requests;
        std::atomic<int> questions = 0;  // since the film was to play
        device.answer_with("/av", [&](const std::string& request) {
            if (request.contains("#SetAVTransportURI")) {
                for (const auto& [action, value] : wanted.controls) {
                    controls.push_back(net::spawn(control(action, value)));
                    std::this_thread::sleep_for(std::chrono::milliseconds(20));
                }
            }
            for (const char* action : {"Play", "Pause", "Seek"}) {
                if (!request.contains(std::string("#") + action)) continue;
                const std::size_t target = request.find("<Target>");
                requests += action + (target < request.size() ? request.substr(target + 8, 7) : "") + " ";
                if (questions == 0) questions = 1;
                EXPECT_TRUE(questions == 1 || questions > 4);
            }
            if (request.contains("#GetTransportInfo") && questions > 0) ++questions;
            return test::http_answer(200,
                                     fmt::format("<e><CurrentTransportState>{}</CurrentTransportState>{}</e>",
                                                 questions == 0  ? "STOPPED"
                                                 : questions > 4 ? "PLAYING"
                                                                 : "TRANSITIONING",
                                                 questions > 4 ? "<RelTime>0:00:01</RelTime>" : ""));
        });
        EXPECT_TRUE(net::block_on(load_film(session, loads, wanted.start)));
        for (const auto& control : controls) EXPECT_TRUE(net::block_on(control.result()).value());
        EXPECT_EQ(requests, wanted.requests);
    }
}

// The load has given up waiting for it.
TEST_F(StubbornRenderer, GetsTheSeekAgainThatItHasSwallowed) {
    std::atomic<bool> has_sought = false;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Seek")) has_sought = request.contains("<Target>0:03:20</Target>");
        return test::http_answer(200, "<e>" + playing + "</e>");
    });
    session->status.with([](DlnaStatus& status) {
        status.begin_load(std::make_shared<Film>(Film{.start = 200}), {});
        status.told_before_opening.emplace();
        status.accept_load();
    });
    const net::AbortOnDrop polling(net::spawn(run_dlna_session(session)));
    EXPECT_TRUE(test::eventually([&] { return has_sought.load(); }));
    EXPECT_GE(session->status.get().position, 200);
}

TEST_F(StubbornRenderer, GetsNoSwallowedSeekOnceTheNextFilmIsExpected) {
    device.answer("/av", test::http_answer(200, "<e>" + playing + "</e>"));
    const auto next = session->status.with([](DlnaStatus& status) {
        status.begin_load(std::make_shared<Film>(Film{.start = 200}), {});
        status.told_before_opening.emplace();
        status.accept_load();
        return status.expect_film(1, 50);
    });
    const net::AbortOnDrop polling(net::spawn(run_dlna_session(session)));
    EXPECT_TRUE(test::eventually([&] { return session->status.get().state == "playing"; }));
    EXPECT_EQ(session->status.get().asked_position(), 50);
}

TEST_F(StubbornRenderer, MayRefuseWhatItDoesAlreadyAndForAMoment) {
    for (const bool is_paused : {true, false}) {
        int pauses = 0;
        device.answer_with("/av", [&](const std::string& request) {
            const bool refuses = request.contains("#Pause") && (++pauses == 1 || is_paused);
            const std::string state = is_paused ? "PAUSED_PLAYBACK" : "TRANSITIONING";
            return refuses ? refusal
                           : test::http_answer(
                                 200, "<e><CurrentTransportState>" + state + "</CurrentTransportState></e>");
        });
        EXPECT_TRUE(net::block_on(control("pause")));
        EXPECT_EQ(pauses, is_paused ? 1 : 2);
    }
}

TEST_F(StubbornRenderer, MayRefuseAControlForAsLongAsItBuffersAndOnceMore) {
    for (const std::string action : {"play", "pause", "seek"}) {
        int refusals = 0;
        device.answer_with("/av", [&](const std::string& request) {
            if (!request.contains("#Get")) return refusals++ < 4 ? refusal : test::http_answer(200, "<e/>");
            const char* state = refusals < 4       ? "TRANSITIONING"
                                : action == "play" ? "PAUSED_PLAYBACK"
                                                   : "PLAYING";
            return test::http_answer(
                200, fmt::format("<e><CurrentTransportState>{}</CurrentTransportState></e>", state));
        });
        EXPECT_TRUE(net::block_on(control(action, 65))) << action;
        EXPECT_EQ(refusals, 5) << action;
    }
}

// It says that it plays while it still opens the film.
TEST_F(StubbornRenderer, MaySwallowAPauseUntilItTellsOfTheFilm) {
    int pauses = 0;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Pause")) ++pauses;
        const std::string state = pauses < 10 ? "PLAYING" : "PAUSED_PLAYBACK";
        return test::http_answer(200, "<e><CurrentTransportState>" + state + "</CurrentTransportState></e>");
    });
    session->status.with([](DlnaStatus& status) { status.told_before_opening.emplace(); });
    EXPECT_TRUE(net::block_on(control("pause")));
    EXPECT_EQ(pauses, 10);
}

// Nothing comes where it is.
TEST_F(StubbornRenderer, MayRefuseAPauseUntilTheViewerJumpsBack) {
    std::atomic<bool> has_sought = false;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Seek")) has_sought = true;
        if (request.contains("#Pause") && !has_sought) return refusal;
        const std::string state = has_sought ? "PLAYING" : "TRANSITIONING";
        return test::http_answer(200, "<e><CurrentTransportState>" + state + "</CurrentTransportState></e>");
    });
    const auto [paused, sought] = net::block_on(net::join(control("pause"), control("seek", 20)));
    EXPECT_TRUE(paused && sought);
    EXPECT_TRUE(device.requests().back().contains("#Pause"));
}

TEST_F(StubbornRenderer, MayRefuseTheJumpToTheStartWhenTheFilmHasJustBegun) {
    int seeks = 0;
    bool plays = false;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Play")) plays = true;
        const bool refuses = request.contains("#Seek") && ++seeks < 5;
        return refuses ? refusal : test::http_answer(200, "<e>" + (plays ? playing : "") + "</e>");
    });
    EXPECT_TRUE(net::block_on(load_film(session, loads, 65)));
    EXPECT_EQ(seeks, 5);
}

TEST_F(StubbornRenderer, MayPlayBeforeItAnswers) {
    device.answer_with("/av", [&](const std::string& request) {
        return request.contains("#Play") ? test::http_silence
                                         : test::http_answer(200, "<e>" + playing + "</e>");
    });
    EXPECT_TRUE(net::block_on(control("play")));
}

TEST_F(StubbornRenderer, IsHeardWhileTheViewerDragsTheVolume) {
    const auto with_sound = std::make_shared<DlnaSession>(
        DeviceClient(true),
        DlnaDeviceInfo{.control_url = device.url("/av"), .rendering_url = device.url("/rc")});
    device.answer("/av", test::http_answer(200, stopped));
    device.answer("/rc", test::http_answer(200, "<e><CurrentVolume>4294967295</CurrentVolume></e>"));
    net::block_on(poll_into_status(with_sound));
    EXPECT_EQ(with_sound->status.get().volume, 1);

    with_sound->status.with([](DlnaStatus& status) { status.state = "playing"; });
    device.answer_with("/rc", [&](const std::string& request) {
        if (request.contains("#GetVolume")) {
            EXPECT_TRUE(net::block_on(control_renderer(with_sound, "volume", 0.25, loads.take_ticket())));
        }
        return test::http_answer(200, "<e><CurrentVolume>90</CurrentVolume></e>");
    });
    net::block_on(poll_into_status(with_sound));
    EXPECT_EQ(with_sound->status.get().state, "stopped");
    EXPECT_EQ(with_sound->status.get().volume, 0.25);
}

// It always says that it plays the first second.
struct ConnectedRenderer : testing::Test {
    ConnectedRenderer() {
        device.answer("/av", playing);
        reconnect();
    }
    void reconnect() {
        state->connect({.control_url = device.url("/av")});
        session = state->current_dlna_renderer().value();
        net::block_on(poll_into_status(session));
        EXPECT_EQ(session->status.get().position, 1);
    }
    net::Task<Result<>> load(double start) {
        Args args{.url = "http://10.0.0.9/a.mp4", .mime = "video/mp4", .position = start};
        return load_url(state, state->take_ticket(start), std::move(args));
    }
    net::Task<Result<>> control(std::string action, std::optional<double> value = {}) {
        return control_renderer(session, std::move(action), value, state->loads.take_ticket());
    }
    // The guard is that of what goes on before; it ends only now.
    double disconnect(std::optional<Turn> turn) {
        net::block_on(poll_into_status(session));
        auto stopping = state->stop_dlna_playback();
        turn.reset();
        return net::block_on(std::move(stopping));
    }

    const std::string playing = test::http_answer(
        200, "<e><CurrentTransportState>PLAYING</CurrentTransportState><RelTime>0:00:01</RelTime></e>");
    const test::TemporaryFolder folder;
    const std::filesystem::path list = folder / "devices.json";  // so that loopback is allowed
    const Result<> written = platform::create_file(list, R"({"dlna": [{"ip": "127.0.0.1"}]})");
    const test::TemporaryVariable variable{"QVUI_CAST_DEVICES", list.native()};
    test::StandInService device;
    const std::shared_ptr<DlnaState> state =
        std::make_shared<DlnaState>(std::make_shared<cast::CastState>(folder.path(), nullptr));
    SharedSession session;
};

TEST_F(ConnectedRenderer, IsLeftWhereTheViewerWantsToBe) {
    auto former_load = net::block_on(state->loads.take_ticket().wait_for_turn()).value();
    const net::AbortOnDrop waiting(net::spawn(load(100)));
    EXPECT_EQ(disconnect(Turn{nullptr, std::move(former_load)}), 100);

    reconnect();
    std::optional<net::Task<double>> stopping;
    std::atomic<bool> has_stopped = false;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Stop")) has_stopped = true;
        if (request.contains("#Play")) {
            has_stopped = false;
            stopping = state->stop_dlna_playback();
        }
        return has_stopped ? test::http_answer(200, "<e/>") : playing;
    });
    EXPECT_FALSE(net::block_on(load(200)));
    EXPECT_EQ(net::block_on(std::move(stopping).value()), 200);

    device.answer("/av", playing);
    reconnect();
    std::optional<Turn> former_control = session->status.get().film->take_turn();
    const net::AbortOnDrop first(net::spawn(control("seek", 300)));
    const net::AbortOnDrop second(net::spawn(control("seek", 400)));
    EXPECT_EQ(disconnect(std::move(former_control)), 400);
}

TEST_F(ConnectedRenderer, IsLeftWhereItIsWhenALoadOrASeekHasFailed) {
    auto no_film = load_file(state, state->take_ticket(100), folder / "none.mp4", {}, {});
    EXPECT_EQ(session->status.get().asked_position(), 100);
    EXPECT_FALSE(net::block_on(std::move(no_film)));
    device.answer_with("/av", [&](const std::string& request) {
        return request.contains("#Seek") ? test::http_answer(500) : playing;
    });
    auto seek = control("seek", 200);
    EXPECT_EQ(session->status.get().asked_position(), 200);
    EXPECT_FALSE(net::block_on(std::move(seek)));
    EXPECT_EQ(disconnect({}), 1);
}

TEST_F(ConnectedRenderer, KeepsALoadWhenItIsChosenAgainOrAnotherFilmIsGone) {
    std::atomic<bool> has_sought = false;
    std::atomic<bool> has_stopped = false;
    device.answer_with("/av", [&](const std::string& request) {
        if (request.contains("#Stop")) has_stopped = true;
        if (request.contains("#Seek")) has_sought = request.contains("<Target>0:03:20</Target>");
        if (request.contains("#Play")) {
            has_stopped = false;
            state->connect({.name = "Den TV", .control_url = device.url("/av")});
            EXPECT_EQ(state->current_dlna_renderer().value()->status.get().asked_position(), 200);
            auto no_film = load_file(state, state->take_ticket(100), folder / "none.mp4", {}, {});
            EXPECT_EQ(session->status.get().asked_position(), 100);
            EXPECT_FALSE(net::block_on(std::move(no_film)));
            EXPECT_EQ(session->status.get().asked_position(), 200);
        }
        return has_stopped ? test::http_answer(200, "<e/>") : playing;
    });
    EXPECT_TRUE(net::block_on(load(200)));
    EXPECT_TRUE(has_sought);
    EXPECT_EQ(state->current_dlna_renderer().value(), session);
    EXPECT_EQ(session->device.get().name, "Den TV");
}

// It fetches the film before it answers.
TEST_F(ConnectedRenderer, PlaysNoFilmAgainThatTheViewerHasLeftMeanwhile) {
    for (const bool opens_next_film : {true, false}) {
        std::atomic<bool> plays = false;
        std::string requests;  // one at a time
        std::optional<net::JoinHandle<Result<>>> next;
        std::optional<net::JoinHandle<double>> stopping;
        int films = 0;
        device.answer_with("/av", [&](const std::string& request) {
            for (const char* action : {"Stop", "SetAVTransportURI", "Play"}) {
                if (request.contains(std::string("#") + action)) requests += std::string(action) + " ";
            }
            if (request.contains("#Stop")) plays = false;
            if (request.contains("#Play")) plays = true;
            if (request.contains("#SetAVTransportURI") && ++films == 2) {
                if (opens_next_film) next.emplace(net::spawn(load(0)));
                if (!opens_next_film) stopping.emplace(net::spawn(state->stop_dlna_playback()));
                std::this_thread::sleep_for(std::chrono::milliseconds(700));
            }
            const char* film = "<TrackURI>http://10.0.0.9/a.mp4</TrackURI></e>";
            return plays ? test::http_answer(200,
                                             "<e><CurrentTransportState>PLAYING</CurrentTransportState>"
                                             "<RelTime>0:00:01</RelTime>" +
                                                 std::string(film))
                         : test::http_answer(200,
                                             "<e><CurrentTransportState>STOPPED</CurrentTransportState></e>");
        });
        EXPECT_TRUE(net::block_on(load(0)));
        plays = false;
        net::block_on(poll_into_status(session));
        EXPECT_EQ(session->status.get().state, "stopped");
        requests.clear();
        EXPECT_EQ(net::block_on(control("play")).has_value(), opens_next_film);
        if (next) {
            EXPECT_TRUE(net::block_on(next->result()).value());
        }
        if (stopping) static_cast<void>(net::block_on(stopping->result()));
        EXPECT_TRUE(requests.ends_with(opens_next_film ? "SetAVTransportURI Stop SetAVTransportURI Play "
                                                       : "SetAVTransportURI Stop "))
            << requests;
    }
}

// It obeys a Play only behind the player's Stop, when the next player may have begun a film.
TEST_F(ConnectedRenderer, IsStoppedAtTheExitInOurFilmAlone) {
    for (const bool has_next_film : {false, true}) {
        device.answer("/av", playing);
        reconnect();
        test::Television television({.play_delay = std::chrono::milliseconds(900)});
        std::atomic<bool> is_to_play = false;
        std::atomic<bool> has_obeyed = false;
        device.answer_with("/av", [&](const std::string& request) {
            if (request.contains("#Play")) is_to_play = true;
            std::string answer = television.answer(request);
            if (has_next_film && request.contains("#Stop") && is_to_play && !has_obeyed)
                television.play_film("http://10.0.0.9/next.mp4");
            if (request.contains("#Play")) has_obeyed = true;
            return answer;
        });
        const net::AbortOnDrop loading(net::spawn(load(0)));
        EXPECT_TRUE(test::eventually([&] { return is_to_play.load(); }));
        state->stop_dlna_at_exit();
        EXPECT_TRUE(test::eventually([&] { return has_obeyed.load(); }));
        EXPECT_EQ(television.shown(), has_next_film ? "PLAYING 0" : "STOPPED 0");
    }
}

TEST(DlnaSessions, TakeTurnsOnARendererThatIsChosenAgain) {
    DlnaState state(nullptr);
    const auto choose = [&](const char* url) {
        state.connect({.control_url = url});
        return state.current_dlna_renderer().value();
    };
    const SharedSession first = choose("http://127.0.0.1:9/a");
    const SharedSession second = choose("http://127.0.0.1:9/a");
    EXPECT_EQ(first->status.get().film->last_turn, second->status.get().film->last_turn);
    EXPECT_EQ(net::block_on(control_renderer(first, "play", {}, state.loads.take_ticket())).error().message(),
              "not connected");
    const SharedSession other = choose("http://127.0.0.1:9/b");
    EXPECT_NE(other->status.get().film->last_turn, second->status.get().film->last_turn);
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
        EXPECT_TRUE(net::block_on(load_film(session, loads, position)));
        if (position == 0) {
            EXPECT_TRUE(net::block_on(control("seek", 65)));
        }
        EXPECT_FALSE(is_swallowed);
    }
}

}  // namespace
}  // namespace qv::dlna
