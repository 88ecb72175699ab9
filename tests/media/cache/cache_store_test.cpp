#include <fmt/core.h>

#include <algorithm>
#include <future>

#include "platform/clock.h"
#include "platform/program.h"
#include "src/media/cache/moved_films.h"
#include "tests/media/media_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/full_disk.h"
#include "tests/support/silent_file.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class Cache : public MediaFixture {
protected:
    Result<bool> install(std::string_view source, CacheGeneration began, ByteView content = "x") {
        const fs::path target = *media.store.make_folder(CacheKind::thumbs) / "file";
        return media.store.install(
            {.target = target, .job = {began, identify_film(source)}, .sources = {source}}, content);
    }
};

TEST_F(Cache, AForgetRefusesOnlyEarlierJobsUnderIt) {
    CacheStore::Lock(media.store).note_forgotten_source("/films");
    EXPECT_EQ(install("/films/a.mkv", 0), false);
    EXPECT_THAT(cached(CacheKind::thumbs), IsEmpty());
    EXPECT_EQ(install("/filmsx/a.mkv", 0), true);
    EXPECT_EQ(install("/films/a.mkv", 1), true);

    media.clear();
    EXPECT_EQ(install("/never/forgotten.mkv", 1), false);
    EXPECT_EQ(install("/films/a.mkv", 2), true);
    set_private_media({.paths = {"/films"}});
    EXPECT_EQ(install("/films/a.mkv", 2), false);
}

TEST_F(Cache, AForgetBeatsAWriteThatRacesWithIt) {
    const std::string source = write("film.mkv", "x");
    const fs::path path = *media.thumbs.thumb_file_path(source);
    const ThumbFile board{.source = source, .cells = {{0, {.jpeg = Bytes(200'000)}}}};
    for (int round = 0; round < 200; ++round) {
        std::jthread writer([&, began = media.store.generation()] {
            EXPECT_OK(media.thumbs.write(path, board, {began, {}}));
        });
        std::this_thread::sleep_for(round * 3us);
        media.forget_cached_thumbs_and_fingerprints(source);
        writer.join();
        ASSERT_THAT(cached(CacheKind::thumbs), IsEmpty());
    }
}

TEST_F(Cache, AFilmWhoseDiskIsSilentHoldsUpNoOther) {
    test::run_in_fresh_process([this] {
        const std::string source = write("film.mkv", "x");
        set_private_media({.paths = {"/secret"}});
        test::make_file_silent(source, SYS_readlink);
        const auto begin = platform::Clock::now();
        auto installing = std::async(std::launch::async, [&] { return install(source, 0); });
        platform::Clock::duration longest{};
        while (installing.wait_for(1ms) != std::future_status::ready) {
            const auto asked = platform::Clock::now();
            const CacheStore::Lock lock(media.store);
            longest = std::max(longest, platform::Clock::now() - asked);
        }
        EXPECT_EQ(installing.get(), false);  // it may be private
        EXPECT_LT(longest * 2, platform::Clock::now() - begin);
    });
}

TEST_F(Cache, AFullDiskKeepsTheOldFileAndLeavesNoOther) {
    ASSERT_EQ(install("/a", 0, "old"), true);
    const test::FullDisk full;
    EXPECT_FALSE(install("/a", 0, Bytes(100'000)).has_value());
    EXPECT_THAT(cached(CacheKind::thumbs), ElementsAre("file"));
    EXPECT_EQ(platform::read_file(folder / "cache/thumbs/file"), "old");
}

TEST_F(Cache, FirstUseSweepsTheTemporariesOfOtherProcesses) {
    const std::string own = fmt::format("a.{}-0.tmp", platform::process_id());
    write("cache/intro/" + own, "");
    write("cache/intro/a.0-0.tmp", "");
    ASSERT_TRUE(media.store.make_folder(CacheKind::posters));
    EXPECT_TRUE(test::eventually([&] { return cached(CacheKind::intro) == std::vector{own}; }));
}

TEST_F(Cache, TrimmingTakesTheOldestButNeverTheNewFile) {
    for (const auto& [name, age] : {std::pair{"kept.qv", 60min},
                                    {"old.qv", 30min},
                                    {"new.qv", 1min},
                                    {"other.x", 90min},
                                    {"old.tmp", 11min},
                                    {"new.tmp", 9min}}) {
        fs::last_write_time(write(std::string("cache/intro/") + name, Bytes(10)),
                            fs::file_time_type::clock::now() - age);
    }
    enforce_cache_folder_limit(folder / "cache/intro/kept.qv", 20);
    EXPECT_THAT(cached(CacheKind::intro), UnorderedElementsAre("kept.qv", "new.qv", "other.x", "new.tmp"));
}

}  // namespace
}  // namespace qv::media
