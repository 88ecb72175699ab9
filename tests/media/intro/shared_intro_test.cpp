#include "src/media/intro/shared_intro.h"

#include <fmt/format.h>

#include <chrono>
#include <future>

#include "src/media/intro/audio_fingerprint.h"
#include "src/media/media_source.h"
#include "tests/media/media_fixture.h"
#include "tests/support/episode.h"

namespace qv::media {
namespace {

using test::Episode;

// A file read without a deadline, so that a loaded machine finds the same.
class Reading final : public FingerprintReading {
public:
    Reading(std::string path, bool complete) : path_(std::move(path)), complete_(complete) {}
    FingerprintKey key() const override { return {path_ + std::string(torrent_part_suffix)}; }
    Result<MediaInput> open() override {
        return open_media_input(open_file_stream(path_).value(), path_, std::make_shared<ReadGuard>());
    }
    bool was_complete() const override { return complete_; }

private:
    std::string path_;
    bool complete_;
};

class Intros : public MediaFixture {
protected:
    static FingerprintSource source(const std::string& path, bool complete = true) {
        return {path, [=](SoundWindow) { return std::make_unique<Reading>(path, complete); }};
    }
    std::optional<SharedSegment> find(const FingerprintSource& a, const FingerprintSource& b,
                                      SoundWindow window = SoundWindow::opening) {
        return find_shared_intro(media.fingerprints, a, b, window, 0).value();
    }
};

TEST_F(Intros, AreFoundUnderOtherNoiseAndCodecs) {
    const auto a =
        source(Episode(1, 900).play(7, 40, 60).play(8, 830, 45).add_noise(500).write(folder / "a.wav"));
    const auto b = source(Episode(2, 950)
                              .play(7, 213.37, 60)
                              .play(8, 900, 45)
                              .add_noise(3000)
                              .write(folder / "b.mkv", {"-ar", "16000", "-c:a", "mp2", "-b:a", "32k"}));
    const auto expect_range = [](const std::optional<SharedSegment>& found, double start, double end) {
        ASSERT_TRUE(found);
        EXPECT_NEAR(found->range.start, start, 2);
        EXPECT_NEAR(found->range.end, end, 2);
    };
    expect_range(find(a, b), 40, 100);
    expect_range(find(b, a), 213.37, 273.37);
    expect_range(find(a, b, SoundWindow::ending), 830, 875);
    test::run_ffmpeg({"-i", folder / "a.wav", "-output_ts_offset", "5", folder / "late.mp4"});
    expect_range(find(source(folder / "late.mp4"), b), 45, 105);  // mpv counts from 0
    EXPECT_FALSE(find(a, a));
    EXPECT_FALSE(find(a, source(Episode(3, 900).write(folder / "unrelated.wav"))));

    std::filesystem::remove(a.identity);
    FingerprintCache after_restart(media.store);
    expect_range(find_shared_intro(after_restart, a, b, SoundWindow::opening, 0).value(), 40, 100);
}

TEST_F(Intros, NeedLongAndCompleteEpisodes) {
    const std::string whole = Episode(1, 900).write(folder / "whole.wav");
    EXPECT_FALSE(find(source(Episode(1, 899).write(folder / "short.wav")), source(whole, false)));
    EXPECT_THAT(cached(CacheKind::intro), testing::IsEmpty());
    const auto missing =
        find_shared_intro(media.fingerprints, local_file_source("/none"), source(whole), {}, 0);
    EXPECT_EQ(test::failure_of(missing), "/none: No such file or directory (os error 2)");
}

TEST_F(Intros, AnEpisodeThatBeganPrivateLeavesNoFile) {
    struct PrivacyEnds final : FingerprintReading {
        explicit PrivacyEnds(std::string file) : path(std::move(file)) {}
        FingerprintKey key() const override { return {path}; }
        Result<MediaInput> open() override {
            set_private_media({});
            return open_media_input(path);
        }
        std::string path;
    };
    const std::string path = Episode(1, 900).write(folder / "a.wav");
    set_private_media({.all = true});
    const FingerprintSource episode{path, [&](SoundWindow) { return std::make_unique<PrivacyEnds>(path); }};
    EXPECT_FALSE(find(episode, source(film())));
    EXPECT_TRUE(media.fingerprints.find({path}, SoundWindow::opening));  // in memory
    EXPECT_THAT(cached(CacheKind::intro), testing::IsEmpty());
}

// Side by side, those of a whole season would all miss their deadline.
TEST_F(Intros, ReadOneFileAfterTheOther) {
    const std::string file = Episode(1, 900).write(folder / "caf\xe9.wav");
    const FingerprintSource episode = local_file_source(source_of_file(file));
    auto first = episode.begin_reading(SoundWindow::opening).value();
    ASSERT_TRUE(first->open());
    auto second = std::async(std::launch::async, [&] {
        return episode.begin_reading(SoundWindow::opening).value()->open().has_value();
    });
    EXPECT_EQ(second.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    first.reset();
    EXPECT_TRUE(second.get());
}

TEST_F(Intros, FingerprintsEqualThoseOfFpcalc) {
    const std::string path =
        Episode(1, 900).add_noise(900).write(folder / "a.wav", {"-ar", "16000", "-ac", "2"});
    auto input = open_media_input(path).value();
    auto items = compute_audio_fingerprint(input, SoundWindow::opening).value().value().items;
    ASSERT_GT(items.size(), 4800U);
    items.resize(4800);
    const auto fpcalc = platform::run_program(
        {.program = "/usr/bin/fpcalc", .arguments = {"-raw", "-plain", "-length", "600", path}});
    EXPECT_TRUE(fpcalc.value().output.starts_with(fmt::format("{},", fmt::join(items, ","))));
}

TEST(SharedRanges, JoinSegmentsOfAboutTheLongestsLength) {
    const auto chosen = [](std::vector<TimeRange> ranges) {
        const auto items = [](double seconds) {
            return static_cast<std::size_t>(seconds / fingerprint_item_seconds);
        };
        std::vector<MatchedSegment> segments;
        for (const TimeRange& range : ranges) segments.push_back({items(range.start), items(range.length())});
        const auto range = choose_shared_range(segments, 1000);
        return range ? fmt::format("{:.0f}-{:.0f}", range->start - 1000, range->end - 1000) : "none";
    };
    EXPECT_EQ(chosen({{10, 50}, {55, 96}, {101, 141}}), "10-141");
    EXPECT_EQ(chosen({{10, 20}, {25, 66}}), "25-66");
    EXPECT_EQ(chosen({{10, 50}, {81, 122}, {151, 191}}), "81-191");
    EXPECT_EQ(chosen({{10, 25}}), "none");
    EXPECT_EQ(chosen({{10, 260}}), "none");
    EXPECT_EQ(chosen({}), "none");
}

}  // namespace
}  // namespace qv::media
