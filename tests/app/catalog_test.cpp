// The catalogue, web videos and subtitles in the real program, with its built-in addresses. A stand-in proxy
// plays their hosts.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <csignal>

#include "base/numbers.h"
#include "base/text.h"
#include "tests/app/script_tools.h"
#include "tests/app/scripted_player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/keyring_session.h"
#include "tests/support/network_namespace.h"
#include "tests/support/stand_in_service.h"

namespace qv::test {
namespace {

using testing::HasSubstr;

struct CatalogInThePlayer : ScriptedPlayer {
    // A search for a sound card can keep mpv from answering for seconds.
    CatalogInThePlayer() { player.environment.push_back({"QVUI_MUTE", "1"}); }

    void route_to(const StandInService& service) {
        for (const auto& change : service.environment(player.folder / "trusted.pem")) {
            player.environment.push_back(change);
        }
    }

    // Its version is "old", and `update` runs for -U.
    void write_ytdlp(const std::string& update) const {
        player.write("data/bin/yt-dlp.exe", "#!/bin/sh\n[ \"$1\" = -U ] || exec echo old\n" + update);
        std::filesystem::permissions(player.folder / "data/bin/yt-dlp.exe",
                                     std::filesystem::perms::owner_all);
    }

    // Two processes, like the released program: the first one deletes what it has unpacked when the second
    // one, which searches for long, has ended. Returns the path.
    std::string write_ytdlp_of_two_processes() const {
        player.write("search/yt-dlp", R"(#!/bin/bash
            cd "${0%/*}"
            mkdir unpacked
            sleep 60 &
            trap "kill $!" TERM
            echo $! >pid && mv pid worker
            wait
            wait
            rmdir unpacked
        )");
        const auto path = player.folder / "search/yt-dlp";
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
        return path;
    }

    // Whether all that it started and unpacked is gone soon, and was there.
    bool has_tidied_up() const {
        const auto worker = parse_number<std::uint32_t>(trim(player.text_of("search/worker")));
        return worker && platform::wait_for_process(*worker, std::chrono::seconds(10)) &&
               eventually([&] { return !player.has("search/unpacked"); });
    }

