#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <future>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/files.h"
#include "src/windows/preview/cost_meter.h"
#include "src/windows/preview/file_kind.h"
#include "src/windows/preview/preview_control.h"
#include "tests/support/film.h"
#include "tests/support/fresh_process.h"
#include "tests/support/silent_file.h"
#include "tests/support/temporary_folder.h"

namespace qv::windows {
namespace {

using namespace std::chrono_literals;
using Action = JudgeStep::Action;

const platform::Clock::time_point start;

TEST(PreviewRules, OnlyFilesAndLinksHavePreviews) {
    const std::string torrent = "http://127.0.0.1:80/t/" + std::string(40, 'a');
    const std::pair<std::string, std::optional<PreviewSource>> cases[] = {
        {"/bin/sh", PreviewSource::file},
        {"HTTPS://host/a", PreviewSource::link},
        {torrent + "/x", PreviewSource::link},
        {torrent + "/0/a.mkv", {}},
        {"/bin", {}},
        {"/nonexistent", {}},
        {"ftp://host/a", {}},
        {"", {}},
    };
    for (const auto& [source, expected] : cases) {
        const auto kind = classify_preview_source(source);
        EXPECT_EQ(kind ? std::optional(*kind) : std::nullopt, expected) << source;
    }
}

TEST(PreviewRules, ASilentDiskHoldsNoHoverUp) {
    test::run_in_fresh_process([] {
        const test::TemporaryFolder folder;
        const std::string film = (folder / "film.mkv").native();
        ASSERT_TRUE(platform::create_file(film, "x"));
        test::make_file_silent(film);
        const auto source = classify_preview_source(film);
        ASSERT_FALSE(source);
        EXPECT_EQ(source.error().message(), "this hover: the disk does not answer");
    });
}

// A share that has told of the file may be silent when its index is read.
TEST(PreviewRules, AFilmThatEndsWaitsForNoSilentDisk) {
    test::run_in_fresh_process([] {
        const test::TemporaryFolder folder;
        const std::string film = (folder / "film.mkv").native();
        ASSERT_TRUE(platform::create_file(film, "x"));
        test::make_file_silent(film);
        std::stop_source end;
        auto gap = std::async(std::launch::async, [&] { return read_keyframe_gap(film, end.get_token()); });
        EXPECT_EQ(gap.wait_for(100ms), std::future_status::timeout);
        end.request_stop();
        ASSERT_EQ(gap.wait_for(10s), std::future_status::ready);
        EXPECT_EQ(gap.get(), std::nullopt);
    });
}

TEST(PreviewRules, FileKindsAndSizes) {
    EXPECT_EQ(file_kind({"hevc", 3840, 2160, "yuv420p10le", 60}, 4.1), "hevc 2160p 10-bit hfr sparse");
    EXPECT_EQ(file_kind({"h264", 2048, 1080, "nv12", 47.9}, 4), "h264 1080p 8-bit");
    EXPECT_EQ(file_kind({"av1", 7680, 4320, "p016", 48}, {}), "av1 4320p 12-bit hfr");
    EXPECT_EQ(file_kind({"vp9", 64, 48, "yuv420p", 0}, {}), "vp9 720p 8-bit");
    EXPECT_EQ(file_kind({"", 64, 48, "yuv420p", 0}, {}), std::nullopt);
    EXPECT_EQ(preview_size({2160, 3840}, 320), platform::Size(320, 569));
    EXPECT_EQ(preview_size({3840, 2160}, -5), platform::Size(16, 9));
    EXPECT_EQ(preview_size({64, 1}, 320), platform::Size(64, 2));
    EXPECT_EQ(preview_size({64, 36'000'000}, 320), platform::Size(64, 8192));
}

TEST(PreviewRules, KeyframeGapIsTheNinetiethPercentileOfTheIndex) {
    EXPECT_EQ(typical_keyframe_gap({10, 0, 4, 2}), 2);
    EXPECT_EQ(typical_keyframe_gap({0, 9}), std::nullopt);
    EXPECT_EQ(typical_keyframe_gap({1, 1, 1}), std::nullopt);
    const test::TemporaryFolder folder;
    for (const char* name : {"film.mkv", "film.mp4"}) {
        test::run_ffmpeg(
            {"-f", "lavfi", "-i", "color=s=16x16:r=2:d=30", "-c:v", "mpeg4", "-g", "10", folder / name});
        EXPECT_NEAR(read_keyframe_gap(folder / name, {}).value_or(0), 5, 0.001) << name;
    }
}

TEST(PreviewRules, DropsCountAgainstThoseOfPlayingWithoutHovers) {
    struct Case {
        int baseline_seconds, baseline_drops, drops;
        bool playing, tripped, checked;
    };
    for (const Case& c : {Case{20, 4, 5, true, true, true}, Case{20, 4, 4, true, false, true},
                          Case{4, 0, 2, true, false, true}, Case{4, 0, 3, true, false, false},
                          Case{20, 0, 9, false, false, false}}) {
        SCOPED_TRACE(testing::Message() << c.baseline_seconds << " s, " << c.drops << " dropped");
        CostMeter meter;
        const DropSample hover{start + 1s * c.baseline_seconds, c.baseline_drops, 0, true};
        EXPECT_FALSE(meter.judge({start, 0, 0, true}, {}));
        EXPECT_FALSE(meter.judge(hover, {}));
        meter.begin("film", "kind", {}, hover);
        const PreviewActivity parked{.parked_source = "film",
                                     .parked_judgement = {DecoderVerdict::not_judged}};
        for (const double ms : {30, 10, 90}) {
            EXPECT_FALSE(meter.judge({hover.at + 5s, hover.dropped, 0, c.playing}, parked));
            meter.add_timing(meter.measurement().value(), {.frame_ms = ms}, hover.at);
        }
        EXPECT_EQ(meter.judge({hover.at + 10s, hover.dropped + c.drops, 0, true}, parked).value().second,
                  (Verdict{false, 30, c.tripped, c.checked}));
    }
}

TEST(PreviewRules, VerdictsOfAnotherVersionAreReplaced) {
    const test::TemporaryFolder folder;
    const auto file = folder / "verdicts.json";
    std::ofstream(file) << R"({"version":1,"machines":{"old":{}}})";
    VerdictStore(file, "card").keep("kind", {true, 12.5, false, true});
    EXPECT_EQ(platform::read_file(file), R"({
  "version": 2,
  "machines": {
    "card": {
      "kind": {
        "hardware": true,
        "median_ms": 12.5,
        "drops_tripped": false,
        "drops_checked": true
      }
    }
  }
})");
    EXPECT_TRUE(VerdictStore(file, "card").find("kind"));
    EXPECT_FALSE(VerdictStore(file, "other card").find("kind"));
}

TEST(DecoderJudge, SoftwareMustBeClearlyFasterAndTheKindIsRemembered) {
    for (const auto& [software_ms, verdict] :
         {std::pair(84.0, DecoderVerdict::software), {86.0, DecoderVerdict::hardware}}) {
        const auto known = std::make_shared<KindVerdicts>();
        DecoderJudge judge(true, known);
        judge.on_loaded("kind", 60, true);
        judge.on_hover(start, 59);
        EXPECT_EQ(judge.on_idle(start + 149ms).action, Action::rest);
        bool hardware = true;
        std::vector<double> seeks;
        for (JudgeStep step = judge.on_idle(start + 150ms); step.action != Action::rest;) {
            if (step.action == Action::seek) seeks.push_back(step.position);
            if (step.action != Action::seek) hardware = step.action == Action::use_hardware;
            step = judge.on_frame({hardware, hardware ? 100 : software_ms, 1});
        }
        EXPECT_EQ(seeks, (std::vector{59.0, 59 - 0.83, 59 - 1.71, 59.0, 59 - 0.83, 59 - 1.71}));
        EXPECT_EQ(judge.judgement().verdict, verdict);
        EXPECT_EQ(hardware, verdict == DecoderVerdict::hardware);

        DecoderJudge later(true, known);
        later.on_loaded("kind", 60, true);
        EXPECT_EQ(later.judgement().verdict, verdict);
        EXPECT_EQ(later.on_idle(start).action, hardware ? Action::rest : Action::use_software);
    }
}

TEST(DecoderJudge, GivesUpAfterFourInterruptedAttempts) {
    DecoderJudge judge(true, std::make_shared<KindVerdicts>());
    judge.on_loaded("kind", 60, true);
    for (int attempt = 0; attempt < 4; ++attempt) {
        judge.on_hover(start, 1);
        JudgeStep step = judge.on_idle(start + 1s);
        for (int frames = 0; frames < 4 && step.action != Action::use_software; ++frames)
            step = judge.on_frame({true, 1, 1});
        ASSERT_EQ(step.action, Action::use_software);
    }
    judge.on_hover(start, 1);
    EXPECT_EQ(judge.on_idle(start + 1s).action, Action::use_hardware);
    EXPECT_EQ(judge.judgement().verdict, DecoderVerdict::not_judged);
}

}  // namespace
}  // namespace qv::windows
