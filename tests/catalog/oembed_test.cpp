#include "tests/catalog/catalog_fixture.h"

namespace qv::test {
namespace {

using LinkTitles = CatalogFixture;

TEST_F(LinkTitles, AreAskedOfTheTwoProvidersAlone) {
    services.youtube_domain = "tube.test";
    services.youtube_short_host = "tu.test";
    services.vimeo_domain = "vim.test";
    services.youtube_origin = services.vimeo_origin = secure.url();
    secure.answer("/oembed", http_answer(200, R"({"title": " Tube "})"));
    secure.answer("/api/oembed.json", http_answer(200, R"({"title": "Vim"})"));

    EXPECT_EQ(ask("oembedTitle", "'https://WWW.Tube.test/watch?v=1'"), R"("Tube")");
    EXPECT_THAT(
        secure.requests(),
        testing::ElementsAre(testing::AllOf(
            testing::StartsWith("GET /oembed?url=https%3A%2F%2FWWW.Tube.test%2Fwatch%3Fv%3D1&format=json "),
            testing::HasSubstr("User-Agent: Quorvane\r\n"))));
    for (const char* link :
         {"'https://x.tube.test/'", "'https://tube.test.evil.test/'", "'ftp://tu.test/'", "'x'"}) {
        EXPECT_EQ(ask("oembedTitle", link), "null");
    }
    EXPECT_EQ(secure.requests(), Texts());
    EXPECT_EQ(ask("oembedTitle", "'http://player.vim.test/1'"), R"("Vim")");
    for (const auto& answer :
         {http_answer(404, R"({"title": "T"})"), http_answer(200, R"({"title": " "})")}) {
        secure.answer("/oembed", answer);
        EXPECT_EQ(ask("oembedTitle", "'https://tu.test/1'"), "null");
    }
}

}  // namespace
}  // namespace qv::test
