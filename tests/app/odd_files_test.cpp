// Names, permissions and folders that are not the usual ones.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "platform/files.h"
#include "tests/app/scripted_player.h"
#include "tests/support/dvd.h"
#include "tests/support/film.h"
#include "tests/support/shell.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using OddFiles = ScriptedPlayer;

TEST_F(OddFiles, APathWithANulNamesNoFile) {
    player.write("film.mkv", "");
    player.environment.push_back({"XDG_DATA_HOME", (player.folder / "share").native()});
    const auto done = run(R"(
        const path = `${here}/film.mkv\0.srt`;
        console.log((await mpv.pathsExist([path]))[0], await mpv.trashFile(path).catch((error) => error.message));
        ui.close();
    )");
    EXPECT_EQ(done.output, "false a path cannot contain a NUL\n");
    EXPECT_TRUE(player.has("film.mkv"));
}

TEST_F(OddFiles, ALinkGoesToTheTrashWithoutItsFilm) {
    player.write("film.mkv", "");
    fs::create_symlink("film.mkv", player.folder / "link.mkv");
    const auto done = run("await mpv.trashFile(here + '/link.mkv'); ui.close();");
    EXPECT_FALSE(fs::is_symlink(player.folder / "link.mkv")) << done.errors;
    EXPECT_TRUE(player.has("film.mkv"));
}

TEST_F(OddFiles, AChangedMpvConfKeepsItsPermissions) {
    const fs::perms own = fs::perms::owner_read | fs::perms::owner_write;
    player.write("data/config/mpv.conf", "volume=50\n");
    fs::permissions(player.folder / "data/config/mpv.conf", own);
    run(R"(mpv.mpvConfSet("volume", "60"); ui.close();)");
    EXPECT_EQ(player.text_of("data/config/mpv.conf"), "volume=60\n");
    EXPECT_EQ(fs::status(player.folder / "data/config/mpv.conf").permissions(), own);
}

TEST_F(OddFiles, AFilmWhoseNameIsNotUtf8IsLikeAnyOther) {
    player.environment.push_back({"XDG_DATA_HOME", (player.folder / "share").native()});
    make_film(player.folder / "caf\xe9 100%.mkv", "0.2");
    player.write("Subs/film.srt", "");
    const auto done = run(R"(
        mpv.init([["ao", "null"], ["pause", true], ["idle", true]], []);
        const [film] = mpv.takePendingFiles();
        console.log(await play(film), Boolean(await mpv.posterFrame(film, 0, "a", -1)));
        const preview = new Promise((done) => mpv.on("preview", done));
        const path = mpv.getProperty("path", "string");
        mpv.previewFrame(1, path, path, 0.1, 320, true, 200);
        console.log((await preview).error);
        const told = (answer) => answer.then(JSON.stringify, ({ message }) => message);
        const entries = mpv.folderEntries(film).then((files) => files.includes(film));
        for (const answer of [mpv.pathsExist([film]), entries, mpv.externalTrackDirs(film), mpv.releaseHash(film),
                              mpv.pictureShape(film), mpv.audioDurations([film]),
                              mpv.subtitleFontAdd(film)])
            console.log(await told(answer));
        mpv.setPrivatePaths([film], false, [], false, "");
        console.log(await told(mpv.releaseHash("file:caf%E9%20100%25.mkv")));
        await mpv.trashFile(film);
        ui.close();
    )",
                          {"caf\xe9 100%.mkv"});
    EXPECT_EQ(done.output,
              "true true\nundefined\n[true]\ntrue\n{\"subs\":[\"Subs\"],\"audio\":[]}\n"
              "file shorter than 128 KiB\n[64,48]\n[0.2]\nfont_invalid\nprivate\n")
        << done.errors;
    EXPECT_FALSE(player.has("caf\xe9 100%.mkv"));
}

TEST_F(OddFiles, AFilmInHalfAnArchiveCanBeSoughtIn) {
    make_film(player.folder / "film.mkv", "20");
    const auto packed =
        platform::run_program({.program = "/usr/bin/zip",
                               .arguments = {"-j", player.folder / "film.zip", player.folder / "film.mkv"}});
    ASSERT_EQ(packed.value().exit_code, 0);
    fs::resize_file(player.folder / "film.zip", fs::file_size(player.folder / "film.zip") / 2);
    const auto done = run(R"(
        mpv.init([["ao", "null"], ["keep-open", "yes"], ["idle", true],
                  ["demuxer-seekable-cache", "no"]], []);
        console.log(await play(here + "/film.zip"));
        for (const place of ["15", "1", "15", "2"]) {
            mpv.command("seek", [place, "absolute"]);
            await sleep(300);
        }
        console.log(mpv.getProperty("path", "string").endsWith("film.mkv"));
        ui.close();
    )");
    EXPECT_EQ(done.output, "true\ntrue\n") << done.errors;
}

