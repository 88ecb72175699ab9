// A fixture: the real program on a virtual display, with a script of the test's own as its interface.
//
//     using Dialogs = ScriptedPlayer;
//     TEST_F(Dialogs, …) { EXPECT_EQ(run("console.log(mpv.isGuest()); ui.close()").output, "false\n"); }
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "tests/app/player.h"
#include "tests/app/script_start.h"
#include "tests/support/temporary_variable.h"
#include "tests/support/virtual_display.h"

namespace qv::test {

struct ScriptedPlayer : testing::Test {
    // Behind the script_start, the script finds the test's folder as `here`, and `play(source)`, which
    // resolves to whether the running core could open it.
    platform::Command command(const std::string& script, std::vector<std::string> arguments = {}) {
        const std::string file = "interface-" + std::to_string(++scripts_) + ".js";
        player.write(file, script_start + "const here = '" + player.folder.native() + R"(';
            const play = (source) => new Promise((done) => {
                mpv.on("event", ({ event, reason }) => {
                    if (event === "playback-restart" || reason === "error") done(reason !== "error");
                });
                mpv.command("loadfile", [source]);
            });
        )" + script);
        auto command = player.command(std::move(arguments));
        command.environment.push_back({"QVUI_PAYLOAD", (player.folder / file).native()});
        return command;
    }
    // A fault in the script fails the test: at its start by the exit code, an `until` in vain by its message,
    // and any other since the window never closes.
    platform::Finished run(const std::string& script, std::vector<std::string> arguments = {},
                           int exit_code = 0) {
        auto done = platform::run_program(command(script, std::move(arguments))).value();
        EXPECT_EQ(done.exit_code, exit_code) << done.errors;
        EXPECT_FALSE(done.errors.contains("in vain: ")) << done.errors;
        return done;
    }
    // Its standard output is a pipe.
    static platform::Started start(platform::Command command) {
        command.output = platform::Stream::pipe;
        return platform::start_program(command).value();
    }

    VirtualDisplay display;
    Player player;
    TemporaryVariable session{"XDG_RUNTIME_DIR", (player.folder / "run").native()};

private:
    int scripts_ = 0;
};

}  // namespace qv::test
