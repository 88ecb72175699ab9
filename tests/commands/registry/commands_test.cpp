#include "src/commands/registry/commands.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <map>

#include "net/runtime.h"
#include "tests/support/interface.h"

namespace qv::commands {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

const host::Command& find(const std::vector<host::Module>& modules, std::string_view module,
                          std::string_view command) {
    for (const host::Module& candidate : modules) {
        if (candidate.name() != module) continue;
        for (const host::Command& entry : candidate.commands()) {
            if (entry.name == command) return entry;
        }
    }
    throw std::runtime_error("no such command");
}

TEST(Commands, TablesHoldTheWholeContract) {
    const auto modules = Commands().modules();
    ASSERT_TRUE(modules) << modules.error().message();

    std::vector<std::string> totals;
    std::map<std::size_t, int> of_player;  // how many commands of "mpv" take so many arguments
    for (const host::Module& module : *modules) {
        EXPECT_TRUE(module.error());
        std::size_t promises = 0;
        std::size_t parameters = 0;
        for (const host::Command& command : module.commands()) {
            promises += command.kind == host::CommandKind::body ? 1 : 0;
            parameters += command.parameters.size();
            if (module.name() == "mpv") ++of_player[command.parameters.size()];
        }
        totals.push_back(fmt::format("{}: {} commands, {} by promise, {} parameters, {} events",
                                     module.name(), module.commands().size(), promises, parameters,
                                     module.events().size()));
    }
    EXPECT_THAT(totals, ElementsAre("mpv: 134 commands, 47 by promise, 121 parameters, 16 events",
                                    "cast: 45 commands, 6 by promise, 86 parameters, 2 events",
                                    "catalog: 17 commands, 0 by promise, 41 parameters, 1 events",
                                    "subtitles: 6 commands, 1 by promise, 15 parameters, 1 events",
                                    "ytdlp: 3 commands, 1 by promise, 2 parameters, 2 events",
                                    "importv1: 4 commands, 4 by promise, 6 parameters, 0 events",
                                    "plugins: 28 commands, 22 by promise, 62 parameters, 1 events",
                                    "pluginapi: 7 commands, 7 by promise, 12 parameters, 0 events",
                                    "torrents: 27 commands, 0 by promise, 65 parameters, 1 events"));
    EXPECT_EQ(of_player, (std::map<std::size_t, int>{
                             {0, 69}, {1, 38}, {2, 16}, {3, 3}, {4, 3}, {5, 3}, {7, 1}, {8, 1}}));

    EXPECT_THAT(find(*modules, "mpv", "miniMorph").parameters,
                ElementsAre("x", "y", "w", "h", "corner", "pad", "ms", "grow"));
    EXPECT_THAT(find(*modules, "mpv", "pictureCovered").parameters,
                ElementsAre("on", "_glow", "_strength", "ground"));
}

TEST(Commands, WhatIsNotBuiltFailsAndSaysSo) {
    test::TestInterface interface(Commands().modules().value());
    EXPECT_EQ(interface.run("return native('mpv').init({}, [])"), R"("Error: not built yet")");
    EXPECT_EQ(interface.run("return native('catalog').catalogReady(1, '')"), R"("Error: not built yet")");
    EXPECT_EQ(interface.run("return native('mpv').openDialog().catch((error) => error.message)"),
              R"("not built yet")");
}

TEST(Commands, PluginsAndTheInterfaceHaveTheirOwnModules) {
    Commands commands;
    commands.implement("plugins", "list", [](const host::Caller&) { return "the list"; });
    commands.implement("pluginapi", "secretGet",
                       [](const host::Caller& caller, std::string key) { return caller.plugin + " " + key; });
    std::promise<std::string> heard;
    commands.implement("pluginapi", "secretSet",
                       [&](const host::Caller&, std::string, std::string value) { heard.set_value(value); });
    test::TestInterface interface(std::move(commands).modules().value());
    EXPECT_EQ(interface.run("return native('plugins').list()"), R"("the list")");
    EXPECT_EQ(interface.run("return native('pluginapi').secretGet()"),
              R"("Error: native:pluginapi is for plugins")");

    interface.run_plugin(R"(
        (async () => {
            const api = native("pluginapi");
            const answers = [await api.secretGet("key")];
            for (const module of ["plugins", "mpv"]) {
                try {
                    native(module)[module === "mpv" ? "trashFile" : "list"]();
                } catch (error) {
                    answers.push(error.message);
                }
            }
            api.secretSet("answers", answers.join("; "));
        })();
    )",
                         "demo#0123");
    EXPECT_EQ(heard.get_future().get(),
              "demo#0123 key; native:plugins is the player's own; native:mpv is the player's own");
}

net::Task<Result<std::string>> find_folder(std::string infoHash) {
    co_await net::yield_now();
    if (infoHash == "unknown") co_return fail("no such torrent");
    if (infoHash == "broken") throw std::runtime_error("a \"bad\" index");
    co_return "/films/" + infoHash;
}

TEST(Commands, RequestsAreAnsweredOnceWhateverHappens) {
    Commands commands;
    commands.implement("torrents", "torrentFolder", find_folder);
    commands.implement("torrents", "torrentClearCache", []() -> net::Task<> { co_return; });
    test::TestInterface interface(std::move(commands).modules().value());
    const auto ask = [&](const std::string& call) {
        return interface.run(
            "const torrents = native('torrents'); let given;"
            "const done = new Promise((resolve) => torrents.on('done', resolve));"
            "given = torrents." +
            call + "; return [given, await done];");
    };
    EXPECT_EQ(ask("torrentFolder(7, 'abc')"), R"([null,{"id":7,"ok":true,"value":"/films/abc"}])");
    EXPECT_EQ(ask("torrentFolder(-0.5, 'unknown')"),
              R"([null,{"id":-0.5,"ok":false,"error":"no such torrent"}])");
    EXPECT_EQ(ask("torrentClearCache(NaN)"), R"([null,{"id":null,"ok":true,"value":null}])");
    EXPECT_THAT(ask("torrentFolder(8, 'broken')"),
                AllOf(StartsWith(R"([null,{"id":8,"ok":false,"error":"internal error: task )"),
                      EndsWith(R"( panicked with message \"a \\\"bad\\\" index\""}])")));
    EXPECT_EQ(ask("torrentFolder(9)"),
              R"("Error: native:torrents.torrentFolder: argument 2: invalid type: null, expected a string")");
}

TEST(Commands, MistakesAreAllReported) {
    Commands commands;
    commands.implement("mpv", "command", [](std::string, Json) {});
    commands.implement("mpv", "comand", [] {});
    commands.implement("cast", "command", [] {});
    commands.implement("mpv", "zoomPan", [](double, double) {});
    commands.implement("mpv", "command", [](std::string, Json) {});
    commands.implement("mpv", "destroy", []() -> net::Task<> { co_return; });
    commands.implement("torrents", "torrentDir", [](double) {});
    const auto modules = std::move(commands).modules();
    ASSERT_FALSE(modules);
    EXPECT_EQ(modules.error().message(),
              "mpv.comand is in no table; cast.command is in no table; "
              "mpv.zoomPan has 3 parameters and is implemented with 2; mpv.command is implemented twice; "
              "mpv.destroy answers at once or by promise and is implemented with a Task; "
              "torrents.torrentDir answers by event and is implemented without a Task");
}

}  // namespace
}  // namespace qv::commands
