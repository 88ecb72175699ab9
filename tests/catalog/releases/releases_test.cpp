#include <latch>

#include "base/digest.h"
#include "tests/catalog/catalog_fixture.h"

namespace qv::test {
namespace {

struct Releases : CatalogFixture {
    // Rows of a JSON indexer, each with the name "Dune" and, unless it has one, a magnet link of its own.
    void list(const Texts& rows) {
        std::string body;
        for (const std::string& row : rows) {
            body +=
                fmt::format(R"({}{{"originalname": "Dune", {}{}}})", body.empty() ? "" : ",", row,
                            row.contains("magnet") ? "" : fmt::format(R"(, "magnet": "m{}")", body.size()));
        }
        web.answer("/api/v1.0/torrents", http_answer(200, "[" + body + "]"));
    }
    std::string titles(const std::string& more = "") {
        return run("return (await ask('catalogReleases', { base: web, title: 'dune', " + more +
                   " })).map((release) => release.title).join(' ')");
    }
};

TEST_F(Releases, TheAddressDecidesHowTheIndexerIsAsked) {
    const std::pair<std::string, std::string> cases[] = {
        {"base: web + '/'", "/api/v1.0/torrents?search=Dune+2&apikey=null"},
        {"base: web + '/all/torznab/', key: ' K '", "/all/torznab/api?apikey=K&t=search&q=Dune+2"},
        {"base: web + '/x?T=a&cat=1&ApiKey=old&q=b', key: 'K'", "/x/api?cat=1&apikey=K&t=search&q=Dune+2"},
        {"base: web + '?apikey=own&cat=1'", "/api?apikey=own&cat=1&t=search&q=Dune+2"},
        {"base: web + '/API/'", "/API/?t=search&q=Dune+2"},
        {"base: web + '//host.test/torznab'", "//host.test/torznab/api?t=search&q=Dune+2"},
    };
    for (const auto& [fields, target] : cases) {
        EXPECT_EQ(ask("catalogReleases", "{ title: 'dune: 2', originalTitle: ' Dune 2 ', " + fields + " }"),
                  error("indexer_not_found"));
        EXPECT_EQ(web.request_lines(), Texts{"GET " + target});
    }
    EXPECT_EQ(ask("catalogReleases", "[' ', null, '']"), error("no_indexer"));
    EXPECT_EQ(ask("catalogReleases", "['ftp://x.test', null, '']"), error("bad_indexer"));
    EXPECT_EQ(ask("catalogReleases", "[web, null, ' ']"), error("no_query"));
    EXPECT_EQ(ask("catalogReleases", "{ base: web }"), error("query: missing field `title`"));
}

TEST_F(Releases, AFaultyIndexerIsOneCodeWithoutItsAddress) {
    const std::tuple<std::string, std::string, std::string> cases[] = {
        // the answer; as Torznab; as JSON
        {http_answer(403), "indexer_key", "indexer_key"},
        {http_answer(429), "indexer_http_429", "indexer_http_429"},
        {http_answer(404, "<?xml version='1.0'?>\n<error code='101'/>"), "indexer_key", "indexer_not_found"},
        {http_answer(200, R"(<error code="201" x="code=100"/>)"), "indexer_error", "indexer_not_found"},
        {http_answer(200, "<error>code=100</error>"), "indexer_error", "indexer_not_found"},
        {http_answer(200, "{}"), "indexer_not_found", "indexer_not_found"},
        {http_endless, "indexer_unreachable", "indexer_not_found"},
        {"", "indexer_unreachable", "indexer_unreachable"},
    };
    for (const auto& [answer, torznab, json] : cases) {
        web.answer("/api", answer);
        web.answer("/api/v1.0/torrents", answer);
        EXPECT_EQ(ask("catalogReleases", "[web, 'K', 'Dune']"), error(torznab)) << answer;
        EXPECT_EQ(ask("catalogReleases", "[web, null, 'Dune']"), error(json)) << answer;
    }
}

TEST_F(Releases, AnAnswerOfOverAMillionValuesIsNotRead) {
    std::string zeros = R"("more": [0)";
    std::string tags;
    for (int count = 0; count < 1'000'000; ++count) {
        zeros += ",0";
        tags += "<a/>";
    }
    list({zeros + "]"});
    web.answer("/api", http_answer(200, "<rss><channel>" + tags + "</channel></rss>"));
    EXPECT_EQ(ask("catalogReleases", "[web, 'K', 'Dune']"), error("indexer_not_found"));
    EXPECT_EQ(ask("catalogReleases", "[web, null, 'Dune']"), error("indexer_not_found"));
}

// One title of 31 MiB took over a gigabyte of memory.
TEST_F(Releases, ATitleOfAnyLengthIsNotRead) {
    const std::string name = "Dune / " + std::string(4089, 'x');
    std::string items;
    for (const auto& [hash, title] : {std::pair('a', name), std::pair('b', name + "x")}) {
        items += fmt::format("<item><title>{}</title><link>magnet:?xt=urn:btih:{}</link></item>", title,
                             std::string(40, hash));
    }
    web.answer("/api", http_answer(200, "<rss><channel>" + items + "</channel></rss>"));
    EXPECT_EQ(run("return (await ask('catalogReleases', [web, 'K', 'Dune'])).length"), "1");
    list({R"("title": ")" + name + '"', R"("title": ")" + name + "x\""});
    EXPECT_EQ(run("return (await ask('catalogReleases', [web, null, 'Dune'])).length"), "1");
}

TEST_F(Releases, BothTitlesAreAskedAtOnceAndOneMayFail) {
    const std::string hash(40, 'a');
    std::latch both_have_come(2);
    web.answer_with("/api", [&](const std::string& request) {
        both_have_come.arrive_and_wait();
        if (request.contains("q=Original")) return http_answer(500);
        return http_answer(200, R"(<rss xmlns:torznab="http://torznab.com/schemas/2015/feed"><channel>
            <item><title>Dune.S02.2160p.HDR</title><comments>http://site.test/1</comments>
              <pubDate>Wed, 01 May 2024 08:03:09 +0000</pubDate>
              <enclosure url="http://site.test/1.torrent" length="9" type="application/x-bittorrent"/>
              <torznab:attr name="infohash" value=")" +
                                    hash + R"("/><torznab:attr name="seeders" value="3"/></item>
            <item><title>Dune Drifter</title><link>magnet:?xt=urn:btih:)" +
                                    std::string(40, 'b') + R"(</link></item>
            </channel></rss>)");
    });
    EXPECT_EQ(ask("catalogReleases", "[web, 'K', 'Dune', 'Original']"),
              R"([{"title":"Dune.S02.2160p.HDR","tracker":"","size":9,"seeders":3,"peers":0,"quality":2160,)"
              R"("video_type":"hdr","voices":[],"seasons":[2],"magnet":"magnet:?xt=urn:btih:)" +
                  hash +
                  R"(","torrent":"http://site.test/1.torrent","created":"2024-05-01T08:03:09Z",)"
                  R"("url":"http://site.test/1"}])");
}

TEST_F(Releases, AreFilteredByYearAndSeasonAndListedOnce) {
    list({R"("title": "early", "relased": 2008)", R"("title": "near", "relased": 2011)",
          R"("title": "late", "relased": 2013)", R"("title": "s1", "seasons": [1])",
          R"("title": "x", "sid": null)", R"("title": "x", "quality": 1080.0)",
          R"("title": "x", "magnet": "")", R"("title": "first", "magnet": "magnet:?xt=urn:btih:AB")",
          R"("title": "x", "magnet": "magnet:?dn=n&xt=urn:btih:ab")"});
    EXPECT_EQ(titles("year: 2010"), R"("near s1 first")");
    EXPECT_EQ(titles("year: 2010, season: 3"), R"("near late first")");
}

TEST_F(Releases, TheBestHundredAndTwentyComeFirst) {
    Texts rows(130, R"("title": "")");
    rows.insert(rows.end(), {R"("title": "f", "quality": 2160)", R"("title": "e", "quality": 720, "sid": 3)",
                             R"("title": "d", "quality": 1080, "sid": 5, "videotype": " SDR")",
                             R"("title": "c", "quality": 1080, "sid": 5, "size": 2)",
                             R"("title": "b", "quality": 1080, "sid": 9)",
                             R"("title": "a", "quality": 1080, "sid": 1, "videotype": "hdr")"});
    list(rows);
    EXPECT_EQ(titles(), "\"a b c d e f" + std::string(114, ' ') + '"');
}

// A merge compares the worst row with half of the others. Reading its type each time would take many minutes.
TEST_F(Releases, OneLongRowDoesNotSlowTheSortingOfAll) {
    Texts rows(60'000, R"("sid": 1)");
    rows.front() = R"("videotype": ")" + std::string(12 << 20, ' ') + '"';
    list(rows);
    EXPECT_EQ(run("return (await ask('catalogReleases', [web, null, 'Dune'])).length"), "120");
}

TEST_F(Releases, AnUpdateIsOnTheSamePageOrTheNewestOfTheSameName) {
    list({R"("title": "own", "url": "p1", "magnet": "magnet:?xt=urn:btih:AB")",
          R"("title": "replaced", "url": "p2")",
          R"("title": "Dune.Part.Two.old", "url": "p3", "quality": 1080, "createTime": "2024-03")",
          R"("title": "Dune.Part.Two.new", "url": "p4", "quality": 1080, "createTime": "2024-05")",
          R"("title": "Dune Part of another name", "url": "p5", "quality": 1080, "createTime": "2025")"});
    const std::pair<std::string, std::string> cases[] = {
        {"[' p2 ', 'ab', 'Dune Part Two WEB', 1080]", R"("replaced")"},
        {"['p1', 'aB', 'Dune Part Two WEB', 1080]", R"("Dune.Part.Two.new")"},
        {"['p1', 'ab', 'Dune Part Two WEB', 720]", "null"},
        {"['p1', 'ab', 'Dune Part 2', 1080]", "null"},
    };
    for (const auto& [known, title] : cases) {
        EXPECT_EQ(run("return (await ask('catalogFindUpdate', [web, null, 'Dune'], " + known + "))?.title"),
                  title);
    }
    EXPECT_EQ(ask("catalogFindUpdate", "[web, null, 'Dune'], {}"), error("known: missing field `hash`"));
}

TEST_F(Releases, ATorrentLinkEndsInAMagnetLinkOrAKeptFile) {
    const std::string info =
        "d6:lengthi1e4:name6: Dune 12:piece lengthi16384e6:pieces20:" + std::string(20, 'x') + "e";
    const std::string file = "d4:info" + info + "e";
    const std::string hash = hex(sha1(info));
    for (int hop = 1; hop <= 5; ++hop)
        web.answer(fmt::format("/{}", hop), http_redirect(std::to_string(hop - 1)));
    const std::pair<std::string, std::string> cases[] = {
        {http_redirect("magnet:?xt=A b"), R"({"magnet":"magnet:?xt=A b","info_hash":null,"name":null})"},
        {http_redirect("Magnet:?xt=A"), error("bad_url")},
        {http_answer(302), error("bad_url")},
        {http_answer(403), error("indexer_key")},
        {http_answer(200, "<html>"), error("not_torrent")},
        {"HTTP/1.1 200 OK\r\nContent-Length: 33554433\r\n\r\n", error("too_large")},
        {http_answer(200, file), R"({"magnet":null,"info_hash":")" + hash + R"(","name":"Dune"})"},
    };
    for (const auto& [answer, value] : cases) {
        web.answer("/0", answer);
        EXPECT_EQ(ask("catalogTorrent", "` ${web}/4 `"), value) << answer;
    }
    EXPECT_EQ(text_of("cache/torrents/.meta/" + hash + ".torrent"), file);
    EXPECT_EQ(ask("catalogTorrent", "web + '/5'"), error("bad_url"));
    EXPECT_EQ(ask("catalogTorrent", "'file:///etc/passwd'"), error("bad_url"));
}

}  // namespace
}  // namespace qv::test
