#include "src/app/all_commands.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "src/cast/state/cast_state.h"
#include "src/catalog/commands/catalog_modules.h"
#include "src/media/services/media_services.h"

namespace qv::app {
namespace {

// Also prints what is left to do:  ctest --test-dir build/release -R AllCommands -V
TEST(AllCommands, FitTheirTables) {
    commands::Commands commands = all_commands(
        {}, windows::new_player_state({}, true, {}), std::make_shared<media::MediaServices>("/nonexistent"),
        std::make_shared<torrent::TorrentModuleState>(torrent::TorrentSettings()),
        std::make_shared<catalog::CatalogModules>(home::Services(), catalog::CatalogFolders()),
        std::make_shared<cast::CastState>("/nonexistent", nullptr));
    const auto unbuilt = commands.unbuilt();
    fmt::print("{} commands are not built yet: {}\n", unbuilt.size(), fmt::join(unbuilt, " "));
    const auto modules = std::move(commands).modules();
    EXPECT_TRUE(modules) << modules.error().message();
}

}  // namespace
}  // namespace qv::app
