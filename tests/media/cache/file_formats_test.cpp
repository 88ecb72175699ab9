// The bytes of the cache files, which other versions of the player read too.
#include <gtest/gtest.h>

#include "base/digest.h"
#include "src/media/cache/cache_files.h"
#include "src/media/intro/fingerprint_file.h"
#include "src/media/posters/poster_file.h"
#include "src/media/thumbs/thumb_file.h"

namespace qv::media {
namespace {

TEST(CacheFileFormats, Storyboard) {
    const ThumbFile board{"/a", 2, {{3, {1, {0xaa}, {0xbb, 0xcc}}}}};
    const Bytes bytes = build_thumb_file(board);
    EXPECT_EQ(hex(bytes),
              "3742544b020000002f61010000000000000000000040"
              "03000000000000000000f03f01000000aa02000000bbcc");
    EXPECT_EQ(parse_thumb_file(bytes), board);
    for (std::size_t size = 0; size < bytes.size(); ++size)
        EXPECT_FALSE(parse_thumb_file({bytes.data(), size})) << size;
    EXPECT_FALSE(parse_thumb_file(build_thumb_file({"\xff", 2})));
    EXPECT_FALSE(parse_thumb_file(build_thumb_file({"/a", 0})));
}

TEST(CacheFileFormats, PosterAndMarker) {
    EXPECT_EQ(cache_file_stem("abc"), "ef09e0f4895a251d");
    EXPECT_EQ(hex(build_poster_file({PosterFileKind::picture, "/a", "j"})), "5156503302002f616a");
    const platform::FileInfo before_1970{
        .size = 5, .modified = std::chrono::system_clock::time_point(std::chrono::nanoseconds(-250))};
    EXPECT_EQ(hex(build_marker_file({"/a", before_1970})),
              "5156583102002f61050000000000000001d4feffffffffffffffffffffffffffff");

    const std::string fits(65534, 'x');
    const Bytes cut = build_poster_file({PosterFileKind::picture, fits + "é", "j"});
    EXPECT_EQ(parse_poster_file(cut).value().source, fits);
    for (const std::string_view damaged : {"QVP3\x01", "QVP3\x09\x01x", "QVP2\x01\x01"})
        EXPECT_FALSE(parse_poster_file(damaged));
}

TEST(CacheFileFormats, Fingerprint) {
    const AudioFingerprint fingerprint{{7}, 1};
    Bytes bytes = build_fingerprint_file({"/a", 2, 3}, fingerprint);
    const ByteView body(bytes.data(), bytes.size() - 4);
    EXPECT_EQ(hex(body),
              "5156494601020000002f6102000000000000000300000000000000000000000000f03f0100000007000000");
    EXPECT_EQ(bytes.back(), fnv1a_32(body) >> 24);
    EXPECT_EQ(parse_fingerprint_file(bytes).value().fingerprint, fingerprint);
    for (std::uint8_t& byte : bytes) {
        byte ^= 1;
        EXPECT_FALSE(parse_fingerprint_file(bytes));
        byte ^= 1;
    }
    bytes.push_back(0);
    EXPECT_FALSE(parse_fingerprint_file(bytes));
}

}  // namespace
}  // namespace qv::media
