#include "src/media/decode/hls_opening.h"

#include <gtest/gtest.h>

#include "src/media/decode/media_input.h"
#include "tests/support/film.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"

namespace qv::media {
namespace {

TEST(HlsOpening, ALinkIsReadWithoutItsEmptyPlaylists) {
    const test::TemporaryFolder folder;
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc=r=25:d=2", folder / "film.ts"});
    test::StandInService server;
    server.serve_file("/film.ts", folder / "film.ts");
    const std::string begin = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n";
    const std::string film = begin + "#EXTINF:2,\nfilm.ts\n#EXT-X-ENDLIST\n";
    const std::string list = "#EXT-X-STREAM-INF:BANDWIDTH=1,AUDIO=\"a\"\nfilm.m3u8\n";
    const std::string sound = "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=";
    server.answer("/film.m3u8", test::http_answer(200, film));
    server.answer("/list.m3u8", test::http_answer(200, "#EXTM3U\n" + sound + "\"film.m3u8\"\n" + sound +
                                                           "\"sound.m3u8\"\n" + list));
    for (const std::string& empty :
         {begin + "#EXT-X-ENDLIST\n", begin, begin + "#EXTINF:2,\n", "#EXTM3U\n" + list}) {
        server.answer("/sound.m3u8", test::http_answer(200, empty));
        auto input = open_media_input(server.url("/list.m3u8"));
        ASSERT_OK(input) << empty;
        int packets = 0;
        while (input->read_packet().value()) ++packets;
        EXPECT_GE(packets, 2 * 50) << empty;
    }
}

}  // namespace
}  // namespace qv::media
