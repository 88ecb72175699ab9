#include "src/media/decode/hls_seeking.h"

#include <gtest/gtest.h>

namespace qv::media {
namespace {

TEST(HlsSeeking, APlaylistBeginsWithTheSegmentThatHoldsTheTime) {
    const std::string begin = "#EXT-X-MAP:URI=\"begin.mp4\"\n#EXT-X-KEY:METHOD=AES-128,URI=\"key\"\n";
    const std::string second = "#EXT-X-BYTERANGE:20";
    const std::string rest =
        "\n#EXTINF:4.5,\nfilm\n#EXTINF:1,\n#EXT-X-BYTERANGE:30@70\nfilm\n#EXT-X-ENDLIST\n";
    const std::string playlist = "#EXTM3U\r\n#EXT-X-MEDIA-SEQUENCE:7\n" + begin +
                                 "#EXTINF:4,title\n#EXT-X-BYTERANGE:10@5\nfilm\n" + second + rest;
    const std::string from_second = "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:8\n" + begin + second + "@15" + rest;
    const std::string from_last = "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:9\n" + begin +
                                  "#EXTINF:1,\n#EXT-X-BYTERANGE:30@70\nfilm\n#EXT-X-ENDLIST\n";
    EXPECT_EQ(begin_playlist_at(playlist, 4), from_second);
    EXPECT_EQ(begin_playlist_at(playlist, 8.4), from_second);
    EXPECT_EQ(begin_playlist_at(playlist, 3, 1), from_second);
    EXPECT_EQ(begin_playlist_at(playlist, 9, -1), from_second);
    EXPECT_EQ(begin_playlist_at(playlist, 9), from_last);
    EXPECT_EQ(begin_playlist_at(playlist, 1000, 1), from_last);
    EXPECT_EQ(begin_playlist_at(playlist, -1, -1), begin_playlist_at(playlist, 0));

    const std::string list = "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nfilm.m3u8\n";
    EXPECT_EQ(begin_playlist_at(list, 5), list);
}

}  // namespace
}  // namespace qv::media
