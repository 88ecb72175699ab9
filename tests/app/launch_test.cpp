// The whole program with its window: what it is started with arrives at the interface, and what the interface
// keeps outlives every end.
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <array>
#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/numbers.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/silent_disk.h"
#include "tests/support/virtual_display.h"

namespace qv::test {
namespace {

TEST(Launch, InterfaceLearnsWhatThePlayerWasStartedWith) {
    VirtualDisplay display;
    Player player;
    player.write("film.mkv", "");
    player.write("my film.mkv", "");
    player.install(R"(
        const mpv = native("mpv");
        const told = [mpv.startedWithFile(), mpv.takePendingFiles(), mpv.takeFullscreenRequest(), mpv.hidden()];
        console.log(JSON.stringify(told));
        ui.close();
    )");
    const std::string folder = player.folder.native();
    std::filesystem::create_directories(player.folder / "store/deep");
    std::filesystem::create_symlink("store/deep", player.folder / "films");
    std::filesystem::create_symlink("../../film.mkv", player.folder / "store/deep/link.mkv");
    const auto done =
        player.run({"--fullscreen", "film.mkv", "file://" + folder + "/my%20film.mkv",
                    "https://example.org/film", "missing.mkv", "films/link.mkv", "films/../x.mkv", "-x"});
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    const auto quoted = [&](const char* name) { return "\"" + folder + "/" + name + "\","; };
    EXPECT_EQ(done.output, "[true,[" + quoted("film.mkv") + quoted("my film.mkv") +
                               "\"https://example.org/film\"," + quoted("missing.mkv") + quoted("film.mkv") +
                               "\"" + folder + "/store/x.mkv\"],true,false]\n");
    // The window's title says which version an installed copy is.
    EXPECT_THAT(player.text_of("data/updater.log"), testing::HasSubstr(" title Quorvane 2 (not installed: "));
}

// A film is known by where it lies, and its place with it.
TEST(Launch, InterfaceLearnsWhereManyFilmsLieBehindALinkToASilentDisk) {
    RUN_IN_OWN_NETWORK();
    VirtualDisplay display;
    Player player;
    player.install("console.log(...native('mpv').takePendingFiles()); ui.close();");
    std::filesystem::create_directories(player.folder / "share/films");
    std::filesystem::create_directory_symlink("share/films", player.folder / "link");
    std::vector<std::string> films;
    std::string expected;
    for (int i = 0; i < 40; ++i) {
        films.push_back(fmt::format("link/{}.mkv", i));
        expected += fmt::format("{}/share/films/{}.mkv{}", player.folder.native(), i, i < 39 ? " " : "\n");
    }
    SilentDisk disk(player.folder / "share", player.folder / "link");
    disk.fall_silent();
    EXPECT_EQ(player.run(films).output, expected);
}

TEST(Launch, InterfaceCanRestartThePlayer) {
    VirtualDisplay display;
    Player player;
    player.install(R"(
        const runs = Number(localStorage.getItem("runs")) + 1;
        localStorage.setItem("runs", String(runs));
        console.log("run " + runs);
        if (runs === 1) native("mpv").restart();
        else ui.close();
    )");
    EXPECT_EQ(player.run_unseen(), 0);
    const auto log = [&] { return player.text_of("data/quorvane.log"); };
    EXPECT_TRUE(eventually([&] {
        const std::string text = log();
        return text.contains("run 2\n") && text.contains("[quorvane] exit clean=true");
    })) << log();
    EXPECT_THAT(player.text_of("data/quorvane.prev.log"), testing::HasSubstr("run 1\n"));
}

// Two displays of one session, such as a console and a VNC server.
TEST(Launch, AFilmOpensOnTheDisplayOfItsViewer) {
    const VirtualDisplay remote;
    const std::string remote_name = std::getenv("DISPLAY");
    const VirtualDisplay console;
    const std::string console_name = std::getenv("DISPLAY");
    const auto close = [](const std::string& display, const std::string& window) {
        std::optional<pid_t> process;
        ASSERT_TRUE(eventually([&] {  // the search fails when another window closes meanwhile
            const auto found =
                platform::run_program({.program = "/usr/bin/xdotool",
                                       .arguments = {"search", "--sync", "--name", window, "getwindowpid"},
                                       .environment = {{"DISPLAY", display}}})
                    .value();
            process = parse_number<pid_t>(found.output.substr(0, found.output.find('\n')));
            return process.has_value();
        }));
        ::kill(*process, SIGTERM);
    };
    for (const bool console_ends_first : {true, false}) {
        Player player;
        player.install(R"(
            const mpv = native("mpv");
            const films = mpv.takePendingFiles();
            const name = (mpv.isGuest() ? "further" : "first") + films.length;
            mpv.on("open", ({ sources }) => console.log("took", ...sources));
            ui.title(name);
            if (name === "first0") localStorage.setItem("seen", '{"first":1}');
            if (name === "further1") {
                const changes = [{ k: "seen", e: { further: 1 } }];
                await mpv.saveGuestChanges(JSON.stringify({ n: 1, changes }));
                await mpv.openWindow([]);
            }
            console.log(name, ...films);
        )");
        const auto start = [&](const std::string& display, std::vector<std::string> sources) {
            auto command = player.command(std::move(sources));
            command.environment.push_back({"DISPLAY", display});
            command.output = command.errors = platform::Stream::pipe;  // else a further window logs elsewhere
            return platform::start_program(command).value();
        };
        auto first = start(console_name, {});
        ASSERT_EQ(first.output.next_line(), "first0");
        for (const std::string& same : {console_name + ".0", "unix" + console_name, std::string(":9999")}) {
            EXPECT_EQ(start(same, {"magnet:" + same}).process.wait(), 0);
            EXPECT_EQ(first.output.next_line(), "took magnet:" + same);
        }
        auto further = start(remote_name, {"magnet:far"});
        EXPECT_THAT((std::array{further.output.next_line(), further.output.next_line()}),
                    testing::UnorderedElementsAre("further1 magnet:far", "further0"));
        const auto end_first = [&] {
            close(console_name, "first0");
            EXPECT_EQ(first.process.wait(), 0);
        };
        if (console_ends_first) end_first();
        close(remote_name, "further0");
        close(remote_name, "further1");
        EXPECT_EQ(further.output.next_line(), std::nullopt);  // both have ended
        if (!console_ends_first) end_first();
        EXPECT_THAT(player.text_of("data/localStorage.json"),
                    testing::HasSubstr(R"(["seen","{\"first\":1,\"further\":1}"])"));
    }
}

TEST(Launch, AFrozenPlayerLeavesAFilmToAFurtherWindow) {
    VirtualDisplay display;
    Player player;
    player.install(R"(
        const mpv = native("mpv");
        console.log(mpv.isGuest(), JSON.stringify(mpv.takePendingFiles()));
        if (mpv.isGuest()) ui.close();
    )");
    auto command = player.command();
    command.output = command.errors = platform::Stream::pipe;  // a further window logs elsewhere without them
    auto first = platform::start_program(command).value();
    ASSERT_EQ(first.output.next_line(), "false []");
    ::kill(static_cast<pid_t>(first.process.id()), SIGSTOP);
    command.arguments = {"https://example.org/film"};
    auto second = platform::start_program(command).value();
    EXPECT_EQ(second.output.next_line(), R"(true ["https://example.org/film"])");
    ::kill(static_cast<pid_t>(first.process.id()), SIGCONT);
    ::kill(static_cast<pid_t>(first.process.id()), SIGTERM);
    EXPECT_EQ(first.process.wait(), 0);
    EXPECT_EQ(first.output.next_line(), std::nullopt);  // it opened nothing when it woke
}

TEST(Launch, AFilmOutlivesAPlayerThatIsClosedWhileItStandsStill) {
    VirtualDisplay display;
    Player player;
    player.install(R"(
        const mpv = native("mpv");
        const films = mpv.takePendingFiles();
        mpv.on("open", () => console.log("taken"));
        console.log("began with", JSON.stringify(films));
        if (films.length > 0) ui.close();
    )");
    auto command = player.command();
    command.output = platform::Stream::pipe;
    auto first = platform::start_program(command).value();
    ASSERT_EQ(first.output.next_line(), "began with []");
    command.arguments = {"https://example.org/film"};
    auto second = platform::start_program(command).value();
    ASSERT_EQ(first.output.next_line(), "taken");
    ::kill(static_cast<pid_t>(first.process.id()), SIGSTOP);
    ::kill(static_cast<pid_t>(first.process.id()), SIGTERM);
    std::this_thread::sleep_for(std::chrono::milliseconds(550));
    ::kill(static_cast<pid_t>(first.process.id()), SIGCONT);
    EXPECT_EQ(second.output.next_line(), R"(began with ["https://example.org/film"])");
}

TEST(Launch, NothingIsLostWhenThePlayerHasToEnd) {
    struct Case {
        bool asked;  // by the system; else the display goes away
        int exit_code;
        const char* told;
    };
    for (const Case& c : {Case{true, 0, "[quorvane] asked to end: Terminated\n"},
                          Case{false, 1, "the interface had to end: the display is gone\n"}}) {
        VirtualDisplay display;
        Player player;
        player.install("ui.on('close', () => localStorage.setItem('last', 'words')); console.log('ready');");
        auto command = player.command();
        command.environment.push_back({"DISPLAY", std::getenv("DISPLAY")});  // each round has another one
        command.output = command.errors = platform::Stream::pipe;
        auto started = platform::start_program(command).value();
        EXPECT_EQ(started.output.next_line(), "ready");
        if (c.asked) {
            ::kill(static_cast<pid_t>(started.process.id()), SIGTERM);
        } else {
            display.stop();
        }
        std::string errors;
        while (auto line = started.errors.next_line()) errors += *line + "\n";
        EXPECT_THAT(errors, testing::HasSubstr(c.told));
        EXPECT_EQ(started.process.wait(), c.exit_code);
        EXPECT_THAT(player.text_of("data/localStorage.json"), testing::HasSubstr(R"(["last","words"])"));
    }
}

TEST(Launch, AFullDiskCostsOnlyWhatIsNew) {
    VirtualDisplay display;
    Player player;
    player.install("localStorage.setItem('text', 'x'.repeat(5000)); ui.close();");
    const std::string kept = R"({"format":"quorvane-2/storage","version":1,"entries":[["old","1"]]})";
    player.write("data/localStorage.json", kept);
    auto command = player.command({"-c", R"(ulimit -f 1; exec "$0")", player.program.native()});
    command.program = "/bin/sh";
    const auto done = platform::run_program(command).value();
    EXPECT_EQ(done.exit_code, 1);  // what is new was lost
    EXPECT_THAT(done.errors, testing::HasSubstr("localStorage.json cannot be saved: File too large"));
    EXPECT_EQ(player.text_of("data/localStorage.json"), kept);
}

}  // namespace
}  // namespace qv::test
