#include <fmt/core.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/open_file.h"
#include "src/torrent/dirs/disk_usage.h"
#include "src/torrent/dirs/film_names.h"
#include "src/torrent/dirs/folder_list.h"
#include "src/torrent/dirs/folder_names.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/dirs/offline_file.h"
#include "tests/support/fresh_process.h"
#include "tests/support/full_disk.h"
#include "tests/support/results.h"
#include "tests/support/silent_disk.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_torrent.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

const std::string hash = "0123456789abcdef0123456789abcdef01234567";
const Id160 id = Id160::from_hex(hash).value();

std::string repeated(std::string_view text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

TEST(FolderNames, AreCleanAndReadBack) {
    const std::pair<std::string, std::string> cases[] = {
        {"Movie: Part 1/2", "Movie Part 1 2"},
        {"../..", ".."},
        {". .", "."},
        {"<>\u3000...", ""},
        {"COM1", "COM1_"},
        {"com10", "com10"},
        {"nul.mkv", "nul_.mkv"},
        {repeated("é", 90), repeated("é", 80)},
        {repeated("映", 70) + " 画画", repeated("映", 70)},
    };
    for (const auto& [title, cleaned] : cases) {
        const std::string name = derive_torrent_folder_name(id, title);
        EXPECT_EQ(name, cleaned.empty() ? hash : cleaned + " [" + hash + "]");
        EXPECT_EQ(info_hash_folder_name(name), id);
    }
    for (const std::string& name : {"[" + hash + "]", hash + " x", hash.substr(1), "a [0" + hash + "]"}) {
        EXPECT_EQ(info_hash_folder_name(name), std::nullopt) << name;
    }
}

struct Dirs : testing::Test {
    std::string roots_file() const { return platform::read_file(own / ".roots.json").value(); }
    static void write(const fs::path& path, std::size_t size) {
        fs::create_directories(path.parent_path());
        ASSERT_OK(platform::replace_file(path, std::string(size, 'x'), {.durable = false}));
    }

    test::TemporaryFolder folder;
    const fs::path own = folder / "torrents";
    const std::string a = folder / "a";
    const std::string b = folder / "b";
};

TEST_F(Dirs, EarlierRootsAreStillSearched) {
    ASSERT_OK(set_download_root(own, b));
    fs::create_directory(b + "/Old [" + hash + "]");
    ASSERT_OK(set_download_root(own, a));
    EXPECT_EQ(roots_file(), fmt::format(R"({{"root":"{}","seen":["{}"]}})", a, b));
    EXPECT_EQ(torrent_folder_for_name(load_torrent_roots(own).value(), id, "New"), b + "/Old [" + hash + "]");

    fs::remove_all(b);
    const TorrentRoots roots = load_torrent_roots(own).value();
    EXPECT_THAT(roots.roots, ElementsAre(a, own));
    EXPECT_TRUE(roots.missing);
    EXPECT_EQ(torrent_folder_for_name(roots, id, "New"), a + "/New [" + hash + "]");

    ASSERT_OK(set_download_root(own, own / ""));
    EXPECT_EQ(roots_file(), fmt::format(R"({{"root":null,"seen":["{}","{}"]}})", a, b));
    ASSERT_OK(platform::replace_file(own / ".roots.json", "[\"" + a + "\"]"));
    EXPECT_EQ(load_torrent_roots(own)->root, a);
}

TEST_F(Dirs, AFailedChoiceKeepsTheOldOne) {
    ASSERT_OK(set_download_root(own, a));
    EXPECT_THAT(test::failure_of(set_download_root(own, "/proc/x")),
                testing::StartsWith("cannot use /proc/x: "));
    // As a file dialog names a folder that is not UTF-8.
    EXPECT_EQ(test::failure_of(set_download_root(own, "file:///films/%FF")),
              "cannot use file:///films/%FF: not an absolute path");
    const test::FullDisk full;
    const std::string long_path = b + repeated("/", 4000 - static_cast<int>(b.size())) + repeated("c", 80);
    EXPECT_FALSE(set_download_root(own, long_path));
    EXPECT_EQ(load_torrent_roots(own)->root, a);
}

TEST_F(Dirs, OnlyThePlayersFoldersAreListed) {
    const test::TestTorrent torrent({.name = " Kept title "});
    const std::string kept = parse_downloaded_torrent(own, torrent.torrent_bytes).value().info_hash;
    ASSERT_OK(set_download_root(own, a));
    write(own / "plain/x", 10);
    write(own / (".dot [" + hash + "]/deep/x"), 30);
    write(a + "/" + kept + "/x", 20);
    write(a + "/holiday/x", 99);
    write(own / ".session/x", 99);
    fs::create_directory_symlink(a + "/holiday", own / "plain/link");

    std::vector<std::string> rows;
    const auto listed = list_torrent_folders(own).value();
    for (const auto& row : listed) rows.push_back(fmt::format("{} {}", row.size, row.name.value_or("-")));
    EXPECT_THAT(rows, ElementsAre("30 .dot", "20 Kept title", "10 -"));
}

TEST_F(Dirs, NamedFilesGoAtAnyDepthButNotThroughLinks) {
    for (const char* path : {"a/x", "a/s/x", "a/t/X", "b/x"}) write(folder / path, 100);
    fs::create_directory_symlink(b, a + "/link");
    EXPECT_EQ(remove_named_files(a, {"x"}), 200U);
    EXPECT_FALSE(fs::exists(a + "/s"));
    EXPECT_TRUE(fs::exists(a + "/t/X") && fs::exists(b + "/x"));
}

TEST_F(Dirs, AnOfflineFileMustBeNearlyWhole) {
    constexpr std::size_t length = 8 << 20;
    const test::TestTorrent torrent({.name = "film.mkv", .length = length});
    const std::string key = parse_downloaded_torrent(own, torrent.torrent_bytes).value().info_hash;
    const fs::path path = own / ("Any [" + key + "]") / "film.mkv";
    const auto find_with = [&](std::size_t written, std::size_t size) {
        write(path, written);
        fs::resize_file(path, size);
        return find_offline_torrent_file(own, key, 0);
    };
    EXPECT_EQ(find_with(length / 2, length), std::nullopt);
    EXPECT_EQ(find_with(length, length + 1), std::nullopt);
    EXPECT_EQ(find_with(length - length / 64, length), path);
    EXPECT_EQ(find_offline_torrent_file(own, key, 1), std::nullopt);

    // Another torrent's copy, and one whose path leads out of its folder.
    fs::copy_file(torrent_sidecar_path(own, torrent.info->info_hash), torrent_sidecar_path(own, id));
    EXPECT_FALSE(read_kept_metainfo(own, id));
    const std::string escaping =
        "d4:infod5:filesld6:lengthi1e4:pathl2:..1:xeee4:name1:n12:piece lengthi16384e"
        "6:pieces20:01234567890123456789ee";
    EXPECT_EQ(test::failure_of(parse_downloaded_torrent(own, Bytes(escaping.begin(), escaping.end()))),
              "not_torrent");
}

TEST_F(Dirs, ATorrentsFilmIsFoundUnderItsOtherName) {
    using Names = std::vector<std::string>;
    const std::string film = "torrent:" + hash;
    EXPECT_EQ(other_names_of_torrents(own, {film}), Names());
    EXPECT_FALSE(fs::exists(own));

    const test::TestTorrent torrent({.files = {{"1.mkv", 10}, {"extras/2.mkv", 10}, {"extras/3.mkv", 10}}});
    const std::string season = "torrent:" + parse_downloaded_torrent(own, torrent.torrent_bytes)->info_hash;
    const std::string season_folder = b + "/Season [" + season.substr(8) + "]";
    fs::create_directory(b);
    fs::create_directory_symlink(b, a);
    ASSERT_OK(set_download_root(own, a));
    ASSERT_OK(set_download_root(own, std::nullopt));
    fs::create_directory(b + "/Film [" + hash + "]");
    fs::create_directory(season_folder);
    const auto through_link = [&](const std::string& path) { return a + path.substr(b.size()); };
    const std::pair<Names, Names> cases[] = {
        {{}, {}},
        {{folder / "c", b + "/Fil", "torrent:", "torrent:" + std::string(40, 'a')}, {}},
        {{film + "/"}, {a + "/Film [" + hash + "]", b + "/Film [" + hash + "]"}},
        {{season + "/1"}, {through_link(season_folder) + "/extras/2.mkv", season_folder + "/extras/2.mkv"}},
        {{season_folder + "/extras"}, {season + "/1", season + "/2"}},
        {{season_folder}, {season}},
        {{b}, {film + "/", season + "/"}},
        {{"/not made yet/" + hash + "/"}, {film}},
    };
    for (const auto& [names, others] : cases)
        EXPECT_THAT(other_names_of_torrents(own, names), testing::UnorderedElementsAreArray(others))
            << testing::PrintToString(names);
}

TEST_F(Dirs, ATorrentsFilmKeepsItsOtherNameWhileItsDiskIsSilent) {
    test::run_in_fresh_process([this] {
        ASSERT_OK(set_download_root(own, a));
        fs::create_directory(a + "/Film [" + hash + "]");
        const auto names = other_names_of_torrents(own, {a});
        EXPECT_THAT(names, ElementsAre("torrent:" + hash + "/"));
        test::SilentDisk disk(a);
        disk.fall_silent();
        const auto began = std::chrono::steady_clock::now();
        for (int i = 0; i < 100; ++i) EXPECT_EQ(other_names_of_torrents(own, {a}), names);
        EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(5));
    });
}

}  // namespace
}  // namespace qv::torrent
