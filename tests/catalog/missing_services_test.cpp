// A build without a service sends nothing for it, and answers at once.
#include "src/update/commands/update_commands.h"
#include "src/update/state/updates.h"
#include "tests/catalog/catalog_fixture.h"
#include "tests/support/interface.h"

namespace qv::test {
namespace {

using MissingServices = CatalogFixture;

TEST_F(MissingServices, AreAnsweredWithoutARequest) {
    services.subtitles_base = secure.url("/api/v1");  // public, so every build has it
    const std::string empty_view = R"({"serial":0,"base":"","entries":[],"devOrigin":null,"refused":false})";
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"catalogTrending", "'', 'en'", error("no_proxy")},
        {"catalogReady", "''", "false"},
        {"oembedTitle", "'https://youtu.be/x'", "null"},
        {"ytdlpInstall", "", error("this build has no address for yt-dlp")},
        {"subsLogin", "'ann', 'secret', true", error("no_api_key")},
        {"subsSearch", "{ text: 'Dune' }", error("no_api_key")},
        {"subsDownload", "1, here + '/film.mkv', 'en'", error("no_api_key")},
        {"subsLogout", "", "null"},
        {"announceCached", "'2.0.0'", empty_view},
        {"announceFetch", "'2.0.0'", empty_view},
        {"announceMedia", "secure + '/a.png', ''", error("host not allowed")},
        {"feedbackSend", "'{}'", error("this build has no feedback address")},
    };
    for (const auto& [command, arguments, answer] : cases)
        EXPECT_EQ(ask(command, arguments), answer) << command;
    EXPECT_EQ(secure.requests(), Texts());
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(MissingServices, LeaveTheUpdatesOfAnInstalledCopyIdle) {
    services.site_origin = secure.url();
    update::UpdateSettings settings{.services = services,
                                    .log = [](std::string_view line) { ADD_FAILURE() << line; },
                                    .installed_layout_present = [] { return true; }};
    commands::Commands commands;
    add_update_commands(commands, std::make_shared<update::Updates>(settings));
    TestInterface interface(std::move(commands).modules().value());
    const std::string idle =
        R"({"phase":"idle","version":null,"notes":null,"percent":null,"error":null,"portable":false,"blocked":null})";
    const std::pair<std::string, std::string> cases[] = {
        {"updateCheck", idle},
        {"updateDownload", idle},
        {"updateState", idle},
        {"updateApply", R"("Error: nothing downloaded to apply")"},
        {"updateInstalledNotes", R"({"version":null,"notes":null,"restarted":false})"},
    };
    for (const auto& [command, answer] : cases)
        EXPECT_EQ(interface.run("return native('mpv')." + command + "()"), answer) << command;
    EXPECT_EQ(secure.requests(), Texts());
}

}  // namespace
}  // namespace qv::test
