#include "src/media/real_paths.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <future>
#include <memory>
#include <string>

#include "platform/files.h"
#include "tests/support/eventually.h"

namespace qv::media {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

TEST(RealPaths, ASilentShareHoldsNoCallerAndOnlyAFewThreads) {
    std::promise<void> share_is_back;
    const auto asked = std::make_shared<std::atomic<int>>(0);
    RealPaths paths(50ms, [asked, back = share_is_back.get_future().share()](const fs::path& path) {
        if (path.native().starts_with("/share/")) {
            ++*asked;
            back.wait();
        }
        return fs::path();
    });
    const auto times_out = [&](const std::string& path) {
        const auto found = paths.find(path);
        return !found && found.error().kind() == ErrorKind::timed_out;
    };

    for (int i = 0; i < 100; ++i) EXPECT_TRUE(times_out("/share/film"));
    EXPECT_TRUE(test::eventually([&] { return paths.find("/disk/film") == "/disk/film"; }));
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(times_out("/share/" + std::to_string(i)));
    EXPECT_LE(*asked, 32);

    share_is_back.set_value();
    EXPECT_TRUE(test::eventually([&] { return paths.find("/share/film") == "/share/film"; }));
}

TEST(RealPaths, AFileThatResolvesButCannotBeReadHoldsNoCaller) {
    std::promise<void> share_is_back;
    RealPaths paths(50ms);
    const auto read = [back = share_is_back.get_future().share()](const fs::path&) {
        back.wait();
        return true;
    };
    const auto checked = paths.ask("/share/film", read);
    EXPECT_TRUE(!checked && checked.error().kind() == ErrorKind::timed_out);

    share_is_back.set_value();
    EXPECT_TRUE(test::eventually([&] { return paths.ask("/share/film", read).value_or(false); }));
}

// As in `quorvane2 <(cat film.mkv)`.
TEST(RealPaths, APipeLiesWhereItIsOpened) {
    std::array<int, 2> pipe{};
    ASSERT_EQ(::pipe(pipe.data()), 0);
    RealPaths paths(5s);
    EXPECT_TRUE(platform::path_exists(paths.find("/dev/fd/" + std::to_string(pipe[0])).value()));
    for (const int end : pipe) ::close(end);
}

// As a hostile list may contain, and mpv's log then repeats many times.
TEST(RealPaths, ATextTooLongForAFileIsNotLookedUpFolderByFolder) {
    const auto asked = std::make_shared<std::atomic<int>>(0);
    RealPaths paths(5s, [asked](const fs::path&) {
        ++*asked;
        return fs::path();
    });
    std::string path = "/disk";
    for (int i = 0; i < 10000; ++i) path += "/.";
    EXPECT_EQ(paths.find(path + "/film"), "/disk/film");
    EXPECT_LE(*asked, 3);
}

}  // namespace
}  // namespace qv::media
