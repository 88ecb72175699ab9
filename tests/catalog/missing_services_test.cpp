// A build without a service sends nothing for it, and answers at once.
#include "tests/catalog/catalog_fixture.h"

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

}  // namespace
}  // namespace qv::test
