#include "base/semantic_version.h"

#include <gtest/gtest.h>

#include "tests/support/results.h"

namespace qv {
namespace {

SemanticVersion version(std::string_view text) { return SemanticVersion::parse(text).value(); }

TEST(SemanticVersion, OrdersByPrecedence) {
    const std::vector<std::string_view> rising = {"1.0.0-alpha",
                                                  "1.0.0-alpha.1",
                                                  "1.0.0-alpha.beta",
                                                  "1.0.0-beta.2",
                                                  "1.0.0-beta.11",
                                                  "1.0.0-beta.99999999999999999999",
                                                  "1.0.0-beta.100000000000000000000",
                                                  "1.0.0-rc.1",
                                                  "1.0.0",
                                                  "1.9.0",
                                                  "1.10.0",
                                                  "18446744073709551615.0.0"};
    for (std::size_t a = 0; a < rising.size(); ++a) {
        for (std::size_t b = 0; b < rising.size(); ++b) {
            EXPECT_TRUE((version(rising[a]) <=> version(rising[b])) == (a <=> b))
                << rising[a] << " " << rising[b];
        }
    }
    EXPECT_TRUE(version("1.2.0+b1") == version("1.2.0+007"));
}

TEST(SemanticVersion, SaysWhereATextGoesWrong) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", "empty string, expected a semver version"},
        {"1.0", "unexpected end of input while parsing minor version number"},
        {"v1.0.0", "unexpected character 'v' while parsing major version number"},
        {"1.0.0 ", "unexpected character ' ' after patch version number"},
        {"01.0.0", "invalid leading zero in major version number"},
        {"1.0.0-01", "invalid leading zero in pre-release identifier"},
        {"1.0.0-", "empty identifier segment in pre-release identifier"},
        {"1.0.0+a..b", "empty identifier segment in build metadata"},
        {"1.18446744073709551616.0", "value of minor version number exceeds 18446744073709551615"},
    };
    for (const auto& [text, reason] : cases)
        EXPECT_EQ(test::failure_of(SemanticVersion::parse(text)), reason);
}

}  // namespace
}  // namespace qv
