#include <gmock/gmock.h>

#include <atomic>

#include "base/digest.h"
#include "base/text.h"
#include "src/update/download/download_plan.h"
#include "src/update/download/mirrors.h"
#include "tests/support/network_namespace.h"
#include "tests/support/nginx.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"

namespace qv::update {
namespace {

using namespace std::chrono_literals;
using test::http_answer;
using testing::ElementsAre;
using Texts = std::vector<std::string>;

const std::string content = "0123456789";

// Announces no length, so its end looks like that of a whole body.
std::string cut_off(int status, std::string_view body, std::string_view headers = "") {
    return fmt::format("HTTP/1.1 {} X\r\nConnection: close\r\n{}\r\n{}", status, headers, body);
}
std::string part(std::size_t from, std::size_t count = 10) {
    return cut_off(206, content.substr(from, count), fmt::format("Content-Range: bytes {}-9/10\r\n", from));
}

class PackageDownload : public testing::Test {
protected:
    // The answers in turn, and then the last one again and again.
    std::string serve(const std::string& path, Texts answers) {
        server.answer_with(path, [answers, next = std::make_shared<std::atomic<std::size_t>>()](auto&) {
            return answers[std::min((*next)++, answers.size() - 1)];
        });
        return server.url(path);
    }
    // Path and first byte of each request since the last call: "/a0 /a4 ".
    std::string asked() {
        std::string list;
        for (const std::string& request : server.requests()) {
            const auto range = request.find("Range: bytes=");
            list += request.substr(4, 2) + (range == request.npos ? '0' : request[range + 13]) + ' ';
        }
        return list;
    }
    void leave_unfinished(const std::string& bytes) const {
        ASSERT_OK(platform::replace_file(file, bytes, {.durable = false}));
        ASSERT_OK(platform::replace_file(marker, ascii_upper(package.sha256) + " 10", {.durable = false}));
    }
    std::string text() const { return platform::read_file(file).value_or("(none)"); }

