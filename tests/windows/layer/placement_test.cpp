#include "src/windows/layer/placement.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using namespace std::chrono_literals;
using platform::Rect;

// A picture that fills a window of 640 by 360 at 400,300.
class PlacementTest : public testing::Test {
protected:
    PlacementTest() {
        placement.set_client({400, 300, 640, 360});
        placement.place(small, now);
        placement.swap_chain_shown(small.size(), now);
    }
    void pass(std::chrono::milliseconds time) { placement.advance(now += time); }
    void show_frames(int count) {
        while (count-- > 0) placement.frame_shown(std::nullopt, now);
    }

    const Rect small{0, 0, 640, 360};
    const Rect large{0, 0, 1920, 1080};
    Placement::Time now{100s};
    Placement placement;
};

TEST_F(PlacementTest, QueuesWishesForFullscreen) {
    FullscreenRequests& requests = placement.requests;
    EXPECT_EQ(requests.request(true, true), "none");
    EXPECT_EQ(requests.request(true, false), "enter");
    EXPECT_EQ(requests.request(false, false), "queued");
    EXPECT_EQ(requests.target(), false);
    EXPECT_EQ(requests.next(true), "exit");
    EXPECT_EQ(requests.next(false), "none");
    EXPECT_EQ(requests.target(), std::nullopt);
}

TEST_F(PlacementTest, JumpsAheadOfTheInterfaceForThreeFrames) {
    placement.window_resized(large.size(), now);
    show_frames(2);
    EXPECT_EQ(placement.box(), large);
    EXPECT_TRUE(placement.jump_cover.on());
    show_frames(1);
    EXPECT_EQ(placement.box(), small);
    EXPECT_FALSE(placement.jump_cover.on());

    placement.place(large, now);
    placement.window_resized({1800, 1000}, now);
    EXPECT_FALSE(placement.jump_cover.on());
    pass(400ms);
    EXPECT_EQ(placement.box(), large);
    EXPECT_FALSE(placement.waits_for_frames());
    EXPECT_FALSE(placement.next_deadline(now));
}

TEST_F(PlacementTest, KeepsThePictureOnTheDesktopWhileFullscreenChanges) {
    EXPECT_FALSE(placement.start_fs_exit(220ms, now));
    ASSERT_TRUE(placement.record_fs_enter(220ms, now));
    placement.window_moved({0, 0}, now);
    placement.window_resized(large.size(), now);
    EXPECT_EQ(placement.box(), Rect(400, 300, 640, 360));
    placement.place(large, now);
    EXPECT_EQ(placement.glide()->from, Rect(400, 300, 640, 360));
    EXPECT_EQ(placement.wanted(), PicturePlace(large.size(), now + 220ms));
    EXPECT_FALSE(placement.morph_accepts({}));
    pass(220ms);
    EXPECT_FALSE(placement.glide());

    ASSERT_TRUE(placement.start_fs_exit(220ms, now));
    pass(220ms);
    EXPECT_EQ(placement.box(), Rect(400, 300, 640, 360));
    placement.window_moved({400, 300}, now);  // the new place comes first, with the old size
    placement.place(large, now);
    EXPECT_EQ(placement.box(), small);
    placement.window_resized(small.size(), now);
    placement.place(Rect(0, 0, 640, 300), now);
    EXPECT_EQ(placement.box(), Rect(0, 0, 640, 300));
}

TEST_F(PlacementTest, AGlideStartsFromTheOldPlaceThoughTheSizeCameBeforeTheMove) {
    placement.record_fs_enter(220ms, now);
    placement.window_resized(large.size(), now);
    placement.place(large, now);
    const std::uint32_t first = placement.glide()->number;
    placement.window_moved({0, 0}, now);
    EXPECT_EQ(placement.glide()->from, Rect(400, 300, 640, 360));
    EXPECT_NE(placement.glide()->number, first);
    EXPECT_EQ(placement.box(), large);
}

