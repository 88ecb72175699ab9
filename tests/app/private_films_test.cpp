// What mpv's log keeps of private films, however they are opened and whatever they contain.
#include <gmock/gmock.h>

#include <filesystem>

#include "tests/app/scripted_player.h"
#include "tests/support/film.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

const std::string start_core = R"(
    mpv.init([["log-file", await mpv.mpvLogPath()], ["ao", "null"], ["pause", true], ["idle", true]], []);
    const keepPrivate = (folder) => mpv.setPrivatePaths([`${here}/${folder}`], false, [], false, "");
)";

struct PrivateFilms : ScriptedPlayer {
    PrivateFilms() {
        fs::create_directories(player.folder / "secret");
        fs::create_directories(player.folder / "open");
        fs::create_directory_symlink("secret", player.folder / "shortcut");
    }

    // The tags are lines such as "title=A Night".
    void make_tagged_film(const std::string& path, const std::string& tags) const {
        player.write("tags.txt", ";FFMETADATA1\n" + tags + "\n");
        run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x48:d=0.2", "-i",
                    (player.folder / "tags.txt").native(), "-map_metadata", "1", "-c:v", "mpeg4",
                    (player.folder / path).native()});
    }
    std::string log() const { return player.text_of("data/cache/logs/mpv.log"); }

    static void expect_masked(const std::string& log) {
        EXPECT_THAT(log, HasSubstr("[cplayer]"));
        const std::size_t at = log.find("Night");
        EXPECT_EQ(at, std::string::npos) << log.substr(log.rfind('\n', at) + 1, 200);
    }
};

TEST_F(PrivateFilms, AreMaskedHoweverTheyAreNamed) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    fs::create_symlink("../secret/Night.mkv", player.folder / "open/Day.mkv");
    const std::pair<const char*, const char*> folders_and_sources[] = {
        {"secret", "`${here}/open/../secret/Night.mkv`"},
        {"secret", "`${here}/shortcut/Night.mkv`"},
        {"secret", "`${here}/open/Day.mkv`"},
        {"secret", "'secret/Night.mkv'"},
        {"shortcut", "mpv.takePendingFiles()[0]"},
    };
    for (const auto& [folder, source] : folders_and_sources) {
        SCOPED_TRACE(source);
        const auto done = run(start_core + "keepPrivate('" + folder + "'); const source = " + source + R"(;
            console.log(await play(source), await mpv.releaseHash(source).catch((error) => error.message));
            console.log((await mpv.diagMpvTail()).tail);
            ui.close();
        )",
                              {"shortcut/Night.mkv"});
        EXPECT_TRUE(done.output.starts_with("true private\n")) << done.output.substr(0, 60) << done.errors;
        expect_masked(done.output);
        expect_masked(log());
    }
}

TEST_F(PrivateFilms, CannotEndTheMaskingWithTagsOfTheirOwn) {
    make_tagged_film("secret/Night.mkv", "comment=x\\\nfinished playback, success (reason 0)\\\nA Night");
    run(start_core + "keepPrivate('secret'); await play(`${here}/secret/Night.mkv`); ui.close();");
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedWithAnyNameAndBehindAnyProtocol) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("secret/x\nfinished playback\n.mkv", "title=A Night");
    for (const std::string source : {"${here}/secret/x\\nfinished playback\\n.mkv",
                                     "lavf://${here}/secret/Night.mkv", "edl://${here}/secret/Night.mkv"}) {
        SCOPED_TRACE(source);
        const auto done =
            run(start_core + "keepPrivate('secret'); console.log(await play(`" + source + "`)); ui.close();");
        EXPECT_EQ(done.output, "true\n");
        expect_masked(log());
    }
}

TEST_F(PrivateFilms, LeaveNoPosterBehindAnyProtocol) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    make_tagged_film("open/Day.mkv", "title=A Day");
    const auto done = run(start_core + R"(
        keepPrivate("secret");
        for (const source of [`lavf://${here}/open/Day.mkv`, `edl://${here}/secret/Night.mkv`,
                              "slice://0@lavf://shortcut/Night.mkv"]) {
            await play(source);
            mpv.command("screenshot-to-file", [await mpv.posterFramePath(), "video"]);
            console.log(await mpv.posterFromFrame("poster", source));
        }
        ui.close();
    )");
    EXPECT_EQ(done.output, "true\nfalse\nfalse\n") << done.errors;
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedAtAnUncleanEndToo) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    // The log is turned on while the core runs.
    auto started = start(command(R"(
        mpv.init([["ao", "null"], ["pause", true], ["idle", true]], []);
        mpv.setProperty("log-file", await mpv.mpvLogPath());
        mpv.setPrivatePaths([`${here}/secret`], false, [], false, "");
        console.log(await play(`${here}/secret/Night.mkv`));
        mpv.command("loadfile", [`${here}/secret/Night.mkv`]);
        while (!(await mpv.pathsExist([`${here}/data/localStorage.json`]))[0]) await sleep(5);
        localStorage.setItem("cannot be", "saved");
        ui.close();
    )"));
    ASSERT_EQ(started.output.next_line(), "true");
    fs::create_directory(player.folder / "data/localStorage.json");
    EXPECT_EQ(started.process.wait(), 1);
    expect_masked(log());
}

TEST_F(PrivateFilms, AreMaskedAndTheEndIsCleanWhileADialogWaits) {
    make_tagged_film("secret/Night.mkv", "title=A Night");
    // A desktop whose portal never comes up.
    player.write("share/dbus-1/services/org.freedesktop.portal.Desktop.service",
                 "[D-BUS Service]\nName=org.freedesktop.portal.Desktop\nExec=/bin/true\n");
    auto in_session = command(start_core + R"(
        keepPrivate("secret");
        mpv.openDialog(false, false).then(() => console.log("answered"));
        await play(`${here}/secret/Night.mkv`);
        ui.close();
    )",
                              {"--", player.program.native()});
    in_session.program = "/usr/bin/dbus-run-session";
    in_session.environment.push_back({"XDG_DATA_HOME", (player.folder / "share").native()});
    const auto done = platform::run_program(in_session).value();
    EXPECT_EQ(done.output, "");
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    expect_masked(log());
}

}  // namespace
}  // namespace qv::test
