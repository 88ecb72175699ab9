#include "src/dlna/state/status.h"

#include <gtest/gtest.h>

namespace qv::dlna {
namespace {

using namespace std::chrono_literals;

struct RendererStatus : testing::Test {
    // Returns the state afterwards.
    std::string poll(std::string transport, double position = 0, double duration = 0) {
        status.apply({status.revision, {std::move(transport)}, {position, duration}, start});
        return status.state;
    }

    static SharedFilm film(double at) { return std::make_shared<Film>(Film{.start = at}); }

    DlnaStatus status;
    const net::Clock::time_point start;
};

TEST_F(RendererStatus, TheEndIsJudgedByTheLastPositionWhilePlaying) {
    for (const auto& [last, state] : {std::pair{91.0, "stopped"}, {92.0, "ended"}}) {
        poll("PLAYING", 1, 100);
        poll("PLAYING", last, 0);
        poll("PLAYING", 0);  // while it clears up
        EXPECT_EQ(status.position_now(start + 2500ms), last + 2.5);
        EXPECT_EQ(poll("STOPPED"), state);
        EXPECT_EQ(status.position_now(start + 9s), last);
    }
    for (const double position : {0, 0, 1}) poll("PLAYING", position);  // somebody plays it again
    EXPECT_EQ(status.position, 1);
    for (const auto& [last, state] : {std::pair{3.0, "stopped"}, {4.0, "ended"}}) {  // of a short clip
        for (int polls = 0; polls < 2; ++polls) poll("PLAYING", last, 6);
        EXPECT_EQ(poll("STOPPED"), state);
    }
}

TEST_F(RendererStatus, AJumpCountsWhileTheRendererTellsZero) {
    status.begin_load(film(200), {.url = "u"});
    status.accept_load();
    for (int polls = 0; polls < 3; ++polls) poll("PLAYING", 0);
    EXPECT_EQ(status.position, 200);
}

TEST_F(RendererStatus, ASeekBeyondTheEndLeadsToTheEnd) {
    poll("PLAYING", 1, 100);
    status.note_seek(99999);
    EXPECT_EQ(status.position, 100);
    EXPECT_EQ(poll("STOPPED"), "ended");
}

TEST_F(RendererStatus, TheFilmBeforeDoesNotShowThroughALoad) {
    status.begin_load(film(30), {.url = "u"});
    EXPECT_EQ(poll("PLAYING", 99, 100), "loading");
    const Poll late{status.revision, {"PLAYING"}, {99, 100}};
    status.told_before_opening.emplace();
    status.accept_load();
    EXPECT_FALSE(status.apply(late));
    EXPECT_EQ(poll("STOPPED"), "buffering");
    EXPECT_EQ(status.position, 30);

    status.fail_load();
    EXPECT_EQ(poll("STOPPED"), "error");
    EXPECT_EQ(poll("PLAYING"), "playing");
    EXPECT_FALSE(status.error);
}

TEST_F(RendererStatus, TheLengthOfTheFilmBeforeIsNotTaken) {
    for (const double known : {60.0, 61.0}) {
        status.begin_load(film(0), {.url = "u", .duration = known});
        status.accept_load();
        poll("PLAYING", 1, 5402);
        EXPECT_EQ(status.duration, known);
        for (int polls = 0; polls < 2; ++polls) poll("PLAYING", 2, 60);
        EXPECT_EQ(status.duration, 60);
    }
    status.begin_load(film(0), {.url = "u"});
    status.told_before_opening = PositionInfo{2, 60};
    status.accept_load();
    for (const char* state : {"PLAYING", "PAUSED_PLAYBACK", "PAUSED_PLAYBACK"}) poll(state, 2, 60);
    EXPECT_EQ(status.position + status.duration, 0);
    poll("PAUSED_PLAYBACK", 0, 90);
    EXPECT_EQ(status.duration, 90);
}

TEST_F(RendererStatus, ASeekWaitsForAnOpeningFilmWhileThatCanTell) {
    status.begin_load(film(0), {.url = "u"});
    status.told_before_opening.emplace();
    status.opening_deadline = start + 12s;
    status.accept_load();
    EXPECT_TRUE(status.is_opening(start + 11s));
    poll("PAUSED_PLAYBACK");
    EXPECT_TRUE(status.is_opening(start + 900ms));
    EXPECT_FALSE(status.is_opening(start + 1s));
    poll("PAUSED_PLAYBACK", 20);  // where its own remote control has put it
    EXPECT_FALSE(status.told_before_opening);

    status.told_before_opening = PositionInfo{std::nullopt, 60};
    status.opening_deadline = start + 12s;
    status.apply({status.revision, {"PLAYING"}, {std::nullopt, 60}, start});  // it tells no position
    EXPECT_TRUE(status.is_opening(start + 900ms));
    EXPECT_FALSE(status.is_opening(start + 1s));

    for (const char* film_before : {"u", "another"}) {
        status.begin_load(film(100), {.url = "u"});
        status.told_before_opening = PositionInfo{0, 60, film_before};
        status.opening_deadline = start + 12s;
        for (const char* state : {"TRANSITIONING", "PLAYING"})
            status.follow_opening({0, {state}, {0, 60, "u"}, start});
        EXPECT_EQ(status.is_opening(start), film_before != std::string("u"));
    }
}

TEST_F(RendererStatus, AFilmThatNeverPlaysIsGivenUp) {
    for (int load = 0; load < 2; ++load) {
        status.begin_load(film(0), {.url = "u"});
        status.told_before_opening.emplace();
        if (load == 1) status.note_accepted_seek(30);  // also while it sleeps
        status.accept_load();
        for (int polls = 0; polls < 69; ++polls) EXPECT_EQ(poll("STOPPED"), "buffering");
        EXPECT_EQ(poll("TRANSITIONING"), "buffering");  // it is awake, and may have been stopped
        for (int polls = 0; polls < 4; ++polls) EXPECT_EQ(poll("STOPPED"), "buffering");
        EXPECT_EQ(poll("STOPPED"), "stopped");
        status.fail_load();
        EXPECT_EQ(poll("STOPPED"), "error");
    }
    EXPECT_EQ(poll("PLAYING", 1, 100), "playing");
}

TEST_F(RendererStatus, AFilmThatIsStoppedWhileItOpensIsNotWaitedFor) {
    status.begin_load(film(200), {.url = "u"});
    status.told_before_opening.emplace();
    status.opening_deadline = start + 12s;
    for (const char* state : {"STOPPED", "PLAYING"}) {
        status.follow_opening({0, {state}, {0, 0}, start});
        EXPECT_TRUE(status.is_opening(start));
    }
    status.follow_opening({0, {"STOPPED"}, {0, 0}, start});
    EXPECT_FALSE(status.is_opening(start));
    status.accept_load();
    EXPECT_EQ(poll("STOPPED"), "stopped");
    EXPECT_EQ(status.position, 200);

    // It has never played.
    status.begin_load(film(200), {.url = "u"});
    status.told_before_opening.emplace();
    status.opening_deadline = start + 12s;
    status.follow_opening({0, {"TRANSITIONING"}, {0, 0}, start});
    for (int polls = 0; polls < 5; ++polls) {
        EXPECT_TRUE(status.is_opening(start));
        poll("STOPPED");
    }
    EXPECT_FALSE(status.is_opening(start));
}

TEST_F(RendererStatus, AFilmThatIsOverGoesOnAtItsPlaceUnlessItMayHaveEndedThere) {
    const auto load_again = [&](const char* state) {
        EXPECT_EQ(status.state, state);
        const auto load = status.expect_film_again(status.film->number + 1);
        status.begin_load(load->film, {.url = "u", .size = status.media.size, .duration = status.duration});
        return status.position;
    };
    const auto play_again = [&] {
        poll("STOPPED");
        const double position = load_again("stopped");
        status.accept_load();
        return position;
    };
    status.begin_load(film(200), {.url = "u"});
    status.accept_load();
    EXPECT_EQ(play_again(), 200);  // it has never played
    status.begin_load(film(0), {.url = "u"});
    status.accept_load();
    poll("PLAYING", 240);
    EXPECT_EQ(play_again(), 0);
    status.media.size = 1000;  // so it is no live stream
    for (const double next : {240, 0}) {
        poll("PLAYING", 240);
        EXPECT_EQ(play_again(), next);
    }

    // Of 600 seconds an incomplete copy has 11.
    status.begin_load(film(0), {.url = "u", .duration = 600});
    status.accept_load();
    for (const double next : {11, 11, 0, 11}) {
        poll("PLAYING", 11, 600);
        EXPECT_EQ(play_again(), next);
    }
    poll("PLAYING", 300, 600);
    EXPECT_EQ(play_again(), 300);
    poll("PLAYING", 400, 600);
    status.apply({status.revision, {"STOPPED", true}, {}, start});
    EXPECT_EQ(load_again("error"), 400);
    // What was never opened has not stopped there.
    status.fail_load();
    EXPECT_EQ(load_again("error"), 400);
    status.accept_load();
    // Whoever comes back to a place that it has played on from does not stand at its end.
    poll("PLAYING", 310, 600);
    status.note_seek(301);
    EXPECT_EQ(play_again(), 301);
    // It is cast from behind its end, too.
    status.begin_load(film(100), {.url = "u", .duration = 600});
    status.accept_load();
    for (const double next : {100, 100, 0}) EXPECT_EQ(play_again(), next);
}

TEST_F(RendererStatus, AFilmThatSomebodyElseLoadsStopsOurs) {
    const auto plays = [&](std::string url, double position) {
        status.apply({status.revision, {"PLAYING"}, {position, 100, std::move(url)}, start});
        return status.state;
    };
    status.begin_load(film(0), {.url = "ours"});
    status.accept_load();
    EXPECT_EQ(plays("proxy of its own", 1), "playing");
    EXPECT_EQ(plays("ours", 40), "playing");
    EXPECT_EQ(plays("", 41), "playing");
    EXPECT_EQ(plays("theirs", 5), "stopped");
    EXPECT_EQ(status.position, 41);
    EXPECT_EQ(plays("", 0), "stopped");  // theirs is gone as well
    EXPECT_TRUE(status.is_taken_over);
    status.begin_load(film(41), {.url = "ours"});
    EXPECT_FALSE(status.is_taken_over);
}

TEST_F(RendererStatus, AnUnreachableRendererRecovers) {
    poll("PLAYING", 5);
    status.unanswered_time = 10s;
    EXPECT_EQ(status.position_now(start + 60s), 5);
    poll("PLAYING", 6);
    EXPECT_FALSE(status.is_unreachable());
}

}  // namespace
}  // namespace qv::dlna