TEST_F(OddFiles, ADvdEndsWithItsFilmAndCanBeSoughtInThen) {
    make_dvd(player.folder / "menu", "8");
    make_dvd(player.folder / "exit", "8", "exit;");  // which begins it anew
    const auto done = run(R"(
        mpv.init([["ao", "null"], ["keep-open", "yes"], ["idle", true]], []);
        const isOver = () => mpv.getProperty("eof-reached", "flag");
        const second = () => Math.round(mpv.getProperty("time-pos", "double"));
        for (const disc of ["menu", "exit"]) {
            await play(here + "/" + disc);
            mpv.command("seek", ["7", "absolute"]);
            await until(isOver);
            console.log(second());
            mpv.command("seek", ["3", "absolute"]);
            await until(() => !isOver());
            console.log(second());
            mpv.setProperty("pause", false);
            await until(isOver);
            console.log(second());
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, "8\n3\n8\n8\n3\n8\n") << done.errors;
}

TEST_F(OddFiles, AnInstalledCopyStartsWithAnotherUsersRuntimeFolder) {
    constexpr uid_t nobody = 65534;
    fs::create_directory(player.folder / "run/quorvane2");
    for (const char* folder : {"run/quorvane2", "run"}) {
        if (::chown((player.folder / folder).c_str(), nobody, nobody) != 0) GTEST_SKIP() << "needs root";
    }
    player.environment.push_back({"TMPDIR", player.folder.native()});
    player.install("ui.close()");
    const auto done = player.run();
    EXPECT_EQ(done.exit_code, 0) << done.errors;
}

// As with `sudo -E`.
TEST_F(OddFiles, RootLeavesNothingInAnotherUsersFolders) {
    const std::string interface = script_start + R"(
        localStorage.setItem("a", "setting");
        mpv.init([["ao", "null"], ["watch-later-directory", "~~/watch_later"]], []);
        let plays = false;
        mpv.on("event", ({ event }) => (plays ||= event === "playback-restart"));
        mpv.command("loadfile", mpv.takePendingFiles());
        await until(() => plays);
        mpv.command("write-watch-later-config", []);
        ui.close();
    )";
    make_film(player.folder / "film.mkv", "2");
    player.install(interface, "viewer/stick/current");
    player.write("viewer/stick/Update.exe", "");
    const std::string viewer = player.folder / "viewer";
    if (::chown(viewer.c_str(), 65534, 65534) != 0) GTEST_SKIP() << "needs root";
    for (const char* variable : {"HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "TMPDIR"})
        player.environment.push_back({variable, viewer});
    for (const char* variable : {"APPDATA", "LOCALAPPDATA"}) player.environment.push_back({variable, {}});
    player.environment.push_back({"QVUI_DATA_DIR", viewer + "/data"});
    for (const std::string copy : {"with a chosen folder", "installed", "portable"}) {
        if (copy == "installed") player.environment.push_back({"QVUI_DATA_DIR", {}});
        if (copy == "portable") player.write("viewer/stick/.portable", "");
        const fs::path own = player.folder / copy;  // in place of root's home
        fs::create_directory(own);
        const std::string script = R"(chown -R 65534 "$1"; mount --bind "$2" ~root; shift 2; exec "$@")";
        auto command = player.command(
            {"--mount", "/bin/sh", "-ec", script, "sh", viewer, own, player.program, "film.mkv"});
        command.program = "/usr/bin/unshare";
        const auto done = platform::run_program(command).value();
        EXPECT_EQ(done.exit_code, 0) << done.errors;
        EXPECT_EQ(shell("find " + viewer + " -user root"), "") << copy;
        const fs::path data = own / ".local/share/app.quorvane2";
        EXPECT_EQ(platform::readable_entries(data / "mpv-home/watch_later").size(), 1) << copy;
        EXPECT_THAT(platform::read_file(data / "updater.log").value_or(""),
                    testing::HasSubstr("update not looked for: a copy of another user, started by root"));
    }
}

}  // namespace
}  // namespace qv::test
