#include "src/cast/server/media_server.h"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "base/url.h"
#include "net/http_client.h"
#include "net/runtime.h"
#include "platform/files.h"
#include "tests/support/eventually.h"
#include "tests/support/ffmpeg_stub.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::cast {
namespace {

namespace fs = std::filesystem;
using testing::EndsWith;
using testing::MatchesRegex;

struct Fetched {
    int status = 0;  // 0: no answer, or one that broke off
    net::HttpHeaders headers;
    std::string body;
};

Fetched fetch(const std::string& url, std::string method = "GET", net::HttpHeaders headers = {}) {
    net::HttpRequest request(Url::parse(url).value());
    request.method = std::move(method);
    request.headers = std::move(headers);
    const auto client = net::HttpClient::create({}).value();
    auto response = net::block_on(client.send(std::move(request)));
    if (!response) return {};
    const auto body = net::block_on(response->body.read_all());
    if (!body) return {};
    return {response->status, response->headers, std::string(ByteView(*body).text())};
}

struct MediaServerTest : testing::Test {
    fs::path put(const std::string& name, std::string_view content) const {
        fs::create_directories((folder / name).parent_path());
        platform::create_file(folder / name, content).value();
        return folder / name;
    }
    std::string serve(const Result<ServedItem>& item, const char* device = "127.0.0.1") {
        return server.serve_to_device(loads.take_ticket(), *IpAddress::parse(device), item.value())
            .value()
            .url;
    }
    static std::string beside(const std::string& url, const std::string& name) {
        return url.substr(0, url.rfind('/') + 1) + name;
    }
    Conversion convert(bool single_file, const std::string& script) const {
        const auto output = cache->make_package(conversion_prefix).value();
        const auto job = std::make_shared<media::ConversionJob>(
            media::JobSettings{test::write_ffmpeg_stub(folder / "ffmpeg", script), "/film", output->path(),
                               single_file, 0, 80, 20, 1 << 20});
        job->start_run(0);
        return {job, {}, output};
    }

