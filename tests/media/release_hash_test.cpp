#include "src/media/release_hash.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/files.h"
#include "tests/support/temporary_folder.h"

namespace qv::media {
namespace {

TEST(ReleaseHash, AddsTheSizeAndBothEnds) {
    const test::TemporaryFolder home;
    const auto file = home / "film.mkv";
    const auto hash = [&](const std::string& content) {
        EXPECT_TRUE(platform::replace_file(file, content));
        return release_file_hash(file);
    };
    std::string film(131'072, '\0');
    EXPECT_EQ(hash(film), (ReleaseHash{131'072, 131'072}));
    film.insert(65'536, "the middle does not count");
    film[9] = '\x02';                // in the second byte of a word
    film[film.size() - 1] = '\x01';  // in the last byte of one
    EXPECT_EQ(hash(film), (ReleaseHash{131'097 + 0x200 + 0x0100'0000'0000'0000, 131'097}));
    EXPECT_EQ(hash(std::string(131'071, 'a')).error().message(), "file shorter than 128 KiB");
}

}  // namespace
}  // namespace qv::media
