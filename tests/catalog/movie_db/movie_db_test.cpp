#include <latch>

#include "tests/catalog/catalog_fixture.h"

namespace qv::test {
namespace {

using MovieDatabase = CatalogFixture;

TEST_F(MovieDatabase, SearchesThroughTheProxyAndKeepsTheUsableRows) {
    web.answer("/api/3/search/multi", http_answer(200, R"({"results": [
        {"media_type": "person", "id": 1, "name": "P"}, {"media_type": "movie", "id": 12.0, "title": "R"},
        {"media_type": "movie", "id": 2}, 7,
        {"media_type": "tv", "id": 3, "title": "", "name": "X", "release_date": "", "first_air_date": "2011-04-17",
         "poster_path": "", "backdrop_path": null, "vote_average": 7.5},
        {"media_type": "movie", "id": -4, "original_title": "O", "release_date": "20x1", "overview": "o"}]})"));
    EXPECT_EQ(
        ask("catalogSearch", "` ${web}/api// `, ' two & words ', 'zh-TW'"),
        R"([{"kind":"tv","id":3,"title":"X","original_title":"","year":2011,"poster":"","backdrop":null,)"
        R"("overview":"","rating":7.5},{"kind":"movie","id":-4,"title":"O","original_title":"O",)"
        R"("year":null,"poster":null,"backdrop":null,"overview":"o","rating":0}])");
    EXPECT_EQ(
        web.requests(),
        Texts{fmt::format("GET /api/3/search/multi?query=two+%26+words&language=zh-CN&include_adult=false "
                          "HTTP/1.1\r\nHost: 127.0.0.1:{}\r\nUser-Agent: Quorvane/2.0.0-dev\r\n"
                          "Accept: */*\r\n\r\n",
                          web.port())});
}

TEST_F(MovieDatabase, RefusesBadArgumentsBeforeAnyRequest) {
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"catalogSearch", "'', '  ', 'en'", "[]"},
        {"catalogTrending", "' // ', 'en'", error("no_proxy")},
        {"catalogTrending", "'proxy', 'en'", error("bad_proxy")},
        {"catalogTrending", "'http://127.0.0.2', 'en'", error("insecure_proxy")},
        {"catalogTrending", "'ftp://localhost', 'en'", error("insecure_proxy")},
        {"catalogDetails", "web, 'Movie', 1.5, 'en'", error("bad id 1.5")},
        {"catalogDetails", "web, 'movie', -Infinity, 'en'", error("bad id -inf")},
        {"catalogDetails", "web, 'Movie', 1, 'en'", error("bad_kind")},
    };
    for (const auto& [command, arguments, answer] : cases)
        EXPECT_EQ(ask(command, arguments), answer) << arguments;
    EXPECT_EQ(web.requests(), Texts());
}

TEST_F(MovieDatabase, ReportsAFaultyProxyInTheClientsWords) {
    const std::pair<std::string, std::string> cases[] = {
        {http_answer(404, "{}"), "http_404"},
        {http_answer(200, "<html>"), "error decoding response body"},
        {http_endless, "request or response body error"},
        {"garbage\r\n\r\n", "error sending request"},
        {http_redirect(web.url("/3/trending/all/week")), "error following redirect"},
    };
    for (const auto& [answer, text] : cases) {
        secure.answer("/3/trending/all/week", answer);
        EXPECT_EQ(ask("catalogTrending", "secure, 'RU'"), error(text));
        EXPECT_EQ(secure.request_lines(), Texts{"GET /3/trending/all/week?language=en-US"});
    }
    EXPECT_EQ(web.requests(), Texts());
}

TEST_F(MovieDatabase, DetailsChooseTheCertificationOfTheViewersCountry) {
    web.answer("/3/movie/603", http_answer(200, R"({"id": 603, "title": "M", "runtime": 0,
        "genres": [{"name": "Drama"}, {"id": 1}], "release_dates": {"results": [
            {"iso_3166_1": "CN", "release_dates": [{"certification": " ", "type": 3}]},
            {"iso_3166_1": "RU", "release_dates": [{"certification": "16+"}, {"certification": "18+"}]},
            {"iso_3166_1": "US", "release_dates": [{"certification": "PG", "type": 4},
                                                   {"certification": " PG-13 ", "type": 3}]}]}})"));
    web.answer("/3/tv/7", http_answer(200, R"({"id": 7, "name": "S",
        "seasons": [{"season_number": 0}, {"season_number": 2}, {"season_number": 1}],
        "content_ratings": {"results": [{"iso_3166_1": "US", "rating": "TV-MA"}]}})"));
    web.answer("/3/tv/8", http_answer(200, "{}"));

    using testing::EndsWith;
    EXPECT_THAT(
        ask("catalogDetails", "web, 'movie', 603, 'zh'"),
        EndsWith(R"("rating":0,"seasons":[],"runtime":0,"genres":["Drama"],"certification":"PG-13"})"));
    EXPECT_THAT(ask("catalogDetails", "web, 'tv', 7, 'ru'"),
                EndsWith(R"("seasons":[2,1],"runtime":null,"genres":[],"certification":"TV-MA"})"));
    EXPECT_EQ(web.request_lines(), (Texts{"GET /3/movie/603?language=zh-CN&append_to_response=release_dates",
                                          "GET /3/tv/7?language=ru-RU&append_to_response=content_ratings"}));
    EXPECT_THAT(ask("catalogDetails", "web, 'movie', 603, 'ru'"), EndsWith(R"("16+"})"));
    EXPECT_EQ(ask("catalogDetails", "web, 'tv', 8, 'en'"), error("no_item"));
}

TEST_F(MovieDatabase, AHundredSearchesRunSideBySide) {
    std::latch all_have_come(100);
    web.answer_with("/3/search/multi", [&](const std::string&) {
        all_have_come.arrive_and_wait();
        return http_answer(200, R"({"results": [{"media_type": "tv", "id": 1, "name": "X"}]})");
    });
    EXPECT_EQ(run("const all = Array.from({ length: 100 }, () => ask('catalogSearch', web, 'x', 'en'));"
                  "return (await Promise.all(all)).flat().filter((item) => item.id === 1).length"),
              "100");
}

TEST_F(MovieDatabase, TheConfigurationIsReadWholeOverHttpsOrNotAtAll) {
    const std::string unread = R"({"indexer":"","disabled":false,"notice":"","read":false})";
    const std::pair<std::string, std::string> cases[] = {
        {http_answer(200, R"({"notice": "n", "other": 1})"),
         R"({"indexer":"","disabled":false,"notice":"n","read":true})"},
        {http_answer(200, R"(["i", true])"), R"({"indexer":"i","disabled":true,"notice":"","read":true})"},
        {http_answer(200, R"({"notice": "n", "indexer": null})"), unread},
        {http_answer(500, "{}"), unread},
        {http_redirect(web.url("/config")), unread},
    };
    for (const auto& [answer, value] : cases) {
        secure.answer("/config", answer);
        EXPECT_EQ(ask("catalogConfig", "` ${secure}/config `"), value) << answer;
    }
    EXPECT_EQ(ask("catalogConfig", "web + '/config'"), unread);
    EXPECT_EQ(web.requests(), Texts());
}

TEST_F(MovieDatabase, AProxyIsReadyWhenItsHealthEndpointSaysSoInTime) {
    for (const auto& [answer, ready] :
         {std::pair(http_answer(204), "true"), {http_answer(503), "false"}, {http_silence, "false"}}) {
        web.answer("/health", answer);
        EXPECT_EQ(ask("catalogReady", "web + '/'"), ready);
    }
}

}  // namespace
}  // namespace qv::test
