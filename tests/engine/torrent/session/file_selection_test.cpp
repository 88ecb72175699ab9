#include "engine/torrent/session/file_selection.h"

#include <gmock/gmock.h>

#include "engine/torrent/session/torrent_reference.h"
#include "tests/support/results.h"
#include "tests/support/test_torrent.h"

namespace qv::engine {
namespace {

using test::failure_of;
using test::TestTorrent;
using Indices = std::vector<std::size_t>;

TestTorrent show(const std::string& name = "show") {
    return TestTorrent({.name = name, .files = {{"a.mkv", 9}, {"extras/b.tar.gz", 9}, {"extras/c.srt", 1}}});
}

TEST(FileSelection, TakesAListAsItIsAndSearchesPaths) {
    const auto info = show().info;
    const auto select = [&](const TorrentAddOptions& options) {
        return select_torrent_files(*info, options);
    };
    EXPECT_EQ(select({}).value(), std::nullopt);
    EXPECT_EQ(select({.only_files = Indices{}}).value(), Indices{});
    EXPECT_EQ(select({.only_files = Indices{2, 0, 0}}).value(), (Indices{2, 0, 0}));
    EXPECT_EQ(select({.only_files_regex = R"(tras\\)"}).value(), (Indices{1, 2}));

    EXPECT_EQ(failure_of(select({.only_files = Indices{3}})), "file id 3 is out of range");
    EXPECT_EQ(failure_of(select({.only_files_regex = "show"})),
              "none of the filenames match the given regex");
    EXPECT_THAT(failure_of(select({.only_files_regex = "("})),
                testing::StartsWith("filename regex is incorrect: "));
    EXPECT_EQ(failure_of(select({.only_files = Indices{}, .only_files_regex = "a"})),
              "only_files and only_files_regex are mutually exclusive");
}

std::string folder_of(const TestTorrent& torrent, const std::optional<std::string>& magnet_name = {},
                      const TorrentAddOptions& options = {}) {
    const auto folder = choose_output_folder("/films", *torrent.info, magnet_name, options);
    return folder ? folder->native() : folder.error().message();
}

TEST(OutputFolder, IsNamedAfterATorrentOfSeveralFiles) {
    EXPECT_EQ(folder_of(TestTorrent()), "/films");
    EXPECT_EQ(folder_of(show(), "link"), "/films/show");
    EXPECT_EQ(folder_of(show("a\\.//b/")), "/films/a/b");
    EXPECT_EQ(folder_of(show(""), "link"), "/films/link");
    EXPECT_EQ(folder_of(show(std::string(300, 'a'))).size(), std::string("/films/").size() + 255);
    EXPECT_EQ(folder_of(show("")), "/films/b.tar");
    EXPECT_EQ(folder_of(show(), {}, {.sub_folder = "sub"}), "/films/sub");
    EXPECT_EQ(folder_of(show(), {}, {.output_folder = "/else"}), "/else");
    EXPECT_EQ(folder_of(show(), {}, {.output_folder = "/else", .sub_folder = "sub"}),
              "you can't provide both output_folder and sub_folder");
}

TEST(OutputFolder, NeverLeavesTheSessionsFolder) {
    using namespace std::literals;
    for (const std::string& name :
         {".."s, "a/../.."s, "a\\..\\.."s, "/etc"s, "\\\\share"s, "C:x"s, "./a"s, "a\0b"s}) {
        EXPECT_EQ(folder_of(show(name)), "path traversal in torrent name detected") << name;
        EXPECT_EQ(folder_of(show(""), name), "path traversal in torrent name detected") << name;
    }
    EXPECT_EQ(folder_of(TestTorrent({.name = "", .files = {{"...mkv", 9}, {"b", 1}}})),
              "can't determine longest filename");
}

TEST(TorrentReference, IsAnIdOrAnInfoHash) {
    const auto read = [](const std::string& text) {
        const auto reference = parse_torrent_id_or_hash(text);
        return reference ? torrent_reference_text(*reference) : reference.error().message();
    };
    EXPECT_EQ(read("+7"), "7");
    EXPECT_EQ(read(std::string(40, 'A')), std::string(40, 'a'));
    EXPECT_EQ(read("000g" + std::string(36, '0')), R"(invalid character "g" at position 3)");
    EXPECT_EQ(read(""), "cannot parse integer from empty string");
    EXPECT_EQ(read("-7"), "invalid digit found in string");
    EXPECT_EQ(read(std::string(39, '9')), "number too large to fit in target type");
}

}  // namespace
}  // namespace qv::engine
