#include "base/json.h"

#include <limits>
#include <random>

#include <gtest/gtest.h>

namespace qv {
namespace {

std::string problem(std::string_view text) {
    Result<Json> value = parse_json(text);
    return value ? "read as " + write_json(*value) : value.error().message();
}

TEST(Json, TextComesBackAsItWas) {
    for (std::string_view text : {
             R"(null)",
             R"([true,false,[],{}])",
             R"({"b":1,"a":2,"b":3})",
             R"([0,-1,9223372036854775807,-9223372036854775808,18446744073709551615])",
             R"([0.1,-2.5,1.0,1e+300,5e-324])",
             R"(["","\"\\\b\f\n\r\t\u0000\u001f/","ü€😀"])",
         }) {
        SCOPED_TRACE(text);
        Result<Json> value = parse_json(text);
        ASSERT_TRUE(value) << value.error().message();
        EXPECT_EQ(write_json(*value), text);
        EXPECT_EQ(parse_json(write_json_pretty(*value)), *value);
    }
}

TEST(Json, NumbersKeepTheirKind) {
    EXPECT_EQ(parse_json("12")->as_i64(), 12);
    EXPECT_EQ(parse_json("12.0")->as_i64(), std::nullopt);
    EXPECT_EQ(parse_json("1e2")->as_u64(), std::nullopt);
    EXPECT_EQ(parse_json("1e2")->as_f64(), 100);
    EXPECT_NE(Json(1), Json(1.0));
    EXPECT_EQ(parse_json("18446744073709551615")->as_u64(), UINT64_MAX);
    EXPECT_EQ(parse_json("18446744073709551615")->as_i64(), std::nullopt);
    EXPECT_EQ(Json(std::uint8_t{7}), Json(7LL));
    EXPECT_EQ(write_json(*parse_json("[18446744073709551616,1e-999]")), "[18446744073709551616.0,0.0]");
}

TEST(Json, EscapesAndWhiteSpaceAreRead) {
    EXPECT_EQ(parse_json(" [ \"\\u00e9\\ud83d\\ude00\\/\" ,\r\n\t{ \"a\" : 1 } ] "),
              Json(JsonArray{"é😀/", JsonObject{{"a", 1}}}));
    EXPECT_EQ(parse_json(R"("\ud83d \ude00 \ud83d\n \ud83dA \ud83d\ud83d\ude00")"),
              Json("\uFFFD \uFFFD \uFFFD\n \uFFFDA \uFFFD😀"));
}

TEST(Json, ErrorsNameTheProblemAndThePosition) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", "EOF while parsing a value at line 1 column 0"},
        {"[1,\n 2", "EOF while parsing a list at line 2 column 2"},
        {"{\"a\":1", "EOF while parsing an object at line 1 column 6"},
        {"\"a", "EOF while parsing a string at line 1 column 2"},
        {"tru", "EOF while parsing a value at line 1 column 3"},
        {"nil", "expected ident at line 1 column 2"},
        {"\xEF\xBB\xBF{}", "expected value at line 1 column 1"},
        {"{}\n x", "trailing characters at line 2 column 2"},
        {"[1 2]", "expected `,` or `]` at line 1 column 4"},
        {"[1,]", "expected value at line 1 column 4"},
        {"{a:1}", "key must be a string at line 1 column 2"},
        {"{\"a\" 1}", "expected `:` at line 1 column 6"},
        {"{\"a\":1;}", "expected `,` or `}` at line 1 column 7"},
        {"01", "invalid number at line 1 column 2"},
        {"-", "invalid number at line 1 column 1"},
        {"1.e5", "invalid number at line 1 column 3"},
        {"1e999", "number out of range at line 1 column 5"},
        {"NaN", "expected value at line 1 column 1"},
        {"\"\\x\"", "invalid escape at line 1 column 3"},
        {"\"\\u12g4\"", "invalid escape at line 1 column 6"},
        {"\"a\tb\"", "control character (\\u0000-\\u001F) found while parsing a string at line 1 column 3"},
        {"\"\xC0\x80\"", "invalid unicode code point at line 1 column 2"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(problem(text), expected) << text;
}