TEST_F(PlacementTest, ThePictureIsSharpAtOnceWhenTheWindowLandsBeforeItsGlideEnds) {
    placement.record_fs_enter(220ms, now);
    placement.window_moved({0, 0}, now);
    placement.place(large, now);
    placement.start_fs_exit(5s, now);
    placement.window_moved({400, 300}, now);
    EXPECT_LE(placement.wanted()->settles_at, now);
}

TEST_F(PlacementTest, APictureHiddenDuringAMorphAsksForNoFramesAfterIt) {
    placement.jump_cover.set_glass_read(true);
    ASSERT_TRUE(placement.morph_accepts({}));
    placement.place(std::nullopt, now);
    placement.end_morph(now);
    show_frames(3);
    pass(1s);
    EXPECT_FALSE(placement.waits_for_frames());
}

TEST_F(PlacementTest, RecoversWhenTheDesktopRefusesFullscreen) {
    placement.record_fs_enter(220ms, now);
    placement.window_moved({500, 300}, now);
    pass(2s);
    EXPECT_EQ(placement.box(), small);
    EXPECT_TRUE(placement.morph_accepts({}));
}

TEST_F(PlacementTest, AGlideWaitsForItsSpan) {
    placement.lay_out(0.75, usual_monitor_aspect);
    placement.set_span(Span{{1336, 1002}, 750}, now);
    placement.record_fs_enter(220ms, now);
    placement.place(large, now);
    EXPECT_EQ(placement.glide()->number, 0);
    placement.swap_chain_shown({1336, 1002}, now);
    EXPECT_EQ(placement.glide()->number, 1);
    EXPECT_FALSE(placement.span_is_over(now));
    pass(220ms);
    EXPECT_TRUE(placement.span_is_over(now));
}

TEST_F(PlacementTest, TheFitCoverWaitsForGlassOfTheNewShape) {
    placement.jump_cover.set_glass_read(true);
    placement.jump_cover.note_backdrop_copy(1, small.size());
    for (const bool glass_comes : {false, true}) {
        const Rect square{0, 0, glass_comes ? 500 : 400, glass_comes ? 500 : 400};
        ASSERT_TRUE(placement.morph_accepts({}));
        placement.window_resized(square.size(), now);
        placement.end_morph(now);
        placement.place(square, now);
        if (glass_comes) placement.jump_cover.note_backdrop_copy(2, square.size());
        placement.frame_shown(1, now);
        EXPECT_TRUE(placement.jump_cover.on());
        glass_comes ? placement.frame_shown(2, now) : pass(150ms);
        EXPECT_FALSE(placement.jump_cover.on());
    }
}

TEST_F(PlacementTest, TheFitCoverWaitsLongerForTheFrameOfANewLayout) {
    placement.jump_cover.set_glass_read(true);
    for (const bool frame_comes : {false, true}) {
        const Rect square{0, 0, frame_comes ? 500 : 400, frame_comes ? 500 : 400};
        ASSERT_TRUE(placement.morph_accepts({}));
        placement.window_resized(square.size(), now);
        placement.end_morph(now);
        placement.place(square, now);
        pass(160ms);
        EXPECT_TRUE(placement.jump_cover.on());
        EXPECT_EQ(placement.next_deadline(now), now + 32ms);
        frame_comes ? show_frames(1) : pass(32ms);
        EXPECT_FALSE(placement.jump_cover.on());
    }
}

TEST_F(PlacementTest, TheGroundCoverEndsAFrameAfterThePlacement) {
    placement.ground_cover.set_colour(platform::Colour{0, 1, 0}, now);
    placement.note_fs_direct(true, now);
    placement.window_resized(large.size(), now);
    placement.place(Rect(0, 0, 1919, 1080), now);
    show_frames(1);
    EXPECT_TRUE(placement.ground_cover.shown());
    pass(33ms);
    show_frames(1);
    EXPECT_FALSE(placement.ground_cover.shown());
}

}  // namespace
}  // namespace qv::windows
