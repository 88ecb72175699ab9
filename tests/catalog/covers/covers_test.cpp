#include "src/catalog/covers/nfo.h"
#include "src/media/private_media.h"
#include "tests/catalog/catalog_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/silent_disk.h"

namespace qv::test {
namespace {

struct Covers : CatalogFixture {
    Covers() { services.movie_db_domain = "db.test"; }
    void allow() { run("native('catalog').coverAllow(true)"); }
};

TEST_F(Covers, NothingIsSentAboutAFilmThatIsPrivateOrMayBe) {
    const std::string hash(40, 'a');
    const std::string root = (folder / "cache/torrents").native();
    const std::string torrent = "torrent:" + hash + "/0";
    const std::string magnet = "magnet:?xt=urn:btih:" + hash;
    std::filesystem::create_directories(root + "/" + hash);
    web.answer("/3/search/movie", http_answer(200, "{}"));
    web.answer("/3/movie/1", http_answer(200, "{}"));
    const auto expect = [&](const std::string& source, const std::string& code) {
        SCOPED_TRACE(source);
        EXPECT_EQ(ask("coverSearch", "[web, '" + source + "', 'movie', 'x', 'en']"),
                  code.empty() ? "[]" : error(code));
        EXPECT_EQ(ask("coverDetails", "[web, '" + source + "', 'movie', 1, null, 'en']"),
                  error(code.empty() ? "no_item" : code));
        EXPECT_EQ(web.requests().size(), code.empty() ? 2u : 0u);
    };
    expect("/films/a.mkv", "cover_off");
    allow();

    const media::PrivateMediaList secret{.paths = {"/secret"}, .torrent_root = root};
    const std::tuple<media::PrivateMediaList, std::string, std::string> cases[] = {
        {{}, " ", "cover_source"},
        {{}, "https://site.test/a.mkv", "cover_source"},
        {{.paths = {" "}}, magnet, ""},
        {secret, "/films/a.mkv", ""},
        {secret, "/films/../secret/a.mkv", "cover_private"},
        {secret, magnet, "cover_private"},
        {secret, torrent, ""},
        {secret, "torrent:" + std::string(40, 'b') + "/0", "cover_private"},
        {{.paths = {"/secret"}}, torrent, "cover_private"},
        {{.paths = {root + "/" + hash}, .torrent_root = root}, torrent, "cover_private"},
    };
    for (const auto& [list, source, code] : cases) {
        media::set_private_media(list);
        expect(source, code);
    }
}

TEST_F(Covers, ASearchIsCutToTwoHundredCharactersAndEightItems) {
    std::string rows = R"({"id": 0})";
    for (int id = 1; id <= 20; ++id)
        rows += fmt::format(R"(, {{"id": {}, "name": "N", "media_type": "movie"}})", id);
    web.answer("/3/search/tv", http_answer(200, R"({"results": [)" + rows + "]}"));
    EXPECT_EQ(ask("coverSearch", "{ kind: 'tv' }"), error("args: missing field `proxy`"));
    allow();
    EXPECT_EQ(ask("coverSearch", "['', '/a.mkv', 'TV', ' ', 'en']"), error("bad_kind"));
    EXPECT_EQ(ask("coverSearch", "['', '/a.mkv', 'tv', ' ', 'en']"), "[]");
    EXPECT_EQ(
        run("const items = await ask('coverSearch', [web, '/a.mkv', 'tv', ' é' + 'x'.repeat(250), 'ru']);"
            "return items.map(({ kind, id }) => kind + id).join()"),
        R"("tv1,tv2,tv3,tv4,tv5,tv6,tv7,tv8")");
    EXPECT_EQ(web.request_lines(), Texts{"GET /3/search/tv?query=%C3%A9" + std::string(199, 'x') +
                                         "&language=ru-RU&include_adult=false"});
}

TEST_F(Covers, DetailsListTheSeasonThatWasAskedFor) {
    web.answer("/3/tv/5",
               http_answer(200, R"({"id": 5, "name": "S", "runtime": 0, "episode_run_time": [42, 60],
        "season/2": {"episodes": [{"episode_number": 2, "name": "B", "air_date": "2020-01-02", "runtime": 40},
                                  {"episode_number": "3"}, {"episode_number": 1, "air_date": "", "runtime": 0}]}})"));
    EXPECT_EQ(ask("coverDetails", "[web, '/a.mkv', 'tv', 1.5, null, 'en']"), error("bad id 1.5"));
    allow();
    EXPECT_THAT(ask("coverDetails", "[web, '/a.mkv', 'tv', 5, 2.9, 'en']"),
                testing::EndsWith(R"("rating":0,"runtime":null,"episode_runtime":42,"season":2,"episodes":[)"
                                  R"({"number":2,"name":"B","air_date":"2020-01-02","runtime":40},)"
                                  R"({"number":1,"name":"","air_date":null,"runtime":null}]})"));
    for (const std::string season : {"3", "-1"}) {
        EXPECT_THAT(ask("coverDetails", "[web, '/a.mkv', 'tv', 5, " + season + ", 'en']"),
                    testing::EndsWith(R"("season":null,"episodes":null})"));
    }
    EXPECT_EQ(web.request_lines(), (Texts{"GET /3/tv/5?language=en-US&append_to_response=season%2F2",
                                          "GET /3/tv/5?language=en-US&append_to_response=season%2F3",
                                          "GET /3/tv/5?language=en-US"}));
}

TEST_F(Covers, NfoFilesAreTriedFromTheFilmUpToTheSeries) {
    const auto found = [&] { return ask("coverNfo", "here + '/Show/Season 1/E.1.mkv'"); };
    write("Show/tvshow.nfo", "<tvshow><tmdbid>1</tmdbid>");
    write("Show/Season 1/E.1.nfo", "<episodedetails><tmdbid>2</tmdbid>");
    write("Show/Season 1/movie.nfo", "db.test/movie/3" + std::string(256 << 10, ' '));
    EXPECT_EQ(found(), "null");
    allow();
    EXPECT_EQ(found(), R"({"kind":"tv","id":1})");
    media::set_private_media({.allowed = {(folder / "Show/Season 1").native()}});
    EXPECT_EQ(found(), "null");
    write("Show/Season 1/E.1.nfo", "https://db.test/movie/4-name");
    EXPECT_EQ(found(), R"({"kind":"movie","id":4})");
}

TEST_F(Covers, AnNfoFileOnASilentDiskIsGivenUp) {
    run_in_fresh_process([this] {
        write("share/film.nfo", "db.test/movie/1");
        allow();
        SilentDisk share(folder / "share");
        share.fall_silent();
        run("globalThis.found = ''; ask('coverNfo', here + '/share/film.mkv').then((id) => found = id)");
        EXPECT_TRUE(eventually([&] { return run("return found") == "null"; }, std::chrono::seconds(20)));
        share.answer();
    });
}

TEST(Nfo, LinksCountBeforeTags) {
    std::string many_tags = "<movie>";
    while (many_tags.size() < 4 << 20) many_tags += "<uniqueid type='tmdb'>";
    const std::pair<std::string, std::optional<catalog::NfoMatch>> cases[] = {
        {"<tvshow><uniqueid type='tmdb'>1</uniqueid> DB.test/tv/2 db.test/movie/3", {{"movie", 3}}},
        {"db.test/movie/x db.test/movie/3 <episodedetails> db.test/tv/2", {{"tv", 2}}},
        {R"(<movie><uniqueid type="imdb">1</uniqueid><UNIQUEID TYPE='TMDB'> 603)", {{"movie", 603}}},
        {R"(<movie><tmdbid>7</tmdbid><uniqueid type="tmdb")", std::nullopt},
        {"<movie><tmdbid>0</tmdbid><tmdbid>7", std::nullopt},
        {"<movie><tmdbid>99999999999999999999", std::nullopt},
        {"<tmdbid>7", std::nullopt},
        {many_tags + "<tmdbid>603", {{"movie", 603}}},
    };
    for (const auto& [text, match] : cases)
        EXPECT_EQ(catalog::parse_nfo(text, "db.test"), match) << text.substr(0, 99);
}

}  // namespace
}  // namespace qv::test
