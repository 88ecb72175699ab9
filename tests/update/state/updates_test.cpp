// Checks and downloads against a stand-in server, for an installation whose helper does nothing.
#include "src/update/state/updates.h"

#include <gmock/gmock.h>

#include <future>

#include "base/digest.h"
#include "base/text.h"
#include "src/installer/signing_key.h"
#include "tests/support/eventually.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::update {
namespace {

using enum UpdatePhase;
using platform::UpdatePackage;
using test::failure_of;
using test::http_answer;
using test::TemporaryVariable;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// Its content is its name: "Full-1.1.0.pkg".
UpdatePackage entry(const std::string& type, const std::string& version) {
    const std::string name = fmt::format("{}-{}.pkg", type, version);
    return {.package_id = "Player",
            .version = version,
            .type = type,
            .file_name = name,
            .sha256 = hex(sha256(name)),
            .size = name.size()};
}

class UpdateSteps : public testing::Test {
protected:
    UpdateSteps() {
        write(copy.current() / "manifest.json",
              platform::write_package_manifest({"Player", "1.0.0", "stable", "player", ""}));
        write(copy.helper(), "#!/bin/sh\n");
        write(copy.installed_package(), "");
        settings.services.update_origin = server.url();
        settings.services.update_keys = {key.public_key().value()};
    }
    // A download's thread is the last to hold on to it.
    ~UpdateSteps() override {
        const std::weak_ptr<Updates> watched = std::exchange(updates_, nullptr);
        EXPECT_TRUE(test::eventually([&] { return watched.expired(); }));
    }

    static void write(const std::filesystem::path& path, const std::string& text) {
        platform::create_folders(path.parent_path()).value();
        platform::replace_file(path, text, {.access = platform::Access::program, .durable = false}).value();
    }
    void publish(const std::vector<UpdatePackage>& entries, std::string_view signed_channel = "stable") {
        const std::string feed = platform::write_release_feed(entries);
        server.answer(feed_path, http_answer(200, feed));
        server.answer(
            feed_path + ".sig",
            http_answer(200, key.sign(platform::signed_feed_message(signed_channel, feed)).value()));
        for (const auto& each : entries)
            server.answer("/win-x64/" + each.file_name, http_answer(200, each.file_name));
    }
    Updates& updates() {
        if (!updates_) updates_ = std::make_shared<Updates>(settings);
        return *updates_;
    }
    UpdateSnapshot download() {
        updates().start_download();
        const auto has_ended = [&] {
            const UpdatePhase phase = updates().snapshot().phase;
            return phase != downloading && phase != preparing;
        };
        EXPECT_TRUE(test::eventually(has_ended));
        return updates().snapshot();
    }
    std::string take_log() {
        return log.with([](std::string& text) { return std::exchange(text, ""); });
    }

