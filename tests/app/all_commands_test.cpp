#include "src/app/all_commands.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace qv::app {
namespace {

// Also prints what is left to do:  ctest --test-dir build/release -R AllCommands -V
TEST(AllCommands, FitTheirTables) {
    commands::Commands commands = all_commands({}, Subsystems("/nonexistent", "/nonexistent", {}));
    const auto unbuilt = commands.unbuilt();
    fmt::print("{} commands are not built yet: {}\n", unbuilt.size(), fmt::join(unbuilt, " "));
    const auto modules = std::move(commands).modules();
    EXPECT_TRUE(modules) << modules.error().message();
}

}  // namespace
}  // namespace qv::app
