#include "src/update/announce/announcements.h"

#include <gmock/gmock.h>

#include "net/runtime.h"
#include "tests/support/announcer.h"
#include "tests/support/results.h"

namespace qv::test {
namespace {

using testing::HasSubstr;
using update::AnnouncementView;

struct AnnouncementFeed : testing::Test {
    // As a new start of the player.
    update::Announcements start() const {
        return {{.update_origin = server.url(),
                 .announce_keys = {"no key", Announcer().public_key(), maker.public_key()}},
                data.path()};
    }
    // The view's serial, or -1 for a refusal.
    static int serial_of(net::Task<Result<AnnouncementView>> work) {
        const auto view = net::block_on(std::move(work)).value();
        return view.refused ? -1 : static_cast<int>(view.serial);
    }
    int fetch() const { return serial_of(start().fetch_announce_feed("2.0.0")); }
    int cached() const { return serial_of(start().read_cached_announcements("2.0.0")); }
    int fetch_serial(int serial) {
        maker.publish(server, announce_feed(serial));
        return fetch();
    }

    std::filesystem::path file(const char* name) const { return data / "announce" / name; }
    Json state() const { return parse_json(platform::read_file(file("state.json")).value()).value(); }

    TemporaryFolder data;
    StandInService server;
    Announcer maker;
};

TEST_F(AnnouncementFeed, IsKeptAndItsSerialOnlyGrows) {
    EXPECT_EQ(cached(), 0);
    EXPECT_EQ(fetch_serial(5), 5);
    EXPECT_THAT(server.requests(), testing::Each(HasSubstr("User-Agent: Quorvane/2.0.0-dev\r\n")));
    EXPECT_EQ(platform::read_file(file("feed.json.sig")).value(), maker.sign(announce_feed(5)));
    const Json kept = state();
    EXPECT_EQ(write_json(kept), fmt::format(R"({{"serials":{{"{0}":5}},"draw":{1},"cached_from":"{0}"}})",
                                            server.url(announce_feed_path), write_json(*kept.find("draw"))));
    EXPECT_EQ(fetch_serial(4), 5);

    server.answer(announce_feed_path, http_answer(404));
    EXPECT_EQ(fetch(), 0);
    EXPECT_EQ(cached(), 0);
    EXPECT_FALSE(platform::path_exists(file("feed.json")));
    EXPECT_EQ(fetch_serial(4), 0);
    EXPECT_EQ(fetch_serial(5), 5);
    EXPECT_EQ(state(), kept);
}

TEST_F(AnnouncementFeed, OutlastsAFailingServerButNotARefusal) {
    std::string largest = announce_feed(2);
    largest.resize(update::max_announce_feed_size, ' ');
    const std::string good = http_answer(200, announce_feed(2));
    const auto signature_of = [&](const std::string& feed) { return http_answer(200, maker.sign(feed)); };
    const struct {
        std::string feed, signature;
        int fetched, cached;
    } cases[] = {
        {http_answer(500), http_answer(500, std::string(2000, 'x')), 1, 1},
        {http_redirect("/elsewhere"), http_answer(404), 1, 1},
        {good, "", 1, 1},
        {good.substr(0, good.size() - 1), signature_of(announce_feed(2)), 1, 1},
        {http_answer(404), http_endless, 0, 0},
        {good, http_answer(404), -1, 0},
        {good, http_answer(200, Announcer().sign(announce_feed(2))), -1, 0},
        {http_answer(500), http_endless, -1, 0},
        {http_answer(200, largest + ' '), signature_of(largest + ' '), -1, 0},
        {http_answer(200, largest), signature_of(largest), 2, 2},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        ASSERT_EQ(fetch_serial(1), 1);
        server.answer(announce_feed_path, each.feed);
        server.answer(announce_signature_path, each.signature);
        EXPECT_EQ(fetch(), each.fetched);
        EXPECT_EQ(cached(), each.cached);
    }
}

TEST_F(AnnouncementFeed, NamesTheReasonOfARefusal) {
    const auto keys = update::parse_feed_signing_keys(std::vector{maker.public_key()});
    const std::pair<const char*, const char*> cases[] = {
        {"<html>", "not json"},
        {R"({"format": 1.0, "serial": 1, "entries": []})", "format"},
        {R"({"format": 1, "serial": 0, "entries": []})", "serial"},
        {R"({"format": 1, "serial": 1, "entries": {}})", "entries"},
    };
    for (const auto& [feed, reason] : cases) {
        EXPECT_EQ(failure_of(update::verify_signed_feed(feed, maker.sign(feed), keys)), reason);
        EXPECT_EQ(failure_of(update::verify_signed_feed(feed, maker.sign(feed), {})), "signature");
    }
}

TEST_F(AnnouncementFeed, AFetchThatWasOvertakenChangesNothing) {
    const auto announcements = start();
    auto earlier = announcements.fetch_announce_feed("2.0.0");
    maker.publish(server, announce_feed(2));
    EXPECT_EQ(serial_of(announcements.fetch_announce_feed("2.0.0")), 2);
    server.answer(announce_feed_path, http_answer(404));
    EXPECT_EQ(serial_of(std::move(earlier)), 2);
}

TEST_F(AnnouncementFeed, TrustsNothingOnTheDisk) {
    ASSERT_EQ(fetch_serial(5), 5);
    ASSERT_OK(platform::replace_file(file("feed.json"), announce_feed(6)));
    EXPECT_EQ(cached(), 0);
    EXPECT_TRUE(state().find("cached_from")->is_null());

    ASSERT_EQ(fetch(), 5);
    ASSERT_OK(platform::replace_file(file("feed.json"), announce_feed(4)));
    ASSERT_OK(platform::replace_file(file("feed.json.sig"), maker.sign(announce_feed(4))));
    EXPECT_EQ(cached(), 0);

    ASSERT_OK(platform::replace_file(file("state.json"), "{"));
    EXPECT_EQ(fetch_serial(1), 1);
    ASSERT_OK(platform::replace_file(file("state.json"), R"({"draw": 100})"));
    EXPECT_EQ(fetch(), 1);
    EXPECT_LT(state().find("draw")->as_f64().value(), 100);
}

TEST_F(AnnouncementFeed, IsShownOnlyWhenItsSerialCanBeKept) {
    ASSERT_OK(platform::create_folders(file("feed.json.sig")));
    EXPECT_EQ(fetch_serial(1), 1);
    EXPECT_TRUE(state().find("cached_from")->is_null());

    ASSERT_OK(platform::remove_file(file("state.json")));
    ASSERT_OK(platform::create_folders(file("state.json")));
    EXPECT_EQ(fetch_serial(2), 0);
}

}  // namespace
}  // namespace qv::test