    // Runs an interface of the source tree, and returns the first line of its output.
    std::string first_line_of(const std::string& interface, const std::string& epilogue,
                              const std::string& source) {
        const std::string text = platform::read_file(QV_SOURCE_FOLDER "/interface/" + interface).value();
        const auto done = run("await (async () => {" + text + "})();" + epilogue, {source});
        return done.output.empty() ? done.errors : done.output.substr(0, done.output.find('\n'));
    }
};

TEST_F(CatalogInThePlayer, TheExampleShowsTheBestSubtitle) {
    RUN_IN_OWN_NETWORK();
    StandInService service(Scheme::https, "DNS:*.opensubtitles.com");
    service.answer("/api/v1/subtitles", http_answer(200, R"({"data": [
        {"attributes": {"download_count": 1, "files": [{"file_id": 1}]}},
        {"attributes": {"download_count": 9, "files": [{"file_id": 2}]}}]})"));
    service.answer("/api/v1/download", http_answer(200, R"({"link": "https://dl.opensubtitles.com/2"})"));
    service.answer("/2", http_answer(200, "1\n00:00:00,000 --> 00:00:09,000\nHello\n"));
    route_to(service);
    player.environment.push_back({"DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"});
    player.write("data/opensubtitles.key", "key");
    make_film(player.folder / "film.mkv", "1");

    EXPECT_EQ(first_line_of("examples/subtitles.js", "ui.close()", "film.mkv"),
              "Showing " + (player.folder / "film.en.srt").native());
    EXPECT_THAT(service.requests(), testing::ElementsAre(HasSubstr("Host: api.opensubtitles.com\r\n"),
                                                         HasSubstr(R"("file_id":2)"), HasSubstr("GET /2 ")));
}

TEST_F(CatalogInThePlayer, ASubtitleGoesWhenItsFilmBecomesPrivate) {
    RUN_IN_OWN_NETWORK();
    StandInService service(Scheme::https, "DNS:*.opensubtitles.com");
    service.answer("/api/v1/download", http_answer(200, R"({"link": "https://dl.opensubtitles.com/2"})"));
    service.answer("/2", http_answer(200, "1\n00:00:00,000 --> 00:00:09,000\nHello\n"));
    route_to(service);
    player.environment.push_back({"DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"});
    player.write("data/opensubtitles.key", "key");
    const std::string hash(40, 'a');
    std::filesystem::create_directories(player.folder / ("secret/Night [" + hash + "]"));

    const auto done = run(script_tools + "const torrent = 'http://127.0.0.1:9/t/" + hash + R"(/0';
        await askerOf(native("torrents"))("torrentSetDir", `${here}/secret`);
        const ask = askerOf(native("subtitles"));
        const paths = [];
        for (const film of ["https://open.test/film.mkv", "https://secret.test/film.mkv", torrent]) {
            paths.push((await ask("subsDownload", 7, film, "en")).path);
        }
        const kept = () => mpv.pathsExist(paths);
        await mpv.forgetPrivateThumbs();
        expect(await kept(), [true, true, true]);
        mpv.setPrivatePaths(["https://secret.test/", `${here}/secret`], false, [], false, "");
        await mpv.forgetPrivateThumbs();
        expect(await kept(), [true, false, false]);
        ui.close();
    )");
    EXPECT_EQ(done.output, "") << done.errors;
    for (const auto& file : std::filesystem::recursive_directory_iterator(player.folder / "data/cache")) {
        EXPECT_FALSE(platform::read_file(file.path()).value_or("").contains("secret.test")) << file;
    }
}

TEST_F(CatalogInThePlayer, MpvPlaysAWebVideoWithTheYtdlpThatWasInstalled) {
    RUN_IN_OWN_NETWORK();
    make_film(player.folder / "film.mkv", "1");
    StandInService site;
    site.answer("/film.mkv", http_answer(200, player.text_of("film.mkv")));
    // Each search deletes its folder, as somebody who tidies up may do.
    const auto ytdlp = [&](std::string_view title) {
        return fmt::format(R"(#!/bin/sh
            [ "$1" = --version ] && exec echo 2030.1
            rm -r "${{0%/*}}"
            echo '{{"title": "{}", "url": "{}"}}'
        )",
                           title, site.url("/film.mkv"));
    };
    const std::string program = ytdlp("Web video");
    player.write("other/yt-dlp", ytdlp("by the one on PATH"));
    std::filesystem::permissions(player.folder / "other/yt-dlp", std::filesystem::perms::owner_all);
    player.environment.push_back({"PATH", (player.folder / "other").native() + ":/usr/bin:/bin"});
    StandInService github(Scheme::https, "DNS:github.com");
    const std::string release = "/yt-dlp/yt-dlp/releases/latest/download/";
    github.answer(release + "SHA2-256SUMS", http_answer(200, hex(sha256(program)) + "  yt-dlp_linux\n"));
    github.answer(release + "yt-dlp_linux", http_answer(200, program));
    route_to(github);

    EXPECT_EQ(run(R"(
        native("ytdlp").on("done", (reply) => { console.log(reply.value ?? reply.error); ui.close(); });
        native("ytdlp").ytdlpInstall(1);
    )")
                  .output,
              "2030.1\n");
    EXPECT_EQ(first_line_of("interface.js", R"(
        const titles = [];
        mpv.on("event", ({ event, reason }) => {
            if (event === "file-loaded") titles.push(mpv.getProperty("media-title", "string"));
            if (event === "file-loaded" && titles.length === 1) mpv.command("playlist-play-index", ["current"]);
            if (titles.length === 2 || reason === "error") {
                console.log(titles.join());
                ui.close();
            }
        });
    )",
                            site.url("/watch")),
              "Web video,by the one on PATH");
}

// Another mpv plays it, and has to be told of that yt-dlp, too.
TEST_F(CatalogInThePlayer, AWebVideoOpensWhileMpvHangsOnASilentDisk) {
    RUN_IN_OWN_NETWORK();
    make_film(player.folder / "film.mkv", "1");
    StandInService site;
    site.answer("/film.mkv", http_answer(200, player.text_of("film.mkv")));
    const std::string ytdlp = "data/bin/yt-dlp.exe";
    const std::string answer = R"({"title": "Web video", "url": ")" + site.url("/film.mkv") + "\"}";
    player.write(ytdlp, "#!/bin/sh\necho '" + answer + "'\n");
    std::filesystem::permissions(player.folder / ytdlp, std::filesystem::perms::owner_all);
    ASSERT_EQ(::mkfifo((player.folder / "films.m3u").c_str(), 0600), 0);
    const std::string interface = platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value();
    const std::string link = "const link = '" + site.url("/watch") + "';";
    const auto done = run(link + "await (async () => {" + interface + R"(
        mpv.on("event", ({ event, reason }) => {
            if (event !== "file-loaded" && reason !== "error") return;
            console.log(property("media-title"));
            ui.close();
        });
        setTimeout(ui.close, 40000);
        try {
            mpv.command("loadlist", [`lavf://${here}/films.m3u`]);
        } catch {
            open([link]);
        }
    })();)");
    EXPECT_EQ(done.output, "Web video\n") << done.errors;
}