    test::TemporaryFolder folder;
    const std::shared_ptr<CastCache> cache = std::make_shared<CastCache>(folder / "cast");
    LoadQueue loads;
    MediaServer server{[](ServedTorrent, ItemRequest) -> net::Task<net::HttpAnswer> {
        co_return net::HttpAnswer{.status = 503};
    }};
};

TEST_F(MediaServerTest, ServesAFileByRangesToWhoeverKnowsItsId) {
    const std::string url = serve(file_item(*cache, put("A (1).MKV", "0123456789"), false));
    EXPECT_THAT(url, MatchesRegex(R"(http://127\.0\.0\.1:[0-9]+/c/[0-9a-f]{32}/A%20%281%29\.MKV)"));
    fs::remove(folder / "A (1).MKV");

    const Fetched part = fetch(url + "?x", "GET", {{"Range", "bytes=2-4"}});
    EXPECT_EQ(std::pair(part.status, part.body), std::pair(206, std::string("234")));
    EXPECT_EQ(part.headers.text("content-type"), "video/x-matroska");
    EXPECT_EQ(part.headers.text("access-control-allow-origin"), "*");
    EXPECT_EQ(fetch(url, "HEAD").headers.text("content-length"), "10");
    EXPECT_EQ(fetch(url, "GET", {{"Range", "bytes=10-"}}).status, 416);

    std::string guess = url;
    guess[url.rfind('/') - 1] = 'g';
    EXPECT_EQ(fetch(guess).status, 404);
    EXPECT_EQ(fetch(url, "OPTIONS").status, 204);
    EXPECT_EQ(fetch(url, "DELETE").status, 405);
    EXPECT_EQ(server.fetches(), 3);
}

TEST_F(MediaServerTest, ServesOneItemAtATime) {
    const fs::path film = put("Secret.tar.GZ", "film");
    const std::string first = serve(file_item(*cache, film, true));
    EXPECT_THAT(first, MatchesRegex(R"(.*/c/[0-9a-f]{32}/[0-9a-f]{32}\.gz)"));
    const LoadTicket overtaken = loads.take_ticket();
    loads.supersede_all();
    const std::string second = serve(torrent_item({"hash", 0}, ".secret", true));
    EXPECT_THAT(second, MatchesRegex(".*/[0-9a-f]{32}"));
    EXPECT_EQ(test::failure_of(server.serve_to_device(overtaken, {127, 0, 0, 1}, {})), "superseded");
    server.stop_serving_if_current("another");
    EXPECT_EQ(fetch(first).status, 404);
    EXPECT_EQ(fetch(second).headers.text("retry-after"), "1");

    const std::string elsewhere = serve(file_item(*cache, film, false), "127.0.0.2");
    EXPECT_EQ(fetch(elsewhere).body, "film");
    EXPECT_TRUE(test::eventually([&] { return fetch(second).status == 0; }));
    server.stop_active_serving();
    EXPECT_TRUE(test::eventually([&] { return fetch(elsewhere).status == 0; }));
}

TEST_F(MediaServerTest, ServesOnlyThePackagesOwnFilesAndUsesItUp) {
    const fs::path playlist = put("cast/.hls/1/index.m3u8", "list");
    put("cast/.hls/1/notes.txt", "no");
    fs::create_symlink(put("cast/.hls/other.ts", "no"), folder / "cast/.hls/1/link.ts");
    EXPECT_EQ(test::failure_of(package_item(*cache, put("cast/.hls/1/deeper/index.m3u8", ""))),
              "not a prepared session");

    serve(package_item(*cache, playlist));
    const std::string url = serve(package_item(*cache, playlist));
    EXPECT_EQ(fetch(url).body, "list");
    for (const char* name :
         {"..%2Fother.ts", "link.ts", "notes.txt", "deeper/index.m3u8", "index.m3u8%00.ts", "", "seg1.ts"}) {
        EXPECT_EQ(fetch(beside(url, name)).status, 404) << name;
    }
    serve(torrent_item({}, "", false));
    EXPECT_TRUE(test::eventually([&] { return !fs::exists(playlist.parent_path()); }));
}

TEST_F(MediaServerTest, AnnouncesCaptionsToRenderersAndAFileKeepsItsType) {
    const std::string url = serve(file_item(*cache, put("a.mkv", "film"), false));
    const fs::path captions = put("cast/.subs/1.srt", "words");
    EXPECT_FALSE(server.attach_captions("http://127.0.0.1/c/other/a.mkv", cache->claim(captions)));
    const auto address = server.attach_captions(url, cache->claim(captions));
    server.set_announced_type(url, "video/x-mkv");
    const Fetched head = fetch(url, "HEAD", {{"GETCAPTIONINFO.SEC", "1"}});
    EXPECT_EQ(head.headers.text("captioninfo.sec"), address);
    EXPECT_EQ(head.headers.text("content-type"), "video/x-matroska");
    EXPECT_FALSE(fetch(url, "HEAD", {{"getcaptionInfo.sec", "01"}}).headers.find("captioninfo.sec"));
    EXPECT_EQ(fetch(address.value()).body, "words");
    server.stop_active_serving();
    EXPECT_TRUE(test::eventually([&] { return !fs::exists(captions); }));
}

TEST_F(MediaServerTest, RestartsAConversionOnlyForAGet) {
    const Conversion conversion = convert(
        false,
        R"(case "$*" in *"-start_number 15 "*) printf far >"${last%/*}/x"; mv "${last%/*}/x" "${last%/*}/seg00015.ts";; esac; exec sleep 100)");
    const std::string url = serve(conversion_item(conversion, "a/b"));
    EXPECT_THAT(url, EndsWith("/index.m3u8"));
    EXPECT_EQ(fetch(beside(url, "seg00015.ts"), "HEAD").status, 503);
    EXPECT_EQ(fetch(beside(url, "seg00015.ts")).body, "far");
    for (const char* name : {"seg00020.ts", "seg15.ts", "ffmpeg.m3u8"})
        EXPECT_EQ(fetch(beside(url, name)).status, 404) << name;

    serve(torrent_item({}, "", false));
    EXPECT_TRUE(conversion.job->progress().running);
    serve(conversion_item(conversion, "a/b"));
    server.stop_active_serving();
    EXPECT_EQ(conversion.job->progress().failure, "canceled");
    EXPECT_TRUE(test::eventually([&] { return !fs::exists(conversion.folder->path()); }));
}

TEST_F(MediaServerTest, FollowsAGrowingStreamAndNeverPassesABrokenOneForComplete) {
    for (const int exit_code : {0, 1}) {
        const Conversion conversion = convert(
            true, fmt::format(R"(printf one >"$last"; sleep 0.3; printf two >>"$last"; exit {})", exit_code));
        ASSERT_TRUE(
            test::eventually([&] { return media::job_stream_length(conversion.folder->path()) > 0; }));
        const Fetched stream =
            fetch(serve(conversion_item(conversion, "video/mpeg")), "GET", {{"Range", "bytes=2-"}});
        EXPECT_EQ(stream.status, exit_code == 0 ? 200 : 0);
        EXPECT_EQ(stream.body, exit_code == 0 ? "onetwo" : "");
    }
}

}  // namespace
}  // namespace qv::cast
