#include <gtest/gtest.h>

#include "engine/bencode/reader.h"
#include "engine/bencode/writer.h"
#include "tests/support/results.h"

namespace qv::bencode {
namespace {

using test::failure_of;

TEST(Bencode, RefusesMalformedInput) {
    const std::pair<std::string, std::string> cases[] = {
        {"", "unexpected end of bencode"},
        {"i12", "unexpected end of bencode"},
        {"ie", "expected a digit at offset 1"},
        {"i-e", "expected a digit at offset 2"},
        {"5:abc", "byte string is longer than the data"},
        {"18446744073709551615:a", "byte string is longer than the data"},
        {"18446744073709551617:a", "byte string is longer than the data"},
        {"di1ei2ee", "expected a byte string at offset 1"},
        {"d1:ae", "expected a byte string at offset 4"},
        {"dex", "deserialized successfully, but 1 bytes remaining"},
        {std::string(129, 'l') + std::string(129, 'e'), "nested deeper than 128 levels"},
        {std::string(128, 'l') + std::string(128, 'e'), "(no failure)"},
    };
    for (const auto& [input, message] : cases) EXPECT_EQ(failure_of(parse(input)), message) << input;
}

TEST(Bencode, ReadsFieldsByTypeAndKeepsTheirRawBytes) {
    const auto root = parse_dictionary("d1:zi300e4:infod1:bi-1e1:a2:x:e1:di1e1:di2e1:lli1e0:ee");
    ASSERT_OK(root);
    EXPECT_EQ(root->required("info")->raw().text(), "d1:bi-1e1:a2:x:e");
    EXPECT_EQ(*root->required<Dictionary>("info")->required<std::string_view>("a"), "x:");
    EXPECT_EQ(*root->required<int>("z"), 300);
    EXPECT_EQ(root->required<List>("l")->size(), 2U);
    EXPECT_FALSE(root->optional<ByteView>("y")->has_value());
    EXPECT_EQ(failure_of(root->required<std::uint8_t>("z")), "integer out of range");
    EXPECT_EQ(failure_of(root->required<Dictionary>("info")->required<unsigned>("b")),
              "integer out of range");
    EXPECT_EQ(failure_of(root->required<List>("z")), "invalid type: an integer, expected a list");
    EXPECT_EQ(failure_of(root->required("y")), "missing field `y`");
    EXPECT_EQ(failure_of(root->optional("d")), "duplicate field `d`");
    EXPECT_EQ(parse_prefix("d1:ai1eePAYLOAD")->raw().size(), 8U);
}

TEST(Bencode, WritesKeysInByteOrder) {
    const Bytes bytes = DictionaryWriter()
                            .set("\xff", -3)
                            .set("b", ListWriter().add("x").add(Bytes{1, 2}).add(DictionaryWriter()))
                            .set("a", Encoded::raw("d1:z0:1:a0:e"))
                            .encode();
    EXPECT_EQ(ByteView(bytes).text(), "d1:ad1:z0:1:a0:e1:bl1:x2:\1\2dee1:\xffi-3ee");
    EXPECT_EQ(describe(*parse(bytes)),
              R"({"a": {"z": "", "a": ""}, "b": ["x", <2 bytes>, {}], <1 bytes>: -3})");
}

}  // namespace
}  // namespace qv::bencode