    const std::string feed_path = "/win-x64/releases.stable.json";
    const test::TemporaryFolder folder;
    const platform::Installation copy{folder / "copy"};
    const installer::SigningKey key = installer::SigningKey::create(folder / "key").value();
    test::StandInService server;
    platform::Locked<std::string> log;
    UpdateSettings settings{
        .log = [this](std::string_view line) { log.with([&](auto& text) { (text += line) += '\n'; }); },
        .installed_layout_present = [] { return true; },
        .installation = [this] { return copy; },
        .retry_pause = std::chrono::milliseconds(1)};

private:
    std::shared_ptr<Updates> updates_;
};

TEST_F(UpdateSteps, LeadFromTheCheckToTheHelper) {
    settings.services.release_base = server.url("/releases");
    auto newest = entry("Full", "1.2.0");
    newest.notes_markdown = "Faster.";
    publish({entry("Full", "1.0.0"), entry("Full", "1.1.0"), newest, entry("Delta", "1.2.0")});
    write(copy.portable_marker(), "");

    EXPECT_EQ(write_json(updates().check_for_update().to_json()),
              R"({"phase":"available","version":"1.2.0","notes":"Faster.","percent":null,"error":null,)"
              R"("portable":true})");
    EXPECT_THAT(take_log(), EndsWith("/win-x64: current 1.0.0\n"
                                     "check: 1 deltas do not lead from 1.0.0; the full package instead\n"
                                     "check: update 1.2.0 (14 bytes), base None, deltas 0\n"));
    EXPECT_EQ(failure_of(updates().apply_update_now()), "nothing downloaded to apply");
    EXPECT_EQ(download().percent, 100);
    EXPECT_EQ(updates().check_for_update().phase, ready);
    EXPECT_THAT(server.request_lines(),
                ElementsAre("GET " + feed_path, "GET " + feed_path + ".sig",
                            "GET /releases/v1.2.0/Full-1.2.0.pkg", "GET /win-x64/Full-1.2.0.pkg"));
    take_log();
    {
        const TemporaryVariable off("QVUI_UPDATE_APPLY", "0");
        EXPECT_FALSE(updates().apply_update_for_restart());
        updates().apply_update_at_quit();
    }
    EXPECT_OK(updates().apply_update_now());
    updates().apply_update_at_quit();
    EXPECT_EQ(take_log(),
              "update 1.2.0 not applied at quit (QVUI_UPDATE_APPLY=0)\n"
              "updater started for 1.2.0 (silent, restart)\n");
}

TEST_F(UpdateSteps, KeepThePasswordOfTheFeedToThemselves) {
    const std::string address = server.url("/a@b");
    std::string with_login = address;
    const TemporaryVariable feed("QVUI_UPDATE_FEED", with_login.insert(7, "me:p@ss@"));
    EXPECT_EQ(updates().check_for_update().error, address + "/releases.stable.json: HTTP 404 Not Found");
    EXPECT_THAT(server.requests(), ElementsAre(HasSubstr("Authorization: Basic ")));
    EXPECT_THAT(take_log(), AllOf(HasSubstr("check " + address), Not(HasSubstr("ss@"))));
}

TEST_F(UpdateSteps, HintOrdersTheAddressesAndIsAskedOnlyForTheMakersFeed) {
    settings.services.site_origin = server.url("/site");
    settings.services.release_base = server.url("/releases");
    publish({entry("Full", "1.1.0")});
    {
        const TemporaryVariable other("QVUI_UPDATE_FEED", server.url("/other"));
        EXPECT_EQ(updates().check_for_update().error,
                  server.url("/other/releases.stable.json: HTTP 404 Not Found"));
        EXPECT_EQ(server.requests().size(), 1u);
    }
    EXPECT_EQ(updates().check_for_update().phase, available);  // without a hint
    server.answer("/site/api/update-source", http_answer(200, R"({"first": "bucket"})"));
    // The hint has little time, which a busy machine may use up.
    ASSERT_TRUE(test::eventually([&] {
        updates().check_for_update();
        return take_log().contains("update-source: Some(Bucket)\n");
    }));
    server.requests();
    EXPECT_EQ(download().phase, ready);
    EXPECT_THAT(server.request_lines(), Not(testing::Contains(HasSubstr("/releases/"))));
}

TEST_F(UpdateSteps, RefuseWhatDoesNotFitTheSignedFeed) {
    const auto changed = [](auto change) {
        auto package = entry("Full", "1.1.0");
        change(package);
        return package;
    };
    const std::pair<UpdatePackage, std::string> cases[] = {
        {changed([](auto& p) { p.file_name = "../a"; }), "the feed names a file outside its folder: ../a"},
        {changed([](auto& p) { p.sha256 = hex(sha256("other")); }), "the file does not match the feed"},
        {changed([](auto& p) { p.size -= 1; }), "the server made the download start over 4 times"},
        {changed([](auto& p) { p.size += 1; }), "the server made the download start over 4 times"},
        {changed([](auto& p) { p.size = 0, p.sha256 = ""; }), "the feed has no digest for Full-1.1.0.pkg"},
    };
    for (const auto& [package, failure] : cases) {
        publish({package});
        updates().check_for_update();
        EXPECT_THAT(download().error.value_or(""), EndsWith(failure));
        EXPECT_EQ(failure_of(updates().apply_update_now()), "nothing downloaded to apply");
        EXPECT_FALSE(copy.waiting_update());
    }

    publish({entry("Full", "2.0.0")}, "beta");
    const auto refused = updates().check_for_update();
    EXPECT_EQ(refused.error, "the feed of stable is not signed by a key this copy trusts");
    EXPECT_EQ(refused.version, "1.1.0");
    server.answer(feed_path, test::http_endless);
    EXPECT_THAT(updates().check_for_update().error.value_or(""), testing::StartsWith(server.url(feed_path)));

    publish({entry("Full", "0.9.0"), entry("Full", "1.0.0")});
    EXPECT_EQ(updates().check_for_update().version, std::nullopt);
    EXPECT_EQ(download().phase, idle);
}

TEST_F(UpdateSteps, FullPackageIsResumedOnceItsDeltasHaveFailed) {
    publish({entry("Full", "1.0.0"), entry("Full", "1.1.0"), entry("Delta", "1.1.0")});
    server.answer("/win-x64/Delta-1.1.0.pkg", http_answer(404));
    server.answer_with("/win-x64/Full-1.1.0.pkg", [](const std::string& request) {
        return request.contains("Range") ? http_answer(403) : http_answer(200, "Full-");
    });
    updates().check_for_update();
    EXPECT_THAT(take_log(), HasSubstr("base Some(\"1.0.0\"), deltas 1\n"));
    write(copy.packages() / "Full-1.1.0.partial", "Fu");
    write(copy.packages() / "Full-1.1.0.partial.resume", ascii_upper(entry("Full", "1.1.0").sha256) + " 14");
    EXPECT_THAT(download().error.value_or(""), EndsWith("403 Forbidden"));
    server.requests();

    std::promise<void> arrived, may_answer;
    server.answer_with("/win-x64/Full-1.1.0.pkg", [&](auto&) {
        arrived.set_value();
        may_answer.get_future().wait();
        return http_answer(206, "1.1.0.pkg", "Content-Range: bytes 5-13/14\r\n");
    });
    updates().start_download();
    arrived.get_future().wait();
    EXPECT_EQ(updates().check_for_update().percent, 35);
    updates().start_download();
    may_answer.set_value();
    EXPECT_EQ(download().phase, ready);
    EXPECT_THAT(server.requests(), ElementsAre(HasSubstr("Range: bytes=5-")));
}

TEST_F(UpdateSteps, OneThatThrowsEndsAsFailedAndBlocksNoLaterOne) {
    std::atomic<bool> throws = true;
    settings.installation = [&] { return throws.exchange(false) ? throw std::bad_alloc() : copy; };
    publish({entry("Full", "1.1.0")});
    EXPECT_EQ(updates().check_for_update().error, "the check stopped unexpectedly");
    EXPECT_EQ(updates().check_for_update().phase, available);
    throws = true;
    EXPECT_EQ(download().error, "the download stopped unexpectedly");
    EXPECT_EQ(download().phase, ready);
}

TEST_F(UpdateSteps, AreLeftToTheFirstWindow) {
    const TemporaryVariable guest("QV_GUEST_DIR", folder.path().native());
    publish({entry("Full", "1.1.0")});
    EXPECT_EQ(updates().check_for_update().phase, idle);
    EXPECT_EQ(failure_of(updates().apply_update_now()), "a window opened by another player");
    EXPECT_THAT(server.requests(), ElementsAre());
}

TEST_F(UpdateSteps, MistypedAddressIsNoFolderFeed) {
    const TemporaryVariable feed("QVUI_UPDATE_FEED", "https:/maker.test");
    EXPECT_EQ(updates().check_for_update().error,
              "the feed is neither an address nor a folder: https:/maker.test");
}

}  // namespace
}  // namespace qv::update
