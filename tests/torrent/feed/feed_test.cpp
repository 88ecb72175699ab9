#include "src/torrent/feed/feed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "net/runtime.h"
#include "src/torrent/feed/feed_dates.h"
#include "src/torrent/feed/feed_fetch.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"

namespace qv::torrent {

// NOLINTNEXTLINE(readability-identifier-naming): the name that GoogleTest looks for
void PrintTo(const FeedItem& item, std::ostream* out) { *out << write_json(to_json(item)); }

namespace {

const std::string hash = "0123456789abcdef0123456789abcdef01234567";
constexpr std::int64_t moment = 1704164645;  // 2024-01-02 03:04:05 UTC

TEST(Feed, ItemsNameTheirTorrentsInManyWays) {
    const std::string magnet = "magnet:?xt=urn:btih:AERUKZ4JVPG66AJDIVTYTK6N54ASGRLH&dn=x";
    const std::pair<std::string, FeedItem> cases[] = {
        {"<title> A\n &amp;&nbsp;&#233; <![CDATA[<b>&amp;]]><!-- x --></title>", {.title = "A &é <b>&amp;"}},
        {R"(<enclosure url="http://h/a.torrent?a=1&amp;b=2&c;&d" length=" 123" type="application/x-bittorrent"/>)",
         {.torrent_url = "http://h/a.torrent?a=1&b=2&c;&d", .size = 123}},
        {R"(<size>0</size><enclosure url="http://h/a.torrent" length="500"/>)",
         {.torrent_url = "http://h/a.torrent"}},
        {R"(<enclosure url="http://h/a.torrent" type="video/mp4"/><enclosure url='b>' type="x-bittorrent"/>)",
         {.torrent_url = "b>"}},
        {"<link>http://h/get?torrent</link>", {}},
        {R"(<link broken x=y rel="enclosure" href="HTTP://h/get?torrent"/>)",
         {.torrent_url = "HTTP://h/get?torrent"}},
        {R"(<link href="http://h/download/1"></link>)", {.torrent_url = "http://h/download/1"}},
        {"<link><![CDATA[" + magnet + "]]></link>", {.info_hash = hash, .magnet = magnet}},
        {"<guid>0123456789ABCDEF0123456789ABCDEF01234567</guid>", {.info_hash = hash}},
        {"<guid>AERUKZ4JVPG66AJDIVTYTK6N54ASGRLH</guid><x:infoHash>abc</x:infoHash>", {}},
        {"<guid>https://h/1</guid><jackettindexer>I</jackettindexer>",
         {.comments = "https://h/1", .indexer = "I"}},
        {"<pubDate>02 Jan 24 03:04:05</pubDate><pubDate>?</pubDate><dc:date>2020-01-01T00:00:00Z</dc:date>",
         {.published = moment}},
        {R"(<torznab:attr name="Seeders" value=" 12 "/><torznab:attr name="peers" value="3"/>
            <torznab:attr name="peers" value="many"/><torznab:attr name="year" value="1999"/>
            <torznab:attr name="infohash" value=")" +
             hash + R"("/><torznab:attr name="size" value="7"/>)",
         {.info_hash = hash, .size = 7, .seeders = 12, .year = 1999}},
        {"<item><title>inner</title></item>", {.title = "inner"}},
    };
    for (const auto& [inside, item] : cases) {
        EXPECT_THAT(parse_torrent_feed("<rss><item>" + inside + "</item></rss>").value().items,
                    testing::ElementsAre(item))
            << inside;
    }
}

TEST(Feed, KeepsWhatCameBeforeAnError) {
    const std::string start =
        R"(<?xml version="1.0"?><!DOCTYPE f [<!ENTITY a "b">]><feed><title> A  &a;B </title>
                                 <entry><title>one</title></entry><entry>)";
    for (const char* rest :
         {"<title>tw", "a & b</entry>", "</title></entry>", "<a b='></entry>", "<!x></entry>"}) {
        const FeedPage page = parse_torrent_feed(start + rest).value();
        EXPECT_EQ(page.title, "A  B");
        EXPECT_EQ(page.items.size(), 1U) << rest;
    }
    for (const char* text : {"", "words", "<html><rss/></html>", "& <rss/>", "</a><rss/>"}) {
        EXPECT_EQ(test::failure_of(parse_torrent_feed(text)), "not_feed") << text;
    }
}

TEST(Feed, IsDecodedAsDeclaredUnlessItIsUtf8) {
    const std::string declaration = "<?xml ENCODING='windows-1251'?>";
    EXPECT_EQ(decode_feed_body(declaration + "\xC4\xE0"), declaration + "Да");
    EXPECT_EQ(decode_feed_body("\uFEFF\uFEFF" + declaration + "Да"), declaration + "Да");
    EXPECT_EQ(decode_feed_body("\xC4 encoding="), "\uFFFD encoding=");
}

TEST(Feed, Dates) {
    const std::pair<const char*, std::optional<std::int64_t>> cases[] = {
        {"Tue, 02 Jan 2024 03:04:05 GMT", moment},
        {"2 January 24 03:04:05 EST", moment},
        {"02 Jan 2024 03:04 MSK", moment - 5 - 10800},
        {"02 Jan 2024 03:04:05 -0130", moment + 5400},
        {"33 Dec 2023 03:04:05", moment},
        {" 2024-01-02 03:04:05z ", moment},
        {"2024-01-02T03:04:05.123+01:00", moment - 3600},
        {"2024-01-02T03:04:05+01", {}},
        {"2024-01-02T03:04:05 GMT", {}},
        {"2024-01-02", {}},
        {"02 Jan 2024 noon", {}},
    };
    for (const auto& [text, seconds] : cases) EXPECT_EQ(parse_feed_date(text), seconds) << text;
}

TEST(Feed, IsFetchedWithinItsLimitAndNeverAroundAProxy) {
    test::StandInService server;
    server.answer("/", test::http_answer(200, "<rss></rss>"));
    const std::string url = server.url("/");
    const auto fetch = [](std::string address, std::uint64_t limit, std::string proxy = "") {
        return net::block_on(fetch_feed_document(std::move(address), std::move(proxy), limit));
    };
    EXPECT_EQ(ByteView(fetch(" " + url, 11).value()).text(), "<rss></rss>");
    EXPECT_THAT(server.requests(),
                testing::ElementsAre(testing::HasSubstr("User-Agent: Quorvane/2.0.0-dev\r\n")));
    EXPECT_EQ(test::failure_of(fetch(url, 10)), "too_large");
    EXPECT_EQ(test::failure_of(fetch(url + "gone", 1)), "http_404");
    EXPECT_EQ(test::failure_of(fetch("ftp://127.0.0.1/", 11)), "bad_url");
    for (const char* proxy : {"sock5://127.0.0.1:1", "system", "socks5://127.0.0.1:1"}) {
        EXPECT_FALSE(fetch(url, 11, proxy)) << proxy;
    }
}

}  // namespace
}  // namespace qv::torrent