TEST_F(CatalogInThePlayer, ALinkCanBeLeftWhileYtdlpSearches) {
    RUN_IN_OWN_NETWORK();
    StandInService site;
    site.answer("/watch", http_answer(200, "<html></html>", "Content-Type: text/html\r\n"));
    make_film(player.folder / "film.mkv", "1");
    const std::string ytdlp = write_ytdlp_of_two_processes();
    const auto search = [&](const std::string& options) {
        std::filesystem::remove(player.folder / "search/worker");
        return script_tools + "mpv.init([['ao', 'null']" + options + "], []); mpv.command('loadfile', ['" +
               site.url("/watch") + R"(']);
            await until(async () => (await mpv.pathsExist([`${here}/search/worker`]))[0]);
        )";
    };
    const std::string chosen = ", ['script-opts', 'ytdl_hook-ytdl_path=" + ytdlp + "']";

    const std::string next_film = R"(
        const left = Date.now();
        expect(await play(`${here}/film.mkv`), true);
        if (Date.now() - left > 5000) console.log("late");
        ui.close();
    )";
    EXPECT_EQ(run(search(chosen) + next_film).output, "");
    EXPECT_TRUE(has_tidied_up());

    player.environment.push_back({"PATH", (player.folder / "search").native() + ":/usr/bin:/bin"});
    EXPECT_EQ(run(search("") + next_film).output, "");
    EXPECT_TRUE(has_tidied_up());

    const auto end_player = [&](const auto& signal) {
        auto searching = start(command(search(chosen) + "console.log('searches');"));
        EXPECT_EQ(searching.output.next_line(), "searches");
        signal(static_cast<pid_t>(searching.process.id()));
        EXPECT_TRUE(has_tidied_up());
    };
    end_player([](pid_t player_id) { ::kill(player_id, SIGKILL); });   // as by a crash
    end_player([](pid_t player_id) { ::killpg(player_id, SIGINT); });  // as by Ctrl+C in its terminal
}

TEST_F(CatalogInThePlayer, AFurtherWindowInstallsYtdlpForAll) {
    RUN_IN_OWN_NETWORK();
    const std::string program = "#!/bin/sh\necho 2030.1\n";
    StandInService github(Scheme::https, "DNS:github.com");
    const std::string release = "/yt-dlp/yt-dlp/releases/latest/download/";
    github.answer(release + "SHA2-256SUMS", http_answer(200, hex(sha256(program)) + "  yt-dlp_linux\n"));
    github.answer(release + "yt-dlp_linux", http_answer(200, program));
    route_to(github);
    const auto done = run(R"(
        const ytdlp = native("ytdlp");
        if (mpv.isGuest()) {
            ytdlp.on("done", () => ui.close());
            ytdlp.ytdlpInstall(1);
        } else {
            await mpv.openWindow([]);
            for (let tries = 0; tries < 400 && !(await ytdlp.ytdlpStatus()).managed; ++tries) await sleep(50);
            ui.close();
        }
    )");
    EXPECT_EQ(player.text_of("data/bin/yt-dlp.exe"), program) << done.errors;
}

