#include "src/update/announce/selection.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "src/update/announce/announce_version.h"
#include "src/update/announce/feed_media.h"

namespace qv::update {
namespace {

const AudienceContext context{"2.0.0-beta.2", std::chrono::sys_days(std::chrono::year(2025) / 3 / 1), 37.2};

bool matches(const std::string& item, const AudienceContext& audience = context) {
    return announcement_item_matches(parse_json(item).value(), audience);
}
std::string item_with(const std::string& rule) {
    return R"({"id": "a-1", "for": {"player": [1, "v2"], )" + rule + "}}";
}

TEST(AnnouncementSelection, EveryRuleOfTheAudienceMustHold) {
    for (const char* rule : {
             R"("platform": ["mac", "windows"])",
             R"("minVersion": "02.0.0-beta.2+7")",
             R"("maxVersion": "2.0.0-beta.2")",
             R"("from": "2025-03-01 00:00:00.9z")",
             R"("from": "2025-03-05T04:39:00+99:99")",
             R"("from": "0001-01-01T00:00:00+01:00", "until": "9999-01-01T00:00:00-01:00")",
             R"("until": "2025-02-28T23:00:01-01:00")",
             R"("rollout": 37.3)",
             R"("rollout": 100)",
         }) {
        EXPECT_TRUE(matches(item_with(rule))) << rule;
    }
    for (const char* rule : {
             R"("platform": [])",
             R"("platform": ["Windows"])",
             R"("platform": "windows")",
             R"("minVersion": "2.0.0")",
             R"("minVersion": "1")",
             R"("minVersion": null)",
             R"("maxVersion": "2.0.0-beta.1")",
             R"("maxVersion": "3.0.0.0")",
             R"("from": "2025-03-01T00:00:01Z")",
             R"("from": "2025-02-01T00:00:00")",
             R"("from": "2025-02-29T00:00:00+05:00")",
             R"("until": "2025-03-01T01:00:00+01:00")",
             R"("rollout": 37.2)",
             R"("rollout": 100.5)",
             R"("rollout": "50")",
             R"("notIfInstalled": null)",
         }) {
        EXPECT_FALSE(matches(item_with(rule))) << rule;
    }
    for (const std::string& id : {std::string("Launch"), std::string(), std::string(65, 'a')}) {
        EXPECT_FALSE(matches(R"({"for": {"player": ["v2"]}, "id": ")" + id + "\"}")) << id;
    }
    EXPECT_FALSE(matches(R"({"id": "a", "for": {"player": ["v1"]}})"));
    EXPECT_TRUE(matches(item_with(R"("maxVersion": "0.0.0")"), {.version = "v9"}));
}

TEST(AnnouncementSelection, VersionsRankBySemanticPrecedence) {
    const std::vector<const char*> rising{
        "1.9.0",      "2.0.0-2",      "2.0.0-010",     "2.0.0-",  "2.0.0-18446744073709551616",
        "2.0.0-beta", "2.0.0-beta.2", "2.0.0-beta.10", "2.0.0-é", "2.0.0",
        "10.0.0"};
    for (std::size_t a = 0; a < rising.size(); ++a) {
        for (std::size_t b = 0; b < rising.size(); ++b) {
            EXPECT_EQ(parse_announce_version(rising[a]).value() <=> parse_announce_version(rising[b]).value(),
                      a <=> b)
                << rising[a] << " " << rising[b];
        }
    }
}

TEST(AnnouncementSelection, TheFirstSixteenAreSortedByPriority) {
    const std::vector<const char*> priorities{"-1", "2.5", "7", "9223372036854775808", "0"};
    std::string entries;
    for (std::size_t index = 0; index < priorities.size(); ++index) {
        entries += fmt::format(R"({{"id": "{}", "priority": {}, "for": {{"player": ["v2"]}}}},)", index,
                               priorities[index]);
    }
    for (std::size_t index = priorities.size(); index < 16; ++index) entries += "null,";
    entries += R"({"id": "late", "for": {"player": ["v2"]}})";
    const auto feed =
        read_announce_feed(R"({"format": 1, "serial": 1, "entries": [)" + entries + "]}").value();

    std::string ids;
    for (const Json& entry : parse_announcement_entries(feed, "", context).entries)
        ids += entry.find("id")->text();
    EXPECT_EQ(ids, "21340");
}

TEST(AnnouncementMedia, LiesOnTheMakersDomainAndIsListed) {
    const auto url = [](std::string_view text) { return Url::parse(text).value(); };
    EXPECT_TRUE(is_allowed_media_url(url("https://MAKER.test:443/a"), "maker.test"));
    EXPECT_FALSE(is_allowed_media_url(url("https://maker.test./a"), ""));
    for (const char* text :
         {"http://maker.test/", "https://maker.test:8443/", "https://ann@maker.test/",
          "https://:x@maker.test/", "https://shoemaker.test/", "https://maker.test.other.test/"}) {
        EXPECT_FALSE(is_allowed_media_url(url(text), "maker.test")) << text;
    }

    const Json feed = parse_json(R"({"other": [{"clip":
        {"type": "video", "src": "v.mp4", "sha256": "ab", "poster": "../p.png", "posterSha256": "ab"}}]})")
                          .value();
    const Url base = url("https://maker.test/announce/feed.json");
    EXPECT_TRUE(media_listed_in_feed(feed, base, url("https://maker.test/p.png"), "ab"));
    EXPECT_FALSE(media_listed_in_feed(feed, base, url("https://maker.test/p.png"), "AB"));
    EXPECT_FALSE(media_listed_in_feed(feed, base, url("https://maker.test/announce/v.mp4"), "ab"));
}

}  // namespace
}  // namespace qv::update
