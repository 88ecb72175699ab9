#include <semaphore>

#include "base/text.h"
#include "src/catalog/ytdlp/ytdlp_program.h"
#include "tests/catalog/catalog_fixture.h"
#include "tests/support/temporary_variable.h"

namespace qv::test {
namespace {

const std::string managed = "data/bin/yt-dlp.exe";

// Prints the version, and runs `update` for -U.
std::string program(const std::string& version, const std::string& update = "") {
    return fmt::format("#!/bin/sh\nif [ \"$1\" = -U ]; then :; {}\nelse echo ' {}'; fi\n", update, version);
}

struct Ytdlp : CatalogFixture {
    Ytdlp() {
        services.ytdlp_release_base = secure.url("/latest");
        services.ytdlp_asset = "yt-dlp_linux";
    }
    void publish(const std::string& bytes) {
        const std::string other(64, '0');
        secure.answer(
            "/latest/SHA2-256SUMS",
            http_answer(200, fmt::format("{0}  yt-dlp_linux.zip\n{0}yt-dlp_linux\n{0}0 yt-dlp_linux\n"
                                         " {1} *yt-dlp_linux\r\n{0}  yt-dlp_linux",
                                         other, ascii_upper(hex(sha256(bytes))))));
        secure.answer("/latest/yt-dlp_linux", http_answer(200, bytes));
    }
    std::string status() { return run("return native('ytdlp').ytdlpStatus()"); }
    static std::string found(const std::filesystem::path& path, bool is_managed) {
        return fmt::format(R"({{"path":"{}","managed":{},"version":null}})", path.native(), is_managed);
    }
    TemporaryVariable home{"HOME", (folder / "home").native()};
};

TEST_F(Ytdlp, FindsThePackagedCopyAndReadsItsVersion) {
    const TemporaryVariable path("PATH", "/usr/bin");
    EXPECT_EQ(status(), found("/usr/bin/yt-dlp", false));
    EXPECT_THAT(catalog::read_tool_version("/usr/bin/yt-dlp").value_or(""),
                testing::MatchesRegex(R"(20[0-9]{2}\.[0-9.]+)"));
    EXPECT_EQ(ask("ytdlpUpdate"), error("not our copy"));
}

TEST_F(Ytdlp, PrefersTheManagedCopyAndNeverTakesOneFromTheCurrentFolder) {
    write("downloads/yt-dlp.exe", "planted");
    write("downloads/yt-dlp", "planted");
    write("a/yt-dlp.exe/a folder", "");
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(folder / "downloads");
    const TemporaryVariable path("PATH", ":.:" + (folder / "a").native());
    EXPECT_EQ(status(), R"({"path":null,"managed":false,"version":null})");
    std::filesystem::current_path(before);

    write("home/.local/bin/yt-dlp", "");
    EXPECT_EQ(status(), found(folder / "home/.local/bin/yt-dlp", false));
    write(managed, "");
    EXPECT_EQ(status(), found(folder / managed, true));
}

TEST_F(Ytdlp, InstallsOneAtATimeAndReportsItsProgress) {
    const std::string bytes = program("2030.1") + std::string(2 << 20, '#');
    publish(bytes);
    std::binary_semaphore go_on(0);
    secure.answer_with("/latest/yt-dlp_linux", [&](const std::string&) {
        go_on.acquire();
        return http_answer(200, bytes);
    });
    EXPECT_EQ(run("globalThis.steps = []; native('ytdlp').on('progress', (percent) => steps.push(percent));"
                  "globalThis.both = [ask('ytdlpInstall'), ask('ytdlpInstall')]; return Promise.race(both)"),
              error("busy"));
    EXPECT_EQ(ask("ytdlpUpdate"), error("busy"));
    go_on.release();
    EXPECT_EQ(run("return (await Promise.all(both)).sort()[0]"), R"("2030.1")");
    EXPECT_EQ(
        run("return [steps.length > 1, steps.every((p, i) => i === 0 || p > steps[i - 1]), steps.pop()]"),
        "[true,true,100]");
    EXPECT_TRUE(text_of(managed) == bytes);
}

TEST_F(Ytdlp, AFailedInstallLeavesTheOldCopyAndNothingElse) {
    write(managed, program("old"));
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"/latest/SHA2-256SUMS", http_answer(200, "x"), "no checksum for yt-dlp_linux in the release"},
        {"/latest/SHA2-256SUMS", http_redirect(web.url("/sums")), "error following redirect"},
        {"/latest/yt-dlp_linux", http_answer(404), "HTTP status 404 Not Found"},
        {"/latest/yt-dlp_linux", http_answer(200, program("evil")),
         "the download does not match the release's checksum"},
        {"/latest/yt-dlp_linux", "HTTP/1.1 200 OK\r\nContent-Length: 536870913\r\n\r\n",
         "request or response body error"},
        {"/unused", "", "the downloaded file does not run"},
    };
    for (const auto& [path, answer, text] : cases) {
        publish(program(""));
        secure.answer(path, answer);
        EXPECT_EQ(ask("ytdlpInstall"), error(text));
        EXPECT_EQ(text_of(managed), program("old"));
        EXPECT_EQ(platform::list_folder(folder / "data/bin").value().size(), 1u);
    }
    EXPECT_EQ(web.requests(), Texts());
}

TEST_F(Ytdlp, AnInstallClearsAwayWhatAnInterruptedOneHasLeft) {
    publish(program("2030.1"));
    const std::string of_nobody = "data/bin/yt-dlp-staged-4194305-0.";  // above every process id
    const std::string of_a_running_player = "data/bin/yt-dlp-staged-1-0.exe";
    for (const auto& name : {of_nobody + "exe", of_nobody + "part", of_a_running_player}) write(name, "");
    EXPECT_EQ(ask("ytdlpInstall"), R"("2030.1")");
    EXPECT_EQ(platform::list_folder(folder / "data/bin").value().size(), 2u);
    EXPECT_EQ(text_of(of_a_running_player), "");
}

TEST_F(Ytdlp, UpdatesItselfAndIsDownloadedOnlyWhenItNoLongerRuns) {
    publish(program("downloaded"));
    const std::tuple<std::string, std::string, std::size_t> cases[] = {
        {program("old", R"(sed -i s/old/new/ "$0")"), R"("new")", 0},
        {program("old", R"(printf 'first\nlast\r\n' >&2; exit 1)"), error("last"), 0},
        {program("old", "exit 1"), error("update failed"), 0},
        // It obeys the yt-dlp.conf of the folder that it runs in.
        {program("old", R"([ . -ef "${0%/*}" ] || exit 1)"), R"("old")", 0},
        {"damaged", R"("downloaded")", 2},
    };
    for (const auto& [copy, answer, requests] : cases) {
        write(managed, copy);
        EXPECT_EQ(ask("ytdlpUpdate"), answer);
        EXPECT_EQ(secure.requests().size(), requests);
    }
}

}  // namespace
}  // namespace qv::test
