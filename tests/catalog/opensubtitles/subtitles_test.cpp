#include <latch>
#include <semaphore>

#include "src/catalog/opensubtitles/login_store.h"
#include "src/media/private_media.h"
#include "tests/catalog/catalog_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/fresh_process.h"
#include "tests/support/full_disk.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_variable.h"

namespace qv::test {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

const std::string cue = "1\n00:00:00,000 --> 00:00:09,000\nHello\n";
const std::string no_results = R"({"page":1,"pages":1,"results":[]})";
const std::string signed_out =
    R"({"signedIn":false,"username":null,"remembered":false,"level":null,"vip":null,)"
    R"("allowed":null,"remaining":null,"resetAt":null})";

struct Subtitles : CatalogFixture {
    Subtitles() {
        services.subtitles_base = secure.url("/v1");
        services.subtitles_domain = "localhost";  // whose subdomains are this machine, too (RFC 6761)
        services.subtitles_api_key = "built-in";
        secure.answer("/v1/subtitles", http_answer(200, R"({"data": []})"));
        secure.answer("/v1/login", login("T1"));
        secure.answer("/file", http_answer(200, cue));
        link_to(secure.url("/file"));
    }
    static std::string login(const std::string& token, const std::string& base_url = "") {
        return http_answer(200,
                           fmt::format(R"({{"token": "{}", "base_url": "{}", "user": {{"level": "Leecher",
            "vip": false, "allowed_downloads": 20}}}})",
                                       token, base_url));
    }
    void link_to(const std::string& link) {
        secure.answer(
            "/v1/download",
            http_answer(200, R"({"remaining": 4, "reset_time_utc": "R", "file_name": "../x", "link": ")" +
                                 link + "\"}"));
    }
    // From now on the service takes only the token "T2".
    void expire_session() {
        secure.answer_with("/v1/subtitles", [](const std::string& request) {
            return request.contains("Bearer T2") ? http_answer(200, R"({"data": []})")
                                                 : http_answer(401, "{}");
        });
        secure.requests();
    }
    std::string sign_in(bool remember) { return ask("subsLogin", fmt::format("'ann', 'pw', {}", remember)); }
    std::string search() { return ask("subsSearch", "{ text: 'x' }"); }
    std::string download(const std::string& video = "here + '/Film.2020.mkv'") {
        return run("const saved = await ask('subsDownload', 7, " + video +
                   ", 'pt-BR'); return saved.path?.replace(here, '') ?? saved");
    }
};

TEST_F(Subtitles, ASearchSendsTheHashAndNeverThePath) {
    write("data/opensubtitles.key", "\ufeff own\n");
    write("Film.mkv", std::string(128 << 10, '\0'));
    secure.answer("/v1/subtitles",
                  http_answer(200, R"({"page": 2, "total_pages": 3, "data": [7, {"attributes": {}},
        {"attributes": {"ai_translated": true, "fps": 0, "files": [{"file_id": 1}, {"file_id": "x"}]}},
        {"attributes": {"language": "en", "release": "R", "download_count": 5, "hearing_impaired": true,
                        "moviehash_match": true, "fps": 23.976, "files": [{"file_id": 2, "file_name": "n"}]}}]})"));
    EXPECT_EQ(
        ask("subsSearch",
            "{ path: here + '/Film.mkv', text: ' The Film ', imdbId: 'tt0133093', tmdbId: 0,"
            "  season: 0, episode: 2, languages: ['pt-BR', '', 'EN'], page: 2 }"),
        R"({"page":2,"pages":3,"results":[{"file":2,"name":"n","release":"R","language":"en","downloads":5,)"
        R"("hearingImpaired":true,"hashMatch":true,"machineTranslated":false,"fps":23.976},)"
        R"({"file":1,"name":null,"release":null,"language":null,"downloads":0,"hearingImpaired":false,)"
        R"("hashMatch":false,"machineTranslated":true,"fps":null}]})");
    EXPECT_EQ(
        secure.requests(),
        Texts{fmt::format("GET /v1/subtitles?episode_number=2&imdb_id=133093&languages=en%2Cpt-br"
                          "&moviehash=0000000000020000&page=2&query=the+film&season_number=0 HTTP/1.1\r\n"
                          "Host: 127.0.0.1:{}\r\nUser-Agent: Quorvane v2.0.0\r\nApi-Key: own\r\n"
                          "Accept: application/json\r\n\r\n",
                          secure.port())});

    EXPECT_EQ(ask("subsSearch", "{ path: here + '/none.mkv', languages: 'en', year: 1999 }"),
              error("empty_query"));
    media::set_private_media({.paths = {folder.path().native()}});
    EXPECT_EQ(ask("subsSearch", "{ path: here + '/Film.mkv', text: 'Film' }"), error("private"));
    media::set_private_media({.paths = {"/secret"}, .torrent_root = "/secret/torrents"});
    const std::string stream = "http://127.0.0.1:9/t/" + std::string(40, 'a') + "/0";
    EXPECT_EQ(ask("subsSearch", "{ path: '" + stream + "', text: 'Film' }"), error("private"));
    EXPECT_EQ(secure.requests(), Texts());
}

