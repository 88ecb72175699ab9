#include "src/cast/cache/cast_cache.h"

#include <gmock/gmock.h>

#include "platform/files.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::cast {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;

struct CastCacheTest : testing::Test {
    fs::path put(const std::string& name, std::size_t size = 10, std::chrono::minutes age = 0min) const {
        fs::create_directories((root / name).parent_path());
        platform::replace_file(root / name, std::string(size, 'x'), {.durable = false}).value();
        fs::last_write_time(root / name, fs::file_time_type::clock::now() - age);
        return root / name;
    }
    std::set<std::string> files() const {
        std::set<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(root)) {
            if (entry.is_regular_file() && entry.path().filename() != ".instance")
                names.insert(entry.path().lexically_relative(root));
        }
        return names;
    }
    std::shared_ptr<CastCache> start_player() const {
        auto cache = std::make_shared<CastCache>(root);
        cache->open();
        return cache;
    }

    test::TemporaryFolder folder;
    const fs::path root = folder / "cast";
};

TEST_F(CastCacheTest, OnlyAPlayerThatIsAloneDeletesLeftovers) {
    auto first = start_player();
    for (const char* name :
         {".private/a.mp4", ".subs/a.srt", ".hls/conv-1/a", ".hls/0123/a", "a.mp4", "b.0.part"})
        put(name);
    start_player();
    EXPECT_EQ(files().size(), 6);
    first.reset();
    start_player();
    EXPECT_THAT(files(), ElementsAre(".hls/0123/a", "a.mp4"));
}

TEST_F(CastCacheTest, WhatWasMadeOfAFilmGoesWhenItIsHidden) {
    const auto publish = [&](CastCache& cache, const std::string& name, std::vector<std::string> names) {
        const auto part = cache.reserve_part_file(root / name).value();
        EXPECT_OK(cache.publish_copy(*part, root / name, 1000, {.names = std::move(names), .film = {}}));
    };
    const media::SourceFilter is_hidden = [](std::string_view source) { return source == "/secret.mkv"; };
    const media::FileFilter nothing_more = [](const fs::path&) { return false; };
    const auto cache = start_player();
    publish(*cache, "night.mp4", {"/day.mkv", "/secret.mkv"});
    publish(*cache, "day.mp4", {"/day.mkv"});
    publish(*cache, "moved subtitles.mp4", {"/day.mkv", "/moved.srt/"});
    publish(*cache, "moved sound.mp4", {"/dev/null", "/moved.m4a"});
    publish(*cache, "unknown.mp4", {});
    publish(*cache, "on air.mp4", {"/secret.mkv"});
    const fs::path package = cache->make_package("", {.names = {"/secret.mkv"}, .film = {}}).value()->path();
    auto other = start_player();
    cache->forget(is_hidden, nothing_more);
    EXPECT_EQ(files().size(), 6);
    other.reset();

    auto on_air = cache->claim(root / "on air.mp4");
    cache->forget([](auto) { return false; });
    EXPECT_EQ(files().size(), 6);
    cache->forget(is_hidden, nothing_more);
    EXPECT_THAT(files(), ElementsAre("day.mp4", "on air.mp4"));
    EXPECT_FALSE(fs::exists(package));
    on_air.reset();
    cache->report_undeleted_prepared_copies();
    EXPECT_THAT(files(), ElementsAre("day.mp4"));
    publish(*cache, "late.mp4", {"/secret.mkv"});
    cache->remove_private_media_if_alone(is_hidden);
    EXPECT_THAT(files(), ElementsAre("day.mp4"));
}

TEST_F(CastCacheTest, TwoPlayersLeaveEachOthersWorkAlone) {
    const auto one = start_player();
    auto other = start_player();
    EXPECT_EQ(one->reserve_part_file(root / "x.mp4").value()->path(), root / "x.0.part");
    EXPECT_EQ(other->reserve_part_file(root / "x.mp4").value()->path(), root / "x.1.part");

    const fs::path theirs = other->make_package("").value()->path();
    const fs::path finished = one->make_package(airplay_prefix).value()->path();
    const auto running = one->make_package(airplay_prefix).value();
    ASSERT_OK(one->make_package(""));
    EXPECT_TRUE(fs::exists(theirs) && fs::exists(running->path()));
    EXPECT_FALSE(fs::exists(finished));
    other.reset();
    ASSERT_OK(one->make_package(""));
    EXPECT_FALSE(fs::exists(theirs));
}

TEST_F(CastCacheTest, TrimsTheOldestButNotTheFilmOnAir) {
    const auto cache = start_player();
    fs::create_directory_symlink(root, folder / "alias");
    put("served.mp4", 10, 500min);
    const auto on_air = cache->claim(folder / "alias/served.mp4");
    put("abandoned.0.part", 10, 400min);
    put(".private/old.mp4", 10, 300min);
    put("recent.mp4", 10, 200min);
    put("growing.0.part", 1000);
    const auto part = cache->reserve_part_file(root / "new.mp4").value();
    put("new.0.part");
    ASSERT_OK(cache->publish_copy(*part, root / "new.mp4", 30));
    EXPECT_THAT(files(), ElementsAre("growing.0.part", "new.mp4", "recent.mp4", "served.mp4"));
}

TEST_F(CastCacheTest, ClearsAllThatIsNotInUse) {
    const auto cache = start_player();
    for (const char* name : {"a.mp4", ".private/b.mp4", ".hls/unused/c", ".hls/used/d"}) put(name);
    const auto package = cache->claim(root / ".hls/used");
    const auto copy = cache->claim(put(".private/served.mp4"));
    fs::create_directory_symlink(put("../outside/film").parent_path(), root / "link");
    EXPECT_EQ(cache->size(), 50);
    EXPECT_EQ(cache->clear(), 30);
    EXPECT_THAT(files(), ElementsAre(".hls/used/d", ".private/served.mp4"));
    EXPECT_TRUE(fs::exists(folder / "outside/film") && fs::exists(root / ".instance"));
}

TEST_F(CastCacheTest, ForgetsNothingButWhatWasPrepared) {
    const auto cache = start_player();
    for (const char* name :
         {"a.mp4", ".private/b.mp4", ".hls/ap-1/c", ".hls/ap-2/d", "sub/e", "../film", "../.hls/ap-3/f"})
        put(name);
    const auto served = cache->claim(root / ".hls/ap-2");
    for (const char* name : {"a.mp4", ".private/b.mp4", ".hls/ap-1", ".hls/ap-2", "missing", "missing/x"}) {
        EXPECT_OK(cache->forget_prepared(root / name)) << name;
    }
    for (const char* name :
         {".instance", ".hls", "sub", "sub/e", "../film", "../.hls/ap-3", "missing/a..b", ".hls/ap-2/d"}) {
        EXPECT_EQ(test::failure_of(cache->forget_prepared(root / name)), "not a prepared file") << name;
    }
    EXPECT_THAT(files(), ElementsAre(".hls/ap-2/d", "sub/e"));
}

}  // namespace
}  // namespace qv::cast