    const test::TemporaryFolder folder;
    const std::filesystem::path file = folder / "a.partial", marker = folder / "a.partial.resume";
    test::StandInService server;
    const net::HttpClient client = make_download_client({}).value();
    platform::UpdatePackage package{.sha256 = hex(sha256(content)), .size = content.size()};
    const FileDownload download{client, package, file, [](std::uint64_t) {}};
};

TEST_F(PackageDownload, GoesOnOrStartsOverAsTheServerAnswers) {
    const std::string whole = http_answer(200, content), wrong = http_answer(200, "9876543210");
    const std::string four = cut_off(200, "0123"), too_long = http_answer(200, content + "x");
    const std::string mismatch = "the file does not match the feed";
    const std::string started_over = "the server made the download start over 4 times";
    struct Case {
        std::string before;
        Texts answers;
        std::string asked, after, failure;
        bool resumable = false;
    };
    const Case cases[] = {
        {"", {whole}, "/a0 ", content},
        {content, {whole}, "", content},
        {content + "x", {whole}, "/a0 ", content},
        {"", {four, part(4, 2), http_answer(503), part(6)}, "/a0 /a4 /a6 /a6 ", content},
        {"0123", {part(5), whole}, "/a4 /a0 ", content},
        {"0123", {http_answer(416), whole}, "/a4 /a0 ", content},
        {"xxxx", {part(4), whole}, "/a4 /a0 ", content},
        {"xxxx", {part(4), wrong}, "/a4 /a0 ", "(none)", mismatch},
        {"xxxx", {part(4), cut_off(200, "xxxx"), part(4)}, "/a4 /a0 /a4 ", "(none)", mismatch},
        {"", {wrong}, "/a0 ", "(none)", mismatch},
        {"0123", {http_answer(404)}, "/a4 ", "0123", "404 Not Found"},
        {"0123",
         {four, cut_off(200, "01234"), cut_off(200, "012345"), whole},
         "/a4 /a4 /a5 /a6 ",
         "(none)",
         started_over},
        {"", {too_long}, "/a0 /a0 /a0 ", "", "longer than the feed says (after 3 attempts)", true},
        {"",
         {cut_off(206, "01")},
         "/a0 /a0 /a0 ",
         "",
         "answered a range from None, not 0 (after 3 attempts)",
         true},
        {"0123",
         {http_answer(408), http_answer(429)},
         "/a4 /a4 /a4 ",
         "0123",
         "429 Too Many Requests (after 3 attempts)",
         true},
        {"0123",
         {part(4, 1), part(5, 1), part(6, 1), part(7, 1), part(8, 1)},
         "/a4 /a5 /a6 /a7 /a8 ",
         "012345678",
         "the connection ended at 9 of 10 bytes (5 failed requests in all)",
         true},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(&each - cases);
        remove_partial_download(file);
        if (!each.before.empty()) leave_unfinished(each.before);
        const std::string address = serve("/a", each.answers);
        const auto done = download_update_asset(download, address,
                                                {.retry_pause = 1ms, .max_attempts = 3, .max_failures = 5});
        EXPECT_EQ(done ? address + ": " : done.error().message, address + ": " + each.failure);
        EXPECT_EQ(!done && done.error().resumable, each.resumable);
        EXPECT_EQ(asked(), each.asked);
        EXPECT_EQ(text(), each.after);
        EXPECT_EQ(platform::is_file(marker), !done && each.after != "(none)");
    }
}

TEST_F(PackageDownload, GivesBackTheSpaceOfAFullDisk) {
    RUN_IN_OWN_NETWORK();
    const auto disk = folder / "disk";
    test::configure_network(fmt::format("mkdir {0}; mount -t tmpfs -o size=64k tmpfs {0}", disk.native()));
    package.size = 1 << 20;
    const std::string address = serve("/a", {http_answer(200, std::string(package.size, 'x'))});
    const auto done = download_update_asset({client, package, disk / "a.partial", [](std::uint64_t) {}},
                                            address, {.retry_pause = 1ms});
    ASSERT_FALSE(done);
    EXPECT_THAT(done.error().message, testing::HasSubstr("a.partial: No space left on device"));
    EXPECT_TRUE(std::filesystem::is_empty(disk));
}

TEST_F(PackageDownload, DoesNotContinueTheFileOfAnotherEntry) {
    leave_unfinished("0123");
    package.sha256 = hex(sha256("abcdefghij"));
    EXPECT_TRUE(download_update_asset(download, serve("/a", {http_answer(200, "abcdefghij")}), {}));
    EXPECT_EQ(asked(), "/a0 ");
}

TEST_F(PackageDownload, DeadlineEndsASilenceAndAPause) {
    for (const std::string& answer : {test::http_silence, http_answer(503)}) {
        leave_unfinished("0123");
        const std::string address = serve("/a", {answer});
        const auto done = download_update_asset(download, address, {.retry_pause = 1h, .deadline = 100ms});
        ASSERT_FALSE(done);
        EXPECT_EQ(done.error().message, address + ": not done in 0 s");
        EXPECT_TRUE(done.error().resumable);
        EXPECT_EQ(text(), "0123");
    }
}

TEST_F(PackageDownload, MirrorsShareTheFileAndTheFirstGetsASecondTurn) {
    const std::string busy = http_answer(503), gone = http_answer(404);
    Texts addresses{serve("/a", {cut_off(200, "0123"), busy, busy, busy, part(6)}),
                    serve("/b", {part(4, 2), gone})};
    EXPECT_OK(download_from_any(download, addresses, 1ms));
    EXPECT_EQ(asked(), "/a0 /a4 /b4 /b6 /a6 /a6 /a6 ");
    EXPECT_EQ(text(), content);

    addresses = {serve("/a", {gone}), serve("/b", {busy})};
    EXPECT_EQ(test::failure_of(download_from_any(download, addresses, 1ms)),
              addresses[1] + ": 503 Service Unavailable (after 5 attempts)");
    EXPECT_EQ(asked(), "/a0 /b0 /b0 /b0 /b0 /b0 ");
}

TEST_F(PackageDownload, ResumesAgainstNginxThroughARedirectAndStartsOverWithoutRanges) {
    RUN_IN_OWN_NETWORK();
    ASSERT_OK(platform::replace_file(folder / "package", content));
    const std::pair<const char*, const char*> servers[] = {{"", "206"}, {"max_ranges 0;", "200"}};
    for (const auto& [ranges, status] : servers) {
        const test::Nginx nginx(folder.path(),
                                fmt::format("{} location /moved {{ return 302 /package; }}", ranges));
        leave_unfinished("0123");
        const auto new_client = make_download_client({}).value();
        EXPECT_TRUE(
            download_update_asset({new_client, package, file, download.progress}, nginx.url("/moved"), {}));
        EXPECT_EQ(text(), content);
        EXPECT_THAT(nginx.requests(2),
                    ElementsAre("/moved bytes=4- 302", fmt::format("/package bytes=4- {}", status)));
    }
}

TEST(PackageAddresses, IncludeTheReleasesOnlyForTheMakersFeed) {
    const home::Services maker{.update_origin = "https://u.test", .release_base = "https://r.test/d"};
    const std::string feed = "https://u.test/win-x64", bucket = feed + "/a",
                      release = "https://r.test/d/v1.0.0+b/a";
    const platform::UpdatePackage package{.version = "1.0.0+b", .file_name = "a"};
    EXPECT_THAT(package_addresses(maker, feed + "/", package, {}), ElementsAre(release, bucket));
    EXPECT_THAT(package_addresses(maker, feed, package, UpdateHost::github), ElementsAre(release, bucket));
    EXPECT_THAT(package_addresses(maker, feed, package, UpdateHost::bucket), ElementsAre(bucket, release));
    EXPECT_THAT(package_addresses(maker, "http://x.test", package, {}), ElementsAre("http://x.test/a"));
    EXPECT_THAT(package_addresses(maker, feed, {.version = "1/..", .file_name = "a"}, {}),
                ElementsAre(bucket));
    EXPECT_THAT(package_addresses({.update_origin = "https://u.test"}, feed, package, {}),
                ElementsAre(bucket));
}

TEST(DownloadPlan, PercentNeverFallsAndFollowsTheTurnToTheFullPackage) {
    const platform::UpdatePackage full{.file_name = "full", .size = 900};
    DownloadPlan plan(
        {.target = full, .deltas = {{.file_name = "a", .size = 100}, {.file_name = "b", .size = 300}}});
    EXPECT_EQ(plan.advance_percent(40), 10);
    EXPECT_EQ(plan.advance_percent(0), 10);
    plan.finish_file("a");
    EXPECT_EQ(plan.advance_percent(100), 50);
    EXPECT_TRUE(plan.is_complete_with(300));
    plan.begin_file(full);
    EXPECT_FALSE(plan.is_complete_with(300));
    EXPECT_EQ(plan.advance_percent(300), 50);
    EXPECT_EQ(plan.advance_percent(700), 80);
    EXPECT_EQ(plan.advance_percent(900), 99);

    DownloadPlan huge(
        {.deltas = {{.file_name = "a", .size = UINT64_MAX}, {.file_name = "b", .size = UINT64_MAX}}});
    EXPECT_EQ(huge.advance_percent(UINT64_MAX), 50);
    EXPECT_FALSE(huge.is_complete_with(UINT64_MAX));
}

}  // namespace
}  // namespace qv::update
