#include "src/media/color/screenshot.h"

#include <gtest/gtest.h>

#include "base/digest.h"
#include "platform/files.h"
#include "tests/support/film.h"
#include "tests/support/temporary_folder.h"

namespace qv::media {
namespace {

TEST(Screenshot, BecomesABitmapThatBeginsAtTheBottom) {
    const test::TemporaryFolder home;
    // Red above blue, one pixel wide.
    test::run_ffmpeg({"-f", "lavfi", "-i", "color=red:s=1x1:d=1,format=rgb24", "-f", "lavfi", "-i",
                      "color=blue:s=1x1:d=1,format=rgb24", "-filter_complex", "vstack", "-frames:v", "1",
                      (home / "picture.png").native()});
    const auto bitmap = bitmap_of_png(platform::read_file(home / "picture.png").value());
    ASSERT_TRUE(bitmap) << bitmap.error().message();
    EXPECT_EQ(hex(*bitmap),
              "424d3e000000000000003600000028000000010000000200000001002000"
              "0000000008000000"
              "00000000000000000000000000000000"
              "ff0000ff"
              "0000ffff");
}

TEST(Screenshot, StaysWhereItIsWhenItIsNone) {
    const test::TemporaryFolder home;
    const auto file = home / "picture.png";
    ASSERT_TRUE(platform::replace_file(file, "\xff\xd8\xff a photo"));
    EXPECT_FALSE(move_screenshot_to_clipboard(file));
    EXPECT_TRUE(platform::is_file(file));
    EXPECT_FALSE(move_screenshot_to_clipboard(home / "none.png"));
}

TEST(Screenshot, KeepsItsBrightnessWithSixteenBits) {
    const test::TemporaryFolder home;
    ASSERT_TRUE(platform::replace_file(home / "grey.raw", std::string(6, '\x80')));
    test::run_ffmpeg({"-f", "rawvideo", "-pix_fmt", "rgb48be", "-s", "1x1", "-i",
                      (home / "grey.raw").native(), (home / "grey.png").native()});
    EXPECT_EQ(hex(bitmap_of_png(platform::read_file(home / "grey.png").value()).value()).substr(2 * 54),
              "808080ff");
}

}  // namespace
}  // namespace qv::media