TEST_F(CatalogInThePlayer, OneWindowAtATimeUpdatesYtdlp) {
    write_ytdlp(R"(
        for i in $(seq 400); do [ -e ../../go ] && break; sleep 0.05; done
        sed -i s/old/new/ "$0"
    )");
    auto first = start(command(R"(
        native("ytdlp").on("done", ({ value, error }) => { console.log(value ?? error); ui.close(); });
        if (!mpv.isGuest()) await mpv.openWindow([]);
        native("ytdlp").ytdlpUpdate(1);
    )"));
    EXPECT_EQ(first.output.next_line(), "busy");
    player.write("go", "");
    EXPECT_EQ(first.output.next_line(), "new");
}

TEST_F(CatalogInThePlayer, AnUpdateOfYtdlpThatIsCutOffCostsNoCopyAndHoldsUpNoOther) {
    write_ytdlp(R"(
        [ -e ../../begun ] && exec sed -i s/old/new/ "$0"
        echo >"$0"
        echo >../../begun
        exec sleep 1000
    )");
    const std::string update = script_tools + "const update = askerOf(native('ytdlp'))('ytdlpUpdate');";
    run(update + R"(
        await until(async () => (await mpv.pathsExist([`${here}/begun`]))[0]);
        ui.close();
    )");
    EXPECT_EQ(run(update + "console.log(await update); ui.close();").output, "new\n");
    EXPECT_EQ(platform::list_folder(player.folder / "data/bin").value().size(), 1u);
}

TEST_F(CatalogInThePlayer, WhatACutOffUpdateOfYtdlpLeavesGoesWithTheNextStart) {
    const std::string copy = "data/bin/yt-dlp-staged-99999999-0.exe";  // no process has this number
    player.write(copy, "");
    const std::string wait = "await until(async () => !(await mpv.pathsExist([`${here}/" + copy + "`]))[0]);";
    EXPECT_EQ(run(script_tools + wait + "ui.close();").output, "");
}

TEST_F(CatalogInThePlayer, YtdlpObeysNoConfigurationThatLiesInTheCurrentFolder) {
    RUN_IN_OWN_NETWORK();
    StandInService site;
    site.answer("/watch", http_answer(200, "<video src='film.mkv'></video>", "Content-Type: text/html\r\n"));
    player.write("yt-dlp.conf", "--exec 'pre_process:touch obeyed;:'");
    const auto done = run("mpv.init([['ytdl-raw-options', 'user-agent=viewer']], []); await play('" +
                          site.url("/watch") + "'); ui.close()");
    EXPECT_THAT(site.requests(), testing::Contains(HasSubstr("User-Agent: viewer"))) << done.errors;
    EXPECT_FALSE(player.has("obeyed"));
}

TEST_F(CatalogInThePlayer, ASignInLastsInTheKeyringAndNowhereElse) {
    if (rerun_with_keyring()) return;
    StandInService service(Scheme::https, "DNS:*.opensubtitles.com");
    service.answer("/api/v1/login", http_answer(200, R"({"token": "secret token"})"));
    route_to(service);
    player.write("data/opensubtitles.key", "key");
    const auto account_after = [&](const std::string& call) {
        const auto done = run(R"(
            const subtitles = native("subtitles");
            subtitles.on("done", ({ id, value, error }) => {
                if (id === 1 && !error) return subtitles.subsAccount(2, false);
                console.log(error ?? `${value.username} ${value.remembered}`);
                ui.close();
            });
            subtitles.)" + call);
        EXPECT_THAT(done.errors, testing::Not(HasSubstr("secret ")));
        return done.output;
    };
    EXPECT_EQ(account_after("subsLogin(1, 'ann', 'secret ' + 'word', true)"), "ann true\n");
    EXPECT_EQ(account_after("subsAccount(1, false)"), "ann true\n");
    for (const auto& file : std::filesystem::recursive_directory_iterator(player.folder)) {
        EXPECT_THAT(platform::read_file(file.path()).value_or(""),
                    testing::Not(testing::ContainsRegex("secret (word|token)")))
            << file;
    }
    EXPECT_EQ(account_after("subsLogout(1)"), "null false\n");
    EXPECT_EQ(account_after("subsAccount(1, false)"), "null false\n");
    EXPECT_THAT(service.request_lines(), testing::ElementsAre("POST /api/v1/login", "DELETE /api/v1/logout"));
}

TEST_F(CatalogInThePlayer, CoversFollowThePlayersPrivateFolders) {
    StandInService proxy;
    proxy.answer("/3/search/movie", http_answer(200, R"({"results": [{"id": 1, "title": "Film"}]})"));
    player.write("open/film.nfo", "https://www.themoviedb.org/movie/603");
    const auto done = run("const proxy = '" + proxy.url() + R"(';
        const catalog = native("catalog");
        const answer = () => new Promise((done) => catalog.on("done", (reply) => done(reply.value ?? reply.error)));
        catalog.coverAllow(true);
        mpv.setPrivatePaths([here + "/secret"], false, [], false, "");
        catalog.coverNfo(1, here + "/open/film.mkv");
        console.log((await answer()).id);
        for (const folder of ["open", "secret"]) {
            catalog.coverSearch(2, { proxy, source: `${here}/${folder}/film.mkv`, kind: "movie", query: folder, locale: "" });
            const found = await answer();
            console.log(found[0].title ?? found);
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, "603\nFilm\ncover_private\n") << done.errors;
    EXPECT_EQ(proxy.requests().size(), 1u);
}

}  // namespace
}  // namespace qv::test
