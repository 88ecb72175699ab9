#include "src/media/decode/hls_seeking.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "platform/program.h"
#include "src/media/decode/media_input.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/process_status.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"

namespace qv::media {
namespace {

TEST(HlsSeeking, APlaylistBeginsWithTheSegmentThatHoldsTheTime) {
    const std::string begin = "#EXT-X-MAP:URI=\"begin.mp4\"\n#EXT-X-KEY:METHOD=AES-128,URI=\"key\"\n";
    const std::string second = "#EXT-X-BYTERANGE:20";
    const std::string rest =
        "\n#EXTINF:4.5,\nfilm\n#EXTINF:1,\n#EXT-X-BYTERANGE:30@70\nfilm\n#EXT-X-ENDLIST\n";
    const std::string playlist = "#EXTM3U\r\n#EXT-X-MEDIA-SEQUENCE:7\n" + begin +
                                 "#EXTINF: 4 ,title\n#EXT-X-BYTERANGE:10@5\nfilm\n" + second + rest;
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

    const std::string cut_off = "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:4,\nfilm\n#EXTINF:4,\n";
    EXPECT_EQ(begin_playlist_at(cut_off, 9), cut_off);

    const std::string list = "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nfilm.m3u8\n";
    EXPECT_EQ(begin_playlist_at(list, 5), list);
}

TEST(HlsSeeking, SegmentsOfAnotherKindAreReadByTheLinksOwnClockAndStreams) {
    const test::TemporaryFolder folder;
    test::StandInService server;
    const auto serve = [&](const std::string& name, const std::vector<std::string>& options) {
        std::vector<std::string> arguments{"-f", "lavfi", "-i", "testsrc=r=25:d=4",
                                           "-f", "lavfi", "-i", "sine=d=4"};
        arguments.insert(arguments.end(), options.begin(), options.end());
        arguments.push_back(folder / name);
        test::run_ffmpeg(arguments);
        server.serve_file("/" + name, folder / name);
    };
    serve("0.mp4", {"-map", "0", "-movflags", "frag_keyframe+empty_moov"});
    serve("1.ts", {"-map", "0", "-output_ts_offset", "4"});
    serve("2.ts", {"-output_ts_offset", "8"});
    server.answer("/film.m3u8", test::http_answer(200,
                                                  "#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXTINF:4,\n0.mp4\n"
                                                  "#EXTINF:4,\n1.ts\n#EXTINF:4,\n2.ts\n#EXT-X-ENDLIST\n"));
    auto input = open_media_input(server.url("/film.m3u8")).value();
    ASSERT_OK(input.seek(5));
    double end = 0;
    while (const AVPacket* packet = input.read_packet().value())
        end = std::max(end, packet_time(*input.streams()[packet->stream_index], *packet).value());
    EXPECT_NEAR(end, 12, 2);
}

// Serves /film.m3u8: eight seconds in segments of two, each of which comes in small pieces.
void serve_film(test::StandInService& server) {
    const test::TemporaryFolder folder;
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc=r=25:d=8", "-g", "25", "-hls_segment_type", "fmp4",
                      folder / "film.m3u8"});
    for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
        const std::string bytes = platform::read_file(file.path()).value();
        server.answer(
            "/" + file.path().filename().native(),
            fmt::format("HTTP/1.1 200 OK\r\nAccept-Ranges: bytes\r\nTransfer-Encoding: chunked\r\n\r\n"
                        "3\r\n{}\r\n{:x}\r\n{}\r\n0\r\n\r\n",
                        bytes.substr(0, 3), bytes.size() - 3, bytes.substr(3)));
    }
}

TEST(HlsSeeking, AsksForNothingTwice) {
    test::StandInService server;
    serve_film(server);
    auto input = open_media_input(server.url("/film.m3u8")).value();
    server.requests();
    ASSERT_OK(input.seek(5));
    EXPECT_THAT(server.request_lines(),
                testing::ElementsAre("GET /film.m3u8", "GET /init.mp4", "GET /film2.m4s"));
}

TEST(HlsSeeking, LeavesOutAPlaylistThatWasMissingWhenTheLinkWasOpened) {
    test::StandInService server;
    serve_film(server);
    const std::string variant = "#EXT-X-STREAM-INF:BANDWIDTH=1\n";
    server.answer("/list.m3u8",
                  test::http_answer(200, "#EXTM3U\n" + variant + "film.m3u8\n" + variant + "late.m3u8\n"));
    auto input = open_media_input(server.url("/list.m3u8")).value();
    server.answer("/late.m3u8",
                  test::http_answer(200,
                                    "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-MAP:URI=\"init.mp4\"\n"
                                    "#EXTINF:2,\nfilm0.m4s\n#EXT-X-ENDLIST\n"));
    EXPECT_OK(input.seek(5));
}

TEST(HlsSeeking, LeavesOutAPlaylistThatHasBecomeEmpty) {
    test::StandInService server;
    serve_film(server);
    const std::string begin = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-MAP:URI=\"init.mp4\"\n";
    server.answer("/other.m3u8", test::http_answer(200, begin + "#EXTINF:2,\nfilm0.m4s\n#EXT-X-ENDLIST\n"));
    server.answer("/list.m3u8",
                  test::http_answer(200,
                                    "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=\"other.m3u8\"\n"
                                    "#EXT-X-STREAM-INF:BANDWIDTH=1,AUDIO=\"a\"\nfilm.m3u8\n"));
    auto input = open_media_input(server.url("/list.m3u8")).value();
    server.answer("/other.m3u8", test::http_answer(200, begin + "#EXT-X-ENDLIST\n"));
    ASSERT_OK(input.seek(5));
    EXPECT_OK(input.read_packet());
}

TEST(HlsSeeking, EndsWhatTheLinkWasLoading) {
    const test::TemporaryFolder folder;
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=r=10:d=20:s=640x360", "-c:v", "mpeg4", "-q:v", "1", "-g",
                      "20", "-hls_list_size", "0", "-hls_segment_type", "fmp4", folder / "film.m3u8"});
    test::StandInService server;
    for (const auto& file : std::filesystem::directory_iterator(folder.path()))
        if (file.is_regular_file()) server.serve_file("/" + file.path().filename().native(), file.path());

    auto link = open_media_header(server.url("/film.m3u8")).value();
    const test::ProcessStatus status(platform::process_id());
    const int sockets = status.network_sockets();
    ASSERT_OK(link.seek(10));
    ASSERT_OK(link.read_packet());
    EXPECT_TRUE(test::eventually([&] { return status.network_sockets() <= sockets; })) << sockets;
}

}  // namespace
}  // namespace qv::media
