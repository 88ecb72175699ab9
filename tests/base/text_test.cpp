#include "base/text.h"

#include <gmock/gmock.h>

using namespace qv;
using testing::ElementsAre;

TEST(Text, TrimsAllWhiteSpaceOfUnicode) {
    EXPECT_EQ(trim("\t\xc2\xa0 a b\xe3\x80\x80\xe2\x80\xa8\r\n"), "a b");
    EXPECT_EQ(trim_start(" a "), "a ");
    EXPECT_EQ(trim_end(" a "), " a");
    EXPECT_EQ(trim(" \xc2\x85\v\f"), "");
    // A zero-width space is none, and half a character is no reason to cut.
    EXPECT_EQ(trim("\xe2\x80\x8b"), "\xe2\x80\x8b");
    EXPECT_EQ(trim("\x80 a \x80\x80"), "\x80 a \x80\x80");
}

TEST(Text, LowersByItsTwoRules) {
    EXPECT_EQ(lower_case("ÄSSE"), "ässe");
    EXPECT_EQ(lower_case("ΟΔΟΣ ΣΑΣ. Σ"), "οδος σας. σ");
    EXPECT_EQ(lower_case_each("ΟΔΟΣ"), "οδοσ");
    EXPECT_EQ(lower_case("İI"), "i̇i");
    EXPECT_EQ(lower_case_each("İI"), "i̇i");
    EXPECT_EQ(lower_case("É\xff"), "é\xef\xbf\xbd");
    EXPECT_EQ(ascii_lower("ÄB[@Z"), "Äb[@z");
    EXPECT_EQ(ascii_upper("äb{`z"), "äB{`Z");

    EXPECT_TRUE(equals_ignoring_ascii_case("MKV", "mkv"));
    EXPECT_FALSE(equals_ignoring_ascii_case("Ä", "ä"));
    EXPECT_FALSE(equals_ignoring_ascii_case("a", "ab"));
    EXPECT_TRUE(starts_with_ignoring_ascii_case("HTTPS://x", "https:"));
    EXPECT_FALSE(starts_with_ignoring_ascii_case("ht", "https:"));
    EXPECT_TRUE(ends_with_ignoring_ascii_case("a.MKV", ".mkv"));
    EXPECT_FALSE(ends_with_ignoring_ascii_case("mkv", ".mkv"));
}

TEST(Text, RecognisesLettersAndDigits) {
    for (char32_t c : std::u32string_view(U"aZ0äßא中ⅷ½²٣"))
        EXPECT_TRUE(is_alphanumeric(c)) << static_cast<std::uint32_t>(c);
    for (char32_t c : std::u32string_view(U" _-.!«€☃\u0301\ufffd"))
        EXPECT_FALSE(is_alphanumeric(c)) << static_cast<std::uint32_t>(c);
}

TEST(Text, ReplacesWhatIsNoUtf8) {
    const std::string r = "\xef\xbf\xbd";
    const std::pair<std::string, std::string> cases[] = {
        {"plain ASCII that is longer than eight", "plain ASCII that is longer than eight"},
        {"a\xf0\x9f\x98\x80z", "a\xf0\x9f\x98\x80z"},
        {"\x80z", r + "z"},
        {"\xc3", r},
        {"\xc3z", r + "z"},
        {"\xe2\x82z", r + "z"},               // one character that broke off
        {"\xf0\x9f\x98", r},                  //
        {"\xc0\xaf", r + r},                  // overlong
        {"\xe0\x80\xaf", r + r + r},          //
        {"\xed\xa0\x80", r + r + r},          // a surrogate
        {"\xf4\x90\x80\x80", r + r + r + r},  // above U+10FFFF
        {"\xf0\x9f\xc3\xa4", r + "\xc3\xa4"},
    };
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(lossy_utf8(bytes), text);
        EXPECT_EQ(is_valid_utf8(bytes), bytes == text) << text;
        EXPECT_EQ(count_characters(bytes), count_characters(text)) << text;
    }
    EXPECT_EQ(path_text("/a/\xff.mkv"), "/a/" + r + ".mkv");
}

TEST(Text, ReadsOtherEncodings) {
    using namespace std::string_view_literals;
    EXPECT_EQ(decode_utf16le("a\0\xe4\0\x3d\xd8\x00\xde"sv), "aä😀");
    EXPECT_EQ(decode_utf16le("\x3d\xd8"
                             "a\0\x00\xde\x3d\xd8"sv),
              "\xef\xbf\xbd"
              "a\xef\xbf\xbd\xef\xbf\xbd");
    EXPECT_EQ(decode_utf16le("a\0b"sv), "a\xef\xbf\xbd");
    EXPECT_EQ(decode_latin1("a\xe4\xff\x80"), "aäÿ\xc2\x80");
}

TEST(Text, CutsBetweenCharacters) {
    const std::string_view text = "aä😀\x80\x80z";
    EXPECT_EQ(count_characters(text), 6u);
    std::vector<std::size_t> by_bytes, by_characters;
    for (std::size_t most = 0; most <= 10; ++most) {
        by_bytes.push_back(first_bytes(text, most).size());
        by_characters.push_back(first_characters(text, most).size());
    }
    EXPECT_THAT(by_bytes, ElementsAre(0, 1, 1, 3, 3, 3, 3, 7, 8, 9, 10));
    EXPECT_THAT(by_characters, ElementsAre(0, 1, 3, 7, 8, 9, 10, 10, 10, 10, 10));
}

TEST(Text, KnowsLanguagesByThreeLetters) {
    const std::pair<const char*, const char*> cases[] = {{"de", "deu"},  {"pt-BR", "por"}, {"eng", "eng"},
                                                         {"ger", "ger"}, {"xx", "xx"},     {"", ""}};
    for (const auto& [tag, letters] : cases) EXPECT_EQ(three_letter_language(tag), letters);
}

TEST(Text, QuotesForMessages) {
    EXPECT_EQ(quoted("C:\\a \"b\" ä☃'"), "\"C:\\\\a \\\"b\\\" ä☃'\"");
    EXPECT_EQ(quoted(std::string_view("\n\r\t\0\x1b\x7f", 6)), R"("\n\r\t\0\u{1b}\u{7f}")");
    // A character that would turn the direction of the rest of the line, and a byte that is no text.
    EXPECT_EQ(quoted("\xe2\x80\xae\xff"), R"("\u{202e}\xFF")");
}
