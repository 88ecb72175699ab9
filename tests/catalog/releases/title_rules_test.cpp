#include "src/catalog/releases/title_rules.h"

#include <gtest/gtest.h>

namespace qv::catalog {
namespace {

using Texts = std::vector<std::string>;
using Numbers = std::vector<std::int32_t>;

TEST(TitleRules, ATitleMayEndBeforeEachYearTagOrDash) {
    const std::pair<std::string, Texts> cases[] = {
        {"[Group] [Extra] Film Name (2020) [1080p]", {"film name"}},
        {"Фильм / Film.Name.2020.1080p.WEB-DL",
         {"фильм", "film name", "film name 2020", "film name 2020 1080p", "film name 2020 1080p web dl"}},
        {"Name - Subtitle 2021", {"name", "name subtitle", "name subtitle 2021"}},
        {"2012 S01E02 | x", {"2012", "2012 s01e02"}},
        {"[Group]", {}},
        {"[Group Film", {}},
    };
    for (const auto& [title, expected] : cases) {
        Texts titles;
        for (const auto& [text, ends] : read_release_title(title).titles) {
            for (const std::size_t end : ends) titles.push_back(text.substr(0, end));
        }
        EXPECT_EQ(titles, expected);
    }
}

TEST(TitleRules, ReadThePictureAndTheYears) {
    const std::tuple<std::string, int, std::string, Numbers> cases[] = {
        {"Film 1999 Remake 2021 1080p 2160p HDR10+", 2160, "hdr", {1999, 2021}},
        {"Film 1850 UHD HDR10 Dolby.Vision", 2160, "dv", {}},
        {"Film 4K 0720i SDR", 720, "", {}},
        {"Film 1000p DoVi", 0, "dv", {}},
    };
    for (const auto& [title, quality, video_type, years] : cases) {
        const TitleFacts facts = read_release_title(title);
        EXPECT_EQ(std::tie(facts.quality, facts.video_type, facts.years),
                  std::tie(quality, video_type, years));
    }
}

TEST(TitleRules, ReadSeasonsButNoEpisodes) {
    const std::pair<std::string, Numbers> cases[] = {
        {"S01E05", {1}},
        {"S03 S01-S03", {1, 2, 3}},
        {"Show S02E01-08 1080p", {2}},
        {"S02E01-S03E08", {2, 3}},
        {"S02-04", {2, 3, 4}},
        {"Сезон 2", {2}},
        {"2 сезон", {2}},
        {"1–3 сезон", {1, 2, 3}},
        {"Season 1-60", {1}},
        {"s00 season 0 s100 s1e", {}},
        {"season", {}},
    };
    for (const auto& [title, seasons] : cases) EXPECT_EQ(read_release_title(title).seasons, seasons) << title;
}

TEST(TitleRules, CompareWithoutCasePunctuationAndLookAlikes) {
    EXPECT_EQ(normalize_title_for_match("The MАТRIX: É-2 İ Ёж"), "thematrixé2ieж");
}

// In the square of its length this would be some 100 GB of titles.
TEST(TitleRules, TakeLinearTimeOnATitleOfTagsAlone) {
    std::string title;
    for (int i = 0; i < 200'000; ++i) title += "web ";
    const TitleFacts facts = read_release_title(title);
    EXPECT_FALSE(matches_title(facts.titles.at(0), Texts{"webx"}));
    EXPECT_TRUE(matches_title(facts.titles.at(0), Texts{"x", "webweb"}));
}

}  // namespace
}  // namespace qv::catalog
