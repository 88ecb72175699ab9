#include "src/commands/player/log_commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <utility>

#include "base/digest.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "src/commands/player/log_privacy.h"
#include "src/commands/player/playback_commands.h"
#include "src/commands/player/player_commands.h"
#include "src/home/logs/log_redirection.h"
#include "src/home/logs/mpv_log.h"
#include "src/media/private_media.h"
#include "tests/support/film.h"
#include "tests/support/interface.h"
#include "tests/support/no_window.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::commands {
namespace {

namespace fs = std::filesystem;

std::vector<host::Module> logs() {
    Commands commands;
    add_log_commands(commands);
    return std::move(commands).modules().value();
}

TEST(LogCommands, VerboseLoggingRemembersSinceWhen) {
    test::TestInterface interface(logs());
    EXPECT_EQ(interface.run("return native('mpv').debugLogState()"),
              R"({"verbose":false,"since":null,"from_env":false})");
    EXPECT_EQ(interface.run(R"(
        const before = Date.now();
        const { verbose, since } = native("mpv").debugLogSet(true);
        while (Date.now() === since);
        const again = native("mpv").debugLogSet(true);
        return [verbose, since >= before, since <= Date.now(), again.since === since];
    )"),
              "[true,true,true,true]");
    EXPECT_TRUE(platform::debug_log_enabled());
    EXPECT_EQ(interface.run("return native('mpv').debugLogSet(false)"),
              R"({"verbose":false,"since":null,"from_env":false})");
    EXPECT_FALSE(platform::debug_log_enabled());
    EXPECT_EQ(interface.run("return native('mpv').debugLogSet()"),
              R"("Error: native:mpv.debugLogSet: argument 1: invalid type: null, expected a boolean")");
}

class LogCommandsInAFolder : public testing::Test {
protected:
    static void write(const fs::path& file, const std::string& text) {
        ASSERT_TRUE(platform::create_folders(file.parent_path()));
        ASSERT_TRUE(platform::replace_file(file, text));
    }
    static std::string in_quotes(const fs::path& path) { return "\"" + path.native() + "\""; }

