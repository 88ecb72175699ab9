#include <gmock/gmock.h>

#include "base/text.h"
#include "src/installer/signing_key.h"
#include "src/update/feed/delta_chain.h"
#include "src/update/feed/feed_location.h"
#include "src/update/feed/signed_feed.h"
#include "src/update/feed/source_hint.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::update {
namespace {

using platform::UpdatePackage;
using test::failure_of;
using test::TemporaryVariable;

TEST(UpdateFeed, LiesWhereTheSwitchOrTheMakerSays) {
    const home::Services maker{.update_origin = "https://maker.test", .update_keys = {std::string(64, 'a')}};
    const TemporaryVariable blank_feed("QVUI_UPDATE_FEED", " "), blank_key("QVUI_UPDATE_KEY", " ");
    EXPECT_EQ(update_feed_url(maker, true), "https://maker.test/win-x64");
    EXPECT_EQ(update_feed_url(maker, false), std::nullopt);
    EXPECT_TRUE(is_builtin_update_feed(maker, "https://maker.test/win-x64//"));
    EXPECT_FALSE(is_builtin_update_feed({}, "/win-x64"));
    EXPECT_EQ(trusted_update_keys(maker).value().size(), 1u);

    const TemporaryVariable feed("QVUI_UPDATE_FEED", " /releases\n"), key("QVUI_UPDATE_KEY", "# none");
    EXPECT_EQ(update_feed_url(maker, false), "/releases");
    EXPECT_EQ(trusted_update_keys(maker).value().size(), 0u);
}

TEST(UpdateFeed, NeedsATrustedSignatureOverItsChannelAndBody) {
    const test::TemporaryFolder folder;
    const auto old_key = installer::SigningKey::create(folder / "old").value();
    const auto key = installer::SigningKey::create(folder / "new").value();
    const auto keys =
        parse_ed25519_key_lines(old_key.public_key().value() + '\n' + key.public_key().value()).value();
    const UpdatePackage entry{.package_id = "PLAYER", .version = "1.0.0", .type = "Full", .file_name = "a"};
    const std::string body = platform::write_release_feed({&entry, 1});
    const std::string signature = key.sign("Quorvane2 feed v1\nstable\n" + body).value();
    const FeedRequirements stable{keys, "stable", "Player"};
    EXPECT_EQ(verify_release_feed(body, ascii_upper(signature) + '\n', stable).value().size(), 1u);

    const std::string untrusted = " is not signed by a key this copy trusts";
    const std::tuple<std::string, std::string, FeedRequirements, std::string> refused[] = {
        {body, "\xff", stable, "the signature is not text"},
        {body, signature.substr(2), stable, "the signature is not 64 bytes of hex"},
        {body, 'x' + signature.substr(1), stable, "the signature is not 64 bytes of hex"},
        {body, signature, {{}, "stable", ""}, "no key to check the signature with"},
        {body, signature, {{keys.data(), 1}, "stable", ""}, "the feed of stable" + untrusted},
        {body + ' ', signature, stable, "the feed of stable" + untrusted},
        {body, signature, {keys, "beta", ""}, "the feed of beta" + untrusted},
        {body, signature, {keys, "stable", "Other"}, "the feed lists another package: PLAYER"},
    };
    for (const auto& [text, signed_as, required, failure] : refused)
        EXPECT_EQ(failure_of(verify_release_feed(text, signed_as, required)), failure);
}

TEST(UpdateFeed, HintIsReadExactly) {
    EXPECT_EQ(parse_source_hint(R"({"first": "github"})"), UpdateHost::github);
    EXPECT_EQ(parse_source_hint(R"({"first": "bucket"})"), UpdateHost::bucket);
    for (const char* none : {R"({"first": "GitHub"})", R"({"first": 1})", "{}", R"(["github"])", "github"})
        EXPECT_EQ(parse_source_hint(none), std::nullopt) << none;
}

TEST(UpdateFeed, DeltasMustPassEveryRelease) {
    std::vector<UpdatePackage> feed{{.version = "1.1.5", .type = "Delta"}};
    for (const char* version : {"1.2.0", "1.0.0", "1.1.0", "1.2.0", "junk", "1.10.0", "1.10.0+b"})
        feed.push_back({.version = version, .type = "FULL"});
    struct Case {
        std::string installed, base, target;
        std::vector<std::string> deltas;
        bool leads;
    };
    const Case cases[] = {
        {"1.0.0", "1.0.0", "1.2.0", {"1.1.0", "1.2.0"}, true},
        {"1.2.0", "1.2.0", "1.10.0+b", {"1.10.0", "1.10.0+b"}, true},
        {"1.0.0", "1.0.0", "1.2.0", {"1.2.0"}, false},
        {"1.0.0", "1.0.0", "1.2.0", {"1.2.0", "1.1.0"}, false},
        {"1.0.0", "1.0.0", "1.2.0", {"1.1.0", "1.1.5", "1.2.0"}, false},
        {"1.0.0", "1.0.1", "1.1.0", {"1.1.0"}, false},
        {"1.0.0+mine", "1.0.0", "1.1.0", {"1.1.0"}, false},
        {"1.0.1", "1.0.1", "1.1.0", {"1.1.0"}, false},
        {"1.2.0", "1.2.0", "1.0.0", {"1.0.0"}, false},
    };
    for (const Case& each : cases) {
        platform::Update update{.target = {.version = each.target},
                                .base = UpdatePackage{.version = each.base}};
        for (const std::string& version : each.deltas) update.deltas.push_back({.version = version});
        EXPECT_EQ(deltas_lead_to_target(update, each.installed, feed), each.leads) << &each - cases;
    }
}

}  // namespace
}  // namespace qv::update
