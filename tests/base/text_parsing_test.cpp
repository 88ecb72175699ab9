#include "base/text_parsing.h"

#include <gtest/gtest.h>

namespace qv {
namespace {

using Parts = std::vector<std::string_view>;

Parts take_all(std::string_view rest, std::string_view (*take)(std::string_view&)) {
    Parts parts;
    while (!rest.empty()) parts.push_back(take(rest));
    return parts;
}

TEST(TextParsing, SplitKeepsEmptyParts) {
    EXPECT_EQ(split("", ','), Parts{""});
    EXPECT_EQ(split(",a,,b,", ','), (Parts{"", "a", "", "b", ""}));
}

TEST(TextParsing, ACarriageReturnEndsALineOnlyBeforeALineFeed) {
    EXPECT_EQ(take_all("a\r\n\nb\rc\r\r\nd\r", take_line), (Parts{"a", "", "b\rc\r", "d\r"}));
    EXPECT_EQ(take_all("a\n", take_line), Parts{"a"});
}

TEST(TextParsing, WordsEndAtAnyWhiteSpace) {
    EXPECT_EQ(take_all(" é\u00a0b\t\nc ", take_word), (Parts{"é", "b", "c", ""}));
    EXPECT_EQ(collapse_white_space(" a \u3000 b\n"), "a b");
}

}  // namespace
}  // namespace qv
