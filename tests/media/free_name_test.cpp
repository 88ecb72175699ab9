#include "src/media/free_name.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "tests/support/full_disk.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::media {
namespace {

using test::failure_of;

TEST(FreeName, CountsUpAndReplacesNothing) {
    const test::TemporaryFolder folder;
    EXPECT_EQ(save_under_free_name(folder.path(), "movie", "srt", "first"), folder / "movie.srt");
    for (int number = 2; number <= 99; ++number) {
        EXPECT_EQ(save_under_free_name(folder.path(), "movie", "srt", "later"),
                  folder / ("movie (" + std::to_string(number) + ").srt"));
    }
    EXPECT_EQ(failure_of(save_under_free_name(folder.path(), "movie", "srt", "")),
              "no free name for the subtitle");
    EXPECT_EQ(platform::read_file(folder / "movie.srt"), "first");
}

TEST(FreeName, LeavesNoFileWhenItFails) {
    const test::TemporaryFolder folder;
    EXPECT_EQ(failure_of(save_under_free_name(folder.path(), "../movie", "srt", "")), "not a file name");
    EXPECT_EQ(failure_of(save_under_free_name(folder.path(), "movie", "srt/x", "")), "not a file name");
    const test::FullDisk full;
    EXPECT_FALSE(save_under_free_name(folder.path(), "movie", "srt", std::string(100'000, 'x')));
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

}  // namespace
}  // namespace qv::media