    test::TemporaryFolder home;
    test::TemporaryVariable data{"QVUI_DATA_DIR", home.path().native()};
    fs::path folder = home / "cache/logs";
};

TEST_F(LogCommandsInAFolder, ShowTheEndOfMpvsLog) {
    test::TestInterface interface(logs());
    const std::string tail = "return native('mpv').diagMpvTail()";
    home::note_mpv_log(std::nullopt);
    EXPECT_EQ(interface.run(tail), "null");
    EXPECT_EQ(interface.run("return native('mpv').diagLogFile()"), "null");

    const fs::path log = folder / "mpv.log";
    EXPECT_EQ(interface.run("return native('mpv').mpvLogPath()"), in_quotes(log));
    home::note_mpv_log(log.native());
    EXPECT_EQ(interface.run(tail), "null");
    write(log, "https://one\ntwo\n");
    EXPECT_EQ(interface.run("return native('mpv').mpvLogPath()"), in_quotes(log));
    EXPECT_EQ(interface.run("return native('mpv').diagLogFile()"), in_quotes(log));
    EXPECT_EQ(interface.run(tail),
              R"({"source":"player","tail":"https://one\ntwo\n","total":16,"shown":16})");
    // The log itself keeps them, or a film that is hidden later would not be found there.
    write(log,
          "'ftp://ann:word@one/a@b?key=1' http://two/a@b?c http://tv/live/ann/word/12.ts http://a/b/c/1a\n");
    EXPECT_THAT(interface.run(tail),
                testing::HasSubstr(R"("'ftp://********@one/a@b?*****' http://two/a@b?* )"
                                   R"(http://tv/*************/12.ts http://a/b/c/1a\n")"));
    write(log, "https://one\ntwo\n");
    write(folder / "mpv.private-from", "0");
    EXPECT_EQ(interface.run(tail),
              R"({"source":"player","tail":"***********\ntwo\n","total":16,"shown":16})");

    write(log, std::string(299, 'a') + "\n" + std::string(300 * 1024 - 301, 'b') + "\n");
    const std::string sizes =
        "const { total, shown } = await native('mpv').diagMpvTail(); return [total, shown]";
    EXPECT_EQ(interface.run(sizes), "[307200,0]");  // the only whole line is longer than what is shown
    platform::set_debug_log_enabled(true);
    EXPECT_EQ(interface.run(sizes), "[307200,307200]");
    platform::set_debug_log_enabled(false);
}

TEST_F(LogCommandsInAFolder, ReadTheViewersOwnLogUnlessAPluginsFilmMayBeInIt) {
    test::TestInterface interface(logs());
    const fs::path log = home / "own.log";
    write(log, "one\n");
    home::note_mpv_log(log.native());
    EXPECT_EQ(interface.run("return native('mpv').diagMpvTail()"),
              R"({"source":"mpv.conf","tail":"one\n","total":4,"shown":4})");
    write(folder / "mpv.private-from", "0");
    EXPECT_EQ(interface.run("return native('mpv').diagMpvTail()"),
              R"({"source":"mpv.conf","tail":"","total":0,"shown":0,)"
              R"("withheld":"a plugin's film was opened: a log of the viewer's own is not read"})");
}

TEST_F(LogCommandsInAFolder, ShowThePlayersOwnLog) {
    test::TestInterface interface(logs());
    const std::string tail = "return native('mpv').diagNativeTail()";
    if (test::played_part().empty()) {
        EXPECT_EQ(interface.run(tail),
                  R"({"lines":[],"dropped":0,)"
                  R"("capture":"not collected: stderr is a terminal or a pipe in this run"})");
        // Once more in a process whose output goes to the log, its complaints included.
        const auto finished = platform::run_program({.program = platform::program_path().value(),
                                                     .arguments = {"--gtest_filter=*.ShowThePlayersOwnLog"},
                                                     .environment = {{"QV_TEST_PART", "redirected"}}});
        EXPECT_EQ(finished.value().exit_code, 0);
        return;
    }
    home::redirect_log();
    const fs::path log = home / "quorvane.log";
    write(log, "one\r\n\ntwo");
    EXPECT_EQ(interface.run(tail), R"({"lines":["one","","two"],"dropped":0,"capture":"file quorvane.log"})");
    EXPECT_EQ(interface.run("return native('mpv').diagLogFile()"), in_quotes(log));
    fs::remove(log);
    EXPECT_EQ(interface.run(tail),
              R"({"lines":[],"dropped":0,"capture":"file quorvane.log could not be read"})");
}

// The real libmpv plays films; what it logs of the private one is in no answer and no file.
TEST_F(LogCommandsInAFolder, KeepSilentAboutPrivateFilms) {
    const fs::path open = home / "Open/Daylight.mkv";
    const fs::path secret = home / "Secret/Midnight.mkv";
    fs::create_directories(open.parent_path());
    fs::create_directories(secret.parent_path());
    test::make_film(open, "0.2");
    test::run_ffmpeg({"-i", open.native(), "-c", "copy", "-metadata", "title=Moonshine", secret.native()});
    write(home / "Secret/Midnight.srt", "1\n00:00:00,000 --> 00:00:01,000\nStarlight\n");

    // The viewer has begun it before he hid it.
    const std::string place = ascii_upper(hex(md5(secret.native())));
    write(home / "places" / place, "start=0.1\n???\n");

    test::NoWindow window;
    const auto player = windows::new_player_state(windows::libmpv_path(), false, {});
    player->threads = {};
    player->window = &window;
    home::set_privacy_rule(is_private_in_logs);
    Commands commands;
    add_log_commands(commands);
    add_player_commands(commands, {}, player);
    add_playback_commands(commands, player);
    test::TestInterface interface(std::move(commands).modules().value());
    const auto mentions = [](const std::string& text, const std::string& word) {
        return text.find(word) != text.npos;
    };
    const auto expect_silence = [&](const std::string& text) {
        for (const std::string& word :
             {std::string("Secret"), std::string("Midnight"), std::string("Moonshine"), place})
            EXPECT_FALSE(mentions(text, word)) << text;
    };

    EXPECT_EQ(interface.run(R"(
        globalThis.mpv = native("mpv");
        mpv.setPrivatePaths([)" +
                            in_quotes(secret.parent_path()) + R"(], false, [], false, "");
        mpv.init([["ao", "null"], ["log-file", await mpv.mpvLogPath()],
                  ["watch-later-directory", )" +
                            in_quotes(home / "places") + R"(]], []);
        globalThis.play = (file) => new Promise((done) => {
            const off = mpv.on("event", (e) => { if (e.event === "end-file") { off(); done(e.reason); } });
            mpv.command("loadfile", [file]);
        });
        return play()" + in_quotes(secret) +
                            ")"),
              R"("eof")");
    EXPECT_TRUE(fs::exists(folder / "mpv.private-film"));
    std::string shown = interface.run("return mpv.diagMpvTail()");
    EXPECT_TRUE(mentions(shown, "Opening****"));
    expect_silence(shown);
    EXPECT_EQ(interface.run("return mpv.diagLogFile()"), in_quotes(folder / "mpv.log"));
    expect_silence(platform::read_file(folder / "mpv.log").value());

    EXPECT_EQ(interface.run("return play(" + in_quotes(open) + ")"), R"("eof")");
    // A film stays private by whatever name it is opened.
    const fs::path detour = open.parent_path() / "../Secret/Midnight.mkv";
    for (const std::string& name : {secret.native(), "file://" + secret.native(), detour.native()}) {
        EXPECT_EQ(interface.run("return play(" + in_quotes(name) + ")"), R"("eof")");
    }
    shown = interface.run("return mpv.diagMpvTail()");
    EXPECT_TRUE(mentions(shown, "Daylight.mkv"));
    expect_silence(shown);
    interface.run("mpv.destroy()");
    expect_silence(platform::read_file(folder / "mpv.log").value());
    EXPECT_FALSE(fs::exists(folder / "mpv.private-film"));
    media::set_private_media({});
}

}  // namespace
}  // namespace qv::commands
