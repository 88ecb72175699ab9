// The real program in a folder of its own, run as its viewer runs it. Which fixture for what:
//
//     Player           start and exit, the command line, an interface that is missing or damaged
//     ScriptedPlayer   a script of the test's own calls commands and prints the answers (scripted_player.h)
//     Playback         films play: in a script, or in the player's own interface while the test asks mpv
//                      (playback_fixture.h)
//     DesktopPlayer    one film plays, and the window is moved, sized and hidden under a window manager
//                      (desktop_player.h)
//
// The first of them:
//
//     Player player;
//     player.install("ui.close()");                 // puts this interface beside the program
//     auto done = player.run({"film.mkv"});         // waits for its end
//     EXPECT_EQ(done.exit_code, 0) << done.errors;
//     EXPECT_EQ(player.text_of("data/quorvane.log"), …);
#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {

class Player {
public:
    Player() {
        for (const char* own : {"home", "run"}) std::filesystem::create_directory(folder / own);
        program = platform::program_path().value().parent_path() / "quorvane2";
        environment = {{"QVUI_DATA_DIR", (folder / "data").native()},
                       {"APPDATA", (folder / "roaming").native()},
                       {"LOCALAPPDATA", (folder / "local").native()},
                       {"HOME", (folder / "home").native()},
                       {"XDG_CACHE_HOME", (folder / ".cache").native()},
                       {"XDG_DATA_HOME", (folder / ".local/share").native()},
                       {"XDG_CONFIG_HOME", (folder / ".config").native()},
                       {"XDG_RUNTIME_DIR", (folder / "run").native()}};
    }

    // Makes it an installed copy: the program and an interface side by side. `name` is a folder's name.
    void install(const std::string& interface, const std::string& name = "program") {
        std::filesystem::create_directories(folder / name);
        std::filesystem::copy_file(program, folder / name / "quorvane2");
        program = folder / name / "quorvane2";
        write(name + "/interface.js", interface);
    }

    void write(const std::string& path, const std::string& text) const {
        std::filesystem::create_directories((folder / path).parent_path());
        std::ofstream(folder / path, std::ios::binary) << text;
    }
    std::string text_of(const std::string& path) const {
        std::ifstream file(folder / path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    bool has(const std::string& path) const { return std::filesystem::exists(folder / path); }

    // How to start it. Change what a test is about and pass it to run_program or start_program.
    platform::Command command(std::vector<std::string> arguments = {}) const {
        platform::Command command{.program = program, .arguments = std::move(arguments), .folder = folder};
        command.environment = environment;
        return command;
    }
    platform::Finished run(std::vector<std::string> arguments = {}) const {
        auto done = platform::run_program(command(std::move(arguments)));
        if (!done) throw std::runtime_error(done.error().message());
        return *std::move(done);
    }
    // Started without standard output and standard error, as a desktop may do it. Returns the exit code.
    int run_unseen(std::vector<std::string> arguments = {}) const {
        auto command = this->command({"-c", R"(exec "$0" "$@" >&- 2>&-)", program.native()});
        command.program = "/bin/sh";
        command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
        return platform::run_program(command).value().exit_code;
    }

    const TemporaryFolder home;  // everything it may touch lies in here
    const std::filesystem::path& folder = home.path();
    std::filesystem::path program;  // the development build until install()
    std::vector<platform::EnvironmentChange> environment;
};

}  // namespace qv::test
