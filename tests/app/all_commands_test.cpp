#include "src/app/all_commands.h"

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

namespace qv::app {
namespace {

using testing::ElementsAre;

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

TEST(AllCommands, HaveTheirWorkAndNoneIsLost) {
    const auto modules = all_commands({}, Subsystems("/nonexistent", "/nonexistent", {}));
    ASSERT_TRUE(modules) << modules.error().message();

    // Interfaces rely on all that is there: these numbers grow with each addition, and never shrink. Their
    // names are compared with interface/reference/ (tests/commands/registry/reference_test.cpp); this notices
    // what has been deleted there as well.
    std::vector<std::string> totals;
    std::map<std::size_t, int> of_player;  // how many commands of "mpv" take so many arguments
    for (const host::Module& module : *modules) {
        EXPECT_TRUE(module.error());
        std::size_t promises = 0;
        std::size_t parameters = 0;
        for (const host::Command& command : module.commands()) {
            promises += command.kind == host::CommandKind::by_promise ? 1 : 0;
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
                                    "torrents: 27 commands, 0 by promise, 65 parameters, 1 events"))
        << "After an addition, write the new totals here; else something is lost that interfaces use.";
    EXPECT_EQ(of_player,
              (std::map<std::size_t, int>{{0, 69}, {1, 38}, {2, 16}, {3, 3}, {4, 3}, {5, 3}, {7, 1}, {8, 1}}))
        << "Likewise: {arguments, commands of \"mpv\" that take so many}";

    EXPECT_THAT(find(*modules, "mpv", "miniMorph").parameters,
                ElementsAre("x", "y", "w", "h", "corner", "pad", "ms", "grow"));
    EXPECT_THAT(find(*modules, "mpv", "pictureCovered").parameters,
                ElementsAre("on", "_glow", "_strength", "ground"));
}

}  // namespace
}  // namespace qv::app
