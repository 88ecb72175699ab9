#include "base/json_record.h"

#include <map>

#include <gtest/gtest.h>

namespace qv {
namespace {

enum class Target { hls, ts };
constexpr auto json_names(Target) { return json_enum<Target>({{"hls", Target::hls}, {"ts", Target::ts}}); }

struct Track {
    std::string path;
    std::optional<std::string> language;
    double delay = 0.5;
    std::vector<std::int32_t> indexes;
    std::optional<std::uint32_t> reason;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&Track::path>("path"),
        json_field<&Track::language>("lang"),
        json_field<&Track::indexes>("indexes"),
        json_field<&Track::delay>("delay", json_may_miss),
        json_field<&Track::reason>("reason", json_may_miss | json_leave_out),
    };

    bool operator==(const Track&) const = default;
};

struct Film {
    std::map<std::string, Target> targets;
    std::vector<std::pair<std::string, Track>> tracks;

    static constexpr JsonField json[] = {
        json_field<&Film::targets>("targets"),
        json_field<&Film::tracks>("tracks"),
    };
};

struct Folder {
    std::string name;
    std::vector<Folder> folders;

    static constexpr JsonField json[] = {
        json_field<&Folder::name>("name"),
        json_field<&Folder::folders>("folders", json_may_miss),
    };
};

struct LocalFile {
    std::string path;

    static constexpr std::string_view json_kind = "file";
    static constexpr JsonField json[] = {json_field<&LocalFile::path>("path")};
};
struct Nothing {
    static constexpr std::string_view json_kind = "nothing";
    static constexpr std::array<JsonField, 0> json{};
};
using Source = std::variant<Nothing, LocalFile>;

// What reading the text as a T and writing it again yields, or the error; once from the text and once from
// its value, which must agree but for the position.
template <class T>
std::string reread(std::string_view text) {
    const Result<T> direct = read_json<T>(text);
    const Result<T> from_value = from_json<T>(*parse_json(text));
    if (direct) return write_json(to_json(from_value.value()));
    const std::string message = direct.error().message();
    EXPECT_EQ(message.substr(0, message.find(" at line ")), from_value.error().message());
    return message;
}

TEST(JsonRecord, FieldsComeInAnyOrderAndLeaveInTheirOwn) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"indexes":[1,-2],"new":{"a":[{}]},"path":"x"})",
         R"({"path":"x","lang":null,"indexes":[1,-2],"delay":0.5})"},
        {R"({"path":"x","indexes":[],"lang":"de","reason":7,"delay":3})",
         R"({"path":"x","lang":"de","indexes":[],"delay":3.0,"reason":7})"},
        {R"({"path":"x","indexes":[],"lang":null,"reason":null})",
         R"({"path":"x","lang":null,"indexes":[],"delay":0.5})"},
        {R"(["x",null,[5]])", R"({"path":"x","lang":null,"indexes":[5],"delay":0.5})"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(reread<Track>(text), expected);
}

TEST(JsonRecord, FaultsAreNamedWithTheirPosition) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"lang":"de"})", "missing field `path` at line 1 column 13"},
        {R"({"path":"x"})", "missing field `indexes` at line 1 column 12"},
        {R"({"path":"x","path":"x"})", "duplicate field `path` at line 1 column 18"},
        {"{\n\"path\":7}", "invalid type: integer `7`, expected a string at line 2 column 8"},
        {R"({"path":null})", "invalid type: null, expected a string at line 1 column 12"},
        {R"({"path":"x","indexes":"a\"b"})",
         R"(invalid type: string "a\"b", expected a sequence at line 1 column 28)"},
        {R"({"a":"]{\"","indexes" : [1, 2.5 ]})",
         "invalid type: floating point `2.5`, expected i32 at line 1 column 31"},
        {R"({"indexes":[2147483648]})",
         "invalid value: integer `2147483648`, expected i32 at line 1 column 22"},
        {R"({"reason":-1})", "invalid value: integer `-1`, expected u32 at line 1 column 12"},
        {R"({"delay":true})", "invalid type: boolean `true`, expected f64 at line 1 column 13"},
        {R"({"delay":[1]})", "invalid type: sequence, expected f64 at line 1 column 10"},
        {R"("x")", R"(invalid type: string "x", expected struct Track at line 1 column 3)"},
        {R"(["x",null])", "invalid length 2, expected struct Track with 5 elements at line 1 column 10"},
        {R"([1,null])", "invalid type: integer `1`, expected a string at line 1 column 2"},
        {R"(["x",null,[],1,null,6])",
         "invalid length 6, expected fewer elements in array at line 1 column 22"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(reread<Track>(text), expected) << text;
}