TEST_F(Subtitles, NothingTellsOfAFilmThatIsHiddenWhileASearchWaits) {
    const std::string search = "{ path: here + '/Film.mkv', text: 'Film' }";
    const auto hide = [&] { media::set_private_media({.paths = {folder.path().native()}}); };
    on_keyring_read = hide;
    EXPECT_EQ(ask("subsSearch", search), error("private"));
    EXPECT_EQ(secure.requests(), Texts());

    media::set_private_media({});
    on_keyring_read = [] {};
    sign_in(true);
    expire_session();
    secure.answer_with("/v1/login", [&](const std::string&) {
        hide();
        return login("T2");
    });
    EXPECT_EQ(ask("subsSearch", search), error("private"));
    EXPECT_EQ(secure.request_lines(), (Texts{"GET /v1/subtitles?query=film", "POST /v1/login"}));
}

TEST_F(Subtitles, AnEndlessListOfResultsIsCut) {
    std::string files = R"({"file_id": 1})";
    for (int i = 2; i <= 100'000; ++i) files += fmt::format(R"(,{{"file_id": {}}})", i);
    secure.answer("/v1/subtitles",
                  http_answer(200, R"({"data": [{"attributes": {"files": [)" + files + "]}}]}"));
    EXPECT_EQ(run("const { results } = await ask('subsSearch', { text: 'x' });"
                  "return [results.length, results.at(-1).file]"),
              "[500,500]");
}

TEST_F(Subtitles, EachFaultOfTheServiceHasItsWord) {
    secure.answer("/v1/moved", http_answer(200, R"({"data": []})"));
    const std::pair<std::string, std::string> cases[] = {
        {http_answer(403, "<html>"), error("bad_api_key")},
        {http_answer(429), error("too_many")},
        {http_answer(401), error("http_401")},
        {http_answer(200, "<html>"), error("bad_answer")},
        {http_answer(200, "{}"), error("bad_answer")},
        {http_endless, error("too_large")},
        {http_redirect("moved"), no_results},
        {http_redirect(secure.url("/v1/moved", "localhost")), error("error following redirect")},
    };
    for (const auto& [answer, value] : cases) {
        secure.answer("/v1/subtitles", answer);
        EXPECT_EQ(search(), value) << answer;
    }
    secure.answer("/v1/login", http_answer(307, "", "Location: moved\r\n"));
    EXPECT_EQ(sign_in(true), error("http_307"));
}

TEST_F(Subtitles, ASignInLastsUntilTheSignOut) {
    secure.answer("/v1/login", login("T1", "vip.localhost"));
    EXPECT_EQ(sign_in(true),
              R"({"signedIn":true,"username":"ann","remembered":true,"level":"Leecher","vip":false,)"
              R"("allowed":20,"remaining":null,"resetAt":null})");
    EXPECT_THAT(secure.requests(),
                ElementsAre(EndsWith("\r\n\r\n{\"username\":\"ann\",\"password\":\"pw\"}")));
    const Secrets stored{{"password", "pw"},
                         {"session", R"({"token":"T1","host":"vip.localhost","username":"ann"})"}};
    EXPECT_EQ(keyring.get(), stored);
    secure.answer("/v1/login", http_answer(401));
    EXPECT_EQ(ask("subsLogin", "'bob', 'wrong', false"), error("bad_login"));
    EXPECT_EQ(keyring.get(), stored);

    restart();
    secure.requests();
    secure.answer("/v1/infos/user", http_answer(200, R"({"data": {"vip": true, "remaining_downloads": 9}})"));
    EXPECT_THAT(ask("subsAccount", "false"),
                StartsWith(R"({"signedIn":true,"username":"ann","remembered":true)"));
    EXPECT_THAT(ask("subsAccount", "true"), HasSubstr(R"("vip":true,"allowed":null,"remaining":9)"));
    EXPECT_EQ(ask("subsLogout"), "null");
    const auto in_session =
        AllOf(HasSubstr("Host: vip.localhost:"), HasSubstr("Authorization: Bearer T1\r\n"));
    EXPECT_THAT(secure.requests(), ElementsAre(AllOf(StartsWith("GET /v1/infos/user "), in_session),
                                               AllOf(StartsWith("DELETE /v1/logout "), in_session)));
    EXPECT_EQ(keyring.get(), Secrets());
    EXPECT_EQ(ask("subsAccount", "true"), signed_out);
}

TEST_F(Subtitles, AHostOutsideTheServicesDomainIsIgnored) {
    for (const char* host :
         {"evillocalhost", "a.localhost@127.0.0.2", "127.0.0.2/.localhost", "http://a.localhost"}) {
        secure.answer("/v1/login", login("T1", host));
        sign_in(false);
        EXPECT_EQ(keyring.get(), (Secrets{{"session", R"({"token":"T1","host":"","username":"ann"})"}}))
            << host;
    }
}

TEST_F(Subtitles, WithoutAKeyringTheSessionLastsForThisRun) {
    keyring_refuses = true;
    EXPECT_THAT(sign_in(true), StartsWith(R"({"signedIn":true,"username":"ann","remembered":false)"));
    EXPECT_EQ(search(), no_results);
    EXPECT_THAT(secure.requests().back(), HasSubstr("Bearer T1"));
    EXPECT_EQ(ask("subsLogout"), "null");
    EXPECT_EQ(ask("subsAccount", "false"), signed_out);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(Subtitles, ASearchDoesNotWaitForTheKeyringThatKeepsTheSignIn) {
    std::counting_semaphore<2> unlocked(0);
    on_keyring_write = [&] { unlocked.acquire(); };
    run("globalThis.signIn = ask('subsLogin', 'ann', 'pw', true)");
    EXPECT_TRUE(eventually([&] { return ask("subsAccount", "false").contains("ann"); }));
    EXPECT_EQ(search(), no_results);
    EXPECT_THAT(secure.requests().back(), HasSubstr("Bearer T1"));
    unlocked.release(2);  // the session and the password
    EXPECT_THAT(run("return signIn"), HasSubstr(R"("remembered":true)"));
}

TEST_F(Subtitles, RequestsThatFindTheSessionExpiredShareOneSignIn) {
    sign_in(true);
    for (const auto& [answer, outcome] :
         {std::pair(http_answer(429), error("too_many")), {login("T2"), no_results}}) {
        std::latch all_have_come(5);
        secure.answer_with("/v1/subtitles", [&](const std::string& request) {
            if (request.contains("Bearer T2")) return http_answer(200, R"({"data": []})");
            all_have_come.arrive_and_wait();
            return http_answer(401, "{}");
        });
        secure.answer("/v1/login", answer);
        secure.requests();
        EXPECT_EQ(run("return Promise.all([1, 2, 3, 4, 5].map(() => ask('subsSearch', { text: 'x' })))"),
                  fmt::format("[{0},{0},{0},{0},{0}]", outcome));
        EXPECT_EQ(std::ranges::count(secure.request_lines(), "POST /v1/login"), 1);
    }
    EXPECT_THAT(keyring.get().at("session"), HasSubstr("T2"));
}

TEST_F(Subtitles, AnExpiredSessionWithoutAGoodPasswordSignsOut) {
    for (const bool remember : {false, true}) {
        secure.answer("/v1/login", login("T1"));
        sign_in(remember);
        expire_session();
        secure.answer("/v1/login", http_answer(401));
        EXPECT_EQ(search(), error("signed_out"));
        EXPECT_EQ(secure.requests().size(), remember ? 2u : 1u);
        EXPECT_EQ(keyring.get(), Secrets());
        EXPECT_EQ(ask("subsAccount", "false"), signed_out);
    }
}

TEST_F(Subtitles, ASignInThatEndsAfterASignOutStoresNothing) {
    sign_in(true);
    expire_session();
    for (const std::string call : {"'subsSearch', { text: 'x' }", "'subsLogin', 'ann', 'pw', true"}) {
        std::atomic<bool> has_come = false;
        std::binary_semaphore go_on(0);
        secure.answer_with("/v1/login", [&](const std::string&) {
            has_come = true;
            go_on.acquire();
            return login("T2");
        });
        run("globalThis.late = ask(" + call + ")");
        EXPECT_TRUE(eventually([&] { return has_come.load(); }));
        EXPECT_EQ(ask("subsLogout"), "null");
        go_on.release();
        EXPECT_EQ(run("return late"), error("signed_out"));
        EXPECT_EQ(keyring.get(), Secrets());
    }
}

TEST_F(Subtitles, SignInsAndSignOutsCountInTheOrderOfTheirCalls) {
    const std::string in = "ask('subsLogin', 'ann', 'pw', true)";
    const std::string out = "ask('subsLogout')";
    for (int round = 0; round < 10; ++round) {
        restart();
        run(fmt::format("await Promise.all([{}, {}])", out, in));
        ASSERT_EQ(keyring.get().size(), 2u);
        run(fmt::format("await Promise.all([{}, {}])", in, out));
        ASSERT_EQ(keyring.get(), Secrets());
    }

    std::binary_semaphore go_on(0);
    secure.answer_with("/v1/login", [&](const std::string& request) {
        if (request.contains("ann")) go_on.acquire();
        return login("T1");
    });
    run("globalThis.late = " + in + "; await ask('subsLogin', 'bob', 'pw', false)");
    go_on.release();
    EXPECT_EQ(run("return late"), error("signed_out"));
    EXPECT_EQ(keyring.get(), (Secrets{{"session", R"({"token":"T1","host":"","username":"bob"})"}}));
}

TEST_F(Subtitles, AKeyringThatCannotBeReadCostsNoSignIn) {
    sign_in(true);
    expire_session();
    secure.answer("/v1/login", login("T2"));
    keyring_is_locked = true;
    EXPECT_EQ(search(), error("locked"));
    keyring_is_locked = false;
    EXPECT_EQ(search(), no_results);
}

TEST(LoginStore, AsksAViewerWhoDeclinesToUnlockTheKeyringOnce) {
    int asked = 0;
    const auto decline = [&asked](auto&&...) -> Result<> {
        ++asked;
        return fail("the keyring is locked", ErrorKind::access_denied);
    };
    const catalog::LoginStore store{.write_secret = decline, .delete_secret = decline};
    EXPECT_FALSE(store.save({}));
    EXPECT_EQ(asked, 1);
    EXPECT_FALSE(store.erase());
    EXPECT_EQ(asked, 2);
}

TEST_F(Subtitles, ALinkThatGoesPastTheSystemsProxyMustBePublic) {
    const TemporaryVariable proxy("https_proxy", web.url());
    const TemporaryVariable exempt("no_proxy", "127.0.0.1,localhost");
    services.is_public = is_public_address;
    link_to(secure.url("/file", "localhost"));
    EXPECT_EQ(download(), error("error sending request"));
    EXPECT_EQ(secure.request_lines(), Texts{"POST /v1/download"});
}

TEST_F(Subtitles, ADownloadLiesBesideTheFilmAndOverwritesNothing) {
    sign_in(false);
    secure.requests();
    EXPECT_EQ(ask("subsDownload", "7, here + '/Film.2020.mkv', 'pt-BR'"),
              fmt::format(R"({{"path":"{}/Film.2020.pt-BR.srt","sha256":"{}","remaining":4,"resetAt":"R"}})",
                          folder.path().native(), hex(sha256(cue))));
    EXPECT_THAT(
        secure.requests(),
        ElementsAre(AllOf(HasSubstr("Bearer T1"), EndsWith(R"({"file_id":7,"sub_format":"srt"})")),
                    AllOf(StartsWith("GET /file "), Not(HasSubstr("T1")), Not(HasSubstr("built-in")))));
    EXPECT_EQ(text_of("Film.2020.pt-BR.srt"), cue);
    EXPECT_EQ(download(), R"("/Film.2020.pt-BR (2).srt")");
    EXPECT_EQ(download("'https://site.test/film.mkv'"), R"("/cache/subtitles/7.pt-BR.srt")");
    EXPECT_EQ(download("here + '/no folder/film.mkv'"), R"("/cache/subtitles/7.pt-BR (2).srt")");

    for (const auto& answer : {http_answer(406), http_answer(401, R"({"remaining": -1})")}) {
        secure.answer("/v1/download", answer);
        EXPECT_EQ(download(), error("quota"));
    }
    EXPECT_THAT(ask("subsAccount", "false"),
                AllOf(HasSubstr("ann"), EndsWith(R"("remaining":-1,"resetAt":"R"})")));
}

TEST_F(Subtitles, ADownloadForAPrivateFilmIsSavedBesideItOrNowhere) {
    write("secret/film.mkv", "");
    media::set_private_media({.paths = {(folder / "secret").native(), "https://site.test/"}});
    EXPECT_EQ(download("'https://site.test/film.mkv'"), error("private"));
    EXPECT_THAT(download("here + '/secret/no folder/film.mkv'"), HasSubstr("No such file"));
    EXPECT_EQ(secure.requests(), Texts());
    EXPECT_EQ(download("here + '/secret/film.mkv'"), R"("/secret/film.pt-BR.srt")");
    EXPECT_FALSE(platform::path_exists(folder / "cache"));
    EXPECT_EQ(download("'https://other.test/film.mkv'"), R"("/cache/subtitles/7.pt-BR.srt")");
}

TEST_F(Subtitles, ASilentDiskHoldsUpNoAnswerAndCostsNoDownload) {
    run_in_fresh_process([this] {
        write("share/Film.mkv", std::string(128 << 10, '\0'));
        write("share/old.srt", cue);
        SilentDisk share(folder / "share");
        std::atomic<bool> is_silent = false;
        secure.answer_with("/file", [&](const std::string&) {
            if (!is_silent.exchange(true)) share.fall_silent();
            return http_answer(200, cue);
        });
        run("globalThis.film = here + '/share/Film.mkv'; globalThis.first = ask('subsDownload', 7, film, "
            "'de')");
        ASSERT_TRUE(eventually([&] { return is_silent.load(); }));
        secure.requests();
        run(R"(
            globalThis.answers = "";
            Promise.all([
                first.then(({ path }) => path.replace(here, "")),
                ask("subsDownload", 8, film, "de").then(({ path }) => path.replace(here, "")),
                ask("subsSearch", { path: film, text: "Film" }).then(({ results }) => results.length),
                native("subtitles").subsDeleteFile(here + "/share/old.srt", "00").catch((error) => error.message),
            ]).then((all) => (answers = all.join(" ")));
        )");
        const std::string answers =
            R"("/cache/subtitles/7.de.srt /cache/subtitles/8.de.srt 0 the disk does not answer")";
        EXPECT_TRUE(eventually([&] { return run("return answers") == answers; }, std::chrono::seconds(20)))
            << run("return answers");
        EXPECT_THAT(secure.request_lines(), testing::UnorderedElementsAre("GET /v1/subtitles?query=film",
                                                                          "POST /v1/download", "GET /file"));

        share.answer();  // which does now what it was asked for
        const auto is_tidy = [&] { return platform::list_folder(folder / "share").value().size() == 2; };
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        EXPECT_TRUE(eventually(is_tidy));
    });
}

TEST_F(Subtitles, ADownloadThatAFullDiskWouldLoseIsNotAskedFor) {
    write("secret/film.mkv", "");
    media::set_private_media({.paths = {(folder / "secret").native()}});
    run("");  // what starts now writes its own files
    const FullDisk disk;
    for (const char* film :
         {"here + '/film.mkv'", "here + '/secret/film.mkv'", "'https://site.test/film.mkv'"})
        EXPECT_THAT(download(film), HasSubstr("File too large")) << film;
    EXPECT_EQ(secure.requests(), Texts());
}

TEST_F(Subtitles, ABadDownloadSavesNothing) {
    EXPECT_EQ(ask("subsDownload", "1.5, '/a.mkv', 'en'"), error("bad_file"));
    EXPECT_EQ(ask("subsDownload", "1, '/a.mkv', '../x'"), error("bad_language"));
    EXPECT_EQ(secure.requests(), Texts());
    const std::pair<std::string, std::string> cases[] = {
        {http_answer(200), "bad_answer"},
        {http_answer(200, "\xef\xbb\xbf\n<!DOCTYPE html><!-- -->"), "bad_answer"},
        {http_answer(200, "try later"), "bad_answer"},
        {http_answer(200, "PK\x03\x04 film.srt " + cue), "bad_answer"},
        {http_answer(200, "\x1f\x8b\x08 film.srt " + cue), "bad_answer"},
        {http_answer(410), "http_410"},
        {http_endless, "too_large"},
        {http_redirect(web.url("/file")), "error following redirect"},
    };
    for (const auto& [answer, text] : cases) {
        secure.answer("/file", answer);
        EXPECT_EQ(download(), error(text));
    }
    link_to(web.url("/file"));
    EXPECT_EQ(download(), error("bad_answer"));
    EXPECT_EQ(web.requests(), Texts());

    restart();
    services.is_public = is_public_address;
    secure.requests();
    link_to(secure.url("/file"));
    EXPECT_EQ(download(), error("bad_answer"));
    link_to(secure.url("/file", "localhost"));
    EXPECT_EQ(download(), error("error sending request"));
    EXPECT_EQ(secure.request_lines(), Texts(2, "POST /v1/download"));
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(Subtitles, OnlyAnUnchangedDownloadIsTakenBack) {
    for (const char* name : {"own.srt", "other.txt"}) write(name, cue);
    write("edited.srt", cue + "!");
    std::filesystem::create_symlink(folder / "own.srt", folder / "link.srt");
    EXPECT_EQ(run("return native('subtitles').subsDeleteFile(`file://${here}/other.txt%00.srt`, '" +
                  hex(sha256(cue)) + "')"),
              "false");
    for (const std::string name : {"link.srt", "other.txt", "edited.srt", "own.srt"}) {
        const bool own = name == "own.srt";
        EXPECT_EQ(run(fmt::format("return native('subtitles').subsDeleteFile(here + '/{}', '{}')", name,
                                  hex(sha256(cue)))),
                  own ? "true" : "false");
        EXPECT_EQ(platform::path_exists(folder / name), !own);
    }
}

}  // namespace
}  // namespace qv::test
