#include "host/partitions.h"

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <thread>

#include "tests/support/temporary_folder.h"

namespace qv::host {
namespace {

struct PartitionsTest : testing::Test {
    void set(const std::string& id, const std::string& address, const std::vector<std::string>& headers) {
        ASSERT_TRUE(partitions.keep({id}, Url::parse(address).value(), headers, [] { return true; }));
    }
    static std::string sent(Partitions& from, const std::string& id, const std::string& address) {
        const auto cookies = from.cookies_for({id}, Url::parse(address).value()).value();
        std::string line;
        for (const Cookie& cookie : cookies) line += cookie.name + "=" + cookie.value + ";";
        return line;
    }

    test::TemporaryFolder folder;
    Partitions partitions{folder.path()};
};

TEST_F(PartitionsTest, CookiesGoWhereTheyBelong) {
    const struct {
        std::vector<std::string> headers;
        const char* to;
        const char* sent;
    } cases[] = {
        {{"a=1"}, "https://www.example.org/dir/x", "a=1;"},
        {{"a=1"}, "https://www.example.org/directory", ""},
        {{"a=1; Path=/"}, "https://sub.www.example.org/", ""},
        {{"a=1; Path=/; Domain=.Example.org"}, "http://cdn.example.org/", "a=1;"},
        {{"a=1; Path=/; Domain=example.org"}, "https://badexample.org/", ""},
        {{"a=1; Path=/; Domain=org", "b=1; Path=/; Domain=other.org"}, "https://other.org/", ""},
        {{"a=1; Secure"}, "http://www.example.org/dir/", ""},
        {{"a=1; Path=/", "b=2; Path=/; Max-Age=99", "c=3", "a=4; Path=/"},
         "https://www.example.org/dir/",
         "c=3;a=4;b=2;"},
        {{"a=1", "a=; Max-Age=0; Expires=Wed, 21 Oct 2099 07:28:00 GMT"}, "https://www.example.org/dir/", ""},
        {{"a=1; Expires=Sunday, 06-Nov-94 08:49:37 GMT", "b=2; Expires=soon"},
         "https://www.example.org/dir/",
         "b=2;"},
        {{"a", "=1", "b=" + std::string(4096, 'x')}, "https://www.example.org/dir/", ""},
    };
    for (const auto& c : cases) {
        set("demo", "https://www.example.org/dir/page", c.headers);
        EXPECT_EQ(sent(partitions, "demo", c.to), c.sent) << c.headers[0];
        EXPECT_EQ(sent(partitions, "other", c.to), "");
        ASSERT_TRUE(partitions.clear("demo"));
    }
}

TEST_F(PartitionsTest, LastingCookiesOutliveTheRunButNotAClearing) {
    set("demo", "https://example.org/", {"lasting=1; Max-Age=999", "session=2"});
    set("../escape", "https://example.org/", {"lasting=1; Max-Age=999"});
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "escape.json"));
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(folder.path() / "partitions/demo.json").permissions(),
              perms::owner_read | perms::owner_write);
    Partitions next_run(folder.path());
    EXPECT_EQ(sent(next_run, "demo", "https://example.org/"), "lasting=1;");
    EXPECT_THAT(next_run.list().value(), testing::ElementsAre("demo"));

    ASSERT_TRUE(partitions.clear("demo"));
    EXPECT_THAT(partitions.list().value(), testing::IsEmpty());
}

TEST_F(PartitionsTest, NoInstallationMeetsTheCookiesOfAnother) {
    const Url site = Url::parse("https://example.org/").value();
    const auto count = [&](std::uint64_t installation) {
        return partitions.all_cookies({"demo", installation}).value().size();
    };
    set("demo", "https://example.org/", {"of_an_earlier_version=1; Max-Age=999"});
    EXPECT_EQ(count(7), 1u);
    ASSERT_TRUE(partitions.clear("demo"));

    const std::vector<std::string> headers = {"lasting=1; Max-Age=999", "session=2"};
    ASSERT_TRUE(partitions.keep({"demo", 7}, site, headers, [] { return true; }));
    ASSERT_TRUE(partitions.keep({"demo", 8}, site, headers, [] { return false; }));
    EXPECT_EQ(count(7), 2u);
    EXPECT_EQ(count(8), 0u);

    // What an earlier version kept makes way for the first change, not only for the removal.
    set("demo", "https://example.org/", {"lasting=old; Max-Age=999"});
    ASSERT_TRUE(partitions.keep({"demo", 9}, site, {"lasting=; Max-Age=0"}, [] { return true; }));
    EXPECT_FALSE(std::filesystem::exists(folder / "partitions/demo.json"));
    set("demo-two", "https://example.org/", headers);
    ASSERT_TRUE(partitions.clear("demo"));
    EXPECT_EQ(count(7), 0u);
    EXPECT_THAT(partitions.list().value(), testing::ElementsAre("demo-two"));
}

TEST_F(PartitionsTest, AWindowThatIsFloodedWithCookiesHoldsUpNoOther) {
    const Url site = Url::parse("https://example.org/").value();
    const auto keep = [&](Partitions& window, const std::string& cookie) {
        return window.keep({"demo"}, site, {cookie + "; Max-Age=999"}, [] { return true; }).has_value();
    };
    std::atomic<int> floods = 0;
    const std::jthread flood([&](const std::stop_token& stop) {
        Partitions window(folder.path());
        for (; !stop.stop_requested(); ++floods)
            EXPECT_TRUE(keep(window, fmt::format("flood={}", floods.load())));
    });
    int let_past = 0;  // however long the disk takes for each
    for (int n = 0; n < 20; ++n) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        const int before = floods;
        EXPECT_TRUE(keep(partitions, fmt::format("login{}=1", n)));
        let_past += floods - before;
    }
    EXPECT_LT(let_past, 3 * 20);
    EXPECT_EQ(partitions.all_cookies({"demo"}).value().size(), 21u);
}

TEST_F(PartitionsTest, TheOldestCookiesMakeWay) {
    std::vector<std::string> headers;
    for (int number = 0; number < 202; ++number) headers.push_back("c" + std::to_string(number) + "=1");
    set("demo", "https://example.org/", headers);
    EXPECT_THAT(sent(partitions, "demo", "https://example.org/"), testing::StartsWith("c2=1;c3=1;"));
}

TEST_F(PartitionsTest, AnotherWindowsLastingCookieTakesTheOldOnesPlace) {
    set("demo", "https://example.org/", {"login=old", "other=1"});
    std::filesystem::create_directories(folder.path() / "partitions");
    std::ofstream(folder.path() / "partitions/demo.json")
        << R"([{"name": "login", "value": "new", "domain": "example.org", "hostOnly": true, "path": "/",
                "secure": false, "expires": 9000000000000, "created": 1}])";
    EXPECT_EQ(sent(partitions, "demo", "https://example.org/"), "login=new;other=1;");
    set("demo", "https://example.org/", {"login=; Max-Age=0"});
    EXPECT_EQ(sent(partitions, "demo", "https://example.org/"), "other=1;");
}

}  // namespace
}  // namespace qv::host
