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

    static constexpr JsonField json[] = {
        json_field<&Track::path>("path"),
        json_field<&Track::language>("lang"),
        json_field<&Track::delay>("delay", json_may_miss),
        json_field<&Track::indexes>("indexes"),
    };
};

struct LocalFile {
    std::string path;

    static constexpr std::string_view json_kind = "file";
    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {json_field<&LocalFile::path>("path")};
};
struct Nothing {
    static constexpr std::string_view json_kind = "none";
    static constexpr std::array<JsonField, 0> json{};
};
using Source = std::variant<Nothing, LocalFile>;

TEST(JsonRecord, FirstLight) {
    auto track = read_json<Track>(R"({"indexes":[1,2],"other":{"a":[]},"path":"x"})");
    ASSERT_TRUE(track) << track.error().message();
    EXPECT_EQ(track->path, "x");
    EXPECT_EQ(write_json(to_json(*track)), R"({"path":"x","lang":null,"delay":0.5,"indexes":[1,2]})");
    EXPECT_EQ(read_json<Track>("{\"indexes\":[1,\n2.5],\"path\":\"x\"}").error().message(),
              "invalid type: floating point `2.5`, expected i32 at line 2 column 3");
    EXPECT_EQ(read_json<Target>("\"x\"").error().message(),
              "unknown variant `x`, expected one of `hls`, `ts` at line 1 column 3");
    EXPECT_EQ(write_json(to_json(*from_json<Source>(JsonObject{{"path", "x"}, {"kind", "file"}}))),
              R"({"kind":"file","path":"x"})");
    EXPECT_EQ(from_json<LocalFile>(JsonArray{}).error().message(),
              "invalid length 0, expected struct LocalFile with 1 element");
    const std::map<std::string, int> map{{"a", 1}};
    EXPECT_EQ(write_json(to_json(map)), R"({"a":1})");
}

}  // namespace
}  // namespace qv
