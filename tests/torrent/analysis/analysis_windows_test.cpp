#include "src/torrent/analysis/analysis_windows.h"

#include "src/torrent/analysis/window_source.h"
#include "tests/support/film.h"
#include "tests/torrent/module_fixture.h"

namespace qv::torrent {
namespace {

using media::SoundWindow;
using Ranges = std::vector<ByteRange>;
using Windows = ModuleFixture;

TEST_F(Windows, CoverTheSoundAndBothEnds) {
    constexpr std::uint64_t size = 1 << 30;
    EXPECT_EQ(analysis_windows(size, 2700, SoundWindow::opening),
              (Ranges{{0, 306'650'226}, {1'065'353'216, size}}));
    EXPECT_EQ(analysis_windows(size, 2700, SoundWindow::ending),
              (Ranges{{0, 8'388'608}, {886'396'245, size}}));
    EXPECT_EQ(analysis_windows(size, 1e-300, SoundWindow::ending), (Ranges{{0, size}}));
    EXPECT_EQ(analysis_windows(1'000'000, 6000, SoundWindow::opening), (Ranges{{0, 1'000'000}}));
    EXPECT_EQ(analysis_windows(size, 0, SoundWindow::opening), Ranges());
}

TEST_F(Windows, DownloadedRangesAreCutToTheFile) {
    const test::TestTorrent torrent({.files = {{"a", 40'000}, {"b", 100'000}, {"c", 1}}});
    engine::Bitfield have(5);
    for (const std::size_t piece : {0, 1, 3, 4}) have.set(piece);
    EXPECT_EQ(downloaded_ranges(*torrent.info, have, 1), (Ranges{{0, 25'536}, {58'304, 100'000}}));
    EXPECT_EQ(downloaded_ranges(*torrent.info, have, 3), Ranges());
}

TEST_F(Windows, AReadOutsideThemSpoilsTheFingerprint) {
    test::make_film(folder / "film.mkv", "4");
    const std::uint64_t size = std::filesystem::file_size(folder / "film.mkv");
    for (const std::uint64_t end : {size, size / 2}) {
        const auto reading = torrent_part_source({folder / "film.mkv", {{0, end}}, size})
                                 .begin_reading(SoundWindow::opening)
                                 .value();
        auto input = reading->open().value();
        while (input.read_packet().value_or(nullptr)) {
        }
        EXPECT_EQ(reading->was_complete(), end == size);
    }
}

TEST_F(Windows, APrefetchWithoutPeersEndsWhenItIsToldTo) {
    RUN_IN_OWN_NETWORK();
    const AddedTorrent added = open(file_of(test::TestTorrent()));
    int asked = 0;
    EXPECT_FALSE(test::await_or_throw(
        prefetch_file_window(module->torrents(), {added.info_hash, 0, 1000}, [&] { return ++asked > 2; })));
    EXPECT_EQ(asked, 3);
}

}  // namespace
}  // namespace qv::torrent
