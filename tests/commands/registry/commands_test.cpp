#include "src/commands/registry/commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "net/runtime.h"
#include "tests/support/interface.h"

namespace qv::commands {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(Commands, OneWithoutWorkIsAMistakeAndIsNotOffered) {
    Commands commands;
    commands.implement("mpv", "destroy", [] {});
    commands.implement("mpv", "destory", [] {});
    const auto complete = commands.check_complete();
    ASSERT_FALSE(complete);
    EXPECT_THAT(complete.error().message(),
                AllOf(StartsWith("mpv.destory is in no table; "), HasSubstr("; mpv.init has no work; "),
                      HasSubstr("; torrents.feedRead has no work"), Not(HasSubstr("mpv.destroy "))));

    Commands some;
    some.implement("mpv", "destroy", [] {});
    test::TestInterface interface(std::move(some).modules().value());
    EXPECT_EQ(interface.run("return [typeof native('mpv').destroy, typeof native('mpv').init]"),
              R"(["function","undefined"])");
}

TEST(Commands, PluginsAndTheInterfaceHaveTheirOwnModules) {
    Commands commands;
    commands.implement("plugins", "list", [](const host::Caller&) { return "the list"; });
    commands.implement("pluginapi", "secretGet",
                       [](const host::Caller& caller, std::string key) { return caller.plugin + " " + key; });
    commands.implement("mpv", "trashFile", [](std::string) {});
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