TEST(JsonRecord, MapsPairsAndNamesNest) {
    EXPECT_EQ(
        reread<Film>(R"({"targets":{"b":"ts","a":"ts","b":"hls"},"tracks":[["t",["x",null,[]]]]})"),
        R"({"targets":{"a":"ts","b":"hls"},"tracks":[["t",{"path":"x","lang":null,"indexes":[],"delay":0.5}]]})");
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"targets":{"a":"ts","b":"TS"}})",
         "unknown variant `TS`, expected one of `hls`, `ts` at line 1 column 29"},
        {R"({"targets":[]})", "invalid type: sequence, expected a map at line 1 column 12"},
        {R"({"tracks":[["t"]]})", "invalid length 1, expected a tuple of size 2 at line 1 column 16"},
        {R"({"tracks":[["t",{"path":"x","path":""}]]})", "duplicate field `path` at line 1 column 34"},
        {R"([])", "invalid type: sequence, expected struct Film at line 1 column 1"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(reread<Film>(text), expected) << text;
}

TEST(JsonRecord, RecordsHoldTheirOwnKind) {
    EXPECT_EQ(reread<Folder>(R"({"name":"a","folders":[{"name":"b"},{}]})"),
              "missing field `name` at line 1 column 38");
    EXPECT_EQ(reread<Folder>(R"({"name":"a","folders":[{"name":"b"}]})"),
              R"({"name":"a","folders":[{"name":"b","folders":[]}]})");
}

TEST(JsonRecord, KindDistinguishesTheRecordsOfAUnion) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"path":"x","kind":"file"})", R"({"kind":"file","path":"x"})"},
        {R"({"kind":"nothing","path":"x"})", R"({"kind":"nothing"})"},
        {R"({"kind":"file"})", "missing field `path` at line 1 column 15"},
        {R"({"path":"x"})", "missing field `kind` at line 1 column 12"},
        {R"({"kind":"file","kind":"file"})", "duplicate field `kind` at line 1 column 21"},
        {R"({"kind":"disc"})",
         "unknown variant `disc`, expected one of `nothing`, `file` at line 1 column 15"},
        {R"({"kind":3})", "invalid type: integer `3`, expected a string at line 1 column 9"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(reread<Source>(text), expected) << text;
}

TEST(JsonRecord, BytesComeRawOrAsNumbers) {
    EXPECT_EQ(from_json<Bytes>(Bytes{1, 2}), (Bytes{1, 2}));
    EXPECT_EQ(from_json<Bytes>(JsonArray{1, 255}), (Bytes{1, 255}));
    EXPECT_EQ(from_json<Bytes>(JsonArray{1, 256}).error().message(),
              "invalid value: integer `256`, expected u8");
    EXPECT_TRUE(to_json(Bytes{1, 2}).is_bytes());
}

TEST(JsonRecord, OnlyAValueGivenAwayIsEmptied) {
    Json value = JsonObject{{"path", std::string(100, 'x')}, {"indexes", JsonArray()}};
    const Json before = value;
    const Track copied = from_json<Track>(value).value();
    EXPECT_EQ(value, before);
    EXPECT_EQ(from_json<Track>(std::move(value)).value(), copied);
}

}  // namespace
}  // namespace qv
