// Announcements and feedback in the real program, built with a maker's addresses.
#include <gmock/gmock.h>

#include "base/digest.h"
#include "tests/app/scripted_player.h"
#include "tests/support/announcer.h"
#include "tests/support/network_namespace.h"

namespace qv::test {
namespace {

using testing::HasSubstr;
using AnnouncementsInThePlayer = ScriptedPlayer;

constexpr const char* prelude = R"(
    const catalog = native("catalog");
    let answer;
    catalog.on("done", ({ value, error }) => answer(value ?? error));
    const ask = (command, ...values) => new Promise((done) => { answer = done; catalog[command](1, ...values); });
)";

TEST_F(AnnouncementsInThePlayer, AreFetchedWithTheirPicturesAndKeptAndFeedbackIsSent) {
    RUN_IN_OWN_NETWORK();
    StandInService server(Scheme::https, "DNS:*.maker.test");
    const Announcer maker;
    player.program.replace_filename("quorvane2_of_a_maker");
    player.environment.push_back({"MAKER_ANNOUNCE_KEY", maker.public_key()});
    for (const auto& change : server.environment(player.folder / "trusted.pem")) {
        player.environment.push_back(change);
    }

    std::string pictures;
    for (const char* name : {"good", "changed", "moved", "gone", "endless", "//other.test/good"}) {
        pictures += fmt::format(R"({}{{"type": "image", "src": "{}", "sha256": "{}"}})",
                                pictures.empty() ? "" : ",", name, hex(sha256("png")));
    }
    maker.publish(
        server, announce_feed(3, R"({"id": "new", "for": {"player": ["v2"]}, "media": [)" + pictures + "]}"));
    server.answer("/announce/good", http_answer(200, "png"));
    server.answer("/announce/changed", http_answer(200, "gif"));
    server.answer("/announce/moved", http_redirect("good"));
    server.answer("/announce/endless", http_endless);
    server.answer("/api/feedback", http_answer(201, R"({"id": "r1"})"));

    const auto first = run(std::string(prelude) + R"(
        const { base, entries: [{ media }] } = await ask("announceFetch", "2.0.0");
        const link = (src) => src.startsWith("//") ? "https:" + src : base.replace("feed.json", src);
        for (const { src, sha256 } of media) console.log(await ask("announceMedia", link(src), sha256));
        console.log(await ask("announceMedia", link("unlisted"), media[0].sha256));
        console.log(JSON.stringify(await ask("feedbackSend", "{}")));
        ui.close();
    )");
    EXPECT_EQ(first.output,
              "cG5n\nchecksum\nHTTP 302 Found\nHTTP 404 Not Found\ntoo large\nhost not allowed\n"
              "not in the verified feed\n{\"id\":\"r1\"}\n")
        << first.errors;
    EXPECT_THAT(first.errors, HasSubstr("[feedback] sending: 1 KiB, 1 KiB packed\n"));
    EXPECT_EQ(server.requests().size(), 8u);

    const auto second = run(std::string(prelude) + R"(
        const { serial, entries } = await ask("announceCached", "2.0.0");
        console.log(`${serial} ${entries[0].id}`);
        ui.close();
    )");
    EXPECT_EQ(second.output, "3 new\n") << second.errors;
    EXPECT_THAT(server.requests(), testing::IsEmpty());
}

}  // namespace
}  // namespace qv::test
