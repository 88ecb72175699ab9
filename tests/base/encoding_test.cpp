#include "base/encoding.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace qv {
namespace {

TEST(Encoding, IsFoundByAnyOfItsNames) {
    struct Case {
        const char* label;
        std::string_view bytes;
        const char* text;
    };
    for (const Case& c :
         {Case{"ISO-8859-1", "\x80uro \xfc", "€uro ü"}, Case{" latin2\n", "\xb1", "ą"},
          Case{"windows-1251", "\xcf\xf0\xe8", "При"}, Case{"gb2312", "\xd6\xd0\xce\xc4", "中文"},
          Case{"Shift_JIS", "\x93\xfa\x96{", "日本"}, Case{"iso-2022-jp", "\x1b$BF|K\\\x1b(B!", "日本!"},
          Case{"euc-kr", "\xc7\xd1", "한"}, Case{"utf-16", {"a\0\xac\x20", 4}, "a€"},
          Case{"utf-16be", {"\0a\x20\xac", 4}, "a€"}, Case{"unheard of", "ü", "ü"}, Case{"", "ü", "ü"},
          Case{"iso-2022-kr", "<script>", "\ufffd"}}) {
        EXPECT_EQ(decode_text(c.bytes, c.label), c.text) << c.label;
    }
}

TEST(Encoding, ReplacesWhatIsMalformed) {
    EXPECT_EQ(decode_text("a\x81", "gbk"), "a\ufffd");          // breaks off
    EXPECT_EQ(decode_text("\x81 b", "shift_jis"), "\ufffd b");  // the blank is no part of it
    // A byte that can begin no pair takes no other along.
    EXPECT_EQ(decode_text("\x80\xd6\xd0\xff\xce\xc4\x80", "gbk"), "€中\ufffd文€");
    EXPECT_EQ(decode_text("\xfd\x93\xfa", "ms932"), "\ufffd日");
    EXPECT_EQ(decode_text("\xff\xc6\xfc", "euc-jp"), "\ufffd日");
    EXPECT_EQ(decode_text("\xff\xc7\xd1", "euc-kr"), "\ufffd한");
    EXPECT_EQ(decode_text("\x81", "windows-1252"), "\u0081");
    EXPECT_EQ(decode_text("n\xe6\xd2", "windows-1258"), "næ\u0309");  // a letter that waits for its accent
    std::string many;
    for (int i = 0; i < 5000; ++i) many += "\xfc\xff\xfe";
    EXPECT_EQ(count_characters(decode_text(many, "latin1")), 15000U);
}

TEST(Encoding, KnowsByteOrderMarks) {
    EXPECT_EQ(marked_encoding("\xff\xfe"), "utf-16le");
    EXPECT_EQ(marked_encoding("\xfe\xff"), "utf-16be");
    EXPECT_EQ(marked_encoding("plain"), std::nullopt);
    EXPECT_EQ(decode_text("\xef\xbb\xbfü", "utf-8"), "ü");
    EXPECT_EQ(decode_text("\xef\xbb\xbf", "windows-1252"), "ï»¿");  // not its own mark
}

TEST(Encoding, IsGuessedFromTheWordsOfASubtitleFile) {
    const auto subtitles = [](std::string_view line) {
        std::string text = "1\r\n00:00:01,000 --> 00:00:02,000\r\nSubtitles by Nobody\r\n\r\n";
        for (int i = 2; i < 200; ++i)
            text +=
                std::to_string(i) + "\r\n00:00:01,000 --> 00:00:02,000\r\n" + std::string(line) + "\r\n\r\n";
        return text;
    };
    struct Case {
        std::string_view line;
        const char* text;
    };
    for (const Case& c :
         {Case{"Où étais-tu, déjà ?", "Où étais-tu, déjà ?"},
          Case{"O\xf9 \xe9tais-tu, d\xe9j\xe0 ?", "Où étais-tu, déjà ?"},
          Case{"\xc8 gi\xe0 tardi, dobbiamo andare.", "È già tardi, dobbiamo andare."},
          Case{"<font color=\"#ffff00\">\xdf \xed\xe5 \xe7\xed\xe0\xfe, \xe3\xe4\xe5 \xee\xed\xe0.</font>",
               "<font color=\"#ffff00\">Я не знаю, где она.</font>"},
          Case{"\xa2\xea\xef\xf5\xf3\xdd \xec\xe5, \xf0\xef\xfd \xe5\xdf\xed\xe1\xe9;",
               "Άκουσέ με, πού είναι;"},
          Case{"\x96\x6c\x82\xcd\x92\x6d\x82\xe7\x82\xc8\x82\xa2", "僕は知らない"}}) {
        const std::string file = subtitles(c.line);
        EXPECT_EQ(decode_text(file, guess_encoding(file)), subtitles(c.text)) << guess_encoding(file);
    }
    EXPECT_EQ(guess_encoding("\xff\xfeg"), "utf-16le");
    EXPECT_EQ(guess_encoding("\xff"), "windows-1252");
    EXPECT_EQ(guess_encoding("\xb9 Translator's note"), "windows-1252");
    EXPECT_EQ(guess_encoding(subtitles("Où étais-tu, déjà ?") + "\xff"), "utf-8");
}

}  // namespace
}  // namespace qv
