#include <gmock/gmock.h>

#include "engine/torrent/formats/bitfield.h"
#include "engine/torrent/formats/magnet.h"
#include "engine/torrent/formats/metainfo.h"
#include "tests/support/results.h"
#include "tests/support/test_torrent.h"

namespace qv::engine {
namespace {

using namespace std::string_literals;
using test::failure_of;
using testing::ElementsAre;

std::string bencoded(const std::string& text) { return std::to_string(text.size()) + ":" + text; }

// A torrent of one piece, with these entries in its info dictionary and at its top.
std::string torrent_with(const std::string& info, const std::string& top = "") {
    return "d" + top + "4:infod" + info + "12:piece lengthi16384e6:pieces" + bencoded(std::string(20, 'h')) +
           "ee";
}
std::string one_file(const std::string& name) { return "6:lengthi5e4:name" + bencoded(name); }
std::string file_entry(const std::string& name, const std::string& length = "5") {
    return "d6:lengthi" + length + "e4:pathl3:dir" + bencoded(name) + "ee";
}
std::string file_list(const std::string& entries) { return "5:filesl" + entries + "e"; }

TEST(Metainfo, LaysFilesOutOverPieces) {
    const test::TestTorrent torrent(
        {.name = "show",
         .files = {{"a/one", 40'000}, {"empty", 0}, {".pad/1", 25'536, true}, {"two", 1}},
         .is_private = true});
    std::vector<std::string> rows;
    for (const TorrentFile& file : torrent.info->files) {
        rows.push_back(file.relative_path.native() + " " + std::to_string(file.offset) + " " +
                       std::to_string(file.first_piece) + ".." + std::to_string(file.end_piece) +
                       (file.attributes.padding ? " padding" : ""));
    }
    EXPECT_THAT(
        rows, ElementsAre("a/one 0 0..2", "empty 40000 1..1", ".pad/1 40000 1..2 padding", "two 65536 2..3"));
    EXPECT_TRUE(torrent.info->is_private);
    EXPECT_EQ(torrent.info->name, "show");
    EXPECT_EQ(torrent.info->piece_hashes.at(2), sha1(torrent.file_content(3)));
}

TEST(Metainfo, HashesTheInfoDictionaryAsItStands) {
    const std::string info =
        "d4:name1:a6:lengthi5e7:unknownle12:piece lengthi9e6:pieces20:" + std::string(20, 'h') + "e";
    const auto torrent = parse_metainfo("d4:info" + info + "e\n");
    ASSERT_OK(torrent);
    EXPECT_EQ(torrent->info->info_hash.bytes, sha1(info));
    EXPECT_EQ(ByteView(encode_metainfo(info, {})).text(),
              "d8:announce0:13:announce-listllee4:info" + info + "e");
}

TEST(Metainfo, RefusesNamesThatLeaveTheFolder) {
    for (const std::string& name : {".."s, "."s, "../../x"s, "/etc/x"s, "a\\b"s, "C:x"s, "a\0b"s,
                                    "\xff\xfe.\0.\0"s, "\xef\xbb\xbf.."s}) {
        for (const std::string& info : {one_file(name), file_list(file_entry(name))}) {
            EXPECT_EQ(failure_of(decode_torrent_bytes(torrent_with(info))),
                      "path traversal in torrent name detected")
                << info;
        }
    }
}

TEST(Metainfo, RefusesWhatDoesNotAddUp) {
    const std::string huge = "18446744073709551615";
    std::string endless_path;
    for (int i = 0; i <= 2'000'000; ++i) endless_path += "1:a";
    const std::pair<std::string, std::string> cases[] = {
        {file_list("d6:lengthi5e4:pathl" + endless_path + "ee"),
         "error decoding torrent: the torrent has too many files"},
        {"6:lengthi16385e", "the torrent has 2 pieces, but 20 bytes of hashes"},
        {"6:lengthi0e", "the torrent has no content"},
        {"6:lengthi" + huge + "e", "the torrent is too large"},
        {file_list(file_entry("a", huge) + file_entry("b", "6")), "the torrent is too large"},
        {file_list(file_entry("a") + file_entry("a")), "the torrent has two files named \"dir/a\""},
        {file_list("d6:lengthi5e4:pathlee"), "a file of the torrent has no name"},
        {file_list(""), "the torrent has no files"},
        {"", "a torrent needs either `length` or `files`"},
        {"6:lengthi-5e", "error decoding torrent: integer out of range"},
    };
    for (const auto& [info, failure] : cases)
        EXPECT_EQ(failure_of(decode_torrent_bytes(torrent_with(info))), failure);
}

TEST(Metainfo, DecodesNames) {
    const auto path_of = [](const std::string& bytes) {
        return parse_metainfo(bytes).value().info->files[0].relative_path;
    };
    EXPECT_EQ(path_of(torrent_with("6:lengthi5e")), "torrent-content");
    EXPECT_EQ(path_of(torrent_with(one_file("\xfe\xff\0a\0b"s))), "ab");
    EXPECT_EQ(path_of(torrent_with(one_file("a\xff"))), "a\uFFFD");
    EXPECT_EQ(path_of(torrent_with(one_file("\xe4\xe0"), "8:encoding12:windows-1251")), "да");
}

// Windows allows 255 characters, of whatever size.
TEST(Metainfo, ShortensNamesThatThisSystemRefuses) {
    std::string season;
    while (season.size() <= 255) season += "電影";
    const auto info = parse_metainfo(torrent_with(file_list(file_entry(season + "1.mkv", "2") +
                                                            file_entry(season + "2.mkv", "3"))))
                          .value()
                          .info;
    const std::string first = info->files[0].relative_path.filename();
    EXPECT_THAT(first, testing::MatchesRegex("(電影)+(電)?~[0-9a-f]{8}\\.mkv"));
    EXPECT_GT(first.size(), 250U);
    EXPECT_LE(first.size(), 255U);
    EXPECT_NE(first, info->files[1].relative_path.filename());
}

TEST(Metainfo, PrefersTheTiersToTheSingleTracker) {
    const auto trackers = [](const std::string& tiers) {
        return parse_metainfo(torrent_with(one_file("a"), "8:announce1:x13:announce-list" + tiers))
            .value()
            .trackers;
    };
    EXPECT_THAT(trackers("ll1:a1:belel1:cee"), ElementsAre("a", "b", "c"));
    EXPECT_THAT(trackers("llee"), ElementsAre("x"));
}

TEST(Magnet, ReadsEverySpellingOfTheHash) {
    const std::string hex = "c12fe1c06bba254a9dc9f519b335aa7c1367a88a";
    for (const std::string& link :
         {hex, "magnet:?xt=urn:btih:" + hex, "magnet:?xt=urn:btih:YEX6DQDLXISUVHOJ6UM3GNNKPQJWPKEK"s,
          "magnet:?xt=urn:btmh:1220ab&xt=urn%3Abtih%3Ayex6dqdlxisuvhoj6um3gnnkpqjwpkek"s}) {
        EXPECT_EQ(Magnet::parse(link).value().info_hash, Id160::from_hex(hex)) << link;
    }
    EXPECT_FALSE(Magnet::parse("magnet:?xt=urn:btmh:1220ab").value().info_hash);
    for (const std::string& link :
         {"magnet:?dn=x"s, "magnet:?xt=urn:btih:12"s, "http://a/?xt=urn:btih:" + hex, std::string(40, 'z'),
          "magnet:?xt=urn:btih:" + hex + "&so=0-4294967295"}) {
        EXPECT_FALSE(Magnet::parse(link)) << link;
    }
}

TEST(Magnet, ReadsNameTrackersAndSelection) {
    const auto magnet =
        Magnet::parse("magnet:?xt=urn:btih:" + std::string(40, 'a') +
                      "&dn=A+Film%21&tr=udp%3A%2F%2Fa%3A1&x.pe=y&tr=http://b/&so=0,x,4-6,9-8");
    ASSERT_OK(magnet);
    EXPECT_EQ(magnet->name, "A Film!");
    EXPECT_THAT(magnet->trackers, ElementsAre("udp://a:1", "http://b/"));
    EXPECT_THAT(magnet->select_only.value(), ElementsAre(0, 4, 5, 6));
    EXPECT_EQ(Magnet::parse(magnet->text()).value(), *magnet);
}

TEST(Lengths, FindsOnlyWholeChunks) {
    const Lengths lengths = Lengths::create(40'000 + 16'385, 40'000).value();
    EXPECT_EQ(lengths.total_chunks(), 5U);
    EXPECT_EQ(lengths.find_chunk(0, 32'768, 7'232), (ChunkInfo{0, 2, 2, 7'232, 32'768}));
    EXPECT_EQ(lengths.find_chunk(1, 16'384, 1), (ChunkInfo{1, 1, 4, 1, 16'384}));
    EXPECT_FALSE(lengths.find_chunk(1, 16'384, 16'384));
    EXPECT_FALSE(lengths.find_chunk(1, 32'768, 0));
    EXPECT_FALSE(lengths.find_chunk(0, 1, 16'384));
    EXPECT_FALSE(lengths.find_chunk(2, 0, 16'384));
}

TEST(Bitfield, FillsAndCountsRangesAcrossBytes) {
    Bitfield bits(30);
    bits.fill(3, 27, true);
    bits.set(8, false);
    EXPECT_THAT(bits.bytes(), ElementsAre(0x1f, 0x7f, 0xff, 0xe0));
    EXPECT_EQ(bits.count(4, 100), 22U);
    EXPECT_TRUE(bits.all(9, 27));
    EXPECT_FALSE(bits.all(9, 28));
    EXPECT_FALSE(Bitfield().all(0, 1));
}

TEST(Lengths, RefusesATorrentWhoseChunkBitsWouldFillTheMemory) {
    constexpr std::uint64_t tebibyte = std::uint64_t{1} << 40;
    EXPECT_TRUE(Lengths::create(8 * tebibyte, 1U << 24));
    EXPECT_FALSE(Lengths::create(63 * tebibyte, 1U << 31));
}

}  // namespace
}  // namespace qv::engine
