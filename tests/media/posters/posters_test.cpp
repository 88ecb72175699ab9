#include <atomic>
#include <thread>

#include "platform/clock.h"
#include "src/media/color/jpeg.h"
#include "tests/media/media_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/silent_file.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using test::failure_of;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class Posters : public MediaFixture {
protected:
    static ImageSize size_of(const Result<Picture>& picture) {
        EXPECT_OK(picture);
        return jpeg_size(picture.value().jpeg).value();
    }
    Result<Picture> poster(const std::string& id, const std::string& source) {
        return maker.capture_wide_poster({id, source, 1}, 0);
    }
    Result<bool> store(const std::string& id, const std::string& source, CacheGeneration began = 0) {
        return media.posters.store(id, source, "jpeg", PosterOrigin::decoded, {began, {}});
    }
    Result<bool> save_screen(const std::string& graph) {
        fs::copy_file(render("shot.jpg", graph, {"-frames:v", "1"}), screen.new_path());
        return screen.save_as_poster(screen.pending(), "id", "/films/a.mkv");
    }

    PosterMaker maker{media.posters, media.thumbs, {.timeout = 1min}};
    ScreenFrame screen{folder / "cache", media.posters, 0ms};
};

TEST_F(Posters, AreFiledLargeAndAnsweredAtTheWidthAskedFor) {
    const std::string path = film("film.mkv", "1280x720");
    EXPECT_EQ(size_of(maker.capture_poster_frame({"", path, 1})), (ImageSize{320, 180}));
    EXPECT_EQ(size_of(maker.capture_wide_poster({"", path, -1}, 20)), (ImageSize{64, 36}));
    EXPECT_THAT(cached(CacheKind::posters), IsEmpty());
    EXPECT_EQ(failure_of(maker.saved_poster("abc", 0)), "no saved poster");

    const auto filed = maker.capture_poster_frame({"abc", path, 2.5});
    EXPECT_EQ(size_of(filed), (ImageSize{320, 180}));
    EXPECT_EQ(filed->time, 2);
    EXPECT_THAT(cached(CacheKind::posters), ElementsAre("ef09e0f4895a251d.qvp"));
    EXPECT_EQ(size_of(maker.saved_poster("abc", 1000)), (ImageSize{960, 540}));
    EXPECT_EQ(size_of(maker.saved_poster("abc", 480)), (ImageSize{480, 270}));
    EXPECT_EQ(store("abc", path), false);
    write("cache/posters/ef09e0f4895a251d.qvp", "QVP3");
    EXPECT_EQ(failure_of(maker.saved_poster("abc", 0)), "unreadable poster");
}

TEST_F(Posters, BlankPrivateAndForgottenOnesAreAnsweredButNotFiled) {
    const std::string path = film();
    EXPECT_OK(poster("id", render("black.mkv", "color=s=64x48:d=2")));
    media.posters.forget("id");
    EXPECT_OK(maker.capture_wide_poster({"id", path, 1, 0}, 0));
    set_private_media({.paths = {folder.path()}});
    EXPECT_OK(poster("id", path));
    EXPECT_FALSE(poster("id", write("broken.mkv", "no film")));
    EXPECT_THAT(cached(CacheKind::posters), IsEmpty());
}

TEST_F(Posters, AHopelessFileIsNotTriedAgainUntilItChanges) {
    EXPECT_EQ(failure_of(poster("id", folder / "film.mkv")), "file is gone");
    const std::string path = write("film.mkv", "no film");
    EXPECT_EQ(failure_of(poster("id", path)), "open: Invalid data found when processing input");
    EXPECT_EQ(failure_of(poster("id", path)), "no poster: this file gave none before");
    fs::resize_file(film(), 50'000'000);
    EXPECT_EQ(failure_of(poster("id", path)), "no poster: the file is still being downloaded");
    EXPECT_OK(poster("id", film()));
    EXPECT_THAT(cached(CacheKind::posters), ElementsAre(testing::EndsWith(".qvp")));
}

TEST_F(Posters, AFileThatRanOutOfItsBudgetIsRememberedInMemoryAlone) {
    const std::string path = film("film.ts", "640x480");
    for (const PosterLimits& limits :
         {PosterLimits{.timeout = 0ms}, PosterLimits{.timeout = 1min, .read_budget = 1}}) {
        PosterMaker strict(media.posters, media.thumbs, limits);
        EXPECT_FALSE(strict.capture_wide_poster({"id", path, 3}, 0));
        EXPECT_EQ(failure_of(strict.capture_wide_poster({"id", path, 3}, 0)),
                  "no poster: this file ran out of its read budget earlier in this run");
    }
    EXPECT_THAT(cached(CacheKind::posters), IsEmpty());
}

TEST_F(Posters, FilmsOnASilentDiskHoldUpOthersForSecondsOnly) {
    test::run_in_fresh_process([this] {
        const int slots = static_cast<int>(std::thread::hardware_concurrency());
        const std::string path = film();
        const std::string silent = write("silent.mkv", "film");
        test::make_file_silent(silent, SYS_openat, slots);  // it falls silent while they read
        PosterMaker hasty{media.posters, media.thumbs};
        std::atomic<int> given_up = 0;
        for (int i = 0; i < slots; ++i) {
            std::thread([&] {
                if (!hasty.capture_wide_poster({"", silent, 1}, 0)) ++given_up;
            }).detach();
        }
        std::this_thread::sleep_for(500ms);  // now they all read
        const auto begin = platform::Clock::now();
        for (int i = 0; i < 2; ++i) EXPECT_OK(poster("", path));
        EXPECT_LT(platform::Clock::now() - begin, 10s);
        EXPECT_TRUE(test::eventually([&] { return given_up == slots; }));
    });
}

TEST_F(Posters, TheFrameOnScreenReplacesTheDecodedOne) {
    EXPECT_EQ(failure_of(screen.save_as_poster(screen.pending(), "id", "/a")), "no frame asked for");
    ASSERT_EQ(store("id", "/films/a.mkv"), true);
    EXPECT_EQ(save_screen("color=s=64x48"), false);
    EXPECT_EQ(save_screen("testsrc=s=1921x1080"), true);
    EXPECT_EQ(size_of(maker.saved_poster("id", 0)), (ImageSize{960, 540}));
    EXPECT_FALSE(screen.wait_until_written());
    EXPECT_EQ(failure_of(screen.save_as_poster(screen.pending(), "id", "/a")), "mpv wrote no frame");

    const fs::path abandoned = write(screen.new_path(), "half a picture");
    EXPECT_FALSE(screen.wait_until_written());
    fs::copy_file(folder / "shot.jpg", screen.new_path());
    EXPECT_FALSE(fs::exists(abandoned));
    EXPECT_TRUE(screen.wait_until_written());
    media.forget_under("/films");
    EXPECT_EQ(screen.save_as_poster(screen.pending(), "id", "/films/a.mkv"), false);
}

TEST_F(Posters, ArePurgedByKindAndPrunedById) {
    for (const char* source : {"HTTPS://a/b", "plugin://a/b", "/a", "/b", "C:\\c"})
        ASSERT_EQ(store(source, source), true);
    write("cache/posters/foreign", "");
    EXPECT_EQ(media.posters.forget_links(), 3U);
    EXPECT_EQ(store("late", "magnet:?x"), false);
    write("cache/posters/foreign", "");
    EXPECT_EQ(media.posters.keep_only(std::vector<std::string>{"/b"}), 2U);
    EXPECT_OK(media.posters.load("/b"));
    EXPECT_THAT(cached(CacheKind::posters), SizeIs(2));
}

}  // namespace
}  // namespace qv::media
