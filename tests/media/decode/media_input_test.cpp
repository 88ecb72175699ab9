#include "src/media/decode/media_input.h"

#include <sys/stat.h>

#include "tests/media/media_fixture.h"
#include "tests/support/silent_server.h"

namespace qv::media {
namespace {

using namespace std::chrono_literals;
using test::failure_of;
using MediaInputs = MediaFixture;

TEST_F(MediaInputs, SayWhyTheyCannotBeOpened) {
    ASSERT_EQ(::mkfifo((folder / "pipe.mkv").c_str(), 0600), 0);
    const std::string invalid = "open: Invalid data found when processing input";
    EXPECT_EQ(failure_of(open_media_input(folder / "none.mkv")), "open: No such file or directory");
    EXPECT_EQ(failure_of(open_media_input(write("text.mkv", "no film"))), invalid);
    EXPECT_EQ(failure_of(open_media_input(folder / "pipe.mkv")), invalid);
    EXPECT_EQ(failure_of(open_media_input("/dev/zero")), invalid);
    EXPECT_EQ(failure_of(open_media_input(film() + '\0')), invalid);
}

TEST_F(MediaInputs, AFileReachesNoNetworkAndWaitsForNothing) {
    const test::SilentServer server;
    const std::string path = film("film.ts");
    EXPECT_OK(open_media_input(path));
    EXPECT_OK(open_media_input("file://" + path));
    EXPECT_OK(open_media_input(film("a:b%d.mkv")));
    const std::string live = "#EXTM3U\n#EXT-X-TARGETDURATION:9999\n#EXTINF:9999,\n";
    for (const std::string& source :
         {write("web.m3u8", live + server.url("/a.ts") + "\n#EXT-X-ENDLIST\n"),
          write("live.m3u8", live + "film.ts\n"), write("list.mkv", "ffconcat version 1.0\nfile film.ts\n"),
          write("master.m3u8", "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nlive.m3u8\n"), "concat:" + path,
          "async:" + server.url("/a.ts"), "concat://" + path}) {
        EXPECT_FALSE(open_media_input(source)) << source;
    }
    EXPECT_FALSE(server.has_client());
}

TEST_F(MediaInputs, APlaylistReadsThePlainFilesOfItsFolderAlone) {
    const auto playlist_of = [&](const std::string& segment) {
        return write("show/list.m3u8",
                     "#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXTINF:4,\n" + segment + "\n#EXT-X-ENDLIST\n");
    };
    const std::string playlist = playlist_of("a.ts");
    const std::string segment = film("show/a.ts");
    EXPECT_OK(media.poster_maker.capture_wide_poster({.source = playlist, .position = 2}, 0));
    set_private_media({.all = true});
    EXPECT_OK(open_media_input(playlist));
    set_private_media({.paths = {segment}});  // its pictures would be kept under the playlist's name
    EXPECT_FALSE(open_media_input(playlist));

    ASSERT_EQ(::mkfifo((folder / "show/pipe.ts").c_str(), 0600), 0);
    std::filesystem::create_symlink(film("outside.ts"), folder / "show/link.ts");
    for (const char* refused : {"pipe.ts", "../outside.ts", "link.ts", "list.m3u8"}) {
        EXPECT_FALSE(open_media_input(playlist_of(refused))) << refused;
    }

    std::filesystem::resize_file(film("show/endless.ts"), std::uint64_t{1} << 36);
    const auto guard = std::make_shared<ReadGuard>(ReadLimits{.budget = 500'000});
    auto endless = open_media_header(playlist_of("endless.ts"), guard);
    ASSERT_OK(endless);
    for (int i = 0; i < 1000 && guard->verdict() == ReadVerdict::no; ++i)
        static_cast<void>(endless->read_packet());  // only the verdict counts
    EXPECT_EQ(guard->verdict(), ReadVerdict::stalled);
}

TEST_F(MediaInputs, TheDeadlineEndsTheWaitForASilentServer) {
    const test::SilentServer server;
    ASSERT_OK(init_media_libraries());
    const auto guard = std::make_shared<ReadGuard>(ReadLimits{.deadline = 200ms});
    EXPECT_EQ(failure_of(open_media_input(server.url("/film.mkv"), guard)), "open: Immediate exit requested");
    EXPECT_EQ(guard->verdict(), ReadVerdict::late);
}

TEST_F(MediaInputs, TheGuardIsAskedAllThroughALargePacket) {
    const std::string path = render("large.mkv", "testsrc2=s=1920x1080:d=1:r=1", {"-c:v", "rawvideo"});
    int questions = 0;
    const auto ask = [&] {
        ++questions;
        return false;
    };
    auto input = open_media_header(path, std::make_shared<ReadGuard>(ReadLimits{.cancelled = ask}));
    ASSERT_OK(input);
    questions = 0;
    const AVPacket* packet = input->read_packet().value();
    ASSERT_GT(packet->size, 3'000'000);
    EXPECT_GE(questions, 3);
}

// A playlist whose segments lie in a folder.
class PlaylistStream final : public InputStream {
public:
    PlaylistStream(std::string text, std::filesystem::path folder)
        : text_(std::move(text)), folder_(std::move(folder)) {}
    Result<std::size_t> read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
        return text_.copy(reinterpret_cast<char*>(buffer.data()), buffer.size(), offset);
    }
    std::optional<std::uint64_t> size() override { return std::nullopt; }
    Result<std::unique_ptr<InputStream>> open_nested(std::string_view address) override {
        return open_file_stream(folder_ / std::filesystem::path(address).filename());
    }

private:
    std::string text_;
    std::filesystem::path folder_;
};

TEST_F(MediaInputs, AStreamServesWhatItsContainerNames) {
    const test::SilentServer server;
    film("a.ts");
    const std::string playlist =
        "#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXTINF:4,\na.ts\n#EXTINF:4,\na.ts\n#EXT-X-ENDLIST\n";
    auto input = open_media_input(std::make_unique<PlaylistStream>(playlist, folder.path()),
                                  server.url("/list.m3u8"), std::make_shared<ReadGuard>());
    ASSERT_OK(input);
    int packets = 0;
    while (input->read_packet().value()) ++packets;
    EXPECT_EQ(packets, 80);
    EXPECT_FALSE(server.has_client());
}

TEST_F(MediaInputs, TheBudgetBoundsEachPacketAndNotTheirSum) {
    const std::string path = render("long.ts", "testsrc2=s=320x240:d=20", {"-q:v", "1"});
    ASSERT_GT(std::filesystem::file_size(path), 2'000'000U);
    std::filesystem::resize_file(path, std::uint64_t{1} << 36);
    auto input = open_media_header(path, std::make_shared<ReadGuard>(ReadLimits{.budget = 500'000}));
    ASSERT_OK(input);
    int packets = 0;
    while (input->guard().verdict() == ReadVerdict::no)
        packets += input->read_packet().value_or(nullptr) ? 1 : 0;
    EXPECT_GE(packets, 498);
    EXPECT_EQ(input->guard().verdict(), ReadVerdict::stalled);
}

}  // namespace
}  // namespace qv::media