TEST(Json, DepthIsLimited) {
    const auto nested = [](int depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_TRUE(parse_json(nested(json_depth_limit)));
    EXPECT_EQ(problem(nested(json_depth_limit + 1)), "recursion limit exceeded at line 1 column 129");
    EXPECT_FALSE(parse_json(std::string(1'000'000, '[')));
}

TEST(Json, WriterNeverFails) {
    EXPECT_EQ(write_json(JsonArray{std::numeric_limits<double>::infinity(), std::nan(""), Bytes{0, 255}}),
              "[null,null,[0,255]]");
    EXPECT_EQ(write_json("a\xFF"
                         "b\xE2\x82"),
              "\"a\uFFFDb\uFFFD\"");
    EXPECT_EQ(write_json_pretty(JsonObject{{"a", JsonArray{1, JsonObject()}}, {"b", JsonArray()}}),
              "{\n  \"a\": [\n    1,\n    {}\n  ],\n  \"b\": []\n}");
}

TEST(Json, ObjectsChangeInPlace) {
    JsonObject object{{"a", 1}, {"b", 2}, {"a", 3}};
    EXPECT_EQ(*object.find("a"), Json(3));
    object.set("b", "two");
    object.set("c", nullptr);
    EXPECT_EQ(write_json(object), R"({"a":1,"b":"two","a":3,"c":null})");
    EXPECT_TRUE(object.remove("a"));
    EXPECT_FALSE(object.remove("a"));

    Json value = object;
    value = *std::as_const(value).find("b");  // a part replaces its whole
    EXPECT_EQ(value, Json("two"));
    value = std::move(value.text());
    EXPECT_EQ(value, Json("two"));
    EXPECT_THROW(value.object(), std::logic_error);
}

class Noise {
public:
    explicit Noise(unsigned seed) : random_(seed) {}

    std::size_t below(std::size_t limit) { return random_() % limit; }

    Json value(int depth = 0) {
        switch (below(depth < 5 ? 8 : 6)) {
            case 0: return {};
            case 1: return below(2) == 0;
            case 2: return random_() >> below(64);
            case 3: return -static_cast<std::int64_t>(random_() >> (1 + below(63)));
            case 4: return std::ldexp(static_cast<double>(random_()), static_cast<int>(below(1900)) - 1000);
            case 5: return text();
            case 6: {
                JsonArray items;
                for (std::size_t left = below(6); left > 0; --left) items.push_back(value(depth + 1));
                return items;
            }
            default: {
                JsonObject members;
                for (std::size_t left = below(6); left > 0; --left) members.append(text(), value(depth + 1));
                return members;
            }
        }
    }

    std::string text() {
        static constexpr std::string_view parts[] = {"a",  "plain words", "\"", "\\", "\n",
                                                     "\1", "é",           "€",  "😀",  "\x7F"};
        std::string result;
        for (std::size_t left = below(8); left > 0; --left) result += parts[below(std::size(parts))];
        return result;
    }

private:
    std::mt19937_64 random_;
};

TEST(Json, RandomValuesSurviveAndDamagedTextHarmsNobody) {
    Noise noise(2);
    for (int round = 0; round < 3000; ++round) {
        const Json value = noise.value();
        std::string text = round % 2 == 0 ? write_json(value) : write_json_pretty(value);
        ASSERT_EQ(parse_json(text), value) << text;

        for (int damage = 0; damage < 5; ++damage) {
            const std::size_t at = noise.below(text.size());
            switch (noise.below(3)) {
                case 0: text[at] = static_cast<char>(noise.below(256)); break;
                case 1: text[at] = "[]{}\",:\\u0e-."[noise.below(13)]; break;
                default: text.resize(at + 1);
            }
            if (Result<Json> read = parse_json(text)) {
                ASSERT_EQ(parse_json(write_json(*read)), *read) << text;
            } else {
                ASSERT_NE(read.error().message().find(" at line "), std::string::npos);
            }
        }
    }
}

}  // namespace
}  // namespace qv
